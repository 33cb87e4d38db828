// A document as text, and its LUTs as a block beside it.

#include "grading/GradingRules.h"

#include "grading/GxBuiltInLUTs.h"
#include "grading/GxEmbeddedLUTs.h"
#include "services/GxGlobalSettings.h"
#include "services/GxPaths.h"
#include "services/GxQuotedText.h"

#include <algorithm>
#include <cstdlib>

namespace Tinctora {

using namespace GxParameter;

namespace {

// Digest and path together: the same table under another path gives another entry, so that a mere
// change of path also makes bUpdateStore write the block anew.
CGxString sEntryOf(const CGx3DLUT& lut) { return lut.sGetHashText() + lut.sGetFilePath(); }

CGxString sEmbeddedElement(const CGx3DLUT& lut) {
    // A path is quoted when trimming would change it or when it holds a quote, an opening angle
    // bracket or a line break. One such as " a.cube" thus keeps its leading blank.
    CGxString path = lut.sGetFilePath(), trimmed = path;
    trimmed.Trim();
    if (trimmed != path || path.nFindOneOf("<\"\r\n") >= 0) path = "\"" + sGxEscapeQuotes(path) + "\"";
    return "  <embeddedlut>\n    <hash>" + lut.sGetHashText() + "</hash>\n    <filename>" + path +
           "</filename>\n  </embeddedlut>\n";
}

/// The binary form has no room for a shaper.
bool bFitsBlock(const std::shared_ptr<CGx3DLUT>& lut) { return !lut->poGetShaper(); }

/// Whether the store's block has these LUTs and no others.
bool bHolds(IGxEmbeddedLUTStore& store, const std::vector<std::shared_ptr<CGx3DLUT>>& luts) {
    // The order of the LUTs does not matter, but their number does: two LUTs with equal digests
    // need two entries in the block.
    std::vector<CGxString> wanted, held;
    for (const auto& lut : luts) wanted.push_back(lut->sGetHashText());
    GxForEachEmbeddedLUT(store, [&](const CGxString& hash, std::span<const uint8_t>) { held.push_back(hash); });
    return std::is_permutation(wanted.begin(), wanted.end(), held.begin(), held.end());
}

} // namespace

// The LUT carries the path it was asked for, not the one where the search found the file.
// poGxGetHeldLUT compares it with the path in the layer, and would take the LUT for a stranger
// otherwise.
std::shared_ptr<CGx3DLUT> poGxReadLUT(const CGxString& path) {
    auto lut = std::make_shared<CGx3DLUT>();
    if (!lut->bLoadFile(CGxGlobalSettings::poGetInstance()->sFindLUT(path, ""), /*upsample=*/false)) return nullptr;
    lut->SetFilePath(path);
    return lut;
}

// Returns true when it changed the layer. A table is looked for first among those read in this
// pass, then on disk, and last among the held LUTs, so a file that still reads wins over the copy
// that the document holds. Layers that name the same file share one table through `read`.
bool CGrading::bResolveLUT(uint32_t keyIndex, uint32_t layerIndex, LUTs& read) {
    Layer& layer = *mAnimation->GetData().poGetKey(keyIndex)->poGetLayer(layerIndex);
    const CGxString path = sGxGetLUTPath(layer);
    // A path whose file name is that of a built-in LUT is cut down to the bare name. With the bare
    // name in place there is nothing left to do, and no file is looked for.
    if (const CGxString name = sGxGetFileNamePart(path); bIsBuiltInLUTName(name)) {
        if (name == path) return false;
        // The data may be shared until this call, so the layer is fetched again afterwards instead
        // of writing through the reference from above.
        mAnimation->MakeDataUnique();
        GxStoreText(*mAnimation->GetData().poGetKey(keyIndex)->poGetWritableLayer(layerIndex), kGxLUT, name);
        return true;
    }
    if (path.bIsEmpty() || poGxGetHeldLUT(layer)) return false;
    std::shared_ptr<CGx3DLUT> lut = poGxFindLUT(read, path);
    if (!lut && (lut = poGxReadLUT(path))) read.push_back(lut);
    if (!lut) lut = poGxFindLUT(mHeldLUTs, path);
    if (!lut) return false;
    layer.KeepReadFile({lut->GetFileStamp(), lut});
    return true;
}

// One announcement follows the whole pass, and none when no layer changed.
void CGrading::ResolveLUTs() {
    bool changed = false;
    LUTs read;
    for (uint32_t key = 0; key < mAnimation->GetData().nGetKeyCount(); ++key)
        for (uint32_t layer = 0; layer < mAnimation->GetData().poGetKey(key)->nGetLayerCount(); ++layer)
            changed |= bResolveLUT(key, layer, read);
    if (changed) AnnounceEdit();
}

void CGrading::SyncLUTs(IGxEmbeddedLUTStore* store) {
    ResolveLUTs();
    if (store) bUpdateStore(mHeldLUTs, *store);
}

// Brings the store's block in line with the LUTs that fit it, and leaves a block alone that
// already matches. The list comes by value because LUTs with a shaper are taken out of it here.
// False means that there was no memory or that the size exceeds 32 bits; the remembered entries
// and the dirty mark then stay, so the next call tries again.
bool CGrading::bUpdateStore(LUTs luts, IGxEmbeddedLUTStore& store) {
    luts.erase(std::stable_partition(luts.begin(), luts.end(), bFitsBlock), luts.end());
    std::vector<CGxString> entries;
    uint64_t size = 0;
    for (const auto& lut : luts) {
        entries.push_back(sEntryOf(*lut));
        size += sizeof(SGxEmbeddedLUTHeader) + lut->nGetBinarySize();
    }
    // Both tests are needed: the remembered entries catch a changed path, which the block does not
    // show, and the look into the store catches a block that no longer has these tables.
    const bool isStored =
        std::is_permutation(entries.begin(), entries.end(), mEmbeddedLUTNames.begin(), mEmbeddedLUTNames.end()) &&
        bHolds(store, luts);
    // Without LUTs the entries match an empty store at once, so the dirty mark is what forces an
    // empty block to be set.
    if (!isStored || (entries.empty() && mEmbedDirty)) {
        auto* const block = static_cast<uint8_t*>(size > 0 && size <= UINT32_MAX ? std::malloc(size) : nullptr);
        if (size > 0 && !block) return false;
        uint8_t* next = block;
        for (const auto& lut : luts) {
            // The size in the header counts the table alone. The next header therefore begins at
            // the header's own size plus nSize further on.
            SGxEmbeddedLUTHeader header = {.nSize = lut->nGetBinarySize()};
            std::memcpy(header.hash, lut->pGetHash(), sizeof header.hash);
            std::memcpy(next, &header, sizeof header);
            lut->WriteBinary(next + sizeof header);
            next += sizeof header + header.nSize;
        }
        // The block is handed to the store and not freed here. With no LUTs it is null and its
        // size 0.
        store.SetBlock(block, uint32_t(size));
        mEmbeddedLUTNames = std::move(entries);
    }
    mEmbedDirty = false;
    return true;
}

// Name, animation and LUTs come from `shown`, but guid, version and properties from this object.
// GetSaveText relies on that: it passes a reduced copy, and the text still bears the identity of
// the document.
const CGxString& CGrading::sWriteText(SKeptText& kept, const CGrading& shown, IGxEmbeddedLUTStore* store) {
    constexpr uint32_t kIndent = 2;
    const CGxGradingAnimation& animation = *shown.mAnimation;
    const bool refersToStore = store && bUpdateStore(shown.mHeldLUTs, *store);

    CGxString text = "<Tinctora>\n";
    if (const CGxString& name = animation.GetData().sName; !name.bIsEmpty())
        text += CGxString::sXMLElement("name", kIndent, sGxEscapeQuotes(name));
    text += CGxString::sXMLElement("guid", kIndent, mGuid.sGetString());
    text += CGxString::sXMLElementUInt("version", kIndent, mVersion);
    animation.WriteAnimationXML(text, kIndent);
    for (const auto& lut : shown.mHeldLUTs) {
        // A LUT with a shaper is written out in full even beside a store, as bUpdateStore has left
        // it out of the block.
        if (refersToStore && bFitsBlock(lut)) {
            text += sEmbeddedElement(*lut);
            continue;
        }
        text += "  <lut>\n";
        lut->WriteXML(text, 2 * kIndent);
        text += "  </lut>\n";
    }
    text += "  <properties>\n";
    mProperties->WriteXML(text, 2 * kIndent);
    text += "  </properties>\n</Tinctora>\n";
    kept = {std::move(text), refersToStore, shown.mHeldLUTs};
    return kept.sText;
}

// A kept text that names LUTs by digest is of use only while the store has their tables, so the
// block is checked, and rewritten if need be, before the text is handed out again.
bool CGrading::bServes(const SKeptText& kept, IGxEmbeddedLUTStore* store) {
    return !kept.sText.bIsEmpty() && kept.bRefersToStore == !!store && (!store || bUpdateStore(kept.luts, *store));
}

const CGxString& CGrading::GetDocumentText(IGxEmbeddedLUTStore* store) {
    if (bServes(mDocumentText, store)) return mDocumentText.sText;
    ResolveLUTs();
    return sWriteText(mDocumentText, *this, store);
}

const CGxString& CGrading::GetSaveText(IGxEmbeddedLUTStore* store) {
    if (bServes(mSaveText, store)) return mSaveText.sText;
    ResolveLUTs();
    // The removal below works on a copy of the animation, so the document that is open keeps its
    // LUT and preset.
    CGrading saved(mVersion, CGxRef<CGxGradingAnimation>::Adopt(new CGxGradingAnimation(*mAnimation)));
    saved.CollectLUTs();
    saved.RemoveUnembeddedFiles();
    return sWriteText(mSaveText, saved, store);
}

void CGrading::RemoveUnembeddedFiles() {
    const auto staysOut = [&](uint32_t parameter) {
        // A missing value counts as a wish to embed; the layer is emptied only where the value
        // exists and says no.
        const CGxValue* const embeds = poFindValue(parameter, kGxEmbed);
        return embeds && !embeds->bGetBool(true);
    };
    if (staysOut(kLUT)) {
        Layer empty(kGxLUT);
        EditLayers(kLUT, [&](Layer& layer) { GxReplaceContents(layer, empty); });
    }
    if (staysOut(kPreset)) {
        EditLayers(kPreset, [](Layer& layer) { GxStoreText(layer, sGetParameterName(kPreset), ""); });
        SetPreset(nullptr, "");
    }
}

} // namespace Tinctora

// A document as text, and its LUTs as a block beside it.

#include "grading/GradingRules.h"

#include "grading/GxBuiltInLUTs.h"
#include "grading/GxEmbeddedLUTs.h"
#include "services/GxGlobalSettings.h"
#include "services/GxPaths.h"
#include "services/GxQuotedText.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace Tinctora {

using namespace GxParameter;

namespace {

/// The file that a layer applies; empty for one that is no LUT.
const CGxString& sGetLUTPath(const CGxShaderParamStorage& layer) {
    const CGxValue* const value = layer.bIsShader(kGxLUT) ? layer.poGetValue(kGxLUT) : nullptr;
    return value ? value->sGetString() : CGxString::sEmpty();
}

CGxString sEntryOf(const CGx3DLUT& lut) { return lut.sGetHashText() + lut.sGetFilePath(); }

CGxString sEmbeddedElement(const CGx3DLUT& lut) {
    CGxString path = lut.sGetFilePath(), trimmed = path;
    trimmed.Trim();
    if (trimmed != path || path.nFindOneOf("<\"\r\n") >= 0) path = "\"" + sGxEscapeQuotes(path) + "\"";
    return "  <embeddedlut>\n    <hash>" + lut.sGetHashText() + "</hash>\n    <filename>" + path +
           "</filename>\n  </embeddedlut>\n";
}

/// The binary form has no room for a shaper.
bool bFitsBlock(const CGx3DLUT* lut) { return !lut->poGetShaper(); }

} // namespace

CGx3DLUT* CGrading::poFindLUT(const CGxString& path) const {
    for (CGx3DLUT* lut : mLUTs)
        if (bGxIsSamePath(lut->sGetFilePath(), path)) return lut;
    return nullptr;
}

CGrading::LUTs CGrading::GetUsedLUTs(const CGxGradingAnimation& animation) const {
    LUTs named, used;
    for (const CGxRef<Key>& key : animation.GetData().GetKeys())
        for (const Layer* layer : key->GetLayers())
            if (const CGxString& path = sGetLUTPath(*layer); !path.bIsEmpty() && !bIsBuiltInLUTName(path))
                named.push_back(poFindLUT(path));
    std::copy_if(mLUTs.begin(), mLUTs.end(), std::back_inserter(used),
                 [&](const CGx3DLUT* lut) { return std::count(named.begin(), named.end(), lut) > 0; });
    return used;
}

bool CGrading::bResolveLUT(uint32_t keyIndex, uint32_t layerIndex) {
    const CGxString path = sGetLUTPath(*mAnimation->GetData().poGetKey(keyIndex)->poGetLayer(layerIndex));
    if (const CGxString name = sGxGetFileNamePart(path); bIsBuiltInLUTName(name)) {
        if (name == path) return false;
        mAnimation->MakeDataUnique();
        GxStoreText(*mAnimation->GetData().poGetKey(keyIndex)->poGetWritableLayer(layerIndex), kGxLUT, name);
        return true;
    }
    if (path.bIsEmpty() || poFindLUT(path)) return false;
    auto lut = std::make_unique<CGx3DLUT>();
    if (!lut->bLoadFile(CGxGlobalSettings::poGetInstance()->sFindLUT(path, ""), /*upsample=*/false)) return false;
    lut->SetFilePath(path);
    mLUTs.AddTail(lut.release());
    return true;
}

void CGrading::SyncLUTs(IGxEmbeddedLUTStore* store) {
    bool changed = false;
    for (uint32_t key = 0; key < mAnimation->GetData().nGetKeyCount(); ++key)
        for (uint32_t layer = 0; layer < mAnimation->GetData().poGetKey(key)->nGetLayerCount(); ++layer)
            changed |= bResolveLUT(key, layer);
    if (changed) AnnounceEdit();

    const LUTs used = GetUsedLUTs(*mAnimation);
    for (const CGx3DLUT* lut : LUTs(mLUTs.begin(), mLUTs.end()))
        if (std::count(used.begin(), used.end(), lut) == 0) delete mLUTs.poRemove(mLUTs.pFindNode(lut));
    if (store) bUpdateStore(used, *store);
}

bool CGrading::bUpdateStore(LUTs luts, IGxEmbeddedLUTStore& store) {
    luts.erase(std::stable_partition(luts.begin(), luts.end(), bFitsBlock), luts.end());
    std::vector<CGxString> entries;
    uint64_t size = 0;
    for (const CGx3DLUT* lut : luts) {
        entries.push_back(sEntryOf(*lut));
        size += sizeof(SGxEmbeddedLUTHeader) + lut->nGetBinarySize();
    }
    const bool isStored =
        std::is_permutation(entries.begin(), entries.end(), mEmbeddedLUTNames.begin(), mEmbeddedLUTNames.end());
    if (!isStored || (entries.empty() && mEmbedDirty)) {
        auto* const block = static_cast<uint8_t*>(size > 0 && size <= UINT32_MAX ? std::malloc(size) : nullptr);
        if (size > 0 && !block) return false;
        uint8_t* next = block;
        for (const CGx3DLUT* lut : luts) {
            SGxEmbeddedLUTHeader header = {.nSize = lut->nGetBinarySize()};
            std::memcpy(header.hash, lut->pGetHash(), sizeof header.hash);
            std::memcpy(next, &header, sizeof header);
            lut->WriteBinary(next + sizeof header);
            next += sizeof header + header.nSize;
        }
        store.SetBlock(block, uint32_t(size));
        mEmbeddedLUTNames = std::move(entries);
        // A kept text may refer to the block that was there.
        for (SKeptText* kept : {&mDocumentText, &mSaveText})
            if (kept->bRefersToStore) *kept = {};
    }
    mEmbedDirty = false;
    return true;
}

void CGrading::WriteText(SKeptText& kept, const CGxGradingAnimation& animation, IGxEmbeddedLUTStore* store) {
    constexpr uint32_t kIndent = 2;
    const LUTs luts = GetUsedLUTs(animation);
    const bool refersToStore = store && bUpdateStore(luts, *store);

    CGxString text = "<Tinctora>\n";
    if (const CGxString& name = animation.GetData().sName; !name.bIsEmpty())
        text += CGxString::sXMLElement("name", kIndent, sGxEscapeQuotes(name));
    text += CGxString::sXMLElement("guid", kIndent, mGuid.sGetString());
    text += CGxString::sXMLElementUInt("version", kIndent, mVersion);
    animation.WriteAnimationXML(text, kIndent);
    for (const CGx3DLUT* lut : luts) {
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
    kept = {std::move(text), refersToStore};
}

const CGxString& CGrading::GetDocumentText(IGxEmbeddedLUTStore* store) {
    if (mDocumentText.bServes(store)) return mDocumentText.sText;
    SyncLUTs();
    WriteText(mDocumentText, *mAnimation, store);
    return mDocumentText.sText;
}

const CGxString& CGrading::GetSaveText(IGxEmbeddedLUTStore* store) {
    if (mSaveText.bServes(store)) return mSaveText.sText;
    SyncLUTs();
    CGrading saved(mVersion, CGxRef<CGxGradingAnimation>::Adopt(new CGxGradingAnimation(*mAnimation)));
    saved.RemoveUnembeddedFiles();
    WriteText(mSaveText, *saved.mAnimation, store);
    return mSaveText.sText;
}

void CGrading::RemoveUnembeddedFiles() {
    const auto staysOut = [&](uint32_t parameter) {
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

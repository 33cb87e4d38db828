// A document from its text and the block of its LUTs, or from a reference to a camera's look.

#include "grading/GradingRules.h"

#include "grading/GxCameraLook.h"
#include "grading/GxEmbeddedLUTs.h"
#include "grading/GxTextScanner.h"
#include "masks/GxShadingMask.h"
#include "services/GxError.h"
#include "services/GxHeapBuffer.h"
#include "services/GxQuotedText.h"
#include "services/GxXMLFile.h"

#include <algorithm>

namespace Tinctora {

namespace {

// Two digits for each byte of a hash. Texts that join a hash and a path are cut at this length, so
// a hash of any other length must not get into them.
constexpr unsigned kHashDigits = 2 * CGx3DLUT::kHashSize;

/// What a text holds, before a document takes it.
struct SContents {
    CGxRef<CGxGradingAnimation> animation = CGxRef<CGxGradingAnimation>::Adopt(new CGxGradingAnimation);
    CGxGUID guid;
    // Stands for a text that names no version.
    uint32_t version = 1;
    std::vector<std::shared_ptr<CGx3DLUT>> luts;
    std::vector<CGxString> pending, resolved; ///< of embedded LUTs: the hash, then the path
    std::unique_ptr<CGxPropertyList> properties;
    CGxRef<CGxShadingMask> mask;
    // Kept apart from `mask`, which can still be null after a mask element has been read.
    bool hadMask = false;
};

// Each of these reads from behind its start tag to its end tag.

bool bReadKey(SContents& contents, CGxXMLFile& reader) {
    std::unique_ptr<CGxError> ignored;
    return contents.animation->bReadKeyframeXML(reader, ignored);
}

bool bReadInlineLUT(SContents& contents, CGxXMLFile& reader) {
    // A LUT that cannot be read leaves a null entry in the list, but false then makes the caller
    // drop the contents as a whole.
    return contents.luts.emplace_back(CGx3DLUT::poReadXML(reader)) != nullptr;
}

// An entry that cannot be used is passed over without failing the document, in contrast to a
// broken inline LUT.
bool bReadEmbeddedLUT(SContents& contents, CGxXMLFile& reader) {
    CGxString hash, path;
    for (; reader.bReadChild(); reader.bSkipElement()) {
        if (reader.bIsTag("hash")) hash = reader.sGetValue();
        if (reader.bIsTag("filename")) path = sGxUnescapeQuotes(reader.sGetValue());
    }
    // The length must be exact, as LoadEmbeddedLUT finds the path by cutting off this many
    // characters.
    if (hash.nGetLength() != kHashDigits || path.bIsEmpty()) return true;
    // A table that is already in the cache needs no data from the store. The others wait in
    // `pending` until LoadEmbeddedLUT brings them.
    if (auto lut = std::make_shared<CGx3DLUT>(); lut->bShareFromCache(hash)) {
        lut->SetFilePath(path);
        contents.luts.push_back(std::move(lut));
    } else {
        contents.pending.push_back(hash + path);
    }
    return true;
}

bool bReadMask(SContents& contents, CGxXMLFile& reader) {
    // A second mask element makes the text invalid, even if the first one held no data.
    if (std::exchange(contents.hadMask, true)) return false;
    CGxString name;
    std::unique_ptr<CGxError> error;
    while (!error && reader.bReadChild()) {
        if (reader.bIsTag("data")) {
            contents.mask = CGxShadingMask::poReadXML(reader, error);
            // The mask has read its element up to the end, so skipping here would lose the next
            // one.
            continue;
        }
        if (reader.bIsTag("name")) name = sGxUnescapeQuotes(reader.sGetValue());
        reader.bSkipElement();
    }
    // Set after the loop, because the name may come before or after the data.
    if (contents.mask && !name.bIsEmpty()) contents.mask->SetStoredName(name);
    return !error;
}

bool bReadProperties(SContents& contents, CGxXMLFile& reader) {
    std::unique_ptr<CGxError> ignored;
    // A second list of properties fails like one that cannot be read.
    return !contents.properties && (contents.properties = CGxPropertyList::poReadXML(reader, ignored));
}

bool bReadElement(SContents& contents, CGxXMLFile& reader) {
    constexpr struct {
        const char* tag;
        bool (*read)(SContents&, CGxXMLFile&);
    } kReaders[] = {{"keyframe", bReadKey},
                    {"lut", bReadInlineLUT},
                    {"embeddedlut", bReadEmbeddedLUT},
                    {"mask", bReadMask},
                    {"properties", bReadProperties}};
    // The first tag that fits hands the reader over, and its function must leave it behind the end
    // of the element. What fits none is handled below.
    for (const auto& row : kReaders)
        if (reader.bIsTag(row.tag)) return row.read(contents, reader);

    if (reader.bIsTag("name")) contents.animation->GetData().sName = sGxUnescapeQuotes(reader.sGetValue());
    if (reader.bIsTag("guid")) contents.guid.bParse(reader.sGetValue());
    if (reader.bIsTag("version")) reader.sGetValue().bGetUInt(contents.version);
    // Also passes over unknown tags, so a text with further elements can still be read.
    reader.bSkipElement();
    return true;
}

// The handler belongs to the whole function, so a parse error at any depth ends as false. The
// contents may then be half filled and must not be used.
bool bReadText(SContents& contents, std::string_view bytes) try {
    // The bytes are put behind a declaration of our own. A byte order mark has to go first, as it
    // would end up in the middle of the text.
    CGxString text = "<?xml version=\"1.0\" ?>\n\n";
    text += GxWithoutByteOrderMark(bytes);
    CGxXMLFile reader;
    if (!reader.bOpen(text, /*isFile=*/false) || !reader.bReadChild() || !reader.bIsTag("Tinctora")) return false;
    // A new animation comes with a key. If it stayed, it would stand before those of the text, and
    // the count at the end could not tell that the text had none.
    contents.animation->GetData().poDetachKeyAt(0);
    // Generated first, so that a guid in the text replaces it and a text without one still gets
    // its own.
    contents.guid.Generate();
    while (reader.bReadChild())
        if (!bReadElement(contents, reader)) return false;
    return contents.animation->GetData().nGetKeyCount() > 0;
} catch (const CGxXMLParseError&) {
    return false;
}

// Called for each LUT in the store; those that no layer waits for are ignored. Data that cannot be
// loaded leaves its entry pending, and the layer stays without a table.
void LoadEmbeddedLUT(SContents& contents, const CGxString& hash, std::span<const uint8_t> data) {
    const auto entry = std::find_if(contents.pending.begin(), contents.pending.end(), [&](const CGxString& text) {
        return text.bStartsWith(hash, /*bCaseSensitive=*/false);
    });
    auto lut = std::make_shared<CGx3DLUT>();
    if (entry == contents.pending.end() || !lut->bLoadFromMemory(data.data(), data.size(), /*upsample=*/false)) return;
    lut->SetFilePath(entry->sMid(kHashDigits));
    // From now on bReadEmbeddedLUT finds the table by its hash, without the store.
    lut->AddToCache(hash);
    contents.resolved.push_back(hash + lut->sGetFilePath());
    contents.luts.push_back(std::move(lut));
    // Comes last, as erasing ends the use of `entry`, from which the path was taken.
    contents.pending.erase(entry);
}

// Layers and tables meet by path, in every key of the animation.
void GiveLUTsToLayers(const SContents& contents) {
    for (const CGxRef<CGxGradingParamStorage>& key : contents.animation->GetData().GetKeys())
        for (CGxShaderParamStorage* layer : key->GetLayers())
            if (const auto lut = poGxFindLUT(contents.luts, sGxGetLUTPath(*layer))) layer->KeepReadFile({{}, lut});
}

} // namespace

// Everything is read into `contents` first, so `existing` is unchanged when null is returned. On
// success the answer is `existing` itself, which still belongs to the caller.
CGrading* CGrading::poReadDocument(const void* data, uint32_t size, CGrading& existing, IGxEmbeddedLUTStore* store) {
    SContents contents;
    if (!data || !bReadText(contents, {static_cast<const char*>(data), size})) return nullptr;
    if (store && !contents.pending.empty())
        GxForEachEmbeddedLUT(*store, [&](const CGxString& hash, std::span<const uint8_t> data) {
            LoadEmbeddedLUT(contents, hash, data);
        });
    // Must follow the store, so that the tables just loaded from it are handed out too.
    GiveLUTsToLayers(contents);
    // A mask is linked only when there is a single key.
    if (contents.mask && !contents.animation->bIsAnimated())
        contents.animation->GetData().poGetKey(0)->LinkLayersToMask(contents.mask.poGet());

    existing.mVersion = contents.version;
    existing.mGuid = contents.guid;
    existing.mAnimation = contents.animation;
    // A text without properties gives an empty list, not null, because other methods use
    // mProperties without a test.
    existing.mProperties = contents.properties ? std::move(contents.properties) : std::make_unique<CGxPropertyList>();
    existing.mEmbeddedLUTNames = std::move(contents.resolved);
    existing.NotifyChanged();
    return &existing;
}

std::unique_ptr<CGrading> CGrading::poReadDocument(const void* data, uint32_t size, IGxEmbeddedLUTStore* store) {
    // A reference is a binary record and not a text, so it is told apart before the XML reader
    // sees it.
    if (bIsLookReference(data, size)) return poReadLookReference(data);
    auto document = poCreate(kCurrentVersion);
    return poReadDocument(data, size, *document, store) ? std::move(document) : nullptr;
}

std::unique_ptr<CGrading> CGrading::poReadLookReference(const void* record) {
    const uint32_t cacheId = GxReadLookReference(record).nCacheId;
    // An id of 0 means that nothing is cached. A cached table is written out and read again, so
    // that it builds the document in the same way as a new one.
    if (CGx3DLUT cached; cacheId != 0 && cached.bShareFromCache(CGxString(cacheId))) {
        std::vector<uint8_t> binary(cached.nGetBinarySize());
        cached.WriteBinary(binary.data());
        return poCreateFromLUTData(binary.data(), uint32_t(binary.size()), "");
    }
    CGxHeapBuffer look;
    // A look that cannot be fetched gives an untouched default document, while one that is fetched
    // but cannot be converted gives null.
    if (!bReadReferencedLook(record, look)) return poCreate(kCurrentVersion);
    auto document = poCreateFromCameraLook(look.pGetData(), uint32_t(look.nGetSize()));
    // Stores the converted table under the id, so the next reference to it skips both reading and
    // conversion.
    if (document && cacheId != 0 && !document->mLUTs.bIsEmpty())
        document->mLUTs.pGetHead()->poElement->AddToCache(CGxString(cacheId));
    return document;
}

} // namespace Tinctora

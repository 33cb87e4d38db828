/*
 * Reads whole grading documents and short records that refer to a look file, then edits and saves
 * the documents that could be read. An input for ReadDocument is split at its first zero byte: the
 * block behind it goes into a Store, through which the document exchanges its embedded data.
 * DocumentSamples joins the two parts in the same way, so a saved document is a valid input again.
 * ReadReference has to put the bytes behind its fields into a real file first, because the record
 * holds only a path.
 */
#include "FuzzTarget.h"

#include "grading/Grading.h"
#include "grading/GxCameraLook.h"

#include <cstdlib>
#include <cstring>

namespace {

using namespace Tinctora;
using namespace std::literals;
using Samples = std::vector<std::string>;

struct Store : IGxEmbeddedLUTStore {
    // The pointer leads into the vector, so it holds only until the next SetBlock.
    void GetBlock(const void*& data, uint32_t& size) override { data = block.data(), size = uint32_t(block.size()); }
    // Takes ownership of the data: it is copied, then released with free, so it must come from
    // malloc or its kin.
    void SetBlock(void* data, uint32_t size) override {
        block.assign(static_cast<char*>(data), static_cast<char*>(data) + size);
        std::free(data);
    }
    std::vector<char> block;
};

/// The text, a zero byte, the block. What reads is edited too: its layers may lie in any order.
void ReadDocument(std::string_view bytes) {
    Store store;
    // Without a zero byte the store stays empty, and the reader has to cope with a document that
    // has no block.
    if (const size_t end = bytes.find('\0'); end != bytes.npos)
        store.block.assign(bytes.begin() + end + 1, bytes.end());
    const auto document = CGrading::poReadDocument(bytes.data(), uint32_t(bytes.size()), &store);
    if (!document) return;
    document->bUpgradeLoadedPreset();
    for (const double percent : {150, 80}) document->SetParameter(GxParameter::kIntensity, percent);
    document->SetParameter(GxParameter::kFeather, 1);
    document->GetSaveText(&store);
}

const std::string kCameraLook = "\0\0\0\x20"
                                "ALOK\0\0\0\0\0\0\0\x09\x3F\x80\0\0\0\0\0\0\0\x02\0\0\0\0\0\0"s +
                                std::string(48, '\1');

Samples DocumentSamples() {
    const auto document = CGrading::poCreateFromCameraLook(kCameraLook.data(), uint32_t(kCameraLook.size()));
    // GetSaveText is handed this store, so the block may be taken from it only after that call.
    Store store;
    // Without its indentation a whole colour group fits the fuzzer's limit.
    CGxString text = document->GetSaveText(&store);
    text.bReplace("  ", "");
    // An element can occur many times, so each name is searched again until no opening tag is
    // left.
    for (const char* element : {"customname", "lockedvisible", "linked", "mask"})
        while (text.nFind("<" + CGxString(element) + ">") >= 0) text.RemoveXMLElement(element);
    return {text.pcGetText() + "\0"s + std::string(store.block.begin(), store.block.end()),
            "<Tinctora><keyframe><shader><name>LUT</name></shader></keyframe><mask><name>m</name><data></data></mask>"
            "<lut><size>2</size></lut><properties></properties></Tinctora>"};
}

/// The fields of a reference up to its path, then the file that it points into.
void ReadReference(std::string_view bytes) {
    constexpr size_t kFields = offsetof(SGxLookReference, path);
    // The copy below takes exactly kFields bytes, so a shorter input is dropped. One of just that
    // length gives an empty file.
    if (bytes.size() < kFields) return;
    SGxLookReference record;
    std::memcpy(static_cast<void*>(&record), bytes.data(), kFields);
    const std::string path = fuzz::AsFile(bytes.substr(kFields));
    std::copy(path.begin(), path.end(), record.path);
    CGrading::poReadDocument(&record, SGxLookReference::kSize);
}

const fuzz::Reader kDocuments('D', ReadDocument, DocumentSamples);
const fuzz::Reader kReferences('K', ReadReference,
                               [] { return Samples{"KWLT\2\0\0\0\x50\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0"s + kCameraLook}; });

} // namespace

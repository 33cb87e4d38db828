/*
 * Loads metadata dictionaries from disk on first request and shares them through one process-wide
 * table, guarded by a mutex. Releasing drops just the table's own references: a dictionary still
 * held by a caller lives on, and the next request reads the file again.
 */
#include "MetadataDictionaries.h"

#include "HSX/Paths.h"
#include "mxf/Dictionary.h"

#include <array>
#include <mutex>

namespace MXFUtils {

namespace {

using Dictionary = MSDK::Pro::MetaMetadata::Dictionary;

constexpr const char16_t* kFileNames[] = {u"mxf_file.bin", u"mxf_file_as11.bin"};

struct LoadedDictionaries {
    std::mutex mMutex;
    std::array<std::shared_ptr<const Dictionary>, std::size(kFileNames)> mDictionaries;
};

LoadedDictionaries& GetLoaded() {
    static LoadedDictionaries loaded;
    return loaded;
}

} // namespace

std::shared_ptr<const Dictionary> GetDictionary(int variant) {
    LoadedDictionaries& loaded = GetLoaded();
    std::scoped_lock lock(loaded.mMutex);
    // `at` throws on a variant outside the table, which also keeps the plain index into kFileNames
    // below in range.
    std::shared_ptr<const Dictionary>& entry = loaded.mDictionaries.at(variant);
    if (!entry) {
        auto dictionary = std::make_shared<Dictionary>();
        const std::u16string path = HSX::DirectoryRegistry::FindDirectory("dictionaries") + kFileNames[variant];
        MSDK::Pro::MetaMetadata::Loading::BinaryLoader().load(path, *dictionary);
        // Stored only once the load has returned, so an exception leaves the entry empty and the
        // next call tries again.
        entry = std::move(dictionary);
    }
    return entry;
}

void ReleaseDictionaries() {
    LoadedDictionaries& loaded = GetLoaded();
    std::scoped_lock lock(loaded.mMutex);
    loaded.mDictionaries.fill(nullptr);
}

} // namespace MXFUtils

#pragma once

#include "HSX/File.h"
#include "HSX/Singleton.h"
#include "mxf/Forward.h"
#include "zelcore/Threads.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>

class ArriRawPictureEssenceDescriptor;
class MediaFileStatus;
class PartitionScanner;

/** What is known of files, by path, for the whole process. T is a shared pointer.
 *
 *  An entry belongs to the modification time at which it was stored. Paths are compared as they are written. Any thread
 *  may call; the table is locked only for the look-up itself, so two threads may both load what is missing, and the
 *  later one's object stays. */
template <class T>
class LookupTableMap {
public:
    virtual ~LookupTableMap() = default;

    /// Replaces what was stored for the path.
    void Insert(const std::u16string& path, T value) {
        const uint64_t time = GetModificationTime(path);
        zelcore::threads::ScopedLock lock(mMutex);
        std::swap(mEntries[path].mValue, value); // the old object dies behind the lock
        mEntries[path].mModificationTime = time;
    }
    /// Empty when nothing is stored, or when the file has changed since.
    T Find(const std::u16string& path) const {
        const uint64_t time = GetModificationTime(path);
        return Find(path, &time);
    }
    /// The same for a file that is still being written, whose time says nothing.
    T FindAnyTime(const std::u16string& path) const { return Find(path, nullptr); }

    void Erase(const std::u16string& path) {
        T value; // dies behind the lock
        zelcore::threads::ScopedLock lock(mMutex);
        const auto entry = mEntries.find(path);
        if (entry == mEntries.end()) return;
        value = std::move(entry->second.mValue);
        mEntries.erase(entry);
    }

private:
    struct Entry {
        T mValue;
        uint64_t mModificationTime = 0;
    };

    /// 0 for a file that cannot be asked.
    static uint64_t GetModificationTime(const std::u16string& path) {
        uint64_t time = 0;
        return HSX::File::GetLastModificationTime(path, time) < 0 ? 0 : time;
    }
    T Find(const std::u16string& path, const uint64_t* time) const {
        zelcore::threads::ScopedLock lock(mMutex);
        const auto entry = mEntries.find(path);
        if (entry == mEntries.end() || (time && entry->second.mModificationTime != *time)) return {};
        return entry->second.mValue;
    }

    mutable zelcore::threads::RecursiveMutex mMutex{"LookupTableMap"};
    std::map<std::u16string, Entry> mEntries;
};

/// One table of a kind for the process; it lives until the library is unloaded.
template <class Table, class T>
class FileCache : public LookupTableMap<std::shared_ptr<T>>,
                  public HSX::Singleton<Table, std::shared_ptr<Table>>,
                  public HSX::SyncronizedClass<HSX::Singleton<Table, std::shared_ptr<Table>>> {
public:
    static std::shared_ptr<Table> Instance();
};

class MediaFileStatusTable final : public FileCache<MediaFileStatusTable, MediaFileStatus> {};

namespace Zarquin {

class IndexTable;

class PartitionMetadataTable final : public FileCache<PartitionMetadataTable, MSDK::Pro::Metadata::PartitionMetadata> {
};
class ArriRawPictureEssenceDescriptorTable final
    : public FileCache<ArriRawPictureEssenceDescriptorTable, ArriRawPictureEssenceDescriptor> {};
class MetaIndexTable final : public FileCache<MetaIndexTable, IndexTable> {};
class PartitionScannerTable final : public FileCache<PartitionScannerTable, PartitionScanner> {};

} // namespace Zarquin

#pragma once

#include "HSX/FileStamp.h"
#include "HSX/Singleton.h"
#include "mxf/Forward.h"
#include "zelcore/Threads.h"

#include <map>
#include <memory>
#include <string>

class ArriRawPictureEssenceDescriptor;
class MediaFileStatus;
class PartitionScanner;

/** What is known of files, by path, for the whole process. T is a shared pointer.
 *
 *  An entry belongs to the file as it was before the object was made from it. Paths are compared as they are written.
 *  Any thread may call; the table is locked only for the look-up itself, so two threads may both load what is missing,
 *  and the later one's object stays. */
template <class T>
class LookupTableMap {
public:
    virtual ~LookupTableMap() = default;

    /// Replaces what was stored for the path. `stamp` was read before the object was made.
    void Insert(const std::u16string& path, const HSX::FileStamp& stamp, T value) {
        zelcore::threads::ScopedLock lock(mMutex);
        std::swap(mEntries[path].mValue, value); // the old object dies behind the lock
        mEntries[path].mStamp = stamp;
    }
    /// Empty when nothing is stored, or when the file has changed since.
    T Find(const std::u16string& path) const {
        const HSX::FileStamp stamp = HSX::FileStamp::Read(path);
        return Find(path, &stamp);
    }
    /// The same for a recording that goes on, and for objects that follow it.
    T FindAnyTime(const std::u16string& path) const { return Find(path, nullptr); }

    /// What was stored for the file as it was at `from` holds at `to` too.
    void Keep(const std::u16string& path, const HSX::FileStamp& from, const HSX::FileStamp& to) {
        zelcore::threads::ScopedLock lock(mMutex);
        const auto entry = mEntries.find(path);
        if (entry != mEntries.end() && entry->second.mStamp == from) entry->second.mStamp = to;
    }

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
        HSX::FileStamp mStamp;
    };

    T Find(const std::u16string& path, const HSX::FileStamp* stamp) const {
        zelcore::threads::ScopedLock lock(mMutex);
        const auto entry = mEntries.find(path);
        if (entry == mEntries.end() || (stamp && entry->second.mStamp != *stamp)) return {};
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
class WalkedUnitsTable final : public FileCache<WalkedUnitsTable, MSDK::Pro::MXFIO::WalkedUnits> {};
/// The packages whose essence a file holds, also of files that no clip has opened.
class LinkedPackageTable final : public FileCache<LinkedPackageTable, const std::u16string> {};

/// Takes a path out of all tables: another file lies there now.
void ForgetFile(const std::u16string& path);
/// The file looks different from outside, and has the same content.
void KeepFile(const std::u16string& path, const HSX::FileStamp& from, const HSX::FileStamp& to);

} // namespace Zarquin

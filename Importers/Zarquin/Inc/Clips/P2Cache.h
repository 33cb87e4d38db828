#pragma once

#include "Clips/P2CardStructure.h"
#include "zelcore/Threads.h"

#include <map>
#include <optional>
#include <string>

namespace Zarquin {

/** What was read from files or folders of P2 cards, for the whole process. It holds for as long as the modification
 *  time of the file stays the same. Any thread may call. */
template <class Value>
class P2Cache {
public:
    std::optional<Value> Find(const std::u16string& path, uint64_t modificationTime) const {
        zelcore::threads::ScopedLock lock(P2CacheMutex());
        const auto entry = mEntries.find(path);
        if (entry == mEntries.end() || entry->second.mModificationTime != modificationTime) return std::nullopt;
        return entry->second.mValue;
    }
    void Store(const std::u16string& path, uint64_t modificationTime, Value value) {
        zelcore::threads::ScopedLock lock(P2CacheMutex());
        mEntries[path] = {modificationTime, std::move(value)};
    }

private:
    struct Entry {
        uint64_t mModificationTime = 0;
        Value mValue;
    };
    std::map<std::u16string, Entry> mEntries;
};

} // namespace Zarquin

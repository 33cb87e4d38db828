#pragma once

#include "foundation/GxSortedSearch.h"

#include <cstdint>
#include <vector>

template <class T>
class CGxSparseArray;

/** Plain 64-bit values under signed 64-bit keys, in ascending order of the keys. The value 0 stands for "absent".
 *
 *  An empty array holds no memory. Setting throws std::bad_alloc when memory runs out. Not for concurrent use. */
template <>
class CGxSparseArray<void> {
public:
    using ESearchMode = EGxSearchMode;

    struct SEntry {
        int64_t nKey;
        uint64_t nValue;
    };

    virtual ~CGxSparseArray() = default;

    uint32_t nGetCount() const { return uint32_t(mEntries.size()); }
    const SEntry& oGetEntry(uint32_t position) const { return mEntries.at(position); }
    auto begin() const { return mEntries.begin(); }
    auto end() const { return mEntries.end(); }

    /// 0 when `key` is absent.
    uint64_t nGet(int64_t key) const;

    /// Sets or replaces the value of `key`; the value 0 removes the key. Always true.
    bool bSet(int64_t key, uint64_t value);

    /// The position that `mode` asks for, or -1.
    static int nSearchKey(int64_t key, const SEntry* entries, uint32_t count, ESearchMode mode);

private:
    std::vector<SEntry> mEntries;
};

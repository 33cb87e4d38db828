#include "foundation/GxSparseArray.h"

int CGxSparseArray<void>::nSearchKey(int64_t key, const SEntry* entries, uint32_t count, ESearchMode mode) {
    return nGxSearchSorted(key, entries, count, mode, &SEntry::nKey);
}

uint64_t CGxSparseArray<void>::nGet(int64_t key) const {
    const int position = nSearchKey(key, mEntries.data(), nGetCount(), ESearchMode::kEqual);
    return position < 0 ? 0 : mEntries[position].nValue;
}

bool CGxSparseArray<void>::bSet(int64_t key, uint64_t value) {
    const auto entry = mEntries.begin() + nGxLowerBound(key, mEntries.data(), nGetCount(), &SEntry::nKey);
    if (entry == mEntries.end() || entry->nKey != key) {
        if (value != 0) mEntries.insert(entry, {key, value});
    } else if (value != 0) {
        entry->nValue = value;
    } else {
        mEntries.erase(entry);
    }
    return true;
}

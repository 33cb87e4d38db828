/*
 * Presents part of another store as a store of its own, by shifting positions and cutting blocks
 * at the range's end.
 */
#include "component_layer/KUBSubRangeDataStore.h"

#include <algorithm>

namespace KUB_T_MT {

SharedDataBlock DataStoreRange::GetBlock(U64 position) const {
    // Compared before the start is added, which could wrap.
    if (start >= end || position >= end - start) return {};
    SharedDataBlock block = store.GetBlock(start + position);
    // The store's block may run past the range. With start 10, end 30 and position 5 it is read
    // from 15 on, and a block of 100 bytes is cut to 15.
    block.size = std::min<U64>(block.size, end - start - position);
    return block;
}

// For a store of 20 bytes, the range 10 to 30 ends at 20, while 25 to 30 becomes 25 to 25 and is
// empty, so GetSize cannot wrap.
KUBSizedSubRangeDataStore::KUBSizedSubRangeDataStore(const CKUBSizedDataStore& store, U64 start, U64 end)
    : mRange{CKUBDataStore(store.GetHandle()), start, std::max(start, std::min(end, store.GetSize()))} {}

} // namespace KUB_T_MT

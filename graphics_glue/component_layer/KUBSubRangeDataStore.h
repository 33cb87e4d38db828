#pragma once

#include "component_layer/KUBDataStore.h"

namespace KUB_T_MT {

/// The bytes from `start` up to `end` of another store.
struct DataStoreRange {
    CKUBDataStore store;
    U64 start;
    U64 end;

    SharedDataBlock GetBlock(U64 position) const;
};

class KUBSubRangeDataStore : public KUBDataStoreImpl {
public:
    KUBSubRangeDataStore(const CKUBDataStore& store, U64 start, U64 end) : mRange{store, start, end} {}

    SharedDataBlock GetBlock(U64 position) override { return mRange.GetBlock(position); }

private:
    const DataStoreRange mRange;
};

class KUBSizedSubRangeDataStore : public KUBSizedDataStoreImpl {
public:
    /// The range ends with the store at the latest, and never before its start.
    KUBSizedSubRangeDataStore(const CKUBSizedDataStore& store, U64 start, U64 end);

    SharedDataBlock GetBlock(U64 position) override { return mRange.GetBlock(position); }
    U64 GetSize() override { return mRange.end - mRange.start; }

private:
    const DataStoreRange mRange;
};

} // namespace KUB_T_MT

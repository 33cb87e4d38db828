#pragma once

#include "component_layer/KUBDataStore.h"

namespace KUB_T_MT {

/// A store of one block, to which it holds a reference of its own.
class KUBDataBlockStore : public KUBDataStoreImpl {
public:
    explicit KUBDataBlockStore(const SharedDataBlock& block) : mBlock(block) { mBlock.AddRef(); }
    KUBDataBlockStore(const KUBDataBlockStore&) = delete;
    ~KUBDataBlockStore() override { mBlock.Release(); }

    SharedDataBlock GetBlock(U64 position) override {
        if (position >= mBlock.size) return {};
        mBlock.AddRef();
        return {mBlock.owner, mBlock.reference, static_cast<const Byte*>(mBlock.data) + position,
                mBlock.size - position};
    }

private:
    const SharedDataBlock mBlock;
};

} // namespace KUB_T_MT

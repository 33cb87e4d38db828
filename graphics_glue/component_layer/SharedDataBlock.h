#pragma once

#include "component_layer/References.h"

namespace KUB_T_MT {

/// Bytes that stay valid while a reference is held through `reference(owner, add)`. A copy takes none.
struct SharedDataBlock {
    /// The owner of what a store answers past its end.
    static constexpr Word kNoOwner = ~Word(0);

    Word owner = kNoOwner;
    BlockRefProc reference = nullptr;
    BlockAddress data = nullptr;
    Size size = 0;

    void AddRef() const {
        if (owner && reference) reference(owner, 1);
    }
    void Release() const {
        if (owner && reference) reference(owner, 0);
    }
};

using ReleaseDataProc = void (*)(Word context, BlockAddress data);

/// With one reference, the caller's. `release` runs when the last one is dropped, on whichever thread.
SharedDataBlock MakeSharedDataBlock(BlockAddress data, Size size, Word context, ReleaseDataProc release);
void SharedDataBlockRefProc(Word block, Flag add);

} // namespace KUB_T_MT

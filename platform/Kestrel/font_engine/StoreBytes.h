#pragma once

#include "Kestrel/component_layer/Objects.h"

#include <span>
#include <vector>

namespace kestrel {

/// All bytes of a client's data store, in one piece: its only block where it lies, or several gathered.
class StoreBytes {
public:
    /// Fails for a container that is no data store, and with the store's own error.
    explicit StoreBytes(Container& store);

    std::span<const Byte> Get() const { return mGathered.empty() ? mFirst.bytes : mGathered; }

private:
    /// Holds the reference that a block comes with.
    struct Block {
        Block(Container& store, U64 position);
        Block(const Block&) = delete;
        ~Block();

        Word owner = 0;
        BlockRefProc reference = nullptr;
        std::span<const Byte> bytes;
    };

    const Kept<Container> mStore;
    const Block mFirst;
    std::vector<Byte> mGathered;
};

} // namespace kestrel

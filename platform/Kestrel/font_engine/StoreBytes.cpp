/*
 * Reads the whole of a client's data store through its block method, asking at one position after
 * another until an empty block comes.
 */
#include "Kestrel/font_engine/StoreBytes.h"

#include "Kestrel/component_layer/Registry.h"
#include "Kestrel/interfaces/KUBDataStoreInterface.h"

namespace kestrel {
namespace {

[[noreturn]] void ThrowClientError(Error error) {
    // Keeps the error readable after the caller's reference is dropped, and lets go of it as the
    // throw unwinds.
    const Kept<ErrorObject> kept(*error);
    error->Release();
    if (error->component->text == kCoreErrorComponent && error->id == kOutOfMemoryCoreError) throw std::bad_alloc();
    throw Failure(error->message->text);
}

} // namespace

StoreBytes::Block::Block(Container& store, U64 position) {
    const auto getBlock = FindMethod(store, KUBDataStoreInterface::GetBlock);
    if (!getBlock) throw Failure("not a data store");
    BlockAddress data = nullptr;
    Size size = 0;
    if (const Error error = getBlock(&owner, &reference, &data, &size, &store, &position)) ThrowClientError(error);
    if (data) bytes = {static_cast<const Byte*>(data), size};
}

StoreBytes::Block::~Block() {
    if (owner && reference) reference(owner, 0);
}

StoreBytes::StoreBytes(Container& store) : mStore(store), mFirst(store, 0) {
    while (!Get().empty()) {
        const Block next(store, Get().size());
        if (next.bytes.empty()) break;
        // Copies only once a second block has come, so a store that answers with a single block is
        // not copied. After a first block of 4096 bytes, the next is asked for at position 4096.
        if (mGathered.empty()) mGathered.assign(mFirst.bytes.begin(), mFirst.bytes.end());
        mGathered.insert(mGathered.end(), next.bytes.begin(), next.bytes.end());
    }
}

} // namespace kestrel

/*
 * Ties blocks from a device's memory manager to shared pointers, and shares loaded blocks through
 * the device's asset cache. The allocators go through one template, which hands a block back when
 * its last holder lets go. The loaders ask the cache first; on a miss they allocate, fill host
 * memory, upload it through the queue and insert the result. Colour parameters take the same path,
 * under an identity derived from their bytes.
 */
#include "Zorvik/DeviceMemory.h"

#include "zelcore/ResultCodes.h"

#include <cstring>
#include <vector>

namespace ZV {
namespace {

using zelcore::utility::Guid;

// Shape is deduced from the member function and from the arguments alike, so callers must pass
// exactly the declared types; an int in place of the uint64_t size would not compile.
template <class Block, class... Shape>
std::shared_ptr<Block> Share(const DeviceRef& device, Block* (MemoryManager::*allocate)(Shape...), Shape... shape) {
    const std::shared_ptr<MemoryManager> memory = device->GetMemoryManager();
    Block* const block = memory ? (*memory.*allocate)(shape...) : nullptr;
    if (!block) return {};
    return {block, [memory](Block* unused) { memory->Free(unused); }};
}

} // namespace

std::shared_ptr<void> AllocateDeviceMemory(const DeviceRef& device, uint64_t size, uint32_t flags) {
    return Share(device, &MemoryManager::Allocate, size, flags);
}

std::shared_ptr<TextureImpl> AllocateDeviceMemory2D(const DeviceRef& device, int width, int height,
                                                    zelmediatypes::PixelFormat format, uint32_t flags) {
    return Share(device, &MemoryManager::Allocate2D, width, height, format, flags);
}

std::shared_ptr<TextureImpl> AllocateDeviceMemory3D(const DeviceRef& device, int width, int height, int depth,
                                                    zelmediatypes::PixelFormat format, uint32_t flags) {
    return Share(device, &MemoryManager::Allocate3D, width, height, depth, format, flags);
}

int32_t LoadDeviceMemory(const DeviceRef& device, const FillMemory& fill, std::shared_ptr<void>& block, uint64_t size,
                         AssetType type, const Guid& identity, const AllocateMemory& allocate) {
    uint64_t cachedSize = 0;
    block = device->GetAssetCache().Find(identity, cachedSize, type);
    // A cached block of another size counts as a miss, since kernels would read past its end or
    // find other content.
    if (block && cachedSize == size) return host::kNoError;

    block.reset();
    std::shared_ptr<void> fresh = allocate(device, size);
    if (!fresh) return host::kNoBuffer;
    std::vector<std::byte> content(size);
    fill(content.data(), size);
    // Write returns once the bytes have been moved, so the host's copy may die with this function.
    // Inserting only after it succeeds keeps a block without content out of the cache.
    if (const int32_t result = device->GetQueue()->Write(content.data(), fresh.get(), 0, size); result < 0)
        return result;
    device->GetAssetCache().Insert(identity, fresh, size, {});
    block = std::move(fresh);
    return host::kNoError;
}

int32_t LoadDeviceMemory(const DeviceRef& device, const FillMemory& fill, std::shared_ptr<void>& block, uint64_t size,
                         AssetType type, const Guid& identity) {
    const auto allocate = [](const DeviceRef& on, uint64_t bytes) { return AllocateDeviceMemory(on, bytes); };
    return LoadDeviceMemory(device, fill, block, size, type, identity, allocate);
}

int32_t CopyColorParams(const DeviceRef& device, uint64_t, const std::shared_ptr<ColorConvertParams>& params,
                        const Guid& identity, std::shared_ptr<void>& block) {
    block.reset();
    if (!params) return host::kOperationFailed;
    // A caller without an identity for its parameters must not get another's.
    zelcore::utility::HashValueMixerState hash;
    UpdateHashState(hash, &identity, sizeof(identity));
    // With the bytes in the hash too, changed values under an unchanged identity lead to a new
    // block instead of the cached one.
    UpdateHashState(hash, params.get(), sizeof(*params));
    const auto fill = [&](void* memory, uint64_t size) { std::memcpy(memory, params.get(), size); };
    return LoadDeviceMemory(device, fill, block, sizeof(*params), kAssetParameters, GetHashResult(hash));
}

} // namespace ZV

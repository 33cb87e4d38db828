#pragma once

#include "Zorvik/ColorConvertParams.h"
#include "Zorvik/Device.h"

#include <functional>

namespace ZV {

// Blocks from a device's memory manager; empty after a failure. The last holder hands a block back, and until then it
// keeps the manager alive.
std::shared_ptr<void> AllocateDeviceMemory(const DeviceRef& device, uint64_t size, uint32_t flags = 0);
std::shared_ptr<TextureImpl> AllocateDeviceMemory2D(const DeviceRef& device, int width, int height,
                                                    zelmediatypes::PixelFormat format, uint32_t flags);
std::shared_ptr<TextureImpl> AllocateDeviceMemory3D(const DeviceRef& device, int width, int height, int depth,
                                                    zelmediatypes::PixelFormat format, uint32_t flags);

using FillMemory = std::function<void(void* memory, uint64_t size)>;
using AllocateMemory = std::function<std::shared_ptr<void>(const DeviceRef& device, uint64_t size)>;

/** The device's cached block of that identity; else a new one, with what `fill` writes into memory of the host, which
 *  is cached then. On failure `block` is empty. */
int32_t LoadDeviceMemory(const DeviceRef& device, const FillMemory& fill, std::shared_ptr<void>& block, uint64_t size,
                         AssetType type, const zelcore::utility::Guid& identity, const AllocateMemory& allocate);
/// The same with `AllocateDeviceMemory`.
int32_t LoadDeviceMemory(const DeviceRef& device, const FillMemory& fill, std::shared_ptr<void>& block, uint64_t size,
                         AssetType type, const zelcore::utility::Guid& identity);

/** A cached block with the bytes of `params`, which kernels get as an argument. `global` is where a CUDA module would
 *  want them too; no device that is opened here has one. Fails without parameters. */
int32_t CopyColorParams(const DeviceRef& device, uint64_t global, const std::shared_ptr<ColorConvertParams>& params,
                        const zelcore::utility::Guid& identity, std::shared_ptr<void>& block);

} // namespace ZV

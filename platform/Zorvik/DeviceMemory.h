#pragma once

#include "zelmediatypes/PixelFormat.h"

#include <cstddef>
#include <cstdint>
#include <memory>

/** Blocks from a device's memory manager; empty after a failure. The last holder hands a block back, and until then it
 *  keeps the manager alive. */
namespace ZV {

class Device;
class TextureImpl;

std::shared_ptr<void> AllocateDeviceMemory(const std::shared_ptr<Device>& device, size_t bytes, uint32_t flags = 0);
std::shared_ptr<TextureImpl> AllocateDeviceMemory2D(const std::shared_ptr<Device>& device, int width, int height,
                                                    zelmediatypes::PixelFormat format, uint32_t flags);
std::shared_ptr<TextureImpl> AllocateDeviceMemory3D(const std::shared_ptr<Device>& device, int width, int height,
                                                    int depth, zelmediatypes::PixelFormat format, uint32_t flags);

} // namespace ZV

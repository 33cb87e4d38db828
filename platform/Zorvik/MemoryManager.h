#pragma once

#include "Zorvik/DeviceQueue.h"
#include "zelmediatypes/PixelFormat.h"

namespace ZV {

// The formats of a device's frames and images: R, G, B, A, the top row first.
constexpr zelmediatypes::PixelFormat kFloatPixels = 0x0008011A41444340;       ///< "@CDA"
constexpr zelmediatypes::PixelFormat kOpaqueFloatPixels = 0x0008031A58444340; ///< "@CDX"
constexpr zelmediatypes::PixelFormat kHalfPixels = 0x0008011661444340;        ///< "@CDa"
constexpr zelmediatypes::PixelFormat kOpaqueHalfPixels = 0x0008031678444340;  ///< "@CDx"

/// 16 or 8 for those four, 0 for every other format.
constexpr uint32_t GetDeviceBytesPerPixel(zelmediatypes::PixelFormat format) {
    if (format == kFloatPixels || format == kOpaqueFloatPixels) return 16;
    return format == kHalfPixels || format == kOpaqueHalfPixels ? 8 : 0;
}

/** A device's memory. What is freed may be handed out again at once, since the one queue keeps its work in order. */
class MemoryManager {
public:
    /// What the host does with a mappable block. Only a hint.
    enum Flags : uint32_t { kHostReads = 0, kHostWrites = 2 };

    virtual ~MemoryManager();

    // The content is undefined. Null on failure.
    virtual void* Allocate(uint64_t size, uint32_t flags) = 0;
    virtual void* AllocateMappable(uint64_t size, uint32_t flags) = 0;
    virtual TextureImpl* Allocate2D(int width, int height, zelmediatypes::PixelFormat format, uint32_t flags) = 0;
    virtual TextureImpl* Allocate3D(int width, int height, int depth, zelmediatypes::PixelFormat format,
                                    uint32_t flags) = 0;

    /// Of any of the four. Work that was asked for before is not disturbed. Answers `lastUse`, which may be empty.
    virtual CompletionEvent Free(void* block, CompletionEvent lastUse = {}) = 0;

    /// The first `size` bytes of a mappable block, once the queue has done its work. Null on failure.
    virtual void* Map(void* block, uint64_t size) = 0;
    virtual int32_t Unmap(void* block, void* mapping) = 0;
};

} // namespace ZV

/*
 * Allocates pixel memory and counts the references to the pictures that own it. `AllocatePicture`
 * works out the size and leaves the rest to `AllocateBytes`; `NewQPix` moves the result to the
 * heap and returns the address of its `self` field, which the other functions follow back to the
 * object. The count is atomic and the picture constant once built, so that threads can share a
 * handle.
 */
#include "host/QPix.h"

#include "zelcore/Memory.h"
#include "zelmediatypes/PlaneLayout.h"

#include <atomic>

/** A handle is the address of `self`, so that it leads to the picture like every pointer to a pointer. */
struct QPix {
    explicit QPix(host::Picture content) : picture(std::move(content)) {}

    QPix* self = this;
    std::atomic<uint32_t> references{1};
    const host::Picture picture;
};

namespace host {
namespace {

/** Converters write whole vectors, also at the end of the last row. */
constexpr uint64_t kSpareBytes = 64;

std::shared_ptr<uint8_t> AllocatePixels(uint64_t bytes, uint32_t alignment) {
    auto memory = zelcore::allocator::RecycledMemory::Create(bytes + kSpareBytes + alignment);
    const auto address = reinterpret_cast<uintptr_t>(memory->GetData());
    // Rounds up to a multiple of `alignment`, which the mask requires to be a power of two:
    // address 0x1010 with alignment 64 becomes 0x1040, 48 bytes further. The shift is smaller than
    // `alignment`, so content and spare bytes still fit behind it.
    const uintptr_t aligned = (address + alignment - 1) & ~static_cast<uintptr_t>(alignment - 1);
    uint8_t* pixels = memory->GetData() + (aligned - address);
    // Points at the aligned byte but owns the whole block.
    return {std::move(memory), pixels};
}

bool IsSide(int32_t length) { return length >= 1 && length <= kMaximumPictureSide; }

} // namespace

Picture AllocatePicture(zelmediatypes::PixelFormat format, int32_t width, int32_t height, uint32_t alignment) {
    if (!IsSide(width) || !IsSide(height)) return {};
    const uint64_t bytes = zelmediatypes::PixelFormatSize(format, width, height);
    if (bytes == 0) return {};
    Picture picture = AllocateBytes(format, width, height, bytes, alignment);
    picture.rowBytes = zelmediatypes::GetPlaneLayout(static_cast<uint32_t>(format >> 32), width, height).rowBytes[0];
    return picture;
}

Picture AllocateBytes(zelmediatypes::PixelFormat format, int32_t width, int32_t height, uint64_t bytes,
                      uint32_t alignment) {
    Picture picture;
    picture.pixels = AllocatePixels(bytes, alignment);
    picture.byteSize = bytes;
    picture.bounds = {0, 0, width, height};
    picture.pixelFormat = format;
    return picture;
}

QPixHandle NewQPix(Picture picture) { return &(new QPix(std::move(picture)))->self; }

QPixHandle RetainQPix(QPixHandle handle) {
    // Relaxed order is enough, as the caller's own reference already keeps the object alive.
    if (handle) (*handle)->references.fetch_add(1, std::memory_order_relaxed);
    return handle;
}

void DisposeQPix(QPixHandle handle) {
    // This order makes whatever other threads did before giving back their references happen
    // before the delete.
    if (handle && (*handle)->references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete *handle;
}

const Picture& GetPicture(QPixHandle handle) { return (*handle)->picture; }

} // namespace host

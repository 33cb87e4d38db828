/*
 * Keeps a picture of three or four bytes per pixel in a shared buffer, and allocates, crops,
 * flips, copies and rotates it. Pixels are reached through a table of row pointers, which is
 * derived from the memory, the data offset, the stride and the row direction, so a change to one
 * of these has to be followed by UpdateRowPointers. Allocation goes through bProvideMemory, which
 * spares the memory of other holders, and then bSetLayout. Cropping and flipping only change how
 * the memory is looked at, while the copying methods go through bCopyInto.
 */
#include "frame_buffers/GxSimpleFrameBuffer.h"

#include "frame_buffers/PixelMemory.h"
#include "frame_buffers/PixelRuns.h"
#include "pixel_kernels/MemoryKernels.h"
#include "pixel_kernels/PixelFunctions.h"
#include "zelmediatypes/ColorSpace.h"

#include <algorithm>
#include <bit>
#include <cstring>

using Tinctora::CGxRef;
using Tinctora::CGxSharedBuffer;

namespace {

// Rounds a row up to a multiple of four bytes: 5 pixels of 3 bytes take 15, so the stride is 16.
// It counts in 64 bits so that a huge width can't wrap before IsPossible compares it.
uint64_t StrideFor(uint32_t width, uint32_t bytesPerPixel) {
    return (uint64_t{width} * bytesPerPixel + 3) & ~uint64_t{3};
}

/// Rectangles must be able to name every pixel.
bool IsPossible(uint32_t width, uint32_t height, uint32_t bytesPerPixel) {
    return (bytesPerPixel == 3 || bytesPerPixel == 4) && StrideFor(width, bytesPerPixel) <= UINT32_MAX &&
           height <= INT32_MAX;
}

/// False when it had to be changed.
bool LimitToLegalGamut(uint8_t* pixel) {
    // The kernel works on 0 to 1 with a fourth value, which is fixed at 1 here and not written
    // back. Adding 0.5 rounds to the nearest byte, so 0.5 becomes 128.
    float rgba[] = {pixel[0] / 255.0f, pixel[1] / 255.0f, pixel[2] / 255.0f, 1.0f};
    if (bGxLimitToLegalGamut(rgba)) return true;
    for (int i = 0; i < 3; ++i) pixel[i] = uint8_t(std::clamp(rgba[i], 0.0f, 1.0f) * 255 + 0.5f);
    return false;
}

} // namespace

CGxSimpleFrameBuffer::CGxSimpleFrameBuffer(bool doubleResolution) : bDoubleResolution(doubleResolution) {
    AddClassId<CGxSimpleFrameBuffer>();
    mPixels.memory = CGxRef<CGxSharedBuffer>::Adopt(new CGxSharedBuffer());
}

// Wraps the given buffer without copying pixels. If the layout is impossible or doesn't fit into
// the buffer, no layout is set, so the object exists without a picture.
CGxSimpleFrameBuffer::CGxSimpleFrameBuffer(CGxSharedBuffer* buffer, uint32_t width, uint32_t height,
                                           uint32_t bytesPerPixel, bool bottomUp) {
    AddClassId<CGxSimpleFrameBuffer>();
    mPixels.memory = CGxRef<CGxSharedBuffer>::Share(buffer);
    mBottomUp = bottomUp;
    if (IsPossible(width, height, bytesPerPixel) &&
        bGxPictureFits(*buffer, 0, uint64_t{width} * bytesPerPixel, StrideFor(width, bytesPerPixel), height))
        bSetLayout(width, height, bytesPerPixel);
}

CGxSimpleFrameBuffer::~CGxSimpleFrameBuffer() = default;

std::unique_ptr<CGxSimpleFrameBuffer> CGxSimpleFrameBuffer::poCreate(uint32_t width, uint32_t height,
                                                                     uint32_t bytesPerPixel, bool bottomUp) {
    auto buffer = std::make_unique<CGxSimpleFrameBuffer>();
    return buffer->bAllocate(width, height, bytesPerPixel, bottomUp) ? std::move(buffer) : nullptr;
}

std::unique_ptr<CGxFrameBuffer> CGxSimpleFrameBuffer::poCreateCompatible(uint32_t width, uint32_t height,
                                                                         uint32_t bytesPerPixel, bool bottomUp) const {
    return poCreate(width, height, bytesPerPixel, bottomUp);
}

// bCopyInto moves the bytes as they stand and tells the target nothing about their channel order,
// so the order has to be set on the clone afterwards.
std::unique_ptr<CGxFrameBuffer> CGxSimpleFrameBuffer::poClone() const {
    auto clone = std::make_unique<CGxSimpleFrameBuffer>(bDoubleResolution);
    if (!bCopyInto(clone.get(), mPixels.bytesPerPixel, 0)) return nullptr;
    clone->mChannelOrder = mChannelOrder;
    clone->oProperties.Merge(oProperties, true);
    return clone;
}

// Keeps the present layout and memory where it can, and does not clear the pixels. A failure
// leaves an empty picture, not the former one.
bool CGxSimpleFrameBuffer::bAllocate(uint32_t width, uint32_t height, uint32_t bytesPerPixel, bool bottomUp,
                                     uint64_t minBufferSize, const VmSDKGuid*) {
    mPixels.dataOffset = 0;
    mBottomUp = bottomUp;
    const bool isSameLayout = width == mPixels.width && height == mPixels.height &&
                              bytesPerPixel == mPixels.bytesPerPixel && minBufferSize <= nGetBufferSize();
    // After a crop, the same layout has a wider stride than its width tells.
    const uint64_t stride = isSameLayout ? mPixels.stride : StrideFor(width, bytesPerPixel);
    if ((!isSameLayout && !IsPossible(width, height, bytesPerPixel)) ||
        !bProvideMemory(std::max(stride * height, minBufferSize))) {
        MakeEmpty();
        return false;
    }
    if (!isSameLayout) return bSetLayout(width, height, bytesPerPixel);
    // The rows are needed anew even for the same layout, since the memory, the offset or the
    // direction may have changed.
    UpdateRowPointers();
    return true;
}

// Makes sure of `bytes` bytes from offset 0. Memory that already satisfies this is used as it is,
// even when shared. Otherwise shared memory that the buffer owns is exchanged for a new one, and
// the rest is changed in place.
bool CGxSimpleFrameBuffer::bProvideMemory(uint64_t bytes) {
    CGxSharedBuffer& memory = *mPixels.memory;
    const bool isLargeEnough = memory.nGetCapacity() >= bytes;
    if (isLargeEnough && memory.nGetDataOffset() == 0) return true;

    // Other holders' rows point into the memory, which therefore must neither move nor go.
    if (memory.nGetRefCount() > 1 && memory.bOwnsMemory()) {
        CGxRef<CGxSharedBuffer> own = GxAllocatePixelMemory(std::max<uint64_t>(bytes, 1));
        if (!own) return false;
        mPixels.memory = std::move(own);
        return true;
    }
    // The offset is about to become 0, so the size grows by it to reach the same end: 100 bytes at
    // offset 20 become 120. This has to happen while the offset can still be read.
    if (memory.nGetSize() != 0) memory.SetSize(memory.nGetSize() + memory.nGetDataOffset());
    memory.SetDataOffset(0);
    return isLargeEnough || memory.bSetCapacity(bytes, false);
}

// The caller must have checked the layout with IsPossible, or know that it is smaller than a
// checked one, since the stride is cut to 32 bits. The row table is resized first because only
// that can fail.
bool CGxSimpleFrameBuffer::bSetLayout(uint32_t width, uint32_t height, uint32_t bytesPerPixel) {
    if (!bGxResizeRowTable(mPixels.rows, height)) {
        MakeEmpty();
        return false;
    }
    mPixels.width = width;
    mPixels.height = height;
    mPixels.bytesPerPixel = bytesPerPixel;
    mPixels.stride = uint32_t(StrideFor(width, bytesPerPixel));
    UpdateRowPointers();
    return true;
}

// Keeps the memory and resets the rest, so that mPixels.memory stays usable for the next
// allocation.
void CGxSimpleFrameBuffer::MakeEmpty() {
    Pixels none;
    none.memory = mPixels.memory;
    mPixels = std::move(none);
}

void CGxSimpleFrameBuffer::UpdateRowPointers() {
    GxFillRowTable(mPixels.rows, static_cast<uint8_t*>(pvGetWritableData()), mPixels.stride, mBottomUp);
}

// Without memory the result is null, whatever the offset; adding the offset to null would look
// like a valid address.
const void* CGxSimpleFrameBuffer::pvGetData() const {
    return mPixels.memory->pGetData() ? mPixels.memory->pGetData() + mPixels.dataOffset : nullptr;
}

void* CGxSimpleFrameBuffer::pvGetWritableData() { return const_cast<void*>(pvGetData()); }

uint64_t CGxSimpleFrameBuffer::nGetBufferSize() const { return mPixels.memory->nGetCapacity(); }

void CGxSimpleFrameBuffer::SetDataOffset(uint64_t offset) {
    if (offset == mPixels.dataOffset) return;
    mPixels.dataOffset = offset;
    UpdateRowPointers();
}

void CGxSimpleFrameBuffer::AlignForFile(CGxFile* file) { mPixels.memory->AlignForFile(*file); }

// Moves no pixels. The stride stays that of the uncropped row, and the memory around the kept part
// remains allocated.
bool CGxSimpleFrameBuffer::bCrop(const CGxRect& rect) {
    if (mPixels.width == 0 || mPixels.height == 0) return false;
    const CGxRect kept = CropRectangle(rect, mPixels.width, mPixels.height);
    mPixels.width = kept.nGetWidth();
    mPixels.height = kept.nGetHeight();
    mPixels.dataOffset += uint64_t(kept.top) * mPixels.stride + uint64_t(kept.left) * mPixels.bytesPerPixel;
    mPixels.rows.resize(mPixels.height);
    UpdateRowPointers();
    return true;
}

void CGxSimpleFrameBuffer::FlipVertically() {
    mBottomUp = !mBottomUp;
    UpdateRowPointers();
}

void CGxSimpleFrameBuffer::Swap(CGxSimpleFrameBuffer& other) {
    SwapBase(other);
    // The row pointers travel together with the memory they point into, so they need no update.
    std::swap(mPixels, other.mPixels);
    std::swap(bDoubleResolution, other.bDoubleResolution);
    std::swap(poHighDensityCompanion, other.poHighDensityCompanion);
}

// The position must lie inside the picture. An empty picture gives four zeros and false. With
// three bytes per pixel the top byte of `color` stays 0, so the alpha is 0 as well.
bool CGxSimpleFrameBuffer::bGetPixel(uint32_t x, uint32_t y, uint8_t* r, uint8_t* g, uint8_t* b, uint8_t* a) const {
    const bool hasPixels = mPixels.width > 0 && mPixels.height > 0;
    uint32_t color = 0;
    if (hasPixels) std::memcpy(&color, mPixels.rows[y] + size_t{x} * mPixels.bytesPerPixel, mPixels.bytesPerPixel);
    ConvertColorToChannelOrder(color);
    *r = uint8_t(color);
    *g = uint8_t(color >> 8);
    *b = uint8_t(color >> 16);
    *a = uint8_t(color >> 24);
    return hasPixels;
}

void CGxSimpleFrameBuffer::ConvertColorToChannelOrder(uint32_t& color) const {
    // Swaps the first and third byte and keeps the top one: 0x11223344 becomes 0x44332211, then
    // 0x11443322. Doing it twice restores the colour, so it serves both directions.
    if (mChannelOrder != GxFormat::kOrderRGB) color = std::rotr(__builtin_bswap32(color), 8);
}

void CGxSimpleFrameBuffer::ConvertChannelOrder(uint32_t order) {
    if (order == mChannelOrder) return;
    const auto convert = bHasAlpha() ? GxConvertChannelOrder32 : GxConvertChannelOrder24;
    for (uint8_t* row : mPixels.rows) convert(row, order, row, mChannelOrder, mPixels.width);
    mChannelOrder = order;
}

bool CGxSimpleFrameBuffer::bLimitToLegalGamut() {
    bool wasLegal = true;
    // The result is gathered with &=, which does not stop at the first illegal pixel, so all of
    // them get limited.
    for (uint8_t* row : mPixels.rows)
        for (size_t x = 0; x < mPixels.width; ++x) wasLegal &= LimitToLegalGamut(row + x * mPixels.bytesPerPixel);
    return wasLegal;
}

void CGxSimpleFrameBuffer::SetAlpha(uint8_t alpha) {
    if (!bHasAlpha()) return;
    for (uint8_t* row : mPixels.rows)
        for (size_t x = 0, width = mPixels.width; x < width; ++x) row[4 * x + 3] = alpha;
}

// Packs the pixels to three bytes, in place if that can't disturb others, else into new memory. If
// that can't be had, the picture stays as it was.
void CGxSimpleFrameBuffer::StripAlpha() {
    if (!bHasAlpha()) return;
    const auto* const from = static_cast<const uint8_t*>(pvGetData());
    const uint64_t stride = StrideFor(mPixels.width, 3);
    // What lies between the rows may belong to another holder's picture.
    const bool isAlone = mPixels.memory->bOwnsMemory() && mPixels.memory->nGetRefCount() == 1;
    CGxRef<CGxSharedBuffer> own;
    // Widths of 1 to 3 have the same stride with three and four bytes, such as 12 for 3 pixels.
    // Their rows then stay where they are, and nothing between them is touched.
    if (from && !isAlone && stride != mPixels.stride) {
        own = GxAllocatePixelMemory(std::max<uint64_t>(stride * mPixels.height, 1));
        if (!own) return;
    }

    // In memory order, so that no row is written over before it is read.
    uint8_t* const to = own ? own->pGetData() : static_cast<uint8_t*>(pvGetWritableData());
    // Writing never overtakes reading: with 10 pixels, row 1 is read from byte 40 and written to
    // byte 32.
    for (uint64_t row = 0; row < mPixels.height; ++row)
        GxCopyPixelRun(to + row * stride, 3, from + row * mPixels.stride, 4, mPixels.width, 0);
    // `from` points into the old memory, which must therefore be held until the copy is done.
    if (own) {
        mPixels.memory = std::move(own);
        mPixels.dataOffset = 0;
    }
    bSetLayout(mPixels.width, mPixels.height, 3);
}

bool CGxSimpleFrameBuffer::bCopyInto(CGxFrameBuffer* target, uint32_t bytesPerPixel, uint8_t alpha) const {
    // Allocating would destroy what is to be copied.
    if (target == this) return false;
    const VmSDKGuid noColorSpace;
    if (!target->bAllocate(mPixels.width, mPixels.height, bytesPerPixel, mBottomUp, 0, &noColorSpace)) return false;
    uint8_t* const* rows = target->ppGetWritableRows();
    // Missing rows are a success only if there was nothing to copy.
    if (!rows) return mPixels.height == 0;
    for (uint32_t y = 0; y < mPixels.height; ++y)
        GxCopyPixelRun(rows[y], bytesPerPixel, mPixels.rows[y], mPixels.bytesPerPixel, mPixels.width, alpha);
    return true;
}

void CGxSimpleFrameBuffer::CopyWithAlpha(CGxFrameBuffer* target, uint8_t alpha) const { bCopyInto(target, 4, alpha); }

void CGxSimpleFrameBuffer::CopyWithoutAlpha(CGxFrameBuffer* target) const { bCopyInto(target, 3, 0); }

// Needs four bytes per pixel and one of the two directions, else nothing happens. The new picture
// is built apart, so a failed allocation leaves the old one whole.
void CGxSimpleFrameBuffer::Rotate90(uint32_t direction) {
    constexpr uint32_t kCounterClockwise = 0, kClockwise = 1;
    if (!bHasAlpha() || (direction != kCounterClockwise && direction != kClockwise)) return;
    const size_t width = mPixels.height, height = mPixels.width;
    CGxSimpleFrameBuffer turned;
    if (!turned.bAllocate(width, height, 4, mBottomUp, nGetBufferSize())) return;

    // A strip of the new columns at a time, whose old rows then stay in the cache.
    constexpr size_t kStrip = 64;
    for (size_t left = 0; left < width; left += kStrip) {
        for (size_t y = 0; y < height; ++y) {
            // Clockwise, an old picture of 3 x 2 pixels becomes 2 x 3. The new pixel (0, 0) comes
            // from the old (0, 1), the bottom left, and the new (1, 0) from the old (0, 0).
            // Counterclockwise, the new (0, 0) comes from the old (2, 0), the top right.
            const size_t oldX = direction == kClockwise ? y : height - 1 - y;
            for (size_t x = left; x < std::min(left + kStrip, width); ++x) {
                const size_t oldY = direction == kClockwise ? width - 1 - x : x;
                std::memcpy(turned.mPixels.rows[y] + 4 * x, mPixels.rows[oldY] + 4 * oldX, 4);
            }
        }
    }
    // Only the pixels move over; channel order, properties and the rest stay. Other holders of the
    // old memory keep the unturned picture.
    mPixels = std::move(turned.mPixels);
}

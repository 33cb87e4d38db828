/*
 * Keeps a picture as a counted reference to memory together with size, format, data offset and a
 * table of row pointers, so that copies and crops can share one block. After a change to one of
 * these, UpdateRowPointers has to rebuild the table; if it cannot, it drops the picture.
 * MakeUnique copies shared pixels before the writable accessors hand them out, so pointers taken
 * earlier may then belong to the other holders' memory. Constructors report failure by leaving the
 * buffer without pixels. They also write how the picture came about into the pipeline history.
 */
#include "frame_buffers/GxComplexFrameBuffer.h"

#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "frame_buffers/PixelMemory.h"
#include "pixel_kernels/MemoryKernels.h"

#include <algorithm>
#include <cstring>

namespace Tinctora {
namespace {

SGxFrameBufferFormat EightBitFormat(uint32_t bytesPerPixel, uint32_t channelOrder, bool topToBottom) {
    return {bytesPerPixel == 4 ? GxFormat::kRGBA : GxFormat::kRGB, GxFormat::k8Bit, channelOrder, false, topToBottom};
}

/// All that `memory` holds, followed by zeros up to the end of a picture that it is too small for; or null.
CGxRef<CGxSharedBuffer> LargerCopy(const CGxSharedBuffer& memory, uint64_t dataOffset, uint64_t pictureBytes) {
    // An offset so large that the sum would wrap round counts as failure, or a far too small block
    // would be allocated.
    if (pictureBytes > UINT64_MAX - dataOffset) return nullptr;
    CGxRef<CGxSharedBuffer> copy = GxAllocatePixelMemory(dataOffset + pictureBytes);
    if (!copy) return nullptr;
    GxCopyPixelBytes(copy->pGetData(), memory.pGetData(), memory.nGetRoom());
    std::memset(copy->pGetData() + memory.nGetRoom(), 0, copy->nGetRoom() - memory.nGetRoom());
    return copy;
}

} // namespace

// The other constructors delegate to this one, so that each begins with an empty history and adds
// its own line instead of "Constructed empty".
CGxComplexFrameBuffer::CGxComplexFrameBuffer(WithoutHistory) { AddClassId<CGxComplexFrameBuffer>(); }

CGxComplexFrameBuffer::CGxComplexFrameBuffer() : CGxComplexFrameBuffer(WithoutHistory{}) {
    oPipelinePath.AppendText("Constructed empty");
}

CGxComplexFrameBuffer::CGxComplexFrameBuffer(const CGxComplexFrameBuffer& other)
    : CGxComplexFrameBuffer(WithoutHistory{}) {
    CopyPixelsFrom(other);
    oPipelinePath.AppendText("Constructed as a copy (see pipeline above)");
}

// Shares the memory if the format fits already and the memory is owned, and otherwise takes over
// the pixels of a converted copy. When the conversion fails, the buffer stays empty while its
// history still tells of the attempt.
CGxComplexFrameBuffer::CGxComplexFrameBuffer(const CGxComplexFrameBuffer& other, const SGxFrameBufferFormat& format)
    : CGxComplexFrameBuffer(WithoutHistory{}) {
    const CGxSharedBuffer* memory = other.poGetSharedBuffer();
    if (memory && memory->bOwnsMemory() && SGxFrameBufferFormat::bFormatsMatch(other.GetFormat(), format))
        SharePixelsOf(other);
    else if (const auto converted = other.poCreateConvertedCopy(format))
        SharePixelsOf(*converted);

    oPipelinePath.InsertStepsFrom(other.oPipelinePath);
    oPipelinePath.AppendText("Constructed as a copy (see pipeline above) with format conversion");
    oPipelinePath.AppendFormat(GetFormat());
}

// Reads the same bytes as another format; no pixel is converted. Both buffers share the memory
// unless the new format needs more than there is, in which case this one gets a larger copy.
CGxComplexFrameBuffer::CGxComplexFrameBuffer(CGxComplexFrameBuffer& other, const SGxFrameBufferFormat& format,
                                             CGxInPlace)
    : CGxComplexFrameBuffer(WithoutHistory{}) {
    const bool resized =
        LayOver(other.poGetSharedBuffer(), other.nGetWidth(), other.nGetHeight(), format, other.nGetDataOffset());
    oPipelinePath.InsertStepsFrom(other.oPipelinePath);
    oPipelinePath.AppendText(resized ? "Constructed in-place with resizing (see pipeline above)"
                                     : "Constructed in-place (see pipeline above)");
    oPipelinePath.AppendFormat(format);
}

CGxComplexFrameBuffer::CGxComplexFrameBuffer(CGxSharedBuffer* buffer, uint32_t width, uint32_t height,
                                             const SGxFrameBufferFormat& format, uint64_t dataOffset)
    : CGxComplexFrameBuffer(WithoutHistory{}) {
    const bool resized = LayOver(buffer, width, height, format, dataOffset);
    oPipelinePath.AppendText(resized ? "Constructed from a shared buffer with resizing"
                                     : "Constructed from a shared buffer");
    RecordSizeAndFormat();
}

CGxComplexFrameBuffer::CGxComplexFrameBuffer(CGxSimpleFrameBuffer& simple) : CGxComplexFrameBuffer(WithoutHistory{}) {
    SGxFrameBufferFormat format =
        EightBitFormat(simple.nGetBytesPerPixel() == 3 ? 3 : 4, simple.nGetChannelOrder(), simple.bIsBottomUp());
    // The rows of a cropped buffer lie further apart than its width tells.
    if (simple.nGetLineStride() != format.nGetLineSize(simple.nGetWidth()))
        format.nLineStride = simple.nGetLineStride();

    CGxRef<CGxSharedBuffer> memory;
    if (void* data = simple.pvGetWritableData()) {
        const uint64_t room = simple.poGetSharedBuffer()->nGetRoom();
        // The writable pointer lies behind the simple buffer's offset, so only the rest of the
        // room counts. Taking the smaller value first keeps the difference from wrapping: a room
        // of 100 and an offset of 120 leave 0.
        memory = CGxRef<CGxSharedBuffer>::Adopt(
            new CGxSharedBuffer(data, room - std::min(room, simple.nGetDataOffset()), 0));
    }
    LayOver(memory.poGet(), simple.nGetWidth(), simple.nGetHeight(), format, 0);

    oPipelinePath.InsertStepsFrom(simple.oPipelinePath);
    oPipelinePath.AppendText("Constructed as a SimpleFB wrapper");
    RecordSizeAndFormat();
}

CGxComplexFrameBuffer::~CGxComplexFrameBuffer() = default;

// Returns true when the memory was too small and a larger copy was laid under the picture. False
// covers both a plain fit and a failure, so callers that care must look at the pixels or the size.
// The format is recorded in either case.
bool CGxComplexFrameBuffer::LayOver(CGxSharedBuffer* memory, uint32_t width, uint32_t height,
                                    const SGxFrameBufferFormat& format, uint64_t dataOffset) {
    mPixels.format = format;
    if (!memory || !format.bLineFits(width)) return false;

    const uint32_t lineSize = format.nGetLineSize(width);
    const bool fits = bGxPictureFits(*memory, dataOffset, format.nGetRowBytes(width), lineSize, height);
    CGxRef<CGxSharedBuffer> taken =
        fits ? CGxRef<CGxSharedBuffer>::Share(memory) : LargerCopy(*memory, dataOffset, uint64_t{lineSize} * height);
    // Size and memory are still untouched here, so a failed copy leaves them as they were.
    if (!taken) return false;

    mPixels.memory = std::move(taken);
    mPixels.width = width;
    mPixels.height = height;
    mPixels.dataOffset = dataOffset;
    UpdateRowPointers();
    return !fits;
}

void CGxComplexFrameBuffer::RecordSizeAndFormat() {
    oPipelinePath.AppendText("Size: " + CGxString(mPixels.width) + " x " + CGxString(mPixels.height));
    oPipelinePath.AppendFormat(mPixels.format);
}

std::unique_ptr<CGxComplexFrameBuffer> CGxComplexFrameBuffer::poCreate(uint32_t width, uint32_t height,
                                                                       const SGxFrameBufferFormat& format,
                                                                       const VmSDKGuid* colorSpace) {
    auto buffer = std::make_unique<CGxComplexFrameBuffer>();
    return buffer->bAllocate(width, height, format, colorSpace) ? std::move(buffer) : nullptr;
}

std::unique_ptr<CGxFrameBuffer> CGxComplexFrameBuffer::poCreateCompatible(uint32_t width, uint32_t height,
                                                                          uint32_t bytesPerPixel, bool bottomUp) const {
    return poCreate(width, height, EightBitFormat(bytesPerPixel, GxFormat::kOrderRGB, bottomUp));
}

std::unique_ptr<CGxFrameBuffer> CGxComplexFrameBuffer::poClone() const {
    auto clone = std::make_unique<CGxComplexFrameBuffer>(*this);
    // The copy constructor cannot return a failure. It shows as a copy without pixels of a picture
    // that had some; an empty picture may be cloned as it is.
    const bool hasLostPixels = pvGetData() && !clone->pvGetData() && mPixels.width > 0 && mPixels.height > 0;
    return hasLostPixels ? nullptr : std::move(clone);
}

bool CGxComplexFrameBuffer::bAllocate(uint32_t width, uint32_t height, uint32_t bytesPerPixel, bool bottomUp,
                                      uint64_t minBufferSize, const VmSDKGuid* colorSpace) {
    SGxFrameBufferFormat format = EightBitFormat(bytesPerPixel, GxFormat::kOrderRGB, bottomUp);
    format.nBufferSize = minBufferSize;
    return bAllocate(width, height, format, colorSpace);
}

bool CGxComplexFrameBuffer::bAllocate(uint32_t width, uint32_t height, const SGxFrameBufferFormat& format,
                                      const VmSDKGuid* colorSpace) {
    mPixels.format = format;
    mColorSpace = colorSpace ? *colorSpace : VmSDKGuid();
    // The format's buffer size is a lower limit and does not shorten the rows: 100 lines of 400
    // bytes take 40000 bytes even if it says 1000.
    const uint64_t bytes = std::max(format.nBufferSize, uint64_t{format.nGetLineSize(width)} * height);

    // A buffer that is allocated for frame after frame keeps its pages.
    CGxRef<CGxSharedBuffer>& memory = mPixels.memory;
    if (!format.bLineFits(width)) {
        // Without memory UpdateRowPointers drops the picture, and the check below returns false.
        memory = nullptr;
    } else if (!memory || !memory->bOwnsMemory() || memory->nGetRefCount() > 1 || memory->nGetRoom() != bytes) {
        // Memory is reused if this buffer is its sole holder, owns it and needs exactly its size.
        // It is not cleared, so the former pixels are still in it. Otherwise the reference is
        // dropped before allocating, so that the old and the new block need not exist together.
        memory = nullptr;
        memory = GxAllocatePixelMemory(bytes);
    }

    mPixels.width = width;
    mPixels.height = height;
    mPixels.dataOffset = 0;
    UpdateRowPointers();
    if (!pvGetData()) {
        ReleaseBuffer();
        return false;
    }
    oPipelinePath.AppendText("Allocated new buffer");
    RecordSizeAndFormat();
    return true;
}

// The format outlives the pixels, so an emptied buffer still tells which format it had been asked
// for.
void CGxComplexFrameBuffer::ReleaseBuffer() {
    Pixels none;
    none.format = mPixels.format;
    mPixels = std::move(none);
}

void CGxComplexFrameBuffer::UpdateRowPointers() {
    // Rows that point into former memory would be worse than none, so the whole picture is
    // released when the table cannot be made.
    if (!mPixels.memory || !bGxResizeRowTable(mPixels.rows, mPixels.height)) return ReleaseBuffer();
    mPixels.lineSize = mPixels.format.nGetLineSize(mPixels.width);
    GxFillRowTable(mPixels.rows, const_cast<uint8_t*>(static_cast<const uint8_t*>(pvGetData())), mPixels.lineSize,
                   mPixels.format.bTopToBottom);
}

bool CGxComplexFrameBuffer::bMoveToOwnMemory() {
    const CGxRef<CGxSharedBuffer> own = GxAllocatePixelMemory(uint64_t{mPixels.lineSize} * mPixels.height);
    if (!own) return false;

    // Row by row: what lies between the rows of a part may be written by others meanwhile.
    const uint64_t rowBytes = mPixels.format.nGetRowBytes(mPixels.width), end = mPixels.memory->nGetRoom();
    for (uint64_t row = 0; row < mPixels.height; ++row) {
        // Rows may run past the memory, and the missing part becomes zero. With lines of 304
        // bytes, rows of 300 and an end at 700, row 2 starts at 608, copies 92 bytes and clears
        // 212; row 3 starts at the end and copies nothing.
        const uint64_t from = std::min(mPixels.dataOffset + row * mPixels.lineSize, end);
        const uint64_t bytes = std::min(rowBytes, end - from);
        uint8_t* to = own->pGetData() + row * mPixels.lineSize;
        GxCopyPixelBytes(to, mPixels.memory->pGetData() + from, bytes);
        std::memset(to + bytes, 0, mPixels.lineSize - bytes);
    }

    mPixels.memory = own;
    // The copy begins with the first visible row, so the offset of a cropped part no longer
    // applies. The line size is kept.
    mPixels.dataOffset = 0;
    UpdateRowPointers();
    return true;
}

// Having no pixels counts as success, since there is nothing to share. False means that the copy
// could not be allocated and the pixels are still shared.
bool CGxComplexFrameBuffer::MakeUnique() {
    const bool hasPixels = pvGetData() && mPixels.width > 0 && mPixels.height > 0;
    if (!hasPixels || mPixels.memory->nGetRefCount() == 1) return true;
    if (!bMoveToOwnMemory()) return false;
    oPipelinePath.AppendText("Buffer was made unique (copied)");
    return true;
}

// Takes a further reference and builds its own row table; no pixel is copied. Metadata and history
// are left to the caller.
void CGxComplexFrameBuffer::SharePixelsOf(const CGxComplexFrameBuffer& other) {
    mPixels.width = other.mPixels.width;
    mPixels.height = other.mPixels.height;
    mPixels.format = other.mPixels.format;
    mPixels.memory = other.mPixels.memory;
    mPixels.dataOffset = other.mPixels.dataOffset;
    UpdateRowPointers();
}

void CGxComplexFrameBuffer::CopyPixelsFrom(const CGxComplexFrameBuffer& other) {
    if (&other == this) return;
    SharePixelsOf(other);
    // Foreign memory may end before this copy does, so its pixels are moved into owned memory at
    // once. Owned memory can stay shared until someone writes.
    if (mPixels.memory && !mPixels.memory->bOwnsMemory()) {
        // The new block holds just the rows, so a minimum size taken from the other format would
        // no longer be true.
        mPixels.format.nBufferSize = 0;
        if (!bMoveToOwnMemory()) ReleaseBuffer();
    }
    CopyMetadataFrom(other, true);
}

void CGxComplexFrameBuffer::Swap(CGxComplexFrameBuffer& other) {
    SwapBase(other);
    std::swap(mPixels, other.mPixels);
    std::swap(mColorSpace, other.mColorSpace);
}

const void* CGxComplexFrameBuffer::pvGetData() const {
    return mPixels.memory && mPixels.memory->pGetData() ? mPixels.memory->pGetData() + mPixels.dataOffset : nullptr;
}

void* CGxComplexFrameBuffer::pvGetWritableData() { return MakeUnique() ? const_cast<void*>(pvGetData()) : nullptr; }

uint8_t* const* CGxComplexFrameBuffer::ppGetWritableRows() { return MakeUnique() ? ppGetSharedRows() : nullptr; }

uint64_t CGxComplexFrameBuffer::nGetBufferSize() const { return mPixels.memory ? mPixels.memory->nGetCapacity() : 0; }

void CGxComplexFrameBuffer::SetDataOffset(uint64_t offset) {
    if (!mPixels.memory || offset == mPixels.dataOffset) return;
    mPixels.dataOffset = offset;
    UpdateRowPointers();
}

void CGxComplexFrameBuffer::SetTopToBottom(bool topToBottom) {
    mPixels.format.bTopToBottom = topToBottom;
    UpdateRowPointers();
}

void CGxComplexFrameBuffer::FlipVertically() {
    // No pixel is written, so this is right even when they stay shared.
    MakeUnique();
    SetTopToBottom(!mPixels.format.bTopToBottom);
}

bool CGxComplexFrameBuffer::bCrop(const CGxRect& rect) {
    if (mPixels.width == 0 || mPixels.height == 0) return false;
    const CGxRect kept = CropRectangle(rect, mPixels.width, mPixels.height);
    const uint32_t width = kept.nGetWidth(), height = kept.nGetHeight();
    // The rectangle covers the whole picture, so stride and offset can stay.
    if (width == mPixels.width && height == mPixels.height) return true;
    // In a sample stream a pixel may begin inside a word, which a byte offset cannot express.
    // Cutting at the top, bottom or right is still possible.
    if (kept.left != 0 && mPixels.format.bIsSampleStream()) return false;

    // Fixes the stride before the width shrinks; otherwise the row table would be built with the
    // line size of the narrower picture.
    mPixels.format.nLineStride = mPixels.lineSize;
    mPixels.width = width;
    mPixels.height = height;
    // With lines of 400 bytes and 4 bytes per pixel, a part that starts at row 2 and column 5
    // moves the offset by 2 * 400 + 5 * 4 = 820.
    mPixels.dataOffset += uint64_t(kept.top) * mPixels.lineSize + uint64_t(kept.left) * nGetBytesPerPixel();
    UpdateRowPointers();
    return true;
}

void CGxComplexFrameBuffer::SetDataAlignment(uint32_t alignment) {
    if (!mPixels.memory || alignment == 0) return;
    mPixels.memory->AlignTo(alignment);
    UpdateRowPointers();
}

void CGxComplexFrameBuffer::AlignDataTo16() {
    const auto isAligned = [this] { return reinterpret_cast<uintptr_t>(mPixels.memory->pGetData()) % 16 == 0; };
    // Other holders' rows must not move under them. A copy is aligned from the start.
    if (!mPixels.memory || isAligned() || !MakeUnique() || isAligned()) return;

    CGxSharedBuffer& memory = *mPixels.memory;
    const uint64_t distance = memory.nGetDataOffset();
    // The data already begins where the allocation does, so there is no space in front to move
    // into.
    if (distance == 0) return;
    const uint64_t bytes = mPixels.dataOffset + uint64_t{mPixels.lineSize} * mPixels.height;
    // Source and destination overlap, hence memmove. What lies behind the last row is not moved.
    std::memmove(memory.pGetAllocation(), memory.pGetData(), std::min(bytes, memory.nGetRoom()));
    memory.SetDataOffset(0);
    memory.SetSize(memory.nGetSize() - std::min(distance, memory.nGetSize()));
    UpdateRowPointers();
    oPipelinePath.AppendText("Data was shifted to ensure alignment");
}

} // namespace Tinctora

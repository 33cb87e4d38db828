// What moves pixels without changing them: mirrors, rectangles, the canvas, and the length of rows.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "services/GxRect.h"
#include "services/GxSharedBuffer.h"

#include <algorithm>
#include <cstring>

namespace {

using Buffer = CGxFastFrameBuffer;
using SFormat = Buffer::SFormat;

/// Whether subsampled chroma would land where nothing reads it.
bool MovesChroma(const SFormat& format, int64_t nColumns, int64_t nRows) {
    // Moving 4:2:0 by one row would put the chroma of row 0 into row 1, where chroma is taken from
    // the neighbours instead. Only parity counts, so negative distances work too.
    const uint32_t nFamily = Buffer::nGetColorFamily(format.nColorModel);
    return (nFamily >= GxColorModel::kFamily422 && nColumns % 2 != 0) ||
           (nFamily == GxColorModel::kFamily420 && nRows % 2 != 0);
}

// Swaps rows from both ends towards the middle. With 5 rows y runs from 0 to 2, and at 2 both
// pointers meet: that row is not swapped, and is reversed once, since a second reversal would undo
// the first.
void MirrorPixels(Buffer& buffer, bool bVertically, bool bHorizontally) {
    const SFormat& format = buffer.GetFormat();
    const Buffer::RecipePtr reverse = Buffer::ptMakePackRecipe(format.nPrecision, format.bPlanar, false);
    const Buffer::RecipePtr swap = Buffer::ptMakePackRecipe(format.nPrecision, format.bPlanar, true);
    const size_t nUnits = format.nGetLineUnits(), nRowBytes = format.nGetRowBytes();
    const size_t nPadding = format.nGetLineStride() - nRowBytes;
    const auto reverseRow = [&](uint8_t* pRow) {
        reverse->Run(pRow, nullptr, nUnits);
        // The recipe reverses the whole line with its padding, which then lies in front. If 20
        // bytes of pixels sit in a line of 32, they begin at byte 12 afterwards and are moved back
        // to the start.
        if (nPadding) std::memmove(pRow, pRow + nPadding, nRowBytes);
    };

    for (uint32_t p = 0; p < format.nGetPlaneCount(); ++p) {
        for (uint32_t y = 0; y < (format.nHeight + 1) / 2; ++y) {
            uint8_t* pUpper = buffer.pGetRow(p, y);
            uint8_t* pLower = buffer.pGetRow(p, format.nHeight - 1 - y);
            if (bVertically && pUpper != pLower) swap->Run(pUpper, pLower, nUnits);
            if (bHorizontally) reverseRow(pUpper);
            if (bHorizontally && pUpper != pLower) reverseRow(pLower);
        }
    }
}

/// A place in a buffer: the column as it lies in memory, the row counted from the top of the picture.
struct SPlace {
    const Buffer& buffer;
    int64_t x, y;

    /// As it lies in memory.
    int64_t nGetRow(int64_t nRowsDown) const {
        const SFormat& format = buffer.GetFormat();
        // In a bottom-up picture of 10 rows, row 2 from the top is row 7 in memory.
        return format.bBottomUp ? format.nHeight - 1 - (y + nRowsDown) : y + nRowsDown;
    }
    uint8_t* pGetAddress(uint32_t nPlane, int64_t nRowsDown) const {
        return buffer.pGetRow(nPlane, nGetRow(nRowsDown)) + x * buffer.GetFormat().nGetBytesPerPixel();
    }
    bool bHasRoomFor(int64_t nWidth, int64_t nHeight) const {
        return x >= 0 && y >= 0 && x + nWidth <= buffer.GetFormat().nWidth && y + nHeight <= buffer.GetFormat().nHeight;
    }
};

/// The two may overlap.
void CopyBlock(const SPlace& from, const SPlace& to, int64_t nWidth, int64_t nHeight) {
    // A block cut away entirely arrives with a width of zero or less, and a negative one would
    // become a huge size in memmove. A height like that just skips the loop. Both places must have
    // the same pixel layout, as the source's format is used for both.
    if (nWidth <= 0) return;
    const SFormat& format = from.buffer.GetFormat();
    for (uint32_t p = 0; p < format.nGetPlaneCount(); ++p) {
        for (int64_t i = 0; i < nHeight; ++i) {
            // When the block moves down, the last row goes first: three rows moved from row 0 to
            // row 1 are copied as 2, 1, 0, so none is overwritten before it is read. memmove takes
            // care of overlap within a row.
            const int64_t nRow = to.y > from.y ? nHeight - 1 - i : i;
            std::memmove(to.pGetAddress(p, nRow), from.pGetAddress(p, nRow), nWidth * format.nGetBytesPerPixel());
        }
    }
}

/// Leaves out what would land outside. False for want of memory.
bool CopyCutBlock(const SPlace& from, const SPlace& to, int64_t nWidth, int64_t nHeight) {
    const SFormat& format = to.buffer.GetFormat();
    Buffer::Ptr filled;
    // The distance in rows is taken in memory, where chroma is laid out, and not as the picture is
    // seen.
    if (MovesChroma(format, to.x - from.x, to.nGetRow(0) - from.nGetRow(0))) {
        // Filled in a copy, so that the caller's source stays as it is.
        filled = from.buffer.poClone(Buffer::kCloneCopy);
        if (!filled || !filled->bFillChroma()) return false;
    }
    const Buffer& source = filled ? *filled : from.buffer;
    // Ten columns placed at x = -3 in a target 5 wide: nLeft is 3, the copy starts 3 columns
    // further into the source at target column 0, and min(10, 5 + 3) - 3 = 5 columns remain.
    const int64_t nLeft = std::max<int64_t>(-to.x, 0), nTop = std::max<int64_t>(-to.y, 0);
    CopyBlock({source, from.x + nLeft, from.y + nTop}, {to.buffer, to.x + nLeft, to.y + nTop},
              std::min(nWidth, format.nWidth - to.x) - nLeft, std::min(nHeight, format.nHeight - to.y) - nTop);
    return true;
}

// Planes follow the model and not the channel order, so the order counts for interleaved pixels
// only. bBottomUp is left out because SPlace translates rows; columns are taken as they lie, so
// bMirrored must agree.
bool HaveSamePixels(const SFormat& a, const SFormat& b) {
    return a.bPlanar == b.bPlanar && a.nPrecision == b.nPrecision && a.nColorModel == b.nColorModel &&
           a.bMirrored == b.bMirrored && (a.bPlanar || a.nChannelOrder == b.nChannelOrder);
}

/// Fills the target's rows with the source's pixels, both taken as one run.
void CopyAsRun(const Buffer& source, Buffer& target, uint32_t nPlane) {
    // `at` counts bytes of pixels without padding, and each copy stops at whichever row ends
    // first. From rows of 12 bytes to rows of 8 the pieces are 8, 4, 4 and 8. The target must not
    // hold more pixels than the source.
    const uint64_t nSourceRow = source.GetFormat().nGetRowBytes(), nTargetRow = target.GetFormat().nGetRowBytes();
    for (uint64_t at = 0; at < nTargetRow * target.GetFormat().nHeight;) {
        const uint64_t nBytes = std::min(nSourceRow - at % nSourceRow, nTargetRow - at % nTargetRow);
        std::memcpy(target.pGetRow(nPlane, at / nTargetRow) + at % nTargetRow,
                    source.pGetRow(nPlane, at / nSourceRow) + at % nSourceRow, nBytes);
        at += nBytes;
    }
}

bool IsUnpadded(const SFormat& format) { return format.nGetLineStride() == format.nGetRowBytes(); }

} // namespace

// Each direction can turn the pixels, the flag or both. A flag alone needs no pixels in memory,
// just a buffer that is not empty.
bool CGxFastFrameBuffer::bMirror(uint32_t nVerticalMode, uint32_t nHorizontalMode) {
    if (nVerticalMode == kMirrorNone && nHorizontalMode == kMirrorNone) return true;
    if (mState == EState::kEmpty) return false;
    if (nVerticalMode >= kMirrorPixels || nHorizontalMode >= kMirrorPixels) {
        const bool bVertically = nVerticalMode >= kMirrorPixels, bHorizontally = nHorizontalMode >= kMirrorPixels;
        // A mirror takes column 0 to nWidth - 1, and the distance of every other column has the
        // same parity. At a width of 4 it is odd, so subsampled chroma must be filled first; at 5
        // it is even and chroma stays in place.
        const uint32_t nColumns = bHorizontally ? mFormat.nWidth - 1 : 0, nRows = bVertically ? mFormat.nHeight - 1 : 0;
        if (!bHoldsPixels() || (MovesChroma(mFormat, nColumns, nRows) && !bFillChroma())) return false;
        MirrorPixels(*this, bVertically, bHorizontally);
    }
    if (nVerticalMode & kMirrorFlag) mFormat.bBottomUp = !mFormat.bBottomUp;
    if (nHorizontalMode & kMirrorFlag) mFormat.bMirrored = !mFormat.bMirrored;
    // No recipe changes the flags, so they outlast a recording that is discarded.
    mRecordedFrom.bBottomUp = mFormat.bBottomUp;
    mRecordedFrom.bMirrored = mFormat.bMirrored;
    return true;
}

// The corners of the rectangle may come in either order, but it must lie inside this picture.
// Without another target the copy stays in this buffer and is cut at its edges. An empty target
// becomes a picture the size of the rectangle, and x and y are ignored. Any other target must
// match in pixels and have room for the whole block.
bool CGxFastFrameBuffer::bCopyRect(const CGxRect& rect, CGxFastFrameBuffer* poTarget, int32_t x, int32_t y) {
    const SPlace from = {*this, std::min(rect.left, rect.right), std::min(rect.top, rect.bottom)};
    const int64_t nWidth = std::max(rect.left, rect.right) - from.x, nHeight = std::max(rect.top, rect.bottom) - from.y;
    if (!bHoldsPixels() || !from.bHasRoomFor(nWidth, nHeight)) return false;
    if (!poTarget || poTarget == this) return CopyCutBlock(from, {*this, x, y}, nWidth, nHeight);

    if (poTarget->mState == EState::kEmpty) {
        SFormat format = mFormat;
        format.nWidth = nWidth;
        format.nHeight = nHeight;
        CGxFastFrameBuffer part(format);
        if (!part.bAllocate()) return false;
        part.CopyDescriptionFrom(*this);
        // Swapped in after allocation has succeeded, so the target stays empty if memory runs out.
        poTarget->Swap(part);
        x = y = 0;
    }
    const SPlace to = {*poTarget, x, y};
    return poTarget->bHoldsPixels() && HaveSamePixels(mFormat, poTarget->mFormat) && to.bHasRoomFor(nWidth, nHeight) &&
           CopyCutBlock(from, to, nWidth, nHeight);
}

bool CGxFastFrameBuffer::bResizeCanvas(uint32_t nWidth, uint32_t nHeight) {
    if (nWidth == mFormat.nWidth && nHeight == mFormat.nHeight) return true;
    if (!bHoldsPixels() || mFormat.bMirrored) return false;
    CGxFastFrameBuffer canvas(nWidth, nHeight, mFormat.bPlanar, mFormat.nPrecision, mFormat.nColorModel,
                              mFormat.nChannelOrder);
    const bool bHasBorder = nWidth > mFormat.nWidth || nHeight > mFormat.nHeight;
    // Clearing is needed only if a side grows; otherwise the old picture covers the whole canvas.
    if (!canvas.bAllocate() || (bHasBorder && !canvas.bClear())) return false;

    // Signed, because the offset is negative when the canvas shrinks: from 100 to 60 columns it is
    // -20, and CopyCutBlock drops 20 on either side. Division rounds towards zero, so going from 5
    // to 8 leaves 1 column on the left and 2 on the right.
    const SPlace centred = {canvas, (int64_t{nWidth} - mFormat.nWidth) / 2, (int64_t{nHeight} - mFormat.nHeight) / 2};
    if (!CopyCutBlock({*this, 0, 0}, centred, mFormat.nWidth, mFormat.nHeight)) return false;
    canvas.CopyDescriptionFrom(*this);
    canvas.mDeferred = mDeferred;
    Swap(canvas);
    return true;
}

// Reads the same run of pixels with another row length. The new shape may hold fewer pixels, in
// which case the end of the run is dropped, but not more.
bool CGxFastFrameBuffer::bReshape(uint32_t nWidth, uint32_t nHeight) {
    SFormat format = mFormat;
    format.nWidth = nWidth;
    format.nHeight = nHeight;
    if (!bHoldsPixels() || !format.bIsValid() ||
        uint64_t{nWidth} * nHeight > uint64_t{mFormat.nWidth} * mFormat.nHeight)
        return false;
    // Where a row begins, the one before it may have ended anywhere.
    const uint32_t nShift = mFormat.nWidth % 2 || nWidth % 2;
    // The row distance is given as 1, so 4:2:0 is filled at any change of width, while 4:2:2 needs
    // it only if one of the widths is odd.
    if (nWidth != mFormat.nWidth && MovesChroma(mFormat, nShift, 1) && !bFillChroma()) return false;

    // With the same width, or with no padding before and after, each byte is already where the new
    // format looks for it, and changing the description is enough.
    const bool bBytesLieRight = nWidth == mFormat.nWidth || (IsUnpadded(mFormat) && IsUnpadded(format));
    // A buffer that would be far too large for the new shape is not kept; the pixels are then
    // copied as if the bytes lay wrong.
    if (bBytesLieRight && mFormat.nGetPlaneSize() <= kMaxCapacityInPlanes * format.nGetPlaneSize()) {
        AdoptFormat(format);
        return true;
    }
    const Ptr source = poReformat(format, true);
    if (!source) return false;
    for (uint32_t p = 0; p < format.nGetPlaneCount(); ++p) CopyAsRun(*source, *this, p);
    return true;
}

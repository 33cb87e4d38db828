#pragma once

// What the converters and the complex frame buffer's operations on whole pictures share.

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "pixel_kernels/PixelShuffle.h"

#include <algorithm>
#include <functional>

namespace Tinctora {

using GxRowWork = std::function<void(uint8_t* to, const uint8_t* from)>;

/** Calls `work` for the rows of each number, once the target is unique. False, before any call, for want of memory.
 *
 *  The target may be a view (`GxViewOf`) that starts where the source does, with the same row order and lines that are
 *  no longer. Even then, the two rows that `work` gets never overlap. */
bool bGxForEachRow(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target, const GxRowWork& work);

bool bGxShuffleRows(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target, const SGxPixelShuffle& shuffle);
/// Between formats whose components are whole bytes: as many of the highest as the target has, in its channel order.
/// An alpha that the source lacks is opaque, for integers and little-endian floats.
bool bGxShuffleRows(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target);

/// Between known formats of one channel: what `ReadPixelsFloat` and `WritePixelsFloat` give, without four floats a
/// pixel.
bool bGxConvertGreys(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target);

/// The pixels of a buffer as if they were a caller's memory: writing to the view copies nothing, whoever shares them.
CGxComplexFrameBuffer GxViewOf(CGxComplexFrameBuffer& buffer);

/// The number of the row that lies at a place in memory.
inline uint32_t nGxRowAt(const CGxComplexFrameBuffer& buffer, uint32_t place) {
    return buffer.GetFormat().bTopToBottom ? place : buffer.nGetHeight() - 1 - place;
}

/// Whether the first and the third channel change places.
inline bool bGxExchangesChannels(const SGxFrameBufferFormat& a, const SGxFrameBufferFormat& b) {
    return a.nChannelOrder != b.nChannelOrder && a.nGetChannelCount() > 1;
}

/// Reverses the components or 10-bit words of a run of pixels. `to` may be `from`.
void GxSwapPixelBytes(const SGxFrameBufferFormat& format, void* to, const void* from, uint32_t pixels);

/// Work of several steps goes along a row in pieces that stay in the cache. A piece of the 10-bit stream is whole
/// words.
inline constexpr uint32_t kGxPiecePixels = 384, kGxPieceSamples = 4 * kGxPiecePixels;

/// Calls `work(to, from, pixels)` for every piece of every row.
template <class Work>
bool bGxForEachPiece(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target, Work work) {
    const size_t toBytes = target.GetFormat().nGetRowBytes(kGxPiecePixels);
    const size_t fromBytes = source.GetFormat().nGetRowBytes(kGxPiecePixels), width = source.nGetWidth();
    return bGxForEachRow(source, target, [&](uint8_t* to, const uint8_t* from) {
        for (size_t piece = 0, x = 0; x < width; ++piece, x += kGxPiecePixels)
            work(to + piece * toBytes, from + piece * fromBytes, uint32_t(std::min<size_t>(kGxPiecePixels, width - x)));
    });
}

/// A piece of 10-bit pixels as one number for each channel, in the order of memory. Alpha of two bits becomes 0, 512,
/// 512 or 1023. `codes` has room for two numbers more.
void GxUnpackTenBits(const SGxFrameBufferFormat& format, uint16_t* codes, const uint8_t* from, uint32_t pixels);
/// The way back, for `GxFormat::k10Bit`.
void GxPackTenBits(const SGxFrameBufferFormat& format, uint8_t* to, const uint16_t* codes, uint32_t pixels);

} // namespace Tinctora

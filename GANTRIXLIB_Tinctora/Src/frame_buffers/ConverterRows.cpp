/*
 * Carries out picture conversions row by row. bGxForEachRow makes the target unique, deals with
 * shared memory and hands each pair of rows to a callback; the shuffles build on it. The helpers
 * for 10-bit formats work on one piece of a row at a time, swapping bytes before unpacking and
 * after packing when the format is big-endian.
 */
#include "frame_buffers/ConverterRows.h"

#include "frame_buffers/ConverterKernels.h"
#include "pixel_kernels/ByteSwapKernels.h"

#include <bit>
#include <cstring>

using namespace GxFormat;

namespace Tinctora {
namespace {

// Compares the whole extents, line padding included, as half-open ranges: buffers that merely
// touch do not overlap.
bool Overlap(const CGxComplexFrameBuffer& a, const CGxComplexFrameBuffer& b) {
    const auto start = [](const CGxComplexFrameBuffer& c) { return reinterpret_cast<uintptr_t>(c.pvGetData()); };
    const auto end = [&](const CGxComplexFrameBuffer& c) {
        // Widened first, so that a large picture does not overflow 32 bits.
        return start(c) + uint64_t{c.nGetLineStride()} * c.nGetHeight();
    };
    return start(a) < end(b) && start(b) < end(a);
}

SGxPixelShuffle::Layout LayoutOf(const SGxFrameBufferFormat& format) {
    return {uint32_t(format.nGetChannelCount()), format.nGetBitsPerComponent() / 8};
}

} // namespace

bool bGxForEachRow(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target, const GxRowWork& work) {
    const uint64_t rowBytes = source.GetFormat().nGetRowBytes(source.nGetWidth());
    if (source.nGetWidth() == 0 || source.nGetHeight() == 0) return true;
    // Must precede the overlap test, which needs the addresses that will really be written.
    if (!target.MakeUnique()) return false;

    const bool overlap = Overlap(source, target);
    CGxHeapBuffer scratch(overlap ? rowBytes : 0);
    if (overlap && !scratch.pGetData()) return false;

    // In the order of memory, so that a row never lands on one that is still to be read.
    for (uint32_t place = 0; place < source.nGetHeight(); ++place) {
        const uint32_t row = nGxRowAt(source, place);
        const uint8_t* from = source.ppGetRows()[row];
        // With source lines of 400 bytes and target lines of 300, row 1 goes to bytes 300 to 599
        // and hits its own source at 400, but not row 2 at 800. So a copy of one row is enough.
        if (overlap) from = static_cast<const uint8_t*>(std::memcpy(scratch.pGetData(), from, rowBytes));
        work(target.ppGetSharedRows()[row], from);
    }
    return true;
}

bool bGxShuffleRows(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target,
                    const SGxPixelShuffle& shuffle) {
    return bGxForEachRow(source, target,
                         [&](uint8_t* to, const uint8_t* from) { shuffle.Apply(to, from, source.nGetWidth()); });
}

bool bGxShuffleRows(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    const SGxFrameBufferFormat &from = source.GetFormat(), &to = target.GetFormat();
    // All ones is full opacity for an integer of any width, but not for a float.
    const uint32_t opaque = to.nPrecision == kFloat ? std::bit_cast<uint32_t>(1.0f) : UINT32_MAX;
    return bGxShuffleRows(source, target, {LayoutOf(to), LayoutOf(from), bGxExchangesChannels(from, to), opaque});
}

CGxComplexFrameBuffer GxViewOf(CGxComplexFrameBuffer& buffer) {
    CGxRef<CGxSharedBuffer> borrowed;
    // A buffer object of its own on the same address keeps the other users of the pixels from
    // counting as users of the view.
    if (CGxSharedBuffer* memory = buffer.poGetSharedBuffer())
        borrowed = CGxRef<CGxSharedBuffer>::Adopt(new CGxSharedBuffer(memory->pGetData(), memory->nGetRoom(), 0));
    return {borrowed.poGet(), buffer.nGetWidth(), buffer.nGetHeight(), buffer.GetFormat(), buffer.nGetDataOffset()};
}

void GxSwapPixelBytes(const SGxFrameBufferFormat& format, void* to, const void* from, uint32_t pixels) {
    const uint64_t bytes = format.nGetRowBytes(pixels);
    if (format.nGetBitsPerComponent() == 16)
        GxByteSwap16(to, from, bytes / 2);
    else
        GxByteSwap32(to, from, bytes / 4);
}

void GxUnpackTenBits(const SGxFrameBufferFormat& format, uint16_t* codes, const uint8_t* from, uint32_t pixels) {
    // Enough for one piece: 1536 samples at three a word are 512 words. A longer run would
    // overflow it.
    uint32_t swapped[kGxPieceSamples / 3];
    const void* words = from;
    if (format.bBigEndian) {
        GxSwapPixelBytes(format, swapped, from, pixels);
        words = swapped;
    }
    const bool withAlpha = format.nPrecision == k10Plus2Bit && format.nGetChannelCount() == 4;
    // Whole words are unpacked, so four samples of one channel take two words and yield six codes,
    // two more than asked for.
    GxWordsToCodes(codes, words, format.nGetRowBytes(pixels) / sizeof(uint32_t), withAlpha);
}

void GxPackTenBits(const SGxFrameBufferFormat& format, uint8_t* to, const uint16_t* codes, uint32_t pixels) {
    GxCodesToWords(to, codes, size_t{pixels} * format.nGetChannelCount());
    if (format.bBigEndian) GxSwapPixelBytes(format, to, to, pixels);
}

} // namespace Tinctora

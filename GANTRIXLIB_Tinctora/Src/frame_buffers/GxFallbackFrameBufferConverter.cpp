/*
 * Converts between frame buffers by the cheapest path that their formats allow: copying rows,
 * swapping bytes, moving channels, or going through floats. ChoosePath makes that choice from the
 * two formats alone, and bHasDirectPath reports whether it avoids floats. On the float path
 * bConvert first offers the pair to the optimized converter and falls back to ConvertThroughFloats
 * when that declines.
 */
#include "frame_buffers/ConverterRows.h"
#include "frame_buffers/GxFrameBufferConverter.h"
#include "pixel_kernels/MemoryKernels.h"

using namespace GxFormat;

namespace Tinctora {
namespace {

enum class Path { Copy, SwapBytes, Shuffle, Floats };

Path ChoosePath(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) {
    // Tested first, so the paths below can rely on components of equal size.
    if (source.nPrecision != target.nPrecision) return Path::Floats;
    if (source.nType != target.nType || bGxExchangesChannels(source, target)) {
        // Channels are moved directly only for single bytes, where byte order has no meaning.
        // Wider components go to Floats, and KeepsComponents may still turn them into a shuffle
        // there.
        const bool areBytes = source.nPrecision == k8Bit && source.bIsKnown() && target.bIsKnown();
        return areBytes ? Path::Shuffle : Path::Floats;
    }
    // Eight-bit components have no byte order, so a differing flag alone still means a plain copy.
    return source.bBigEndian != target.bBigEndian && source.nGetBitsPerComponent() > 8 ? Path::SwapBytes : Path::Copy;
}

bool CopyRows(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    // With the same memory, direction and stride each row would be copied onto itself, so the work
    // is skipped. This is what an in-place conversion between equal layouts meets.
    const bool areSameRows = source.pvGetData() == target.pvGetData() && source.bIsBottomUp() == target.bIsBottomUp() &&
                             source.nGetLineStride() == target.nGetLineStride();
    const uint64_t bytes = source.GetFormat().nGetRowBytes(source.nGetWidth());
    return areSameRows ||
           bGxForEachRow(source, target, [=](uint8_t* to, const uint8_t* from) { GxCopyPixelBytes(to, from, bytes); });
}

bool SwapRows(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    return bGxForEachRow(source, target, [&](uint8_t* to, const uint8_t* from) {
        GxSwapPixelBytes(source.GetFormat(), to, from, source.nGetWidth());
    });
}

/// Whether every component comes back from floats with the bytes it had, so that they need only be moved.
bool KeepsComponents(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) {
    return source.nPrecision == target.nPrecision && source.bBigEndian == target.bBigEndian &&
           (source.nPrecision == k16Bit || (source.nPrecision == kFloat && !source.bBigEndian));
}

bool ConvertThroughFloats(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    const SGxFrameBufferFormat &from = source.GetFormat(), &to = target.GetFormat();
    const uint32_t width = source.nGetWidth();
    if (!from.bIsKnown() || !to.bIsKnown()) return false;
    // Single-channel pictures leave here, so the code below handles colour only.
    if (from.nGetChannelCount() == 1) return bGxConvertGreys(source, target);
    if (KeepsComponents(from, to)) return bGxShuffleRows(source, target);
    // An empty row needs no scratch memory, and success is reported before an allocation of 0
    // bytes is tried.
    if (width == 0) return true;

    // One row of four floats per pixel, whatever the channel counts: a width of 100 takes 1600
    // bytes.
    CGxHeapBuffer scratch(uint64_t{width} * 4 * sizeof(float));
    auto* const rgba = reinterpret_cast<float*>(scratch.pGetData());
    // The target gets pixels of its own before the first write, so that buffers sharing them are
    // not changed.
    if (!rgba || !target.MakeUnique()) return false;
    for (uint32_t place = 0; place < source.nGetHeight(); ++place) {
        // The row comes from nGxRowAt instead of the plain counter, and the same number is used
        // for reading and writing. Each row is read whole into scratch before it is written.
        const uint32_t row = nGxRowAt(source, place);
        source.ReadPixelsFloat(row, 0, width, rgba);
        target.WritePixelsFloat(row, 0, width, rgba, true);
    }
    return true;
}

} // namespace

bool CGxFallbackFrameBufferConverter::bCanConvert(const SGxFrameBufferFormat& source,
                                                  const SGxFrameBufferFormat& target) const {
    // Colour converts to colour with or without alpha, but a picture with one channel converts
    // only to its own type.
    return (source.nGetChannelCount() > 2 && target.nGetChannelCount() > 2) || source.nType == target.nType;
}

bool CGxFallbackFrameBufferConverter::bHasDirectPath(const SGxFrameBufferFormat& source,
                                                     const SGxFrameBufferFormat& target) const {
    return ChoosePath(source, target) != Path::Floats;
}

bool CGxFallbackFrameBufferConverter::bConvert(const CGxComplexFrameBuffer& source,
                                               CGxComplexFrameBuffer& target) const {
    if (!bCanConvert(source.GetFormat(), target.GetFormat())) return false;
    switch (ChoosePath(source.GetFormat(), target.GetFormat())) {
    case Path::Copy:
        return CopyRows(source, target);
    case Path::SwapBytes:
        return SwapRows(source, target);
    case Path::Shuffle:
        return bGxShuffleRows(source, target);
    case Path::Floats:
        break;
    }
    // The order matters: both can handle some pairs, and the optimized converter rounds where the
    // float path truncates.
    return CGxOptimizedFrameBufferConverter().bConvert(source, target) || ConvertThroughFloats(source, target);
}

} // namespace Tinctora

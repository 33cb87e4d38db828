#include "cpu_transform/GxFrameTransform.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "pixel_kernels/MemoryKernels.h"
#include "pixel_kernels/ResampleKernels.h"
#include "services/Gx2DTransformation.h"
#include "services/GxAlignedAlloc.h"

#include <algorithm>
#include <cmath>

using namespace GxFormat;

namespace Tinctora {
namespace {

constexpr size_t kChannels = 4;

using FloatRow = CGxAlignedPtr<float[]>;

/// Transparent black; null for want of memory.
FloatRow MakeRow(uint32_t pixels) {
    FloatRow row(static_cast<float*>(GxAlignedAlloc(pixels * kChannels * sizeof(float))));
    if (row) GxFillWords(row.get(), 0, pixels * kChannels);
    return row;
}

bool IsFloatRGBA(const SGxFrameBufferFormat& format) {
    return format.nType == kRGBA && format.nPrecision == kFloat && format.nChannelOrder == kOrderRGB &&
           !format.bBigEndian;
}

GxPoint CenteringOffset(const CGxComplexFrameBuffer& source, const CGxComplexFrameBuffer& destination) {
    return {int32_t(source.nGetWidth() - destination.nGetWidth()) / 2,
            int32_t(source.nGetHeight() - destination.nGetHeight()) / 2};
}

/// The source is another buffer.
bool CopyAtOffset(const CGxComplexFrameBuffer& source, const GxPoint& offset, CGxComplexFrameBuffer& destination) {
    const uint32_t width = destination.nGetWidth();
    const FloatRow pixels = MakeRow(width), black = MakeRow(width);
    if (!pixels || !black || !destination.MakeUnique()) return false;

    const int64_t left = std::max<int64_t>(-int64_t{offset[0]}, 0);
    const int64_t count = std::min<int64_t>(width, int64_t{source.nGetWidth()} - offset[0]) - left;
    for (uint32_t y = 0; y < destination.nGetHeight(); ++y) {
        const int64_t sourceRow = int64_t{y} + offset[1];
        const bool isReached = count > 0 && sourceRow >= 0 && sourceRow < source.nGetHeight();
        if (isReached) source.ReadPixelsFloat(sourceRow, left + offset[0], count, &pixels[left * kChannels]);
        destination.WritePixelsFloat(y, 0, width, isReached ? pixels.get() : black.get(), true);
    }
    return true;
}

bool DoesNothing(const CGx2DTransformation& transformation) {
    constexpr double kTolerance = 1e-9;
    const auto isOne = [](double scale) { return std::abs(scale - 1) < kTolerance; };
    if (transformation.isIdentity) return true;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            if (!(std::abs(transformation.forward.m[row][column] - (row == column)) <= kTolerance)) return false;
    return isOne(transformation.scale[0]) || isOne(transformation.scale[1]);
}

/// From a destination pixel to its place in the source.
CGx3x3Matrix MakeMapping(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                         const GxPoint& offset, const CGxComplexFrameBuffer& destination) {
    const double width = destination.nGetWidth(), height = destination.nGetHeight();
    CGx3x3Matrix toCentre, toSource;
    toCentre.SetTranslation({-width * 0.5, -height * 0.5});
    toSource.SetTranslation(
        {offset[0] + width * 0.5, (double(source.nGetHeight()) - offset[1] - height) + height * 0.5});
    return toCentre.Multiply(transformation.inverse).Multiply(toSource);
}

bool IsFinite(const CGx3x3Matrix& mapping) {
    return std::all_of(std::begin(mapping.m), std::end(mapping.m),
                       [](const double(&row)[3]) { return std::isfinite(row[0]) && std::isfinite(row[1]); });
}

/// The filter's window grows as the scale shrinks, so this is also what keeps the number of taps finite.
bool StaysVisible(double scale, uint32_t size) {
    constexpr double kSmallScale = 1.0 / 16;
    return size > 0 && (std::abs(scale) >= kSmallScale || std::abs(scale) * size >= 1);
}

/// The source is another buffer, of float RGBA.
bool Resample(const CGxComplexFrameBuffer& source, const CGx3x3Matrix& mapping, const GxVector2& scale,
              CGxComplexFrameBuffer& destination) {
    constexpr uint32_t kSharpCubic = 6;
    const uint32_t width = destination.nGetWidth();
    const bool isDirect = IsFloatRGBA(destination.GetFormat());
    const FloatRow spare = MakeRow(isDirect ? 0 : width);
    if (!spare || !destination.MakeUnique()) return false;

    float table[kGxResampleTableEntries];
    const double radius = GxFillResampleTable(kSharpCubic, table);
    SGxResampleRowParams params({source.nGetWidth(), radius, scale[0]}, {source.nGetHeight(), radius, scale[1]},
                                source.nGetLineStride(), source.GetFormat().bTopToBottom);
    const auto& [alongRow, toNextRow, origin] = mapping.m;
    float x = float(origin[0]), y = float(origin[1]);
    for (uint32_t row = 0; row < destination.nGetHeight(); ++row, x += float(toNextRow[0]), y += float(toNextRow[1])) {
        params.x.StartRow(x, float(alongRow[0]));
        params.y.StartRow(y, float(alongRow[1]));
        float* const pixels = isDirect ? reinterpret_cast<float*>(destination.ppGetSharedRows()[row]) : spare.get();
        resample_row_filtered(table, pixels, pixels + width * kChannels, &params, source.pvGetData());
        if (!isDirect) destination.WritePixelsFloat(row, 0, width, pixels, true);
    }
    return true;
}

} // namespace

bool GxBlitOffset(const CGxComplexFrameBuffer& source, const GxPoint& offset, CGxComplexFrameBuffer& destination) {
    if (offset == GxPoint{} && source.nGetWidth() == destination.nGetWidth() &&
        source.nGetHeight() == destination.nGetHeight())
        return source.bCopyTo(&destination);
    if (&source != &destination) return CopyAtOffset(source, offset, destination);

    const auto original = source.poCreateConvertedCopy(source.GetFormat());
    return original && CopyAtOffset(*original, offset, destination);
}

bool GxBlitCentered(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& destination) {
    return GxBlitOffset(source, CenteringOffset(source, destination), destination);
}

bool GxTransformBlit(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                     const GxPoint& offset, CGxComplexFrameBuffer& destination) {
    if (DoesNothing(transformation)) return GxBlitOffset(source, offset, destination);

    const CGx3x3Matrix mapping = MakeMapping(transformation, source, offset, destination);
    const GxVector2& scale = transformation.scale;
    if (!IsFinite(mapping) || !StaysVisible(scale[0], source.nGetWidth()) ||
        !StaysVisible(scale[1], source.nGetHeight()))
        return CopyAtOffset(CGxComplexFrameBuffer(), {}, destination);

    const bool isReady = IsFloatRGBA(source.GetFormat());
    if (isReady && &source != &destination) return Resample(source, mapping, scale, destination);
    const auto floats =
        source.poCreateConvertedCopy(isReady ? source.GetFormat() : SGxFrameBufferFormat(kRGBA, kFloat, kOrderRGB));
    return floats && Resample(*floats, mapping, scale, destination);
}

bool GxTransformCentered(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                         CGxComplexFrameBuffer& destination) {
    return GxTransformBlit(transformation, source, CenteringOffset(source, destination), destination);
}

} // namespace Tinctora

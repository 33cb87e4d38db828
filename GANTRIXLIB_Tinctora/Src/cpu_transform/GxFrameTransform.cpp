/*
 * Draws one frame into another, either shifted by whole pixels or through a 2D transformation,
 * leaving transparent black where the source does not reach. The public functions first look for a
 * plain copy: DoesNothing sends them to the blit functions, which move pixels without filtering.
 * Otherwise TransformAbout builds a matrix from destination pixels back to the source, and
 * Resample filters row by row while EdgeCutter fades the borders. The workers need a source
 * distinct from the destination, so their callers make a copy when both are the same buffer.
 */
#include "cpu_transform/GxFrameTransform.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "pixel_kernels/MemoryKernels.h"
#include "pixel_kernels/ResampleKernels.h"
#include "services/Gx2DTransformation.h"
#include "services/GxAlignedAlloc.h"

#include <algorithm>
#include <cmath>
#include <cstring>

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
    // The unsigned difference wraps and the cast makes it negative again: a source 100 wide in a
    // destination 200 wide gives -100 / 2 = -50. Odd differences round towards zero.
    return {int32_t(source.nGetWidth() - destination.nGetWidth()) / 2,
            int32_t(source.nGetHeight() - destination.nGetHeight()) / 2};
}

/// The source is another buffer.
bool CopyAtOffset(const CGxComplexFrameBuffer& source, const GxPoint& offset, CGxComplexFrameBuffer& destination) {
    const uint32_t width = destination.nGetWidth();
    const FloatRow pixels = MakeRow(width), black = MakeRow(width);
    if (!pixels || !black || !destination.MakeUnique()) return false;

    // The offset is the source pixel that lands on destination pixel 0. With an offset of -50, a
    // source 100 wide and a destination 200 wide, left is 50 and count is min(200, 150) - 50 =
    // 100, read from source column 0.
    const int64_t left = std::max<int64_t>(-int64_t{offset[0]}, 0);
    const int64_t count = std::min<int64_t>(width, int64_t{source.nGetWidth()} - offset[0]) - left;
    for (uint32_t y = 0; y < destination.nGetHeight(); ++y) {
        const int64_t sourceRow = int64_t{y} + offset[1];
        const bool isReached = count > 0 && sourceRow >= 0 && sourceRow < source.nGetHeight();
        // Each read fills the same columns, so the margins in the row stay black without being
        // cleared between rows.
        if (isReached) source.ReadPixelsFloat(sourceRow, left + offset[0], count, &pixels[left * kChannels]);
        destination.WritePixelsFloat(y, 0, width, isReached ? pixels.get() : black.get(), true);
    }
    return true;
}

bool DoesNothing(const CGx2DTransformation& transformation) {
    constexpr double kTolerance = 1e-9;
    const auto isOne = [](double scale) { return std::abs(scale - 1) < kTolerance; };
    if (transformation.isIdentity) return true;
    // The comparison is negated so that a NaN entry counts as a difference.
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            if (!(std::abs(transformation.forward.m[row][column] - (row == column)) <= kTolerance)) return false;
    return isOne(transformation.scale[0]) || isOne(transformation.scale[1]);
}

/// The place in the source, from its top left corner, that comes to the destination's centre.
GxVector2 GetCentre(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                    const CGxComplexFrameBuffer& destination) {
    constexpr double kTolerance = 1e-9;
    const int32_t from[] = {int32_t(source.nGetWidth()), int32_t(source.nGetHeight())};
    const int32_t to[] = {int32_t(destination.nGetWidth()), int32_t(destination.nGetHeight())};
    GxVector2 centre;
    for (int axis = 0; axis < 2; ++axis) {
        // The steps along this axis of the source for one along each of the destination's.
        const double steps[] = {std::abs(transformation.inverse.m[0][axis]),
                                std::abs(transformation.inverse.m[1][axis])};
        const int along = steps[1] > steps[0];
        // True when this source axis runs along one destination axis at full size, as in a
        // mirroring or a quarter turn.
        const bool keepsPixels = std::abs(steps[along] - 1) <= kTolerance && steps[1 - along] <= kTolerance;
        // Whole-number division keeps pixels on pixels: for a source of 101 and a destination of
        // 200, -99 / 2 + 100 = 51 shifts by -49, as CenteringOffset does, where the true centre
        // 50.5 would shift by -49.5 and blur the picture.
        centre[axis] = keepsPixels ? (from[axis] - to[along]) / 2 + to[along] * 0.5 : from[axis] * 0.5;
    }
    return centre;
}

/// From a destination pixel to its place in the source. Both count pixels, whose centres lie at whole numbers.
CGx3x3Matrix MakeMapping(const CGx2DTransformation& transformation, const GxVector2& centre,
                         const CGxComplexFrameBuffer& destination) {
    CGx3x3Matrix toCentre, toSource;
    toCentre.SetTranslation({0.5 - destination.nGetWidth() * 0.5, 0.5 - destination.nGetHeight() * 0.5});
    toSource.SetTranslation({centre[0] - 0.5, centre[1] - 0.5});
    // Applied from left to right: with a destination 200 wide, centre 50 and no other change,
    // pixel 0 goes to -99.5 and then to -50, the offset that CenteringOffset gives for a source
    // 100 wide.
    return toCentre.Multiply(transformation.inverse).Multiply(toSource);
}

bool IsFinite(const CGx3x3Matrix& mapping) {
    return std::all_of(std::begin(mapping.m), std::end(mapping.m),
                       [](const double(&row)[3]) { return std::isfinite(row[0]) && std::isfinite(row[1]); });
}

/// The filter's window grows as the scale shrinks, so this is also what keeps the number of taps finite.
bool StaysVisible(double scale, uint32_t size) {
    constexpr double kSmallScale = 1.0 / 16;
    // At a scale of 1/32 a source of 100 pixels still covers 3 and is drawn, while one of 20
    // covers less than one and is not. A NaN scale fails both comparisons.
    return size > 0 && (std::abs(scale) >= kSmallScale || std::abs(scale) * size >= 1);
}

/** Cuts off what the resampler shows behind the edges of the source. */
class EdgeCutter {
public:
    EdgeCutter(const CGx3x3Matrix& mapping, const CGxComplexFrameBuffer& source)
        : mMapping(mapping), mSize{double(source.nGetWidth()), double(source.nGetHeight())} {
        // The length of both steps together, so a rotation alone leaves it at 1 and halving the
        // size makes it 2.
        for (int axis = 0; axis < 2; ++axis) mPixel[axis] = std::hypot(mapping.m[0][axis], mapping.m[1][axis]);
    }

    void CutRow(uint32_t row, float* pixels, uint32_t width) const {
        // What is covered lies in one piece.
        constexpr uint32_t kStep = 8;
        // Trims inwards from both ends and stops at the first pixel the source covers fully, so
        // the pixels between are not tested. bCut also fades the pixel it tests; since the two
        // ends never pass each other, no pixel is faded twice.
        uint32_t first = 0, end = width;
        while (first + kStep <= end && bIsBlank<kStep>(pixels + first * kChannels)) first += kStep;
        while (first + kStep <= end && bIsBlank<kStep>(pixels + (end - kStep) * kChannels)) end -= kStep;
        while (first < end && bCut(row, first, pixels)) ++first;
        while (first < end && bCut(row, end - 1, pixels)) --end;
    }

private:
    template <size_t kPixels>
    static bool bIsBlank(const float* pixels) {
        uint32_t words[kPixels * kChannels], bits = 0;
        std::memcpy(words, pixels, sizeof(words));
        for (const uint32_t word : words) bits |= word;
        return bits == 0;
    }

    /// False for a pixel that the source covers.
    bool bCut(uint32_t row, uint32_t column, float* pixels) const {
        float* const pixel = pixels + column * kChannels;
        if (bIsBlank<1>(pixel)) return true;
        const double share = fGetShare(0, row, column) * fGetShare(1, row, column);
        if (share >= 1) return false;
        std::transform(pixel, pixel + kChannels, pixel, [&](float channel) { return float(channel * share); });
        return true;
    }

    double fGetShare(int axis, uint32_t row, uint32_t column) const {
        constexpr double kTolerance = 1e-6; // for edges that lie between two pixels
        const double place = mMapping.m[2][axis] + row * mMapping.m[1][axis] + column * mMapping.m[0][axis];
        const double half = mPixel[axis] / 2;
        // The source reaches from -0.5 to size - 0.5. The sum adds what is covered on either side
        // of the pixel's centre: with a pixel of 1 and a place of -0.25 it is 0.25 + 0.5 = 0.75.
        // Beyond the edge the first part turns negative, until at -1 nothing is left.
        const double covered = std::min(place + 0.5, half) + std::min(mSize[axis] - 0.5 - place, half);
        // Stretched by the tolerance at both ends, so that rounding errors near 0 and 1 give
        // exactly 0 and 1.
        return std::clamp(covered / mPixel[axis] * (1 + 2 * kTolerance) - kTolerance, 0.0, 1.0);
    }

    const CGx3x3Matrix& mMapping;
    double mSize[2];
    double mPixel[2]; ///< of the destination, in pixels of the source
};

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
    const EdgeCutter edges(mapping, source);
    const auto& [alongRow, toNextRow, origin] = mapping.m;
    for (uint32_t row = 0; row < destination.nGetHeight(); ++row) {
        // Each row starts from the origin in doubles rather than from the row before, so errors do
        // not add up down the frame.
        params.x.StartRow(float(origin[0] + row * toNextRow[0]), float(alongRow[0]));
        params.y.StartRow(float(origin[1] + row * toNextRow[1]), float(alongRow[1]));
        float* const pixels = isDirect ? reinterpret_cast<float*>(destination.ppGetSharedRows()[row]) : spare.get();
        resample_row_filtered(table, pixels, pixels + width * kChannels, &params, source.pvGetData());
        edges.CutRow(row, pixels, width);
        if (!isDirect) destination.WritePixelsFloat(row, 0, width, pixels, true);
    }
    return true;
}

bool TransformAbout(const GxVector2& centre, const CGx2DTransformation& transformation,
                    const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& destination) {
    const CGx3x3Matrix mapping = MakeMapping(transformation, centre, destination);
    const GxVector2& scale = transformation.scale;
    // A mapping that is not finite, or a picture shrunk out of sight, is no failure: the
    // destination is filled with transparent black.
    if (!IsFinite(mapping) || !StaysVisible(scale[0], source.nGetWidth()) ||
        !StaysVisible(scale[1], source.nGetHeight()))
        return CopyAtOffset(CGxComplexFrameBuffer(), {}, destination);

    const bool isReady = IsFloatRGBA(source.GetFormat());
    // Filtering reads source pixels around the current place, so drawing a buffer into itself
    // needs a copy even when the format fits.
    if (isReady && &source != &destination) return Resample(source, mapping, scale, destination);
    const auto floats =
        source.poCreateConvertedCopy(isReady ? source.GetFormat() : SGxFrameBufferFormat(kRGBA, kFloat, kOrderRGB));
    return floats && Resample(*floats, mapping, scale, destination);
}

} // namespace

bool GxBlitOffset(const CGxComplexFrameBuffer& source, const GxPoint& offset, CGxComplexFrameBuffer& destination) {
    if (offset == GxPoint{} && source.nGetWidth() == destination.nGetWidth() &&
        source.nGetHeight() == destination.nGetHeight())
        return source.bCopyTo(&destination);
    if (&source != &destination) return CopyAtOffset(source, offset, destination);

    // In place, a shifted copy could read rows it had already overwritten.
    const auto original = source.poCreateConvertedCopy(source.GetFormat());
    return original && CopyAtOffset(*original, offset, destination);
}

bool GxBlitCentered(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& destination) {
    return GxBlitOffset(source, CenteringOffset(source, destination), destination);
}

bool GxTransformBlit(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                     const GxPoint& offset, CGxComplexFrameBuffer& destination) {
    if (DoesNothing(transformation)) return GxBlitOffset(source, offset, destination);
    const double fromBottom = double(source.nGetHeight()) - offset[1] - destination.nGetHeight();
    return TransformAbout({offset[0] + destination.nGetWidth() * 0.5, fromBottom + destination.nGetHeight() * 0.5},
                          transformation, source, destination);
}

bool GxTransformCentered(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                         CGxComplexFrameBuffer& destination) {
    if (DoesNothing(transformation)) return GxBlitCentered(source, destination);
    return TransformAbout(GetCentre(transformation, source, destination), transformation, source, destination);
}

} // namespace Tinctora

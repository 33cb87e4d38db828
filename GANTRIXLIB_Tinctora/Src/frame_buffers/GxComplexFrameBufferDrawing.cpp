// The complex frame buffer is mirrored, or has another drawn into it.

#include "foundation/GxSaturate.h"
#include "frame_buffers/ConverterRows.h"
#include "pixel_kernels/MemoryKernels.h"

#include <array>
#include <cmath>

using namespace GxFormat;

namespace Tinctora {
namespace {

using MirrorFunction = void (*)(uint8_t* row, size_t pixels);

// Swaps whole pixels from both ends inward; the middle one of an odd width stays. Needs at least
// one pixel, as pixels - 1 would wrap round at zero.
template <size_t kPixelBytes>
void MirrorRow(uint8_t* row, size_t pixels) {
    auto* const first = reinterpret_cast<std::array<uint8_t, kPixelBytes>*>(row);
    for (size_t left = 0, right = pixels - 1; left < right; ++left, --right) {
        const auto kept = first[left];
        first[left] = first[right];
        first[right] = kept;
    }
}

template <size_t... kPixelBytes>
MirrorFunction ChooseMirror(uint32_t pixelBytes) {
    // Stays null when no listed size matches, which bMirrorHorizontally reports as false.
    MirrorFunction chosen = nullptr;
    ((chosen = pixelBytes == kPixelBytes ? MirrorRow<kPixelBytes> : chosen), ...);
    return chosen;
}

/// Where a picture lands in another.
struct Placement {
    const CGxComplexFrameBuffer& source;
    CGxComplexFrameBuffer& target; ///< unique
    CGxRect area;                  ///< in the target
    uint32_t sourceLeft, sourceTop;

    /// Calls `work(to, from, pixels)` for each row of the area.
    template <class Work>
    void ForEachRun(Work work) const {
        // The area is in target coordinates, so the source row is counted from the area's top:
        // with top 5 and sourceTop 2, target row 7 takes source row 4.
        for (int32_t y = area.top; y < area.bottom; ++y)
            work(target.ppGetSharedRows()[y] + size_t(area.left) * target.nGetBytesPerPixel(),
                 source.ppGetRows()[sourceTop + (y - area.top)] + size_t{sourceLeft} * source.nGetBytesPerPixel(),
                 size_t(area.nGetWidth()));
    }
};

void BlendBytes(const Placement& placement, float opacity) {
    // Only the weight's lowest 16 bits count.
    const int32_t weight = std::isfinite(opacity) ? uint16_t(int32_t(std::fmod(opacity * 256.0, 65536))) : 0;
    // An opacity that is not finite has become 0. At weight 1 the shift below could give only 0 or
    // -1, so such a picture is not drawn at all.
    if (weight <= 1) return;
    // With opacity 0.5 the weight is 128: 200 over 100 gives 100 + (100 * 128 >> 8) = 150. Weight
    // 256 gives exactly the source. Negative differences round down, so 99 over 100 gives 99.
    const auto blend = [weight](uint8_t& to, int32_t from) { to = uint8_t(to + ((from - to) * weight >> 8)); };

    const size_t toBytes = placement.target.nGetBytesPerPixel(), fromBytes = placement.source.nGetBytesPerPixel();
    placement.ForEachRun([=](uint8_t* to, const uint8_t* from, size_t pixels) {
        if (toBytes == fromBytes) {
            for (size_t i = 0; i < pixels * toBytes; ++i) blend(to[i], from[i]);
            return;
        }
        // A three-byte source counts as opaque on a four-byte target, hence the 255. The fourth
        // byte of a source is stepped over when the target has three. Blend keeps grey and colour
        // from meeting here.
        for (; pixels > 0; --pixels, to += toBytes, from += fromBytes)
            for (size_t i = 0; i < toBytes; ++i) blend(to[i], i < fromBytes ? from[i] : 255);
    });
}

// Serves the pairs of formats that bytes cannot, by way of R, G, B, A floats in pieces that fit
// the two stack buffers.
void BlendFloats(const Placement& placement, float opacity) {
    const auto& [source, target, area, sourceLeft, sourceTop] = placement;
    const uint32_t width = area.nGetWidth();
    float above[kGxPieceSamples], below[kGxPieceSamples];
    for (int32_t y = area.top; y < area.bottom; ++y) {
        for (uint32_t x = 0; x < width; x += kGxPiecePixels) {
            const uint32_t pixels = std::min(kGxPiecePixels, width - x);
            source.ReadPixelsFloat(sourceTop + (y - area.top), sourceLeft + x, pixels, above);
            // At full opacity the target's old pixels do not matter, so they are not read and the
            // source's floats are written directly. Otherwise the mix ends up in `below`.
            if (opacity != 1) {
                target.ReadPixelsFloat(y, area.left + x, pixels, below);
                lerp_f32_unaligned(below, above, 4 * pixels, &opacity);
            }
            // The last argument skips MakeUnique, which BlendFrom has already called for the whole
            // target.
            target.WritePixelsFloat(y, area.left + x, pixels, opacity == 1 ? above : below, true);
        }
    }
}

// Takes the cheapest way that fits: a plain copy, then bytes, then floats. A source of unknown
// format that fits neither of the first two draws nothing.
void Blend(const Placement& placement, float opacity) {
    const SGxFrameBufferFormat &from = placement.source.GetFormat(), &to = placement.target.GetFormat();
    const bool areBothGreyOrColour = (from.nGetChannelCount() == 1) == (to.nGetChannelCount() == 1);
    if (opacity == 1 && SGxFrameBufferFormat::bFormatsMatch(from, to) && !to.bIsSampleStream()) {
        placement.ForEachRun([bytes = to.nGetBytesPerPixel()](uint8_t* target, const uint8_t* source, size_t pixels) {
            GxCopyPixelBytes(target, source, pixels * bytes);
        });
    } else if (from.nPrecision == k8Bit && to.nPrecision == k8Bit && areBothGreyOrColour) {
        BlendBytes(placement, opacity);
    } else if (from.bIsKnown()) {
        BlendFloats(placement, opacity);
    }
}

// The sum is made in double, which holds every 32-bit integer exactly, and then saturated. A
// corner at 2147483000 with a width of 1920 would overflow in int.
CGxRect RectangleAt(const GxPoint& corner, const CGxFrameBuffer& picture) {
    return {corner[0], corner[1], nGxSaturateToInt(double(corner[0]) + picture.nGetWidth()),
            nGxSaturateToInt(double(corner[1]) + picture.nGetHeight())};
}

} // namespace

// The pixel size is checked before MakeUnique, so a refused format costs no copy. The width check
// also guards MirrorRow against empty rows.
bool CGxComplexFrameBuffer::bMirrorHorizontally() {
    const MirrorFunction mirror = ChooseMirror<1, 2, 3, 4, 6, 8, 12, 16>(nGetBytesPerPixel());
    if (!mirror) return false;
    if (nGetWidth() < 2) return true;
    if (!MakeUnique()) return false;

    for (uint8_t* row : mPixels.rows) mirror(row, nGetWidth());
    oPipelinePath.AppendText("Mirrored horizontally");
    return true;
}

// Draws nothing, without a report, when `skip` is not 0, the opacity is 0 or nothing of the source
// falls within target and clip.
void CGxComplexFrameBuffer::BlendFrom(const CGxComplexFrameBuffer& source, const GxPoint& position, const CGxRect* clip,
                                      float opacity, uint64_t skip) {
    // Else it would read what it has drawn.
    if (&source == this) return BlendFrom(CGxComplexFrameBuffer(source), position, clip, opacity, skip);

    CGxRect area = RectangleAt({0, 0}, *this);
    if (skip != 0 || opacity == 0 || (clip && !area.bIntersect(*clip))) return;
    // MakeUnique comes last, so a shared buffer is not copied when there is nothing to draw.
    if (!area.bIntersect(RectangleAt(position, source)) || !MakeUnique()) return;
    // Where the source begins left of or above the target, its hidden part is skipped: position
    // -10 with an area from 0 gives a source offset of 10. The 64-bit difference cannot overflow.
    Blend({source, *this, area, uint32_t(int64_t{area.left} - position[0]), uint32_t(int64_t{area.top} - position[1])},
          opacity);
}

} // namespace Tinctora

/*
 * Converts single colors between RGB and HSL, limits a color to what a video signal can carry,
 * reorders the channels of pixel rows and derives the size of a pixel from its format descriptor.
 * Hues are in degrees. The channel functions share one template, which exchanges the first and
 * third channel when the two orders differ and otherwise copies, or does nothing if source and
 * target are the same.
 */
#include "pixel_kernels/PixelFunctions.h"

#include "pixel_kernels/MemoryKernels.h"
#include "pixel_kernels/PixelShuffle.h"
#include "zelmediatypes/PixelFormat.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kFullTurn = 360;

template <uint32_t kChannels, uint32_t kComponentBytes>
void ConvertChannelOrder(void* target, const void* source, uint32_t count, bool exchange) {
    // Built once for each pair of template arguments, at the first call, and reused because its
    // table depends on nothing else.
    static const SGxPixelShuffle shuffle({kChannels, kComponentBytes}, {kChannels, kComponentBytes}, true);
    if (exchange)
        shuffle.Apply(target, source, count);
    else if (target != source)
        GxCopyPixelBytes(target, source, uint64_t{count} * kChannels * kComponentBytes);
}

} // namespace

void RGBToHSL(const float rgb[3], float* hue, float* lightness, float* saturation) {
    constexpr float kNoDifference = 1e-6f;
    const float r = fGxClampToUnit(rgb[0]), g = fGxClampToUnit(rgb[1]), b = fGxClampToUnit(rgb[2]);
    const float most = std::max({r, g, b}), least = std::min({r, g, b}), spread = most - least;
    *lightness = (most + least) * 0.5f;
    // A grey has no hue, and its spread would be a divisor near 0 below.
    if (spread <= kNoDifference) {
        *saturation = *hue = 0;
        return;
    }
    *saturation = spread / (most + least <= 1 ? most + least : 2 - most - least);

    // Each branch measures from the hue of the largest channel: 0 for red, 120 for green, 240 for
    // blue. For (1, 0, 0.5) the spread is 1, so red gives (0 - 0.5) * 60 = -30, which becomes 330.
    const float degrees = 60 / spread;
    float angle = most - r < kNoDifference   ? (g - b) * degrees
                  : most - g < kNoDifference ? (b - r) * degrees + 120
                                             : (r - g) * degrees + 240;
    // In this order, because a tiny negative angle plus a turn rounds to a whole turn.
    if (angle < 0) angle += kFullTurn;
    if (angle >= kFullTurn) angle -= kFullTurn;
    *hue = angle;
}

// Gives one channel as a function of hue: it rises from p to q up to 60 degrees, stays at q to
// 180, falls back to p at 240 and stays there. Any finite hue will do, so callers may shift it by
// 120 either way.
float HueToRGB(float p, float q, float hue) {
    float angle = float(std::fmod(double{hue}, double{kFullTurn}));
    // fmod keeps the sign of the hue. Should the sum round to 360, the result is still p, as for
    // 0.
    if (angle < 0) angle += kFullTurn;
    if (angle < 60) return p + (q - p) * angle / 60;
    if (angle < 180) return q;
    return angle < 240 ? p + (q - p) * (240 - angle) / 60 : p;
}

void HSLToRGB(float rgb[3], float hue, float lightness, float saturation) {
    if (saturation == 0) {
        std::fill_n(rgb, 3, lightness);
        return;
    }
    // q is the largest channel and p the smallest, with the lightness midway between them. Hue
    // 330, lightness 0.5 and saturation 1 give q = 1 and p = 0, and the shifted hues 90, 330 and
    // 210 give (1, 0, 0.5).
    const float q =
        lightness <= 0.5f ? lightness * saturation + lightness : lightness - lightness * saturation + saturation;
    const float p = 2 * lightness - q;
    rgb[0] = HueToRGB(p, q, hue + 120);
    rgb[1] = HueToRGB(p, q, hue);
    rgb[2] = HueToRGB(p, q, hue - 120);
}

// Returns true and leaves the color untouched if its chroma fits its brightness. Otherwise it
// shrinks the chroma at constant y, clamps all four values to the unit range and returns false.
bool bGxLimitToLegalGamut(float rgba[4]) {
    const float r = rgba[0], g = rgba[1], b = rgba[2];
    const float y = 0.2989f * r + 0.5866f * g + 0.1144f * b;
    float i = 0.5959f * r - 0.2741f * g - 0.3218f * b;
    float q = 0.2113f * r - 0.5227f * g + 0.3113f * b;

    // In the units of a signal whose black lies at 7.5 and whose white at 100.
    const float level = (y * 660 + 53.55f) / 7.14f;
    const float chroma = std::sqrt(i * i + q * q) * 185.232f;
    // Room for chroma shrinks towards black and white. Full yellow (1, 1, 0) has a level of about
    // 89.4 and so a limit of 21.3, but a chroma of about 83, so i and q are scaled by about 0.26.
    const float limit = std::min({200 - 2 * level, 2 * level + 40, 100.0f});
    if (limit >= chroma) return true;

    const float reduction = chroma > 0 ? limit / chroma : 0;
    i *= reduction;
    q *= reduction;
    rgba[0] = fGxClampToUnit(y + 0.9564f * i + 0.6211f * q);
    rgba[1] = fGxClampToUnit(y - 0.2717f * i - 0.6484f * q);
    rgba[2] = fGxClampToUnit(y - 1.1052f * i + 1.7024f * q);
    rgba[3] = fGxClampToUnit(rgba[3]);
    return false;
}

void GxConvertChannelOrder24(void* target, uint32_t targetOrder, const void* source, uint32_t sourceOrder,
                             uint32_t count) {
    ConvertChannelOrder<3, 1>(target, source, count, targetOrder != sourceOrder);
}

void GxConvertChannelOrder32(void* target, uint32_t targetOrder, const void* source, uint32_t sourceOrder,
                             uint32_t count) {
    ConvertChannelOrder<4, 1>(target, source, count, targetOrder != sourceOrder);
}

void GxConvertChannelOrderFloat(float* target, uint32_t targetOrder, const float* source, uint32_t sourceOrder,
                                uint32_t count, uint32_t components) {
    if (targetOrder == sourceOrder) {
        if (target != source) GxCopyPixelBytes(target, source, uint64_t{count} * components * sizeof(float));
    } else if (components == 4) {
        ConvertChannelOrder<4, sizeof(float)>(target, source, count, true);
    } else if (target != source) {
        // Only separate buffers of three components take this path; the same exchange in place is
        // done pixel by pixel below.
        ConvertChannelOrder<3, sizeof(float)>(target, source, count, true);
    } else if (components >= 3) {
        for (; count > 0; --count, target += components) std::swap(target[0], target[2]);
    }
}

// Works from the upper 32 bits of the descriptor. The result is 0 for another class and for
// layouts that have no size here.
int32_t nGxBytesPerPixel(uint64_t descriptor) {
    using namespace zelmediatypes::PixelAttribute;
    constexpr int32_t kBitsOfDepth[kDepthMask + 1] = {8, 10, 16, 16, 24, 32, 0, 0};
    constexpr uint32_t kPictureClass = 1, kSampleKindShift = 21, kSampleKindMask = 3;

    const auto attributes = uint32_t(descriptor >> 32);
    if ((attributes >> kClassShift & kClassMask) != kPictureClass) return 0;
    const int32_t bits = kBitsOfDepth[attributes >> kDepthShift & kDepthMask];
    const uint32_t alpha = attributes >> kAlphaShift & kAlphaMask;
    const uint32_t layout = attributes >> kLayoutShift & kLayoutMask;
    const uint32_t sampleKind = attributes >> kSampleKindShift & kSampleKindMask;

    // Tested before alpha and layout, so a single component is never multiplied by a channel
    // count.
    const bool hasOneComponent = sampleKind == 2 || (layout == kInterleaved && sampleKind == 1);
    if (hasOneComponent) return bits / 8;
    if (layout == kInterleaved && alpha != kAlphaNone) return 4 * bits / 8;
    if (layout == kPacked422) {
        if ((attributes & kYCbCr) && sampleKind == 1) return 2;
        if (bits == 10) return alpha == kAlphaUnused ? 4 : 0;
        // In 4:2:2 two pixels share their chroma samples, which leaves two samples a pixel: 4
        // bytes at 16 bits.
        return 2 * bits / 8;
    }
    // Must come before the general formula, where 3 * 10 / 8 would round down to 3.
    if (bits == 10) return 4;
    return layout == kInterleaved ? 3 * bits / 8 : 0;
}

#include "zelmediatypes/PlaneLayout.h"

#include "zelmediatypes/PixelFormat.h"

namespace zelmediatypes {
namespace {

using namespace PixelAttribute;

constexpr int32_t kGroupPixels = 48, kGroupBytes = 128; // eight groups of 6 pixels in 16 bytes
constexpr int32_t kPlaneAlignment = 32;

uint32_t Field(uint32_t attributes, uint32_t shift, uint32_t mask) { return attributes >> shift & mask; }

int32_t GetSampleBytes(uint32_t attributes) {
    constexpr int32_t kBytes[] = {1, 2, 2, 2, 3, 4, 0, 0};
    return kBytes[Field(attributes, kDepthShift, kDepthMask)];
}

int32_t RoundUp(int32_t value, int32_t multiple) { return (value + multiple - 1) / multiple * multiple; }

bool IsPicture(uint32_t attributes) { return Field(attributes, kClassShift, kClassMask) == 1; }

bool IsGrouped(uint32_t attributes) {
    return Field(attributes, kLayoutShift, kLayoutMask) == kPlanesOrGroups &&
           Field(attributes, kPlanesShift, kPlanesMask) == kOnePlane;
}

} // namespace

int32_t GetBytesPerPixel(uint32_t attributes) {
    if (!IsPicture(attributes) || IsGrouped(attributes)) return 0;
    const int32_t sample = GetSampleBytes(attributes);
    switch (Field(attributes, kLayoutShift, kLayoutMask)) {
    case kPlanesOrGroups:
        return sample;
    case kPacked422:
        return 2 * sample;
    default:
        // Three 10-bit samples share one 32-bit word.
        return Field(attributes, kDepthShift, kDepthMask) == kDepth10 ? 4 : 4 * sample;
    }
}

PlaneLayout GetPlaneLayout(uint32_t attributes, int32_t width, int32_t height) {
    PlaneLayout layout;
    if (!IsPicture(attributes) || width < 1 || height < 1) return layout;

    const uint32_t planes = Field(attributes, kPlanesShift, kPlanesMask);
    layout.planes = planes == kThreePlanes ? 3 : planes == kTwoPlanes ? 2 : 1;
    layout.rows[0] = height;
    if (IsGrouped(attributes)) {
        layout.rowBytes[0] = RoundUp(width, kGroupPixels) / kGroupPixels * kGroupBytes;
    } else if (layout.planes == 1) {
        // Pixels in pairs share their chroma, so an odd row ends with a whole pair.
        const bool pairs = Field(attributes, kLayoutShift, kLayoutMask) == kPacked422;
        layout.rowBytes[0] = GetBytesPerPixel(attributes) * (pairs ? RoundUp(width, 2) : width);
    } else {
        layout.rowBytes[0] = RoundUp(width * GetSampleBytes(attributes), kPlaneAlignment);
        for (int plane = 1; plane < layout.planes; ++plane) {
            layout.rowBytes[plane] = layout.planes == 3 ? layout.rowBytes[0] / 2 : layout.rowBytes[0];
            layout.rows[plane] = (height + 1) / 2;
        }
    }
    for (int plane = 0; plane < layout.planes; ++plane) {
        layout.offset[plane] = layout.size;
        layout.size += static_cast<uint64_t>(layout.rowBytes[plane]) * layout.rows[plane];
    }
    return layout;
}

} // namespace zelmediatypes

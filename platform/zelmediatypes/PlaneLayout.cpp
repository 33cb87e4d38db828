/*
 * Computes where the rows and planes of a picture lie, from its attribute word and size alone. The
 * pixel group gives the bytes of an unpadded row, the alignment pads it, and the planes are then
 * stacked without gaps.
 */
#include "zelmediatypes/PlaneLayout.h"

#include "zelmediatypes/PixelFormat.h"

namespace zelmediatypes {
namespace {

using namespace PixelAttribute;

constexpr int32_t kTenBitRowAlignment = 128;
constexpr int32_t kPlaneRowAlignment = 32;

uint32_t Field(uint32_t attributes, uint32_t shift, uint32_t mask) { return attributes >> shift & mask; }

int32_t GetSampleBytes(uint32_t attributes) {
    // Indexed by Depth. The two zeros at the end cover field values that have no Depth, so that a
    // three-bit index stays inside the array.
    constexpr int32_t kBytes[] = {1, 2, 2, 2, 3, 4, 0, 0};
    return kBytes[Field(attributes, kDepthShift, kDepthMask)];
}

int32_t RoundUp(int32_t value, int32_t multiple) { return (value + multiple - 1) / multiple * multiple; }

int32_t GetRowAlignment(uint32_t attributes) {
    if (Field(attributes, kLayoutShift, kLayoutMask) != kPlanesOrGroups) return 1;
    return Field(attributes, kPlanesShift, kPlanesMask) == kOnePlane ? kTenBitRowAlignment : kPlaneRowAlignment;
}

} // namespace

PixelGroup GetPixelGroup(uint32_t attributes) {
    if (Field(attributes, kClassShift, kClassMask) != 1) return {};
    const int32_t sample = GetSampleBytes(attributes);
    switch (Field(attributes, kLayoutShift, kLayoutMask)) {
    case kPlanesOrGroups:
        // Describes the first plane only, where one pixel is one luma sample.
        if (Field(attributes, kPlanesShift, kPlanesMask) != kOnePlane) return {1, sample};
        return {6, 16};
    case kPacked422:
        return {2, 4 * sample};
    default:
        // Three 10-bit samples share one 32-bit word.
        return {1, Field(attributes, kDepthShift, kDepthMask) == kDepth10 ? 4 : 4 * sample};
    }
}

PlaneLayout GetPlaneLayout(uint32_t attributes, int32_t width, int32_t height) {
    PlaneLayout layout;
    const PixelGroup group = GetPixelGroup(attributes);
    // No pixels in the group means no picture. Leaving here also avoids a division by zero below.
    if (group.pixels == 0 || width < 1 || height < 1) return layout;

    const uint32_t planes = Field(attributes, kPlanesShift, kPlanesMask);
    layout.planes = planes == kThreePlanes ? 3 : planes == kTwoPlanes ? 2 : 1;
    for (int plane = 0; plane < layout.planes; ++plane) {
        // Chroma has half the rows, rounded up: 1081 rows of luma have 541 of chroma.
        layout.rows[plane] = plane == 0 ? height : (height + 1) / 2;
        // Width is rounded up to whole groups before padding: 1280 pixels of v210 become 214
        // groups, 3424 bytes, padded to 3456. Two-plane chroma rows are as long as luma rows,
        // since they hold Cb and Cr together. With three planes the padded length is halved: yv17
        // at width 100 has rows of 128, 64 and 64 bytes.
        layout.rowBytes[plane] =
            RoundUp(RoundUp(width, group.pixels) / group.pixels * group.bytes, GetRowAlignment(attributes)) /
            (plane > 0 && layout.planes == 3 ? 2 : 1);
        layout.offset[plane] = layout.size;
        layout.size += static_cast<uint64_t>(layout.rowBytes[plane]) * layout.rows[plane];
    }
    return layout;
}

} // namespace zelmediatypes

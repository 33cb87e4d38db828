#pragma once

#include <cstdint>

namespace zelmediatypes {

/** How the rows and planes of a picture lie in memory, one plane behind the other. Format, width and height alone
 * decide it, so that everyone finds the same planes. */
struct PlaneLayout {
    static constexpr int kMaximumPlanes = 3;

    int planes = 0; // 0 for formats that are no picture
    int32_t rowBytes[kMaximumPlanes] = {};
    int32_t rows[kMaximumPlanes] = {};
    uint64_t offset[kMaximumPlanes] = {};
    uint64_t size = 0;
};

/** `attributes` is the attribute word of a pixel format. */
PlaneLayout GetPlaneLayout(uint32_t attributes, int32_t width, int32_t height);

/** The pixels that share bytes in the first plane, and how many bytes they fill: a row can be cut only between groups.
 *  0 pixels for formats that are no picture. */
struct PixelGroup {
    int32_t pixels = 0;
    int32_t bytes = 0;
};
PixelGroup GetPixelGroup(uint32_t attributes);

} // namespace zelmediatypes

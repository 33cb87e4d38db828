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

/** Bytes of one pixel in the first plane; 0 for the 10-bit groups and for formats that are no picture. */
int32_t GetBytesPerPixel(uint32_t attributes);

} // namespace zelmediatypes

/*
 * Translates between the host's attribute word and the renderer's format code by moving bit
 * fields, with one table for both directions. Questions about row lengths and plane positions are
 * answered by turning the code back into attributes and asking the host's GetPlaneLayout.
 */
#include "Sorvane/SvPixelFormat.h"

#include "Sorvane/Sorvane.h"
#include "zelmediatypes/PlaneLayout.h"

namespace {

struct Field {
    int attributeBit;
    int formatBit;
    int width;
};

// Fields may not overlap on either side, since the moved pieces are ORed together. Attribute bits
// without an entry are dropped and do not come back from GetAttributes.
constexpr Field kFields[] = {
    {0, 0, 1},   // Y'CbCr
    {1, 6, 3},   // depth
    {4, 12, 1},  // float
    {5, 13, 1},  // blue first
    {6, 14, 1},  // alpha or luma first
    {7, 11, 1},  // video range
    {8, 16, 2},  // alpha
    {11, 4, 2},  // layout
    {13, 15, 1}, // BT.601
    {14, 18, 1}, // linear light
    {15, 24, 4}, // planes
    {19, 9, 1},  // a picture
    {23, 19, 1}, // interlaced chroma
    {24, 20, 1}, // BT.2020
};

// The mask cuts off neighbouring fields: 0x128 with from 1, to 6 and width 3 yields 4, placed as
// 0x100.
uint32_t Move(uint32_t word, int from, int to, int width) { return (word >> from & ((1u << width) - 1)) << to; }

void GetPlanes(void* pixels, int32_t format, int32_t width, int32_t height, int count, void** planes,
               int32_t* strides) {
    // Offsets count from `pixels`, and both output arrays need room for `count` entries.
    const auto layout = zelmediatypes::GetPlaneLayout(SV::GetAttributes(format), width, height);
    for (int plane = 0; plane < count; ++plane) {
        planes[plane] = static_cast<uint8_t*>(pixels) + layout.offset[plane];
        strides[plane] = layout.rowBytes[plane];
    }
}

} // namespace

namespace SV {

uint32_t GetAttributes(int32_t format) {
    uint32_t attributes = 0;
    for (const Field& field : kFields) {
        attributes |= Move(static_cast<uint32_t>(format), field.formatBit, field.attributeBit, field.width);
    }
    return attributes;
}

} // namespace SV

int32_t SV_ZELPixelFormatToSVPixelFormat(zelmediatypes::PixelFormat format) {
    uint32_t result = 0;
    for (const Field& field : kFields) {
        // The attributes are the upper 32 bits of the host's format; the lower half is ignored.
        // For 0x0008012061726762 the word is 0x00080120, whose bits 5, 8 and 19 move to 13, 16 and
        // 9, giving 0x12200.
        result |= Move(static_cast<uint32_t>(format >> 32), field.attributeBit, field.formatBit, field.width);
    }
    return static_cast<int32_t>(result);
}

int32_t SV_GetRowBytes(int32_t format, int32_t width) {
    // One row of height is enough, as only the first plane's row length is read.
    return zelmediatypes::GetPlaneLayout(SV::GetAttributes(format), width, 1).rowBytes[0];
}

void SV_GetPlanarBuffers(void* pixels, int32_t format, int32_t width, int32_t height, void** planes, int32_t* strides) {
    GetPlanes(pixels, format, width, height, 3, planes, strides);
}

void SV_GetBiPlanarBuffers(void* pixels, int32_t format, int32_t width, int32_t height, void** planes,
                           int32_t* strides) {
    GetPlanes(pixels, format, width, height, 2, planes, strides);
}

#pragma once

#include <cstdint>

/** The host's name of a pixel format: four characters, in memory order ('b' of "bgra" in the lowest byte).
 *
 *  bgra bgrx argb xrgb            8 bits, as spelt
 *  Bgra Bgrx Argb Xrgb            16-bit words, white 32767
 *  BGra BGrx ARgb XRgb            floats, white 1.0
 *  BGpL                           floats of linear light, multiplied by their alpha
 *  @CDA @CDX, @CDa @CDx (half)    R G B A in floats, in the memory of a graphics device
 *  RGB1                           one 32-bit word, R in bits 20 to 29, G 10 to 19, B 0 to 9
 *  uyvy yuy2 (601), uyv7 yuy3     packed 4:2:2, 8 bits
 *  UYvy (601), UYv7               as uyvy in floats, luma 0 to 1, chroma -0.5 to 0.5
 *  v210 (601), v211, v21f (full)  4:2:2 in 10 bits, 6 pixels in 16 bytes, rows to 128 bytes
 *  y210, y21f (full)              Y U Y V in 16-bit words, 10 bits at the top
 *  nv12 nvi2, nv10 nvi0 (full)    4:2:0 in two planes, 8 bits; "i" means interlaced chroma
 *  p010 p0i0, p01f p0if (full)    the same with 10 bits at the top of 16
 *  yv17 yvi7                      4:2:0 in three planes Y, Cb, Cr, 8 bits
 *  Yv17 Yvi7, Yv1F YviF (full)    the same in 16-bit words
 *  vuya vuyx (601), VUYA vux7     V U Y A, 8 bits
 *  VUya VUyx (601), vUYa VUx7     V U Y A in floats
 *  dvn2 dvp2 dvn5 dvp5 dvn1 dvp1 dvn7 dvp7   compressed DV frames
 *
 *  Any other name that begins with '@' or '_' means data that is no picture. */
using VmPixelFormat = uint32_t;

/** The name "badf": no pixel format. */
constexpr VmPixelFormat kInvalidPixelFormat = 0x66646162;

constexpr VmPixelFormat MakePixelFormatName(const char (&name)[5]) {
    uint32_t value = 0;
    for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<uint8_t>(name[i]);
    return value;
}

namespace zelmediatypes {

/** A name in the low 32 bits, its attribute word in the high ones. */
using PixelFormat = uint64_t;

/** The fields of the attribute word. */
namespace PixelAttribute {
constexpr uint32_t kYCbCr = 1u << 0;
constexpr uint32_t kDepthShift = 1, kDepthMask = 7; // one of Depth
constexpr uint32_t kFloat = 1u << 4;
constexpr uint32_t kBlueFirst = 1u << 5;
constexpr uint32_t kAlphaOrLumaFirst = 1u << 6; // alpha first in RGB, luma first in packed 4:2:2
constexpr uint32_t kVideoRange = 1u << 7;
constexpr uint32_t kAlphaShift = 8, kAlphaMask = 7;    // one of Alpha
constexpr uint32_t kLayoutShift = 11, kLayoutMask = 3; // one of Layout
constexpr uint32_t kRec601 = 1u << 13;
constexpr uint32_t kLinear = 1u << 14;
constexpr uint32_t kPlanesShift = 15, kPlanesMask = 15; // one of Planes; DV frames are numbered here from 1
constexpr uint32_t kClassShift = 19, kClassMask = 3;    // 1 for pictures, 0 for everything else
constexpr uint32_t kInterlacedChroma = 1u << 23;
/// No name has it: a picture tells so, as it may tell kRec601 against its name.
constexpr uint32_t kRec2020 = 1u << 24;

enum Depth : uint32_t { kDepth8, kDepth10, kDepth16, kDepthHalf, kDepth24, kDepth32 };
enum Alpha : uint32_t { kAlphaNone, kAlphaStraight, kAlphaPremultiplied, kAlphaUnused };
enum Layout : uint32_t { kInterleaved, kPacked422, kPlanesOrGroups = 3 };
enum Planes : uint32_t { kOnePlane = 0, kThreePlanes = 9, kTwoPlanes = 13 };
} // namespace PixelAttribute

/** The attribute word of a name, 0 when the name is unknown or means no picture and no DV frame. */
uint32_t LookupPropertiesForName(uint32_t name);

/** The format with another range and matrix for its codes: `kVideoRange`, `kRec601` and `kRec2020` as in `attributes`.
 *  Floats have no range, and formats that are no Y'CbCr pictures stay as they are. */
PixelFormat WithCodeAttributes(PixelFormat format, uint32_t attributes);

/** Writes the size of a format that exists in one size only (DV) and answers true; else changes nothing. */
bool FixedSizedFormatDimensions(PixelFormat format, int32_t& width, int32_t& height);

/** Bytes of one frame, with the padding of its rows; 0 for formats that are neither pictures nor DV. */
uint64_t PixelFormatSize(PixelFormat format, int32_t width, int32_t height);

} // namespace zelmediatypes

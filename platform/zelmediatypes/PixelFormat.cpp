/*
 * Turns four-character names into attribute words and answers what follows from them: the codes a
 * picture uses, a fixed size, the bytes of a frame. Names are searched in the table here first and
 * then among the DV formats. A PixelFormat carries both halves: DV frames are recognised by the
 * name in the low one, while the size of a picture comes from the attributes in the high one.
 */
#include "zelmediatypes/PixelFormat.h"

#include "zelmediatypes/DVFormats.h"
#include "zelmediatypes/PlaneLayout.h"

#include <algorithm>
#include <iterator>

namespace zelmediatypes {
namespace {

using namespace PixelAttribute;

constexpr uint32_t Depth(uint32_t depth) { return depth << kDepthShift; }
constexpr uint32_t Alpha(uint32_t alpha) { return alpha << kAlphaShift; }
constexpr uint32_t InPlanes(uint32_t planes) { return kPlanesOrGroups << kLayoutShift | planes << kPlanesShift; }

constexpr uint32_t kPicture = 1u << kClassShift;
constexpr uint32_t kStraight = Alpha(kAlphaStraight), kUnused = Alpha(kAlphaUnused);
constexpr uint32_t k16 = Depth(kDepth16), kFloat16 = Depth(kDepthHalf) | kFloat, kFloat32 = Depth(kDepth32) | kFloat;
constexpr uint32_t kAlphaFirst = kAlphaOrLumaFirst, kLumaFirst = kAlphaOrLumaFirst;

constexpr uint32_t kRgb = kPicture;
constexpr uint32_t kBgr = kPicture | kBlueFirst;
constexpr uint32_t kFullYuv = kPicture | kYCbCr;
constexpr uint32_t kYuv = kFullYuv | kVideoRange;
// Floats have no range: black is 0 and white 1.
constexpr uint32_t kFloatYuv = kFullYuv | kFloat32;
constexpr uint32_t k422 = kPacked422 << kLayoutShift;
// The planes field stays at kOnePlane. The plane layout relies on this to tell groups of 6 pixels
// from formats with separate planes, which share the same layout value.
constexpr uint32_t kGroups = kPlanesOrGroups << kLayoutShift | Depth(kDepth10);
constexpr uint32_t kWords422 = k422 | kLumaFirst | kUnused | Depth(kDepth10);
constexpr uint32_t kTwo = InPlanes(kTwoPlanes), kTwo10 = kTwo | Depth(kDepth10);
constexpr uint32_t kThree = InPlanes(kThreePlanes), kThree16 = kThree | k16;

struct NamedFormat {
    char name[5];
    uint32_t attributes;
};

// Fields whose value is 0 go unsaid: bgra names no depth and no layout, so it has 8 bits and is
// interleaved. Case matters in the names: bgra, Bgra and BGra differ in depth.
constexpr NamedFormat kFormats[] = {
    {"bgra", kBgr | kStraight},
    {"bgrx", kBgr | kUnused},
    {"argb", kRgb | kAlphaFirst | kStraight},
    {"xrgb", kRgb | kAlphaFirst | kUnused},
    {"Bgra", kBgr | k16 | kStraight},
    {"Bgrx", kBgr | k16 | kUnused},
    {"Argb", kRgb | k16 | kAlphaFirst | kStraight},
    {"Xrgb", kRgb | k16 | kAlphaFirst | kUnused},
    {"BGra", kBgr | kFloat32 | kStraight},
    {"BGrx", kBgr | kFloat32 | kUnused},
    {"ARgb", kRgb | kFloat32 | kAlphaFirst | kStraight},
    {"XRgb", kRgb | kFloat32 | kAlphaFirst | kUnused},
    {"BGpL", kBgr | kFloat32 | Alpha(kAlphaPremultiplied) | kLinear},
    {"@CDA", kRgb | kFloat32 | kStraight},
    {"@CDX", kRgb | kFloat32 | kUnused},
    {"@CDa", kRgb | kFloat16 | kStraight},
    {"@CDx", kRgb | kFloat16 | kUnused},
    {"RGB1", kRgb | Depth(kDepth10)},
    {"uyvy", kYuv | k422 | kRec601},
    {"yuy2", kYuv | k422 | kRec601 | kLumaFirst},
    {"uyv7", kYuv | k422},
    {"yuy3", kYuv | k422 | kLumaFirst},
    {"UYvy", kFloatYuv | k422 | kRec601},
    {"UYv7", kFloatYuv | k422},
    {"v210", kYuv | kGroups | kRec601},
    {"v211", kYuv | kGroups},
    {"v21f", kFullYuv | kGroups},
    {"y210", kYuv | kWords422},
    {"y21f", kFullYuv | kWords422},
    {"nv12", kYuv | kTwo},
    {"nvi2", kYuv | kTwo | kInterlacedChroma},
    {"nv10", kFullYuv | kTwo},
    {"nvi0", kFullYuv | kTwo | kInterlacedChroma},
    {"p010", kYuv | kTwo10},
    {"p0i0", kYuv | kTwo10 | kInterlacedChroma},
    {"p01f", kFullYuv | kTwo10},
    {"p0if", kFullYuv | kTwo10 | kInterlacedChroma},
    {"yv17", kYuv | kThree},
    {"yvi7", kYuv | kThree | kInterlacedChroma},
    {"Yv17", kYuv | kThree16},
    {"Yvi7", kYuv | kThree16 | kInterlacedChroma},
    {"Yv1F", kFullYuv | kThree16},
    {"YviF", kFullYuv | kThree16 | kInterlacedChroma},
    {"vuya", kYuv | kRec601 | kStraight},
    {"vuyx", kYuv | kRec601 | kUnused},
    {"VUYA", kYuv | kStraight},
    {"vux7", kYuv | kUnused},
    {"VUya", kFloatYuv | kRec601 | kStraight},
    {"VUyx", kFloatYuv | kRec601 | kUnused},
    {"vUYa", kFloatYuv | kStraight},
    {"VUx7", kFloatYuv | kUnused},
};

} // namespace

uint32_t LookupPropertiesForName(uint32_t name) {
    const NamedFormat* format = std::find_if(std::begin(kFormats), std::end(kFormats), [&](const NamedFormat& each) {
        return MakePixelFormatName(each.name) == name;
    });
    if (format != std::end(kFormats)) return format->attributes;
    const DVFormat* dv = FindDVFormat(name);
    return dv ? GetProperties(*dv) : 0;
}

// Only the attribute half changes; the name stays. For uyvy and attributes of 0, both kVideoRange
// and kRec601 are cleared, so the result differs from what LookupPropertiesForName gives for the
// same name.
PixelFormat WithCodeAttributes(PixelFormat format, uint32_t attributes) {
    const auto own = static_cast<uint32_t>(format >> 32);
    // DV words have kYCbCr but class 0, so the first test keeps them whole.
    // FindDVFormatByProperties compares the entire word and would miss a changed one.
    if (!(own & kPicture) || !(own & kYCbCr)) return format;
    // For floats the range bit is left out of the mask, so a kVideoRange in `attributes` has no
    // effect on them.
    const uint32_t changed = kRec601 | kRec2020 | (own & kFloat ? 0 : kVideoRange);
    // The word is widened to 64 bits before the shift, as shifting a 32-bit value by 32 is
    // undefined.
    return uint64_t{(own & ~changed) | (attributes & changed)} << 32 | static_cast<uint32_t>(format);
}

bool FixedSizedFormatDimensions(PixelFormat format, int32_t& width, int32_t& height) {
    const DVFormat* dv = FindDVFormat(static_cast<uint32_t>(format));
    if (!dv) return false;
    width = dv->width;
    height = dv->height;
    return true;
}

uint64_t PixelFormatSize(PixelFormat format, int32_t width, int32_t height) {
    // DV has to be asked first: its class is 0, for which the plane layout gives a size of 0. A
    // dvn2 frame takes 120000 bytes whatever width and height are passed.
    if (const DVFormat* dv = FindDVFormat(static_cast<uint32_t>(format))) return dv->bytes;
    return GetPlaneLayout(static_cast<uint32_t>(format >> 32), width, height).size;
}

} // namespace zelmediatypes

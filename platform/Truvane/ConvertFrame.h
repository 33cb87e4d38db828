#pragma once

#include "Quorbit/ColorSpaces.h"
#include "zelmediatypes/PixelFormat.h"

#include <cstddef>
#include <cstdint>
#include <optional>

/** Pictures from one colour space to another: those of `QB::ColorSpaces`, and their linear forms.
 *
 *  Graphics white stays graphics white. That is 1.0 in Rec. 709, in linear ACEScct and in every linear space; with the
 *  default settings 203 cd/m² in PQ and the signal 0.75 in HLG. There is no tone mapping. */
namespace TRV {

/// B, G, R, A, with white at 255, 32767 and 1.0.
constexpr zelmediatypes::PixelFormat kBGRA8 = 0x0008012061726762;
constexpr zelmediatypes::PixelFormat kBGRA16 = 0x0008012461726742;
constexpr zelmediatypes::PixelFormat kBGRAFloat = 0x0008013A61724742;
/// For a question about colour spaces alone.
constexpr zelmediatypes::PixelFormat kAnyPixelFormat = 0x0017800000000000;

constexpr int32_t kUnsupportedConversion = -1;

/** The steps of a conversion, in their order, as data that a device can follow too. The curves are the
 *  display-referred ones of TransferFunctions.h. */
struct ColorConversion {
    /// The parameter of both curves.
    static constexpr float kRec709Exponent = 2.4f;

    QB::ColorTags::TransferCharacteristic mDecode;
    float mScale;
    float mMatrix[3][3]; ///< rows and columns R, G, B
    QB::ColorTags::TransferCharacteristic mEncode;
};

/// Nothing for an empty or unknown space. Between equivalent spaces both curves are linear, so that no value changes.
std::optional<ColorConversion> PlanConversion(const zelmediatypes::color::ColorSpace& from,
                                              const zelmediatypes::color::ColorSpace& to,
                                              const zelmediatypes::color::ColorManagementSettings& settings);

/** Floats are not clipped and keep their sign, integers are rounded, and alpha stays. Strides count bytes. With equal
 *  formats and strides `destination` may be `source`.
 *
 *  0, or `kUnsupportedConversion` and nothing written: for a space without a plan, a format other than the three
 *  above, a null buffer or a negative size. */
int32_t ConvertFrame(const void* source, void* destination, int32_t width, int32_t height,
                     const zelmediatypes::color::ColorSpace& sourceSpace, zelmediatypes::PixelFormat sourceFormat,
                     ptrdiff_t sourceStride, const zelmediatypes::color::ColorSpace& destinationSpace,
                     zelmediatypes::PixelFormat destinationFormat, ptrdiff_t destinationStride,
                     const zelmediatypes::color::ColorManagementSettings& settings);

/// The formats make no difference: all that are converted here hold R, G and B.
bool AreColorSpacesEquivalent(const zelmediatypes::color::ColorSpace& a, const zelmediatypes::color::ColorSpace& b,
                              const zelmediatypes::PixelFormat& formatA, const zelmediatypes::PixelFormat& formatB,
                              const QB::ColorTags::MatchColorSpaceFlag& match);

/// The same primaries without a curve. An empty space stays empty.
zelmediatypes::color::ColorSpace ZELColorSpaceToEquivalentLinearColorSpace(const zelmediatypes::color::ColorSpace&);

} // namespace TRV

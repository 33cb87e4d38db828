#pragma once

#include <cstdint>

/** The host's 16-byte identifier of a colour space; all zero when there is none. Packed as the
 *  host records that hold it are. */
struct [[gnu::packed]] VmSDKGuid {
    uint8_t bytes[16] = {};

    bool operator==(const VmSDKGuid&) const = default;
};

namespace zelmediatypes::color {

/** What the numbers of a picture mean as colours, in the code points of ITU-T H.273. */
struct ColorSpace {
    uint16_t primaries = 0;
    uint16_t transfer = 0;
    uint16_t matrix = 0;

    /** No colour space was given. */
    bool empty() const { return *this == ColorSpace(); }

    bool operator==(const ColorSpace&) const = default;
};

/** The user's colour-management choices. */
class ColorManagementSettings {
public:
    /** The reference white of ITU-R BT.2408, in cd/m². */
    static constexpr int32_t kDefaultGraphicsWhite = 203;

    /** Whether effects work in the frame's own colour space. Else they take every frame for Rec. 709. */
    bool IsColorAwareEffectsEnabled() const { return mColorAwareEffects; }
    void SetColorAwareEffectsEnabled(bool enabled) { mColorAwareEffects = enabled; }

    /** How bright the white of titles and of Rec. 709 pictures is among HDR pictures, in cd/m²; at least 1. */
    int32_t GetGraphicsWhiteLuminance() const { return mGraphicsWhite; }
    void SetGraphicsWhiteLuminance(int32_t luminance) { mGraphicsWhite = luminance < 1 ? 1 : luminance; }

    /** How a device looks between the points of a cube. The CPU is always trilinear. */
    enum LUTInterpolationMethod : int32_t { kTrilinear = 0, kTetrahedral = 1 };
    LUTInterpolationMethod GetLUTInterpolationMethod() const { return mLUTInterpolation; }
    void SetLUTInterpolationMethod(LUTInterpolationMethod method) { mLUTInterpolation = method; }

    bool operator==(const ColorManagementSettings&) const = default;

private:
    bool mColorAwareEffects = false;
    int32_t mGraphicsWhite = kDefaultGraphicsWhite;
    LUTInterpolationMethod mLUTInterpolation = kTrilinear;
};

} // namespace zelmediatypes::color

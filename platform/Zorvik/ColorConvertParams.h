#pragma once

#include <cstdint>

namespace ZV {

/** What an effect must know of the colour space in which it renders. Plain data, so that a device can hold a copy. */
struct ColorConvertParams {
    enum WorkingColorSpace : int32_t { kRec709 = 0, kRec2100PQ = 3, kRec2100HLG = 4, kACEScct = 1000 };
    /// `kInvalid`: made for a colour space in which no effect renders. The other fields are then those of Rec. 709.
    enum ConversionMode : int32_t { kValid = 0, kInvalid = 2 };

    int32_t mWorkingColorSpace = kRec709;
    int32_t mConversionMode = kValid;
    int32_t mIsSceneReferred = 0;
    float mLumaCoefficients[3] = {0.2126f, 0.7152f, 0.0722f}; ///< R, G, B

    bool operator==(const ColorConvertParams&) const = default;
};

} // namespace ZV

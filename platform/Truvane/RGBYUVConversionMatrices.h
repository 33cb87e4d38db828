#pragma once

namespace TRV {

/// Two matrices, row by row. Chroma is centred at 0.
struct RGBYUVConversionMatrices {
    float mYUVToRGB[3][3];
    float mRGBToYUV[3][3];
};

} // namespace TRV

/*
 * Gives effects a parameter block with an identity for their rendering space, and the matrices
 * between RGB and YUV. Both start from the luma weights that belong to the primaries of the space.
 */
#include "Truvane/EffectColor.h"

#include "Truvane/Primaries.h"

#include <algorithm>

namespace TRV {
namespace {

using zelmediatypes::color::ColorSpace;
using ZV::ColorConvertParams;

constexpr struct {
    ColorSpace space;
    ColorConvertParams::WorkingColorSpace code;
} kWorkingSpaces[] = {
    {QB::ColorSpaces::OR709, ColorConvertParams::kRec709},
    {QB::ColorSpaces::OR2100PQ, ColorConvertParams::kRec2100PQ},
    {QB::ColorSpaces::OR2100HLG, ColorConvertParams::kRec2100HLG},
    {QB::ColorSpaces::ORACEScct, ColorConvertParams::kACEScct},
};

std::array<double, 3> GetLuma(const ColorSpace& space) {
    return GetLumaCoefficients(QB::TaggedColorSpaceFromID(space).mPrimaries);
}

ColorConvertParams MakeParams(const ColorSpace& space, bool sceneReferred) {
    for (const auto& working : kWorkingSpaces) {
        if (working.space != space) continue;
        ColorConvertParams params{.mWorkingColorSpace = working.code, .mIsSceneReferred = sceneReferred};
        std::ranges::copy(GetLuma(space), params.mLumaCoefficients);
        return params;
    }
    // A space that is not in the table keeps the default fields, so the scene flag is not passed
    // on here.
    return {.mConversionMode = ColorConvertParams::kInvalid};
}

} // namespace

void GetColorConverterParamsForColorSpace(const ColorSpace& space, bool sceneReferred,
                                          const zelmediatypes::color::ColorManagementSettings& settings,
                                          std::shared_ptr<ColorConvertParams>& params,
                                          zelcore::utility::Guid& identity) {
    params = std::make_shared<ColorConvertParams>(MakeParams(space, sceneReferred));
    const int32_t white = settings.GetGraphicsWhiteLuminance();
    zelcore::utility::HashValueMixerState hash;
    // The raw bytes are hashed, which works because the fields are all four bytes wide and leave
    // no padding. The white is no field of the block, so it is mixed in separately.
    UpdateHashState(hash, params.get(), sizeof(ColorConvertParams));
    UpdateHashState(hash, &white, sizeof(white));
    identity = GetHashResult(hash);
}

RGBYUVConversionMatrices GetRGBYUVConversionMatrices(const ColorSpace& space, bool colorAware) {
    const auto [r, g, b] = GetLuma(QB::ColorSpaceUtils::GetEffectRenderingColorSpace(space, colorAware));
    // B - Y reaches at most 1 - b, for pure blue, so this scale brings chroma to 0.5. For Rec.
    // 709, cb is 0.5 / 0.9278, about 0.539.
    const double cb = 0.5 / (1 - b), cr = 0.5 / (1 - r);
    const Matrix3 toYUV{{{r, g, b}, {-r * cb, -g * cb, 0.5}, {0.5, -g * cr, -b * cr}}};
    // Inverted in double, before the copies below narrow both matrices to float.
    const Matrix3 toRGB = Invert(toYUV);

    RGBYUVConversionMatrices matrices;
    for (int row = 0; row < 3; ++row) {
        std::ranges::copy(toYUV[row], matrices.mRGBToYUV[row]);
        std::ranges::copy(toRGB[row], matrices.mYUVToRGB[row]);
    }
    return matrices;
}

} // namespace TRV

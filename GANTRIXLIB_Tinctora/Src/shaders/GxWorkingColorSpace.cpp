/*
 * Supplies the color math around the lookup tables: which space an effect works in, and how a
 * value moves between signal and linear light there. A small table ties each supported working
 * space to its pair of transfer functions, which GxGetTransferFunctions finds from the space's
 * curve. The other helpers take such a pair from the caller and scale light between decoding and
 * encoding.
 */
#include "shaders/GxWorkingColorSpace.h"

#include "Truvane/EffectColor.h"
#include "shaders/GxGradingCurves.h"
#include "zelcore/Trace.h"

#include <array>

namespace {

using QB::ColorTags::TransferCharacteristic;
using QB::ColorTags::VideoColorimetry;
using zelmediatypes::color::ColorManagementSettings;
using zelmediatypes::color::ColorSpace;
using ZV::ColorConvertParams;

constexpr float kDisplayGamma = 2.4f;
constexpr float kSceneGamma = 2.0f;

// A working space with everything needed to convert in it. fParameter is handed to both functions
// as their second argument.
struct SWorkingSpace {
    SWorkingSpace(int32_t code, const ColorSpace& space, float parameter)
        : nCode(code), oSpace(space), fParameter(parameter) {
        // Fills the last two members, which the initializer list leaves out.
        GxGetTransferFunctions(space, toLinear, toSignal);
    }

    int32_t nCode;
    ColorSpace oSpace;
    float fParameter;
    TRV::TransferFn toLinear, toSignal;
};

// Gives null for a code that is not in the table. fConvert then passes its value through, and
// GxGetWorkingColorSpace falls back to Rec. 709.
const SWorkingSpace* poFindWorkingSpace(const ColorConvertParams& params) {
    // Never destroyed: another thread may still render while the process ends.
    static const auto& spaces = *new std::array<SWorkingSpace, 4>{{
        {ColorConvertParams::kRec709, QB::ColorSpaces::OR709, kDisplayGamma},
        {ColorConvertParams::kRec2100PQ, QB::ColorSpaces::OR2100PQ, 1},
        {ColorConvertParams::kRec2100HLG, QB::ColorSpaces::OR2100HLG, 1},
        {ColorConvertParams::kACEScct, QB::ColorSpaces::ORACEScct, 1},
    }};
    for (const SWorkingSpace& space : spaces)
        if (space.nCode == params.mWorkingColorSpace) return &space;
    return nullptr;
}

// `direction` picks one of the two functions of the space. The number travels in the first
// channel, with 0 in the others, and comes back narrowed to float.
float fConvert(const ColorConvertParams& params, TRV::TransferFn SWorkingSpace::*direction, double x) {
    float pixel[3] = {float(x), 0, 0};
    if (const SWorkingSpace* space = poFindWorkingSpace(params)) (space->*direction)(pixel, space->fParameter);
    return pixel[0];
}

// Decodes a gray pixel, divides its light and encodes it again. If the curve were a plain square,
// 0.8 with a scale of 4 would go to 0.64, then 0.16, then 0.4. The scale must not be 0.
float fDivide(float x, float scale, const TRV::TransferFn& toLinear, float decodeParameter,
              const TRV::TransferFn& toSignal, float encodeParameter) {
    float pixel[3] = {x, x, x};
    toLinear(pixel, decodeParameter);
    for (float& channel : pixel) channel /= scale;
    toSignal(pixel, encodeParameter);
    return pixel[0];
}

} // namespace

void GxGetColorConvertParams(const ColorSpace& frameSpace, bool bColorAware, const ColorManagementSettings& settings,
                             std::shared_ptr<ColorConvertParams>& params, zelcore::utility::Guid& identity) {
    using namespace QB::ColorSpaceUtils;
    // `params` and `identity` keep what the caller put in them.
    if (!bColorAware) return;

    const ColorSpace effectSpace = GetEffectRenderingColorSpace(frameSpace, true);
    // Each effect space other than Rec. 709 counts as scene referred.
    const bool sceneReferred = !IsRec709ColorSpace(effectSpace);
    ZEL_TRACE("GANTRIX", 10,
              "Frame color space is " << ZELColorSpaceToString(frameSpace) << ", Effect render color space is "
                                      << ZELColorSpaceToString(effectSpace) << ", scene referred " << sceneReferred);
    TRV::GetColorConverterParamsForColorSpace(effectSpace, sceneReferred, settings, params, identity);
}

// Copes with null or invalid parameters, for which it gives Rec. 709. The three functions below
// dereference theirs and need them set.
void GxGetWorkingColorSpace(ColorSpace& out, const std::shared_ptr<ColorConvertParams>& params) {
    const bool valid = params && params->mConversionMode != ColorConvertParams::kInvalid;
    const SWorkingSpace* space = valid ? poFindWorkingSpace(*params) : nullptr;
    out = space ? space->oSpace : QB::ColorSpaces::OR709;
}

bool bGxIsDisplayReferred(const std::shared_ptr<ColorConvertParams>& params) { return !params->mIsSceneReferred; }

double fGxSignalToLinear(const std::shared_ptr<ColorConvertParams>& params, double x) {
    // The signal is limited to the unit range before decoding. The way back has no such limit, so
    // a round trip returns the input just for signals within that range.
    return fConvert(*params, &SWorkingSpace::toLinear, fGxClampToUnit(x));
}

double fGxLinearToSignal(const std::shared_ptr<ColorConvertParams>& params, double x) {
    return fConvert(*params, &SWorkingSpace::toSignal, x);
}

void GxGetTransferFunctions(const ColorSpace& space, TRV::TransferFn& toLinear, TRV::TransferFn& toSignal) {
    const TransferCharacteristic curve = QB::TaggedColorSpaceFromID(space).mTransferCharacteristic;
    // The colorimetry follows from the curve alone, and both functions get the same pair, so that
    // one undoes the other.
    const VideoColorimetry colorimetry = QB::GetSupportedColorimetryForTransferCharacteristic(curve);
    toLinear = TRV::GetSignalToLinearTransferFn(curve, colorimetry);
    toSignal = TRV::GetLinearToSignalTransferFn(curve, colorimetry);
}

// Gives 2 for curves with scene-referred colorimetry and 2.4 for the others.
float fGxTransferGammaParameter(const ColorSpace& id) {
    const TransferCharacteristic curve = QB::TaggedColorSpaceFromID(id).mTransferCharacteristic;
    const bool isScene =
        QB::GetSupportedColorimetryForTransferCharacteristic(curve) == VideoColorimetry::kSceneReferred;
    return isScene ? kSceneGamma : kDisplayGamma;
}

// The 1 for spaces other than PQ and HLG is neutral: multiplying or dividing by it leaves the
// light alone.
float fGxGetWhiteLevel(const ColorSpace& space, const ColorManagementSettings& settings) {
    using namespace QB::ColorSpaceUtils;
    const bool isRec2100 = IsRec2100PQColorSpace(space) || IsRec2100HLGColorSpace(space);
    return isRec2100 ? float(settings.GetGraphicsWhiteLuminance()) : 1.0f;
}

// Decodes with 1 and encodes with `parameter`. GxMultiplyInLinearSpace has them the other way
// round, so with the same arguments it undoes this division.
float fGxDivideInLinearSpace(double x, float parameter, float scale, const TRV::TransferFn& toLinear,
                             const TRV::TransferFn& toSignal) {
    return fDivide(float(x), scale, toLinear, 1, toSignal, parameter);
}

// Works in place on the caller's pixel.
void GxMultiplyInLinearSpace(float rgb[3], float parameter, float scale, const TRV::TransferFn& toLinear,
                             const TRV::TransferFn& toSignal) {
    toLinear(rgb, parameter);
    for (int channel = 0; channel < 3; ++channel) rgb[channel] *= scale;
    toSignal(rgb, 1);
}

float fGxMultiplyInLinearSpace(float x, float parameter, float scale, const TRV::TransferFn& toLinear,
                               const TRV::TransferFn& toSignal) {
    float pixel[3] = {x, x, x};
    GxMultiplyInLinearSpace(pixel, parameter, scale, toLinear, toSignal);
    return pixel[0];
}

// The signal that full signal turns into once its light is divided by `scale`. Unlike
// fGxDivideInLinearSpace, it uses `parameter` in both directions. For Rec. 709 the answer is 1
// whatever the scale.
float fGxScaledOneInSignal(const ColorSpace& space, const TRV::TransferFn& toLinear, const TRV::TransferFn& toSignal,
                           float parameter, float scale) {
    if (QB::ColorSpaceUtils::IsRec709ColorSpace(space)) return 1;
    return fDivide(1, scale, toLinear, parameter, toSignal, parameter);
}

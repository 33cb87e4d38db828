/*
 * Applies hue, saturation and luminance curves to a frame on the CPU. The constructor declares
 * default variables, SetColorSpace picks the conversion, and UpdateLookupTables copies the stored
 * values into the variables and refills two tables with that conversion, so it belongs after
 * SetColorSpace and after changes to the storage. Rendering linearizes the frame into a working
 * picture, runs the curves on it in place, takes the gamma back and delivers the picture to the
 * frame. If a default could not be declared, each render fails.
 */
#include "cpu_compositing/GxHSLCurves.h"

#include "Quorbit/Quorbit.h"
#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_compositing/WorkingPicture.h"
#include "grading/GxShaderParamStorage.h"
#include "pixel_kernels/PixelFunctions.h"
#include "shaders/GxColorSpaceConstants.h"
#include "shaders/GxLayerOptions.h"
#include "shaders/GxShaderLookupTable.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Trace.h"

#include <algorithm>

namespace Tinctora {
namespace {

constexpr char kTraceCategory[] = "Tinctora::GxHSLCurves";
constexpr char kShaderName[] = "ColorCurves";

using Variable = std::pair<const char*, double>;

// The luminance weights are those of Rec. 709 and add up to 1. GammaPre and GammaPost are
// reciprocals, so together they cancel out. UpdateLookupTables writes stored values over these
// defaults.
constexpr Variable kVariables[] = {
    {"HueHueCurveMin", 0},
    {"LumSatCurveMin", 0},
    {"HueLumCurveMin", 0},
    {"HueSatCurveMin", 0},
    {"SatSatCurveMin", 0},
    {"HueHueCurveMax", 2},
    {"LumSatCurveMax", 2},
    {"HueLumCurveMax", 2},
    {"HueSatCurveMax", 2},
    {"SatSatCurveMax", 2},
    {"luminance.X", 0.2126},
    {"luminance.Y", 0.7152},
    {"luminance.Z", 0.0722},
    {"rangeScaleOffset.x", 2},
    {"rangeScaleOffset.y", 0},
    {"GammaPre", CGxGammaEffect::kGamma},
    {"GammaPost", 1 / CGxGammaEffect::kGamma},
    {"overlayData.x", 0},
    {"overlayData.y", 0},
};

// Ties the name a curve has in the storage to its bit. bOverHue marks curves that run over hue,
// for which bIsInUse knows a second flat form.
struct SCurve {
    const char* pcName;
    GxHSLCurves::EActive eBit;
    bool bOverHue;
};

constexpr SCurve kCurves[] = {
    {"HueSat", GxHSLCurves::kHueSat, true},  {"HueHue", GxHSLCurves::kHueHue, true},
    {"HueLum", GxHSLCurves::kHueLum, true},  {"LumSat", GxHSLCurves::kLumSat, false},
    {"SatSat", GxHSLCurves::kSatSat, false},
};

// For HueSat this reads HueSatCurve and HueSatEnabled. A missing value reads as empty text, which
// leaves the curve off, and Enabled must be exactly "1".
bool bIsInUse(const CGxMetaDataStorage& storage, const SCurve& curve) {
    const auto getText = [&](const char* suffix) -> const CGxString& {
        const CGxValue* const value = storage.poGetValue(CGxString(curve.pcName) + suffix);
        return value ? value->sGetString() : CGxString::sEmpty();
    };
    const CGxString& keys = getText("Curve");
    // Flatness is judged by the end of the text alone. Keys ending in ":1@0;1@1" are flat for
    // HueSat, but LumSat with the same keys counts as in use.
    const bool isFlat = keys.bEndsWith(":0@0;0@1", false) || (curve.bOverHue && keys.bEndsWith(":1@0;1@1", false));
    return getText("Enabled") == "1" && !keys.bIsEmpty() && !isFlat;
}

/// From 0 to 1; -1 for a grey.
double fGetOverlayHue(const float (&color)[3]) {
    const auto [least, greatest] = std::minmax_element(color, color + 3);
    // A grey has no hue, and the comparison is exact, so the slightest tint gives one. Pure green
    // has 120 degrees and gives about 0.333.
    if (*least == *greatest) return -1;
    float degrees, lightness, saturation;
    RGBToHSL(color, &degrees, &lightness, &saturation);
    return degrees / 360.0;
}

} // namespace

GxHSLCurves::GxHSLCurves()
    : mStorage(std::make_shared<CGxShaderParamStorage>(kShaderName, "Hue/Hue Hue/Lum Hue/Sat Lum/Sat Curves")),
      mFirstTable(std::make_unique<CGxShaderLookupTable>(2)),
      mSecondTable(std::make_unique<CGxShaderLookupTable>(3)) {
    for (const auto& [name, value] : kVariables) {
        // Holds the outcome of the latest declaration. As the loop stops at the first failure, it
        // ends up true only if all of them worked.
        if ((mValid = mParameters.bDeclareVariable(name, nullptr, value))) continue;
        ZEL_TRACE(kTraceCategory, 5, "Failed to set default values for " << name);
        break;
    }
    // The first table carries four curves, one in each channel, which leaves the fifth for the
    // second table.
    mFirstTable->AddFunction(CGxShaderLookupTable::kColorCurves1, "0r,0g,0b,0a",
                             "HueSatCurve, HueHueCurve, HueLumCurve, LumSatcurve");
    mSecondTable->AddFunction(CGxShaderLookupTable::kColorCurves2, "0r", "SatSatCurve");
}

GxHSLCurves::~GxHSLCurves() = default;

void GxHSLCurves::SetColorSpace(const zelmediatypes::color::ColorManagementSettings& settings,
                                const zelmediatypes::color::ColorSpace& frameColorSpace) {
    mColor.settings = settings;
    mColor.frameColorSpace = frameColorSpace;
    // Both the settings and the global switch must agree. Without this, nRenderCPU would demand
    // conversion parameters that are not needed.
    mColor.bColorSpaceAware =
        settings.IsColorAwareEffectsEnabled() && QB::ColorSpaceUtils::IsNewColorManagementEnabled();
    // Emptied first, so that a failed lookup leaves null, which nRenderCPU checks for.
    mColor.poConvertParams.reset();
    GxGetColorConvertParams(frameColorSpace, mColor.bColorSpaceAware, settings, mColor.poConvertParams, mConversionId);
}

void GxHSLCurves::SetOverlay(float red, float green, float blue, double amount) {
    // The hue is worked out only for a positive amount and is 0 otherwise. A grey overlay colour
    // stores -1.
    const Variable overlay[] = {{"overlayData.x", amount > 0 ? fGetOverlayHue({red, green, blue}) : 0},
                                {"overlayData.y", amount}};
    // Held over both variables, so two calls at once cannot mix the hue of one with the amount of
    // the other.
    const std::scoped_lock lock(mOverlayMutex);
    for (const auto& [name, value] : overlay) {
        if (mParameters.bDeclareVariable(name, nullptr, value)) continue;
        ZEL_TRACE(kTraceCategory, 5, "Failed to set overlay value for param " << name);
        break;
    }
}

void GxHSLCurves::UpdateLookupTables() {
    // Has to come before the updates below, which are given these variables.
    for (uint32_t i = 0; i < mStorage->nGetValueCount(); ++i) {
        const CGxValue& value = *mStorage->poGetValueAt(i);
        mParameters.SetVariable(value.sGetName(), value.dGetDouble(0));
    }
    mFirstTable->Update(mParameters, *mStorage, "ColorCurves1", mColor.poConvertParams, mColor.settings);
    mSecondTable->Update(mParameters, *mStorage, "ColorCurves2", mColor.poConvertParams, mColor.settings);
}

// Tells a frame that cannot be used as a picture, or missing memory for the working picture, from
// a failing step by its own result code.
int32_t GxHSLCurves::nRenderCPU(CGxFrameBuffer& frame) {
    if (!mValid) return host::kOperationFailed;
    if (mColor.bColorSpaceAware && !mColor.poConvertParams) {
        ZEL_TRACE(kTraceCategory, 5,
                  "Color convert parameters for CPU rendering path are NULL for color space aware path");
        return host::kOperationFailed;
    }
    const CGxFrameAsPicture source(frame);
    const GxPicturePtr picture = source.poGet() ? poGxCreatePictureLike(*source.poGet()) : nullptr;
    if (!picture) return kAllocationOrKernelFailed;

    // The target is the working picture in both uses: linearizing reads the frame, while the
    // recovery reads and writes the same picture.
    const auto run = [&](CGxGammaEffect& effect, const CGxComplexFrameBuffer& input) {
        return effect.bRun(mColor.bColorSpaceAware, mColor.poConvertParams, mColor.frameColorSpace, input, *picture);
    };
    // The order matters, as the curves expect linearized input. The chain stops at the first
    // failure, and since delivery is last, an unfinished picture is not delivered.
    const bool rendered = run(mLinearize, *source.poGet()) && bRunCurves(*picture) &&
                          run(mHighlightRecovery, *picture) && bGxDeliverPicture(*picture, frame);
    return rendered ? host::kNoError : host::kOperationFailed;
}

bool GxHSLCurves::bRunCurves(CGxComplexFrameBuffer& picture) {
    GxSetCPUColorConversion(mColor.bColorSpaceAware, mColor.frameColorSpace, mColor.poConvertParams, mContext);
    GxSetColorSpaceShaderConstants(mColor.bColorSpaceAware, kShaderName, mParameters, mColor.frameColorSpace,
                                   mColor.poConvertParams);
    // Opacity, blending and mask are left at their defaults.
    return bGxRunColorCurvesCPUKernel(&picture, &picture, mFirstTable.get(), mSecondTable.get(), *mStorage, mParameters,
                                      mContext);
}

// Without parameters only the bits of the five curves can be set.
uint32_t GxHSLCurves::nGetActiveCurves(const CGxMetaDataStorage& storage, const CGxScriptParser* parameters) {
    uint32_t active = 0;
    for (const SCurve& curve : kCurves)
        if (bIsInUse(storage, curve)) active |= curve.eBit;
    if (!parameters) return active;
    if (bGxVectorDiffers3(*parameters, "GammaPre", 0)) active |= kGammaPre;
    if (bGxVectorDiffers3(*parameters, "GammaPost", 0)) active |= kGammaPost;
    // The amount alone decides, not the hue. Its default of 0 keeps the overlay off until
    // SetOverlay gives another value.
    if (parameters->fGetVariable("overlayData.y", 0) != 0) active |= kOverlay;
    return active;
}

} // namespace Tinctora

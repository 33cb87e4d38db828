/*
 * Renders a secondary correction, which grades and sharpens the pixels that a key selects. A
 * kernel first writes the key, a float for each pixel, into a plane that the layers of a render
 * share; the layer's mask is multiplied into it and it may be blurred. The key then replaces the
 * mask in run.mix, so the later steps are mixed through it. Last, the key itself can be made
 * visible by fills.
 */
#include "Quorbit/Quorbit.h"
#include "Zorvik/SingleChannelBlur.h"
#include "Zorvik/SingleChannelMultiply.h"
#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/GxDeviceAssets.h"
#include "gpu_compositing/Layer.h"
#include "zelcore/Trace.h"

#include <cmath>

namespace Tinctora {
namespace {

constexpr uint32_t kKeyUnit = 2, kGradeUnit = 3;
/// Mask modes.
constexpr uint32_t kEverywhere = 0, kInside = 1, kOutside = 2;
constexpr char kKeyModule[] = "VmColorSecondaryKey";
constexpr double kLeastSharpness = 0.01;

void TraceSteps(const SGxSecondarySteps& steps) {
    const auto is = [&](size_t option) { return int{steps.gradeOptions.abSet[option]}; };
    ZEL_TRACE("GANTRIX", 10, "SecondaryLayer bWheels " << is(0) << ", bTempTint " << is(2) << ", bContrast " << is(3));
    ZEL_TRACE("GANTRIX", 10, "bSaturationPlus " << is(4) << ", bSaturationMinus " << is(5));
}

} // namespace

using CLayer = CGxZVCompositingEngine::COperator::CLayer;

bool CLayer::bRunSecondary(SRun& run) {
    const SGxSecondarySteps steps(oScript);
    if (!bMakeKey(run, steps)) return false;
    // The earlier mask is already multiplied into the key, so replacing it here loses nothing.
    // This must come after bMakeKey, which still reads the old mask and its mode.
    run.mix.mask = run.key;
    TraceSteps(steps);

    // A key that is shown paints over what lies outside it, so the grade need not stop there.
    run.mix.nMaskMode = steps.nShowKey == steps.kHidden ? kInside : kEverywhere;
    bool succeeded = true;
    if (steps.bGrade) {
        const GxBoundTexture table = BindCurves(kGradeUnit, "VmColorSecondaryLayer");
        if (!table) return false;
        // The operator &= does not short-circuit: after a failed grade the later steps still run,
        // and the failure is kept for the result.
        succeeded &= bRunFirstPass(run, steps.gradeOptions.nGetBits(), table);
    }
    // The first pass belongs to the grade, the rest to sharpening. The sign is ignored for the
    // threshold: -0.5 sharpens, while 0.005 is skipped.
    if (steps.bSharpen && std::abs(oScript.fGetVariable("Sharpness", 0)) >= kLeastSharpness)
        succeeded &= mOwner.bInvoke(run.picture, std::span(asPasses).subspan(1), oScript, run.mix, nGetGammaSteps());
    if (steps.nShowKey != steps.kHidden) succeeded &= bShowKey(run, steps.nShowKey);
    return succeeded;
}

bool CLayer::bMakeKey(const SRun& run, const SGxSecondarySteps& steps) {
    // The plane is allocated once and then overwritten by each secondary of the render. The result
    // of the call tells about cached content, so a failure shows in the null memory below.
    if (!run.key->GetDeviceMemory()) mOwner.bAllocatePlane(*run.key, run.picture);
    void* const plane = run.key->GetDeviceMemory();
    if (!plane || !bLaunchKey(run.picture, plane, steps.keyOptions.nGetBits())) return false;

    const ZV::DeviceRef& device = mEngine.mDevice;
    const int32_t width = run.picture->GetBounds().GetWidth(), height = run.picture->GetBounds().GetHeight();
    // Multiplying comes before the blur, so the edge that the mask cuts into the key is softened
    // too.
    if (run.mix.mask && ZV::SingleChannelMultiply(device, plane, run.mix.mask->GetDeviceMemory(), width, height,
                                                  run.mix.nMaskMode != kInside) < 0)
        return false;
    const zelmediatypes::PixelFormat format = QB::SDKToBEPixelFormat(MakePixelFormatName("BGra"));
    const auto sigma = static_cast<float>(steps.fBlurSigma);
    // Sigma 0 means no blur and succeeds at once. Rows are packed without padding: a width of 1920
    // gives a pitch of 7680 bytes.
    return sigma == 0 || ZV::SingleChannelBlur(device, plane, width * int32_t{sizeof(float)}, format, width, height,
                                               sigma, sigma, true, nullptr) >= 0;
}

// Writes the key for `source` into `key`. There are two kernels: the colour-aware one takes one
// more variable and the converter's parameters, so the uploaded names must match the kernel chosen
// further down.
bool CLayer::bLaunchKey(const VideoFrameRef& source, void* key, uint32_t flags) {
    const ZV::DeviceRef& device = mEngine.mDevice;
    const SGxLayerEnvironment& color = mEngine.mEnvironment;
    const SGxDeviceFrame frame(source);
    ZV::Texture pixels;
    if (!frame.bBind(pixels, device, kKeyModule, "texture0_RECT")) return false;
    const GxBoundTexture table = BindCurves(kKeyUnit, kKeyModule);
    const std::shared_ptr<void> parameters = pvGxUploadVariables(
        device, &oScript,
        color.bColorSpaceAware ? "invert maxDiff5 strength oneInLinearSpace" : "invert maxDiff5 strength");
    if (!table || !parameters) return false;

    const uint32_t width = frame.nWidth, height = frame.nHeight;
    if (!color.bColorSpaceAware)
        return nGxRunKernel<GxLayout::SecondaryKey>(device, kKeyModule, "ShaderKernel_VmColorSecondaryKey", width,
                                                    height, *table, key, parameters, pixels, frame.format, width,
                                                    height, flags) >= 0;

    if (color.poConvertParams->mConversionMode == ZV::ColorConvertParams::kInvalid) {
        ZEL_TRACE("GANTRIX", 7, "Invalid color converter parameters");
        return false;
    }
    ZEL_TRACE("GANTRIX", 8, "VmColorSecondaryKey kernel invoked");
    std::shared_ptr<void> colors;
    // The upload fills `colors`, which the kernel takes as an argument; && makes sure that it has
    // run first.
    return UploadColorParams(kKeyModule, device, mEngine.mColorConverterId, color.poConvertParams, colors) >= 0 &&
           nGxRunKernel<GxLayout::SecondaryKeyCS>(device, kKeyModule, "ShaderKernel_VmColorSecondaryKey_CSAware", width,
                                                  height, *table, key, parameters, colors, pixels, frame.format, width,
                                                  height, flags) >= 0;
}

// For a matte, white is painted everywhere and then black outside the key, so the order matters.
// The other modes keep the picture inside the key and put gray or black around it. The second fill
// runs even if the first failed, and run.mix is left with kOutside.
bool CLayer::bShowKey(SRun& run, int32_t mode) {
    const auto fill = [&](double gray, uint32_t where) {
        const CGxString kernel[] = {"SolidFill"};
        run.mix.nMaskMode = where;
        return mOwner.bInvoke(run.picture, kernel, SGxSecondarySteps::GetFill(gray), run.mix);
    };
    const bool isWhite = mode != SGxSecondarySteps::kAsMatte || fill(1, kEverywhere);
    return fill(mode == SGxSecondarySteps::kOnGray ? SGxSecondarySteps::kGray : 0, kOutside) && isWhite;
}

} // namespace Tinctora

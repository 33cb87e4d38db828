/*
 * Applies the hue and saturation curves to a frame with a kernel of the ColorCurves module.
 * nRenderGPU checks the device, sets the colour constants and calls InvokeHSLCurvesKernel, which
 * binds two curve tables, picks the target, uploads the variables and launches one of two entry
 * points. Failures come back as a result, and the caller's frame reference changes only after a
 * successful launch.
 */
#include "gpu_compositing/GxHSLCurvesKernel.h"

#include "cpu_compositing/GxHSLCurves.h"
#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/GxDeviceAssets.h"
#include "gpu_compositing/LayerTextures.h"
#include "grading/GxShaderParamStorage.h"
#include "shaders/GxColorSpaceConstants.h"
#include "zelcore/Debug.h"
#include "zelcore/Trace.h"

namespace Tinctora {
namespace {

constexpr char kModule[] = "ColorCurves";

GxBoundTexture BindCurves(const ZV::DeviceRef& device, const char* sName, const CGxShaderLookupTable* poTable,
                          bool bTranspose) try {
    // The function's try block covers this call, so an exception is logged and becomes the same
    // empty result as an ordinary failure.
    return GxBindCurves(device, kModule, sName, poTable, bTranspose);
} catch (const std::exception& exception) {
    zelcore::logging::LogException(exception, "Tinctora::InvokeHSLCurvesKernel");
    return std::nullopt;
}

/// Empty on failure, which has been logged.
std::shared_ptr<void> pvUploadColors(const ZV::DeviceRef& device, const std::shared_ptr<ZV::ColorConvertParams>& params,
                                     const zelcore::utility::Guid& identity) {
    // Checked before the upload, so an unusable converter is told apart in the trace from a failed
    // copy.
    if (!params || params->mConversionMode == ZV::ColorConvertParams::kInvalid) {
        ZEL_TRACE("GANTRIX", 7, "InvokeHSLCurvesKernel:: Invalid color converter parameters");
        return {};
    }
    std::shared_ptr<void> colors;
    return UploadColorParams(kModule, device, identity, params, colors) < 0 ? nullptr : colors;
}

} // namespace

bool InvokeHSLCurvesKernel(PX::VideoFrameRef* output, const PX::VideoFrameRef* input,
                           const CGxShaderLookupTable* texture2Table, const CGxShaderLookupTable* texture3Table,
                           const CGxMetaDataStorage* storage, const CGxScriptParser* parser,
                           const ZV::DeviceRef& device, bool hardwareResident,
                           const std::shared_ptr<ZV::ColorConvertParams>& colorConverter,
                           const zelcore::utility::Guid* converterGuid, bool colorSpaceAware) {
    // Only the first table is transposed, and only for Intel's OpenCL devices.
    const GxBoundTexture first = BindCurves(device, "texture2_2D", texture2Table, bGxIsIntelOpenCLDevice(device));
    // Skipped when the first bind failed. The empty value then makes the single test below cover
    // both tables.
    const GxBoundTexture second = first ? BindCurves(device, "texture3_2D", texture3Table, false) : std::nullopt;
    if (!second) return false;

    // The kernel reads one frame while it writes another, so rendering in place needs a new frame.
    // Otherwise the caller's output is written directly and may hold partial results after a
    // failure.
    const PX::VideoFrameRef result = *output == *input ? GxCreateFrameLike(device, *input, hardwareResident) : *output;
    if (!result) return false;
    const SGxDeviceFrame source(*input), target(result);
    // A caller's own output may differ in size or format; the launch relies on equal sizes, since
    // it passes the source's for the extent and the target's for the picture.
    if (!source.bGoesWith(target)) return false;
    // Without storage an empty one stands in, so the parser alone can still contribute.
    const uint32_t nActive = storage ? GxHSLCurves::nGetActiveCurves(*storage, parser)
                                     : GxHSLCurves::nGetActiveCurves(CGxMetaDataStorage(), parser);

    // Shared by both entry points. The first argument matters only for its type, which selects the
    // kernel's layout, and the pack is either empty or the one block of colour parameters, placed
    // before the variables.
    const auto launch = [&]<class Layout>(Layout, const char* sEntry, const char* sVariables, const auto&... colors) {
        const std::shared_ptr<void> block = pvGxUploadVariables(device, parser, sVariables);
        return block && nGxRunKernel<Layout>(device, kModule, sEntry, source.nWidth, source.nHeight,
                                             target.Describe(kGxImageWritten), source.Describe(kGxImageRead), *first,
                                             *second, colors..., block, target.nGetPitch(), target.format,
                                             target.nWidth, target.nHeight, nActive) >= 0;
    };
    if (colorSpaceAware) {
        ZEL_TRACE("GANTRIX", 8, "ColorCurves kernel invoked");
        // The GUID is dereferenced here alone, so it may be null when the launch is not colour
        // space aware.
        const std::shared_ptr<void> colors = pvUploadColors(device, colorConverter, *converterGuid);
        // The names fill the parameter block in this order: lumaCoeff is vector 0,
        // rangeScaleOffset 1 and overlayData 2. Changing the order means changing the kernel too.
        // The other entry point takes five vectors.
        if (!colors || !launch(GxLayout::ColorCurvesCS(), "ShaderKernel_ColorCurves_CSAware",
                               "lumaCoeff rangeScaleOffset overlayData", colors))
            return false;
    } else if (!launch(GxLayout::ColorCurves(), "ShaderKernel_ColorCurves",
                       "luminance rangeScaleOffset GammaPre GammaPost overlayData")) {
        return false;
    }
    *output = result;
    return true;
}

int32_t GxHSLCurves::nRenderGPU(PX::VideoFrameRef& frame, const ZV::DeviceRef& device) {
    const auto home = frame.Query<PX::ICompletionEventVideoFrame>();
    // A frame that cannot name its device is refused before any of the device's resources are
    // touched.
    if (!mValid || !home || !home->GetDevice()) return host::kOperationFailed;
    if (!device) return kNoDevice;
    // Another device could not reach the frame's memory.
    if (device != home->GetDevice()) return kAllocationOrKernelFailed;

    // A frame without this interface counts as not resident. The answer matters because the new
    // target is created the same way.
    const auto resident = frame.Query<PX::IHardwareResidentBufferAccessVideoFrame>();
    // Has to precede the launch, which reads its variables from the same mParameters.
    GxSetColorSpaceShaderConstants(mColor.bColorSpaceAware, kModule, mParameters, mColor.frameColorSpace,
                                   mColor.poConvertParams);
    // Input and output are the same reference, so the result goes into a new frame that replaces
    // the caller's on success. On failure the caller keeps the frame it had.
    const bool rendered = InvokeHSLCurvesKernel(&frame, &frame, mFirstTable.get(), mSecondTable.get(), mStorage.get(),
                                                &mParameters, device, resident && resident->IsHardwareResident(),
                                                mColor.poConvertParams, &mConversionId, mColor.bColorSpaceAware);
    return rendered ? host::kNoError : kAllocationOrKernelFailed;
}

} // namespace Tinctora

/*
 * Applies a LUT to the picture, in the colour space that the LUT was made for. If that space
 * matches the picture's or is not known, one kernel run is enough. Otherwise the picture is copied
 * to the output, converted there, run through the kernel and converted back, so the kernel's
 * mixing also takes place in the LUT's space.
 */
#include "Quorbit/Quorbit.h"
#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_compositing/Layer.h"
#include "cpu_transform/GxColorSpaceConversion.h"
#include "grading/GxShaderParamStorage.h"
#include "services/GxGuidText.h"
#include "zelcore/Trace.h"

#include <bit>

namespace Tinctora {
namespace {

constexpr uint32_t kLUTUnit = 1;

/// The colour space that the LUT was made for, if the picture must be brought there.
std::optional<VmSDKGuid> GetForeignSpace(const CGxShaderParamStorage& values, const VmSDKGuid& pictureSpace) {
    const CGxValue* const text = values.poGetValue("LookColorSpace");
    if (!text || !QB::ColorSpaceUtils::IsNewColorManagementEnabled()) return std::nullopt;
    const auto lutSpace = std::bit_cast<VmSDKGuid>(GxGuidFromString(text->sGetString()));
    // An empty identifier on either side means that the space is unknown, and then no conversion
    // is attempted.
    if (lutSpace == VmSDKGuid() || pictureSpace == VmSDKGuid() || !bGxColorSpacesDiffer(lutSpace, pictureSpace))
        return std::nullopt;
    return lutSpace;
}

bool bReorder(CGxComplexFrameBuffer& picture, uint32_t channelOrder) {
    SGxFrameBufferFormat format = picture.GetFormat();
    // The exchange stores the wanted order in the format and compares the old one with it, so a
    // picture already in that order is left alone.
    if (std::exchange(format.nChannelOrder, channelOrder) == channelOrder) return true;
    // Kept and set again afterwards, so that reordering the channels does not lose the picture's
    // colour space.
    const VmSDKGuid colorSpace = picture.GetColorSpaceID();
    if (!picture.bConvertInPlace(format)) return false;
    picture.SetColorSpaceID(colorSpace);
    return true;
}

/// The host's converter takes blue first.
bool bConvert(CGxComplexFrameBuffer& picture, const VmSDKGuid& from, const VmSDKGuid& to,
              const zelmediatypes::color::ColorManagementSettings& settings) {
    // Remembered in order to give the picture back in the order it came in.
    const uint32_t order = picture.nGetChannelOrder();
    return bReorder(picture, GxFormat::kOrderBGR) && GxConvertFrameColorSpace(picture, from, to, settings) >= 0 &&
           bReorder(picture, order);
}

} // namespace

bool CGxCPUCompositingEngine::COperator::CLayer::bRunAdaptiveLUT(SRun& run) {
    // Brings the input into the output, unless they are the same picture, and makes the output the
    // input of the next kernel.
    const auto copyInput = [&] {
        return run.poInput == &run.output || std::exchange(run.poInput, &run.output)->bCopyTo(&run.output);
    };
    const CGxCPUTexture* const lut = mTextures[kLUTUnit].poGet();
    // Without a LUT the picture passes unchanged and the layer still succeeds.
    if (!lut) return copyInput();
    if (!bGxBindLUT(mContext, kLUTUnit, *lut, oScript)) return false;

    const CGxString kernel[] = {pcGxGetLUTKernel(*lut)};
    const SGxLayerEnvironment& color = mEngine.mEnvironment;
    // Read before any conversion, since it is also the space to return to.
    const VmSDKGuid pictureSpace = run.poInput->GetColorSpaceID();
    const auto lutSpace = color.bColorSpaceAware ? GetForeignSpace(run.values, pictureSpace) : std::nullopt;
    if (!lutSpace) return bRunKernels(run, kernel);

    // The conversion works in place, so it needs the copy: the caller's input must not be written.
    if (!copyInput() || !bConvert(run.output, pictureSpace, *lutSpace, color.settings)) {
        ZEL_TRACE("GANTRIX", 7, "CSA ConvertFrame before bRenderFrame failed");
        return false;
    }
    if (!bRunKernels(run, kernel)) return false;
    if (!bConvert(run.output, *lutSpace, pictureSpace, color.settings)) {
        ZEL_TRACE("GANTRIX", 7, "CSA ConvertFrame after bRenderFrame failed");
        return false;
    }
    return true;
}

} // namespace Tinctora

/*
 * Applies a layer's LUT in the colour space that the LUT was made for. With a colour-aware host
 * and a differing "LookColorSpace", the picture goes through Convert into that space, through the
 * LUT, and through Convert again into its first space; otherwise the LUT works on the picture
 * directly. Each step replaces run.picture, so after a failure it may be null or still in the
 * LUT's space.
 */
#include "Plexon/GPUVideoFrames.h"
#include "Quorbit/ColorSpaces.h"
#include "cpu_transform/GxColorSpaceConversion.h"
#include "gpu_compositing/Layer.h"
#include "grading/GxShaderParamStorage.h"
#include "services/GxGuidText.h"
#include "zelcore/Trace.h"

#include <bit>

namespace Tinctora {
namespace {

using zelmediatypes::color::ColorSpace;

constexpr uint32_t kLUTUnit = 1;
constexpr int32_t kRenderQuality = 4;

/// The colour space that the LUT was made for, if the frame must be brought there. Empty when the host lacks it.
std::optional<ColorSpace> GetForeignSpace(const CGxShaderParamStorage& values, const ColorSpace& frameSpace) {
    const CGxValue* const text = values.poGetValue("LookColorSpace");
    const auto id = text ? std::bit_cast<VmSDKGuid>(GxGuidFromString(text->sGetString())) : VmSDKGuid();
    // An all-zero id, which a layer without the value also gets, means that no conversion is asked
    // for.
    if (id == VmSDKGuid()) return std::nullopt;
    const ColorSpace look = QB::VmSDKColorSpaceIDtoZELColorSpace(id);
    const bool differs = bGxColorSpacesDiffer(QB::ZELColorSpaceToVmSDKColorSpaceID(frameSpace), id);
    ZEL_TRACE("GANTRIX", 8,
              "LookColorSpace: " << QB::ColorSpaceUtils::ZELColorSpaceToString(look)
                                 << ", ConversionRequired: " << (differs ? "Yes" : "Skip"));
    return differs ? std::optional(look) : std::nullopt;
}

/// A new frame; empty on failure.
PX::VideoFrameRef Convert(const PX::VideoFrameRef& frame, const ColorSpace& space,
                          const zelmediatypes::color::ColorManagementSettings& settings) {
    const auto resident = frame.Query<PX::ICompletionEventVideoFrame>();
    const ZV::DeviceRef device = resident ? resident->GetDevice() : nullptr;
    if (!device) {
        ZEL_TRACE("GANTRIX", 7, "CLayer::bRender completion event or resident device has problem.");
        return nullptr;
    }
    PX::VideoFrameRef converted;
    // The new frame takes everything but the colour space from the old one, so the copy under
    // `settings` changes colours and not geometry.
    if (PX::CreateGPUVideoFrame(converted, device, frame->GetPixelFormat(), frame->GetBounds().GetWidth(),
                                frame->GetBounds().GetHeight(), frame->GetPixelAspectRatio(), frame->GetFieldType(),
                                frame->GetOrigin(), space) < 0 ||
        PX::GPUFrameManipulators::CopyFrame(converted, frame, kRenderQuality, settings) < 0)
        return nullptr;
    return converted;
}

} // namespace

bool CGxZVCompositingEngine::COperator::CLayer::bRunAdaptiveLUT(SRun& run) {
    CGxZVTexture* const lut = mTextures[kLUTUnit].poGet();
    // A layer without a LUT counts as done and leaves the picture alone.
    if (!lut) return true;
    const SGxLayerEnvironment& color = mEngine.mEnvironment;
    const ColorSpace frameSpace = run.picture->GetColorSpace();
    const auto lutSpace = color.bColorSpaceAware ? GetForeignSpace(run.values, frameSpace) : std::nullopt;
    if (!lutSpace) return mOwner.bApplyLUT(run.picture, *lut, oScript, run.mix);
    // A default ColorSpace stands for an id that the host could not map. Applying the LUT anyway
    // would give wrong colours, so the layer fails.
    if (*lutSpace == ColorSpace()) return false;

    run.picture = Convert(run.picture, *lutSpace, color.settings);
    // The mix with opacity and mask happens here, still in the LUT's space, before the way back.
    if (!run.picture || !mOwner.bApplyLUT(run.picture, *lut, oScript, run.mix)) return false;
    run.picture = Convert(run.picture, frameSpace, color.settings);
    return bool(run.picture);
}

} // namespace Tinctora

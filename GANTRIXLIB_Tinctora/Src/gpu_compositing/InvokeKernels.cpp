/*
 * Runs a chain of named kernels from a source frame to a destination, followed by a fade or blend
 * with the source if one is asked for. `bInvokeKernels` lets two frames take turns, so each kernel
 * reads what the one before it wrote. `CPass` runs a single kernel: it checks frames and tables,
 * uploads variables and colour parameters, and launches with the argument layout that the kernel's
 * inputs call for. A step that fails ends the call with false.
 */
#include "gpu_compositing/GxZVCompositingEngine.h"

#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/GxDeviceAssets.h"
#include "gpu_compositing/KernelCases.h"
#include "zelcore/Trace.h"

#include <cmath>

namespace Tinctora {
namespace {

using enum SGxKernelCase::EInputs;

constexpr char kEntryPrefix[] = "ShaderKernel_";
constexpr char kAwareSuffix[] = "_CSAware";
constexpr char kSourceTexture[] = "texture0_RECT";
constexpr char kSecondTexture[] = "texture1_RECT";

/// What all kernels of one call share.
struct SCall {
    // The references borrow what belongs to the engine and its caller, so an `SCall` must not
    // outlive the function that fills it.
    const ZV::DeviceRef& device;
    const SGxLayerEnvironment& environment;
    const zelcore::utility::Guid& converterId;
    // The source of the whole call. Kernels that want the original read it here, even after
    // earlier steps have changed the picture.
    SGxDeviceFrame original;
    const CGxScriptParser* poParser;
    uint32_t nFlags;
    // Either may be null; `bHasItsTables` checks them before a launch uses them.
    const ZV::Texture *poTable, *poCube;
};

/** One kernel of a call, from one frame into another. */
class CPass {
public:
    CPass(const SCall& call, const SGxKernelCase& kernel, const PX::VideoFrameRef& source,
          const PX::VideoFrameRef& target)
        : mCall(call), mKernel(kernel), mSource(source), mTarget(target) {}

    // Both checks come first because the launches dereference the tables without asking again. The
    // kind of inputs then decides between textures and plain buffers.
    bool bRun() {
        if (!mSource.bGoesWith(mTarget) || !bHasItsTables()) return false;
        if (mKernel.eInputs == kLinearize) return mIsAware ? bLinearizeAware() : bLinearize();
        return mKernel.eInputs == kPanel || mKernel.eInputs == kToneCurves ? bRunOnBuffer() : bRunOnTexture();
    }

private:
    bool bHasItsTables() const {
        const auto eInputs = mKernel.eInputs;
        // These kinds read no lookup table. Those that remain need the table, and `kTwoTables`
        // needs the cube as well.
        if (eInputs == kNothingMore || eInputs == kFlags || eInputs == kOriginal || eInputs == kLinearize) return true;
        return mCall.poTable && (eInputs != kTwoTables || mCall.poCube);
    }

    bool bRunOnTexture() {
        ZV::Texture source, original;
        // The names must match the texture references in the kernel's module. The original is
        // bound just for the two kinds that read it.
        if (!mSource.bBind(source, mCall.device, mModule.c_str(), kSourceTexture)) return false;
        const bool bReadsOriginal = mKernel.eInputs == kOriginal || mKernel.eInputs == kOriginalAndTable;
        if (bReadsOriginal && !mCall.original.bBind(original, mCall.device, mModule.c_str(), kSecondTexture))
            return false;
        if (mIsAware) TraceInvocation(mKernel.aware.pcTraceName);
        // Checked before the upload, which would otherwise be given missing or invalid parameters.
        if (mIsAware && !(bHasValidColors() && bUploadColors())) return false;
        return bUploadBlock() && nLaunchOnTexture(source, original) >= 0;
    }

    int32_t nLaunchOnTexture(const ZV::Texture& source, const ZV::Texture& original) const {
        using namespace GxLayout;
        // Builds the leading arguments: what is special to the kind, then target pixels, variable
        // block and source texture. The tuple holds references, so it has to be used while the
        // pass is alive.
        const auto with = [&](const auto&... first) { return std::tie(first..., mTarget.pPixels, mBlock, source); };
        switch (mKernel.eInputs) {
        case kFlags:
            // The aware form takes the colour parameters ahead of the target, the plain form has
            // none. The layouts depend on this order.
            return mIsAware ? nLaunch<ConvolveCS>(with(mColors), mCall.nFlags)
                            : nLaunch<Convolve>(with(), mCall.nFlags);
        case kTable:
            return nLaunch<TwoImages>(with(*mCall.poTable));
        case kTableAndFlags:
            return nLaunch<Primary>(with(*mCall.poTable), mCall.nFlags);
        case kTwoTables:
            return nLaunch<LUT1D3D>(with(*mCall.poTable, *mCall.poCube));
        case kOriginal:
            return nLaunch<TwoImages>(with(original));
        case kOriginalAndTable:
            return nLaunch<LUT1D3D>(with(original, *mCall.poTable));
        default:
            return nLaunch<Image>(with());
        }
    }

    bool bRunOnBuffer() {
        using namespace GxLayout;
        if (mIsAware && !(bHasValidColors() && bUploadColors())) return false;
        if (mIsAware || mKernel.aware.bPlainFormTracesToo) TraceInvocation(mKernel.aware.pcTraceName);
        // Here the written image comes first, then the read one and the table; anything else
        // follows. The texture kernels order theirs differently.
        const auto with = [&](const auto&... last) { return std::tie(mWritten, mRead, *mCall.poTable, last...); };
        // Plain tone curves get their variables by value, as a vector, so this returns before a
        // block is uploaded.
        if (mKernel.eInputs == kToneCurves && !mIsAware)
            return nLaunch<ToneCurves>(with(), GxReadVector(mCall.poParser, mKernel.pcVariables), mCall.nFlags) >= 0;
        if (!bUploadBlock()) return false;
        return (mIsAware ? nLaunch<VmColorCS>(with(mColors, mBlock), mCall.nFlags)
                         : nLaunch<VmColor>(with(mBlock), mCall.nFlags)) >= 0;
    }

    bool bLinearize() const {
        // The first component of the variables is the gamma. It goes by value, and `mBlock` is
        // passed while still null.
        const float fGamma = GxReadVector(mCall.poParser, mKernel.pcVariables)[0];
        // This layout takes the read image before the written one; the aware layout below has them
        // the other way round.
        return bCheckLinearize(nLaunch<GxLayout::Linearize>(std::tie(mRead, mWritten, mBlock), fGamma));
    }

    bool bLinearizeAware() {
        if (!bHasValidColors()) return false;
        // Flags of 0 choose the opposite direction. The name must change before the upload and the
        // launch, because both go by `mModule`: the entry becomes
        // `ShaderKernel_Delinearize_CSAware`.
        if (mCall.nFlags == 0) mModule = "Delinearize";
        TraceInvocation(mModule.c_str());
        return bUploadColors() && bCheckLinearize(nLaunch<GxLayout::LinearizeCS>(std::tie(mWritten, mRead, mColors)));
    }

    // Both linearizing forms pass their result through here. A negative one is logged and becomes
    // false.
    bool bCheckLinearize(int32_t nResult) const {
        if (nResult >= 0) return true;
        GxLogDeviceFailure(mCall.device,
                           "Error: known gpu memory leaking, Tinctora Color HASH_LINEARIZE launch kernel failed",
                           nResult);
        if (mIsAware)
            ZEL_TRACE("GANTRIX", 7,
                      "GPU memory leaking, Tinctora Color HASH_LINEARIZE launch kernel failed with result "
                          << nResult << " for vendor " << sGxGPUVendorName(mCall.device->GetVendor()));
        return false;
    }

    static void TraceInvocation(const char* pcName) { ZEL_TRACE("GANTRIX", 8, pcName << " kernel invoked"); }

    // Parameters can be missing altogether or present with an invalid mode; neither may reach a
    // kernel.
    bool bHasValidColors() const {
        const auto& params = mCall.environment.poConvertParams;
        if (params && params->mConversionMode != ZV::ColorConvertParams::kInvalid) return true;
        ZEL_TRACE("GANTRIX", 7, "Invalid color converter parameters");
        return false;
    }

    bool bUploadColors() {
        return UploadColorParams(mModule.c_str(), mCall.device, mCall.converterId, mCall.environment.poConvertParams,
                                 mColors) >= 0;
    }

    bool bUploadBlock() {
        // The two forms of a kernel can list different variables. An empty list counts as success
        // and leaves `mBlock` null.
        const std::string_view sNames = mIsAware ? mKernel.aware.pcVariables : mKernel.pcVariables;
        return sNames.empty() || (mBlock = pvGxUploadVariables(mCall.device, mCall.poParser, sNames));
    }

    /// The target's pitch, format and size stand between the two kinds of arguments.
    template <class Layout, class... First, class... Last>
    int32_t nLaunch(const std::tuple<First...>& first, const Last&... last) const {
        // The entry is prefix, module and, for the aware form, the suffix. The grid comes from the
        // source's size, while the target's size travels as arguments.
        const std::string sEntry = kEntryPrefix + mModule + (mIsAware ? kAwareSuffix : "");
        const auto run = [&](const auto&... each) {
            return nGxRunKernel<Layout>(mCall.device, mModule, sEntry, mSource.nWidth, mSource.nHeight, each...,
                                        mWritten.pitch, mTarget.format, mTarget.nWidth, mTarget.nHeight, last...);
        };
        return std::apply(run, first);
    }

    // Members are initialized in the order of declaration. The descriptors need the frames, and
    // `mIsAware` and `mModule` need the call and the kernel, so these must stay first.
    const SCall& mCall;
    const SGxKernelCase& mKernel;
    const SGxDeviceFrame mSource, mTarget;
    const ZV::ImageDescriptor mRead = mSource.Describe(kGxImageRead), mWritten = mTarget.Describe(kGxImageWritten);
    // A kernel without a list for its aware form runs in its plain form, even in an aware
    // environment.
    const bool mIsAware = mCall.environment.bColorSpaceAware && mKernel.aware.pcVariables;
    std::string mModule = mKernel.sGetModule();
    // Both stay null until uploaded. Holding them here keeps the device blocks alive until the
    // pass ends.
    std::shared_ptr<void> mColors, mBlock;
};

/// `pMask` may be null, unless `nBlendMode` is 0.
bool bBlend(const ZV::DeviceRef& device, const SGxDeviceFrame& target, const SGxDeviceFrame& input,
            const SGxDeviceFrame& processed, float fOpacity, void* pMask, uint32_t nBlendMode, uint32_t nMaskMode) {
    // The input has no descriptor. The pitch and the format that follow it are its own, should the target's differ.
    const auto launch = [&]<class Layout>(Layout, const std::string& sEntry, const auto&... mask) {
        return nGxRunKernel<Layout>(device, "ShadingMask", sEntry, target.nWidth, target.nHeight,
                                    target.Describe(kGxImageWritten), processed.Describe(kGxImageRead), input.pPixels,
                                    mask..., input.nGetPitch(), input.format, target.nWidth, target.nHeight,
                                    fOpacity) >= 0;
    };
    // Without a mask, mode 1 is normal and any other counts as inverted. Mode 0 without a mask
    // doesn't get here, as `bRunFinalStep` sends it to the fade.
    if (!pMask) return launch(GxLayout::FadeA(), nBlendMode == 1 ? "Blend_Normal" : "Blend_Inverted");
    // The name is put together from both modes: mask mode 2 with blend mode 1 gives
    // `Mask_Blend_Inverted_ANormal`, and blend mode 0 adds nothing.
    const std::string sByMask = nMaskMode == 1 ? "Mask_Blend_Normal" : "Mask_Blend_Inverted";
    return launch(GxLayout::FadeB(),
                  sByMask + (nBlendMode == 1   ? "_ANormal"
                             : nBlendMode == 2 ? "_AInverted"
                                               : ""),
                  pMask);
}

} // namespace

// On success `*destination` may refer to another frame than the one passed in, so callers must go
// on with the reference. On failure the reference is unchanged, though the frame behind it may
// already have been written to.
bool CGxZVCompositingEngine::bInvokeKernels(VideoFrameRef* destination, VideoFrameRef* source,
                                            const CGxString* kernelNames, uint32_t kernelCount,
                                            const CGxScriptParser* parser, float opacity, MaskRef mask,
                                            uint32_t blendMode, uint32_t maskMode, uint32_t kernelFlag,
                                            const ZV::Texture* lutTexture, const ZV::Texture* lut3DTexture, bool) {
    constexpr int32_t kBestQuality = 4;
    // A frame can't be read and written by the same kernel here, so working in place starts with a
    // new target.
    const bool bInPlace = *destination == *source;
    // With no kernels the picture is just copied, or left alone in place. Opacity, mask and blend
    // mode aren't applied then.
    if (kernelCount == 0)
        return bInPlace ||
               PX::GPUFrameManipulators::CopyFrame(*destination, *source, kBestQuality, mEnvironment.settings) >= 0;

    // Each step writes `target`, and reads what the one before left in `spare`.
    const bool bMixes = bNeedsFinalStep(opacity, blendMode, maskMode);
    VideoFrameRef target = bInPlace ? CreateFrameLike(*source) : *destination, spare;
    // The second frame is made just when there is a second step. One kernel without a final step
    // writes straight to the target.
    if (!target || ((kernelCount > 1 || bMixes) && !(spare = CreateFrameLike(*source)))) return false;

    const SCall call{mDevice, mEnvironment, mColorConverterId, SGxDeviceFrame(*source),
                     parser,  kernelFlag,   lutTexture,        lut3DTexture};
    for (uint32_t i = 0; i < kernelCount; ++i) {
        // With frames A (target) and B (spare), two kernels and a final step run as source to A, A
        // to B, then source and B to A. The swap comes before each step but the first, so no step
        // overwrites what it reads.
        if (i > 0) std::swap(target, spare);
        const SGxKernelCase* const poKernel = poGxFindKernelCase(kernelNames[i]);
        if (!poKernel || !CPass(call, *poKernel, i == 0 ? *source : spare, target).bRun()) return false;
    }
    if (bMixes) {
        // Puts the last kernel's picture into `spare`, where the final step reads it next to the
        // untouched source.
        std::swap(target, spare);
        if (!bRunFinalStep(target, *source, spare, opacity, mask, blendMode, maskMode)) return false;
    }
    *destination = target;
    return true;
}

// Opacity has a tolerance: 0.9995 counts as full and needs no final step. `bInvokeKernels` asks
// this before it allocates, to know whether it needs the second frame.
bool CGxZVCompositingEngine::bNeedsFinalStep(float opacity, uint32_t blendMode, uint32_t maskMode) {
    return std::abs(opacity - 1.0f) > 0.001f || maskMode != 0 || blendMode != 0;
}

bool CGxZVCompositingEngine::bRunFinalStep(const VideoFrameRef& target, const VideoFrameRef& input,
                                           const VideoFrameRef& processed, float opacity, const MaskRef& mask,
                                           uint32_t blendMode, uint32_t maskMode) {
    const SGxDeviceFrame to(target), before(input), after(processed);
    // The source and the processed picture must both suit the target before their memory is handed
    // to a kernel.
    if (!before.bGoesWith(to) || !after.bGoesWith(to)) return false;
    // A mask counts just when the mask mode is on. A missing mask is no error: the step falls back
    // to the forms without one.
    void* const pMask = mask && maskMode != 0 ? mask->GetDeviceMemory() : nullptr;
    // With neither mask nor blend mode this is a plain fade between the two pictures. Leaving here
    // also keeps mode 0 without a mask away from `bBlend`.
    if (!pMask && blendMode == 0) return bGxFade(mDevice, to, before, after, {opacity, opacity, opacity, 1});
    return bBlend(mDevice, to, before, after, opacity, pMask, blendMode, maskMode);
}

} // namespace Tinctora

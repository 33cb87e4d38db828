// The two built-in operators, whose work gradings use as well.

#include "gpu_compositing/Operator.h"

#include "Quorbit/Quorbit.h"
#include "cpu_compositing/GxCPUKernelSupport.h"
#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/Layer.h"

namespace Tinctora {

using COperator = CGxZVCompositingEngine::COperator;

COperator::COperator(CGxZVCompositingEngine& engine, EKind kind) : mEngine(engine), mKind(kind) {}

COperator::~COperator() = default;

// A grading changes the top entry in place; the built-in operators take two entries and leave one.
// Their top must not be a placeholder, as its operand is dereferenced; the render pass removes
// placeholders beforehand.
bool COperator::bRender(const IGxCompDataProvider* provider, double amount, double pixelSize, Stack& stack) {
    if (!QB::IsGPUAccelerationAvailable()) return true;
    if (stack.size() < nGetOperandCount()) return false;
    if (mKind == EKind::kGrading) return bGrade(*provider, pixelSize, stack.back());

    const COperand& top = *stack.back().poOperand;
    const VideoFrameRef below = stack.end()[-2].GetFrame();
    if (!below) return false;
    // A fade works on the top frame. Under a LUT operator the top has no frame, so the picture is
    // the one below it.
    VideoFrameRef picture = top.frame ? top.frame : below;
    CGxScriptParser parameters;
    if (!(mKind == EKind::kFade ? bFade(below, picture, static_cast<float>(amount))
                                : bApplyLUT(picture, *top.poTexture, parameters, {})))
        return false;
    // The stack changes only after success, which keeps it intact on failure.
    stack.pop_back();
    stack.back() = COperandInstance({picture, nullptr});
    return true;
}

// The result goes to a frame of its own, and `picture` is switched to it only once the fade has
// worked.
bool COperator::bFade(const VideoFrameRef& from, VideoFrameRef& picture, float amount) {
    const VideoFrameRef target = mEngine.CreateFrameLike(picture);
    if (!target || !bGxFade(mEngine.mDevice, SGxDeviceFrame(target), SGxDeviceFrame(from), SGxDeviceFrame(picture),
                            {amount, amount, amount, amount}))
        return false;
    picture = target;
    return true;
}

bool COperator::bApplyLUT(VideoFrameRef& picture, CGxZVTexture& table, CGxScriptParser& parser, const SMix& mix) {
    const zelmediatypes::color::ColorManagementSettings& settings = mEngine.mEnvironment.settings;
    // The shaper is tested first, because a cube with a shaper needs the kernel that samples both.
    // A cube without one gives "COMPOP_LUT3D", with the suffix added for tetrahedral
    // interpolation.
    const bool hasShaper = bGxHasShaper(table);
    CGxString kernel = hasShaper ? "COMPOP_LUT1D3D" : table.bIs3D() ? "COMPOP_LUT3D" : "COMPOP_LUT1D";
    GxDeclareLUTDomain(1, table, parser);
    if (table.bIs3D() && settings.GetLUTInterpolationMethod() == settings.kTetrahedral) {
        kernel += "_TetrahedralInterpolation";
        parser.bDeclareVariable("__textureSize", nullptr, table.nGetSize());
        parser.SetVariable("__textureSize.w", 0);
    }

    // Textures are bound in the module named by `kernel`, which is captured by reference, so the
    // name must be complete before the first call.
    const auto bind = [&](const char* name, bool shaper) {
        return GxBindLUT(mEngine.mDevice, kernel.pcGetText(), name, &table, shaper);
    };
    // The first texture is the shaper if there is one, otherwise the table itself. The cube behind
    // a shaper takes the second slot, and its absence is a failure only in that case.
    const GxBoundTexture first = bind(table.bIs3D() && !hasShaper ? "texture1_3D" : "texture1_2D", hasShaper);
    const GxBoundTexture cube = hasShaper ? bind("texture2_3D", false) : std::nullopt;
    return first && (cube || !hasShaper) && bInvoke(picture, {&kernel, 1}, parser, mix, 0, first, cube);
}

bool COperator::bInvoke(VideoFrameRef& picture, std::span<const CGxString> kernels, const CGxScriptParser& parser,
                        const SMix& mix, uint32_t flags, const GxBoundTexture& table, const GxBoundTexture& cube) {
    // Given one frame as both destination and source, the kernels leave it alone and take new ones.
    VideoFrameRef source = picture;
    // The table pointers refer to the caller's optionals, which must live through the call; an
    // empty one is passed as null.
    return kernels.empty() ||
           mEngine.bInvokeKernels(&picture, &source, kernels.data(), static_cast<uint32_t>(kernels.size()), &parser,
                                  mix.fOpacity, mix.mask, mix.nBlendMode, mix.nMaskMode, flags,
                                  table ? &*table : nullptr, cube ? &*cube : nullptr);
}

} // namespace Tinctora

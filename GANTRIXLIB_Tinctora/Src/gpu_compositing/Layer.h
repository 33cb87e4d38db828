#pragma once

#include "gpu_compositing/Operator.h"
#include "shaders/GxLayerOptions.h"
#include "shaders/GxPreparedLayer.h"

namespace Tinctora {

/** A layer of a grading, ready to run on the engine's device. */
class CGxZVCompositingEngine::COperator::CLayer : public CGxPreparedLayer {
public:
    /// For the engine's present render. Throws without a template. A LUT that does not load shows in the grading's
    /// flag.
    CLayer(COperator& owner, const IGxCompDataProvider& provider, uint32_t index);

    uint32_t nGetIndex() const { return mIndex; }
    /// Of a gamma step on a colour-aware engine: whether it goes from the signal to linear light.
    bool bDecodes() const { return oScript.fGetVariable("Linearize.x", 0) > 0; }

    /// `picture` then refers to the result; its frame is not written. `mask` is null, or has a weight for each pixel.
    /// `values` are those that the layer was built from. A secondary overwrites `key`.
    bool bRender(const CGxShaderParamStorage& values, VideoFrameRef& picture, const MaskRef& mask, const MaskRef& key);

private:
    /// What the layer's kernels work on.
    struct SRun {
        const CGxShaderParamStorage& values;
        VideoFrameRef& picture;
        SMix mix;
        const MaskRef& key;
    };
    enum class ELayout { kAsBaked, kTransposable };

    /// Through the engine's textures, which layers that name one file share. A target of 0 takes a cube or a row.
    bool bLoadTexture(uint32_t unit, uint32_t target, const CGxString& name);
    GxBoundTexture BindCurves(uint32_t unit, const char* module, ELayout layout = ELayout::kAsBaked) const;
    /// Bit 0: a gamma step before the kernel's work; bit 1: one after it.
    uint32_t nGetGammaSteps() const;

    /// Mixed as the run says.
    bool bRunFirstPass(SRun& run, uint32_t flags, const GxBoundTexture& table = {});
    /// With the curves of unit 2, without which it fails.
    bool bRunOnCurves(SRun& run, uint32_t flags, ELayout layout = ELayout::kAsBaked);

    // One for each kind of first pass that needs more than its name

    bool bRunRangePasses(SRun& run);
    bool bRunPrimary(SRun& run);
    bool bRunSimplePrimary(SRun& run);
    bool bRunColorMatch(SRun& run);
    bool bRunBasicCorrection(SRun& run);
    bool bRunBasicCorrection2(SRun& run);
    bool bRunBasicCorrection3(SRun& run);
    bool bRunLookAdjustments(SRun& run);
    bool bRunConvolution(SRun& run);
    bool bRunToneCurves(SRun& run);
    bool bRunWheels(SRun& run);
    bool bRunSecondary(SRun& run);
    bool bRunAdaptiveLUT(SRun& run);
    bool bRunWithCube(SRun& run);
    bool bRunWithCurves(SRun& run);
    bool bRunColorCurves(SRun& run);
    bool bRunLinearize(SRun& run);

    /// Weighted by the layer's mask, then blurred.
    bool bMakeKey(const SRun& run, const SGxSecondarySteps& steps);
    bool bLaunchKey(const VideoFrameRef& source, void* key, uint32_t flags);
    bool bShowKey(SRun& run, int32_t mode);

    COperator& mOwner;
    CGxZVCompositingEngine& mEngine;
    const uint32_t mIndex;
    std::array<CGxRef<CGxZVTexture>, kLastTextureUnit + 1> mTextures; ///< by unit
};

} // namespace Tinctora

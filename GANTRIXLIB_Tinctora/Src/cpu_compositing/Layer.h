#pragma once

#include "cpu_compositing/Operator.h"
#include "cpu_context/GxCPUShaderContext.h"
#include "shaders/GxCPUTexture.h"
#include "shaders/GxLayerOptions.h"
#include "shaders/GxPreparedLayer.h"

#include <span>

namespace Tinctora {

/** A layer of a grading, ready to run on the CPU. */
class CGxCPUCompositingEngine::COperator::CLayer : public CGxPreparedLayer {
public:
    /// For the engine's present render. Throws kUnknownTemplate. A LUT that does not load shows in the grading's flag.
    CLayer(CGxCPUCompositingEngine& engine, CGxGradingParamStorage& grading, uint32_t index);

    uint32_t nGetIndex() const { return mIndex; }

    /// `output` is float RGBA, and may be `input`, which is otherwise not written. `mask` is null, or has a weight for
    /// each pixel. `values` are those that the layer was built from.
    bool bEvaluate(const CGxShaderParamStorage& values, CGxComplexFrameBuffer& output,
                   const CGxComplexFrameBuffer& input, const float* mask);

private:
    /// What a run of kernels works on.
    struct SRun {
        const CGxShaderParamStorage& values;
        CGxComplexFrameBuffer& output;
        const CGxComplexFrameBuffer* poInput;
        const float* pfMask;
        uint32_t nMaskMode;
        const CGxScriptParser* poScript;
    };

    /// Through the engine's textures, which layers that name one file share.
    bool bBindTexture(uint32_t unit, uint32_t target, const CGxString& path);
    bool bBindLookupTable(uint32_t unit);

    /// Mixed as the layer says. The run's next kernels read what these made.
    bool bRunKernels(SRun& run, std::span<const CGxString> passes, const SGxKernelOptions& options = {},
                     uint32_t kernelMode = 0);
    bool bRunFirstPass(SRun& run, const SGxKernelOptions& options = {}, uint32_t kernelMode = 0);

    // One for each kind of first pass that needs more than its name

    bool bRunAllPassesWithTable(SRun& run);
    bool bRunWithTable(SRun& run);
    bool bRunPrimary(SRun& run);
    bool bRunSimplePrimary(SRun& run);
    bool bRunCalibration(SRun& run);
    bool bRunColorMatch(SRun& run);
    bool bRunBasicCorrection(SRun& run);
    bool bRunLookAdjustments(SRun& run);
    bool bRunToneCurves(SRun& run);
    bool bRunWheels(SRun& run);
    bool bRunWithCube(SRun& run);
    bool bRunColorCurves(SRun& run);
    bool bRunAdaptiveLUT(SRun& run);
    bool bRunSecondary(SRun& run);

    /// One float for each pixel, or null.
    GxPicturePtr poMakeKey(const SRun& run, const SGxSecondarySteps& steps);
    bool bShowKey(SRun& run, int32_t mode);

    CGxCPUShaderContext mContext;
    CGxCPUCompositingEngine& mEngine;
    const uint32_t mIndex;
    std::array<CGxRef<CGxCPUTexture>, kLastTextureUnit + 1> mTextures; ///< by unit
};

} // namespace Tinctora

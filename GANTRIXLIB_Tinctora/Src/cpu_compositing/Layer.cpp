/*
 * Prepares one layer of a grading and runs it over a float picture. The constructor bakes the
 * tables and binds the textures. Evaluation then looks up the name of the first pass to find a
 * runner, which binds the tables and derives the options that its kernels need. Most runners end
 * in bRunKernels, which mixes the outcome by opacity, blend mode and mask, and moves the run's
 * input on to its output so that steps can be chained.
 */
#include "cpu_compositing/Layer.h"

#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "foundation/GxSaturate.h"
#include "grading/GxGradingParamStorage.h"
#include "shaders/GxColorCurveManager.h"
#include "shaders/GxTextureCache.h"
#include "zelcore/Trace.h"

#include <algorithm>
#include <cmath>

namespace Tinctora {
namespace {

constexpr uint32_t kTableUnit = 2;

uint32_t nGetInputCurve(const CGxScriptParser& script) {
    // Rounds to the nearest number, so 1.5 asks for curve 2.
    const int32_t asked = nGxSaturateToInt(std::floor(script.fGetVariable("InputCurve", 0) + 0.5));
    // A negative number is the last curve too.
    return std::min(static_cast<uint32_t>(asked), CGxColorCurveManager::poGetInstance()->nGetCount() - 1);
}

} // namespace

using CLayer = CGxCPUCompositingEngine::COperator::CLayer;

// A marker has nothing to run and is left without textures. For other layers an unknown template
// throws before the layer is counted as built.
CLayer::CLayer(CGxCPUCompositingEngine& engine, CGxGradingParamStorage& grading, uint32_t index)
    : CGxPreparedLayer(*grading.poGetLayer(index), grading.nAlgorithmVersion, engine.mEnvironment),
      mEngine(engine),
      mIndex(index) {
    if (bIsMarker()) return;
    if (!bHasTemplate()) throw kUnknownTemplate;
    ++engine.mWorkCounts.nLayersBuilt;

    const CGxShaderParamStorage& values = *grading.poGetLayer(index);
    BakeTables(values, engine.mEnvironment);
    // Tables computed for this layer become textures of its own, while files go through
    // bBindTexture and are shared. A null table empties the unit.
    const auto useTable = [this](uint32_t unit, const CGx3DLUT* table) {
        mTextures[unit] = CGxRef<CGxCPUTexture>::Adopt(table ? new CGxCPUTexture(*table) : nullptr);
    };
    // Two engines may find that out at once.
    if (!bSetUpTextures(values, *engine.mProvider, useTable, std::bind_front(&CLayer::bBindTexture, this)))
        std::atomic_ref(grading.nBadTexture).store(1);
}

// On failure the unit keeps what it had.
bool CLayer::bBindTexture(uint32_t unit, uint32_t target, const CGxString& path) {
    CGxRef<CGxCPUTexture> texture = poGxShareTexture(mEngine.mTextures, path, target);
    if (!texture) return false;
    mTextures[unit] = std::move(texture);
    return true;
}

// Takes the first entry in the table that matches the first pass. A layer whose first pass is not
// listed runs all its passes with default options.
bool CLayer::bEvaluate(const CGxShaderParamStorage& values, CGxComplexFrameBuffer& output,
                       const CGxComplexFrameBuffer& input, const float* mask) {
    // With bIsPrefix set, longer names that begin with pcFirstPass match as well.
    struct SKind {
        const char* pcFirstPass;
        bool (CLayer::*pfnRun)(SRun&);
        bool bIsPrefix = false;
    };
    static constexpr SKind kKinds[] = {
        {"SecondaryPass1", &CLayer::bRunAllPassesWithTable},
        {"GANTRIX.Primary", &CLayer::bRunPrimary},
        {"GANTRIX.SimplePrimary", &CLayer::bRunSimplePrimary},
        {kGxCalibrationTemplate, &CLayer::bRunCalibration},
        {"GANTRIX.AutoColorMatch", &CLayer::bRunColorMatch},
        {"GANTRIX.StereoColorMatch", &CLayer::bRunColorMatch},
        {"VmColor.BasicCorrection", &CLayer::bRunBasicCorrection, true},
        {"VmColor.LookAdjustments", &CLayer::bRunLookAdjustments},
        {"VmColor.ToneCurves", &CLayer::bRunToneCurves},
        {"VmColor.Wheels", &CLayer::bRunWheels},
        {"VmColor.SecondaryLayer", &CLayer::bRunSecondary},
        {"GANTRIX.LUT.Adaptive", &CLayer::bRunAdaptiveLUT},
        {"fxTechnicolor(3strip)", &CLayer::bRunWithCube},
        {"PrimaryRGBCurves", &CLayer::bRunWithTable},
        {"ColorCurves", &CLayer::bRunColorCurves},
        {"Wheels", &CLayer::bRunWithTable},
    };
    // The runners rely on this when they take the first pass.
    if (asPasses.empty()) return false;

    const SGxLayerEnvironment& color = mEngine.mEnvironment;
    // The context outlives a single call, so the conversion is set again before any kernel runs.
    GxSetCPUColorConversion(color.bColorSpaceAware, color.frameColorSpace, color.poConvertParams, mContext);
    // Starts from the layer's own mask mode and script. A runner may replace them for its later
    // steps without changing the layer.
    SRun run{values, output, &input, mask, nMaskMode, &oScript};
    const CGxString& first = asPasses.front();
    for (const SKind& kind : kKinds)
        if (kind.bIsPrefix ? first.bStartsWith(kind.pcFirstPass, false) : bGxEqualNoCase(first, kind.pcFirstPass))
            return (this->*kind.pfnRun)(run);
    return bRunKernels(run, asPasses);
}

bool CLayer::bBindLookupTable(uint32_t unit) { return bGxBindLookupTable(mContext, poFindLookupTable(unit)); }

bool CLayer::bRunKernels(SRun& run, std::span<const CGxString> passes, const SGxKernelOptions& options,
                         uint32_t kernelMode) {
    const auto count = static_cast<uint32_t>(passes.size());
    mEngine.mKernelPassCount += count;
    // The exchange hands over the present input and leaves the output in its place. The first call
    // thus reads the caller's picture and a second one reads what the first made, which keeps the
    // caller's input unwritten.
    return bGxRunCPUKernel(mContext, &run.output, std::exchange(run.poInput, &run.output), passes.data(), count,
                           run.poScript, bGxIsUnmixed(fOpacity, nBlendMode, run.nMaskMode, run.pfMask), fOpacity,
                           run.pfMask, nBlendMode, run.nMaskMode, options.pGetBytes(), kernelMode);
}

bool CLayer::bRunFirstPass(SRun& run, const SGxKernelOptions& options, uint32_t kernelMode) {
    return bRunKernels(run, std::span(asPasses).first(1), options, kernelMode);
}

// Unlike bRunWithTable, this runs the passes after the first too.
bool CLayer::bRunAllPassesWithTable(SRun& run) { return bBindLookupTable(kTableUnit) && bRunKernels(run, asPasses); }

bool CLayer::bRunWithTable(SRun& run) { return bBindLookupTable(kTableUnit) && bRunFirstPass(run); }

bool CLayer::bRunPrimary(SRun& run) {
    return bBindLookupTable(kTableUnit) && bRunFirstPass(run, GxGetPrimaryOptions(oScript));
}

bool CLayer::bRunSimplePrimary(SRun& run) { return bRunFirstPass(run, GxGetSimplePrimaryOptions(oScript)); }

bool CLayer::bRunColorMatch(SRun& run) { return bRunFirstPass(run, GxGetColorMatchOptions(oScript)); }

bool CLayer::bRunBasicCorrection(SRun& run) {
    // The full name of the pass goes in as well, since this runner is chosen by prefix and the
    // rest of the name can differ.
    const SGxKernelOptions options = GxGetBasicCorrectionOptions(oScript, asPasses.front());
    const auto is = [&](size_t option) { return int{options.abSet[option]}; };
    ZEL_TRACE("GANTRIX", 10,
              "CPU renderer " << asPasses.front().View() << " bHDR" << is(0) << ", bTempTint " << is(1)
                              << ", bExposure " << is(2) << ", bTone " << is(3));
    ZEL_TRACE("GANTRIX", 10, "bSaturationPlus " << is(4) << ", bSaturationMinus " << is(5) << ", bSpecular " << is(6));
    ZEL_TRACE("GANTRIX", 10, "bBlacksWhites " << is(7));
    return bBindLookupTable(kTableUnit) && bRunFirstPass(run, options);
}

bool CLayer::bRunLookAdjustments(SRun& run) {
    return bBindLookupTable(kTableUnit) && bRunFirstPass(run, GxGetLookOptions(oScript));
}

bool CLayer::bRunToneCurves(SRun& run) {
    // Needs the layer's values besides the script to settle its options.
    return bBindLookupTable(kTableUnit) && bRunFirstPass(run, GxGetToneCurveOptions(oScript, run.values));
}

bool CLayer::bRunWheels(SRun& run) {
    return bBindLookupTable(kTableUnit) && bRunFirstPass(run, GxGetWheelsOptions(oScript));
}

// Without a cube the layer fails, rather than passing the picture through.
bool CLayer::bRunWithCube(SRun& run) {
    const CGxCPUTexture* const cube = mTextures[kTableUnit].poGet();
    return cube && bGxBindLUTTable(mContext, kTableUnit, *cube) && bRunKernels(run, asPasses);
}

// Uses a kernel of its own that reads two tables, from units 2 and 3. As it bypasses bRunKernels,
// it counts its pass itself.
bool CLayer::bRunColorCurves(SRun& run) {
    ++mEngine.mKernelPassCount;
    return bGxRunColorCurvesCPUKernel(&run.output, run.poInput, poFindLookupTable(kTableUnit),
                                      poFindLookupTable(kTableUnit + 1), run.values, oScript, mContext, fOpacity,
                                      nBlendMode, run.nMaskMode, run.pfMask);
}

// Either LUT may be absent, which only switches off its options. One that is present but cannot be
// bound fails the layer.
bool CLayer::bRunCalibration(SRun& run) {
    constexpr uint32_t kMatrixUnit = 6, kBaseUnit = 3;
    const CGxCPUTexture *const first = mTextures[kMatrixUnit].poGet(), *const base = mTextures[kBaseUnit].poGet();
    if (first && !bGxBindLUT(mContext, kMatrixUnit, *first, oScript)) return false;
    if (base && !bGxBindLUT(mContext, kBaseUnit, *base, oScript)) return false;

    // The matrix step is needed only if some row differs from the identity matrix.
    const bool matrix = bGxVectorDiffersFrom4(oScript, "matrixR", 1, 0, 0, 0) ||
                        bGxVectorDiffersFrom4(oScript, "matrixG", 0, 1, 0, 0) ||
                        bGxVectorDiffersFrom4(oScript, "matrixB", 0, 0, 1, 0);
    // Likewise, a black level of 0 and an exposure of 1 in all three channels change nothing.
    const bool levels = bGxVectorDiffers3(oScript, "BlackLevel", 0) || bGxVectorDiffers3(oScript, "Exposure", 1);
    // Options go by position, so a flag inserted in the middle would shift the meaning of those
    // after it. The null checks keep an absent LUT from being asked about its shape.
    const SGxKernelOptions options{{base != nullptr, matrix, base && base->bIs3D(), base && bGxHasShaper(*base),
                                    first != nullptr, first && first->bIs3D(), first && bGxHasShaper(*first), levels}};
    // The input curve travels as the kernel mode, not as one of the options.
    return bRunFirstPass(run, options, nGetInputCurve(oScript));
}

} // namespace Tinctora

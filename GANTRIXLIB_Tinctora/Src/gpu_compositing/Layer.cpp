/*
 * Prepares one layer of a grading for the device and runs it on a picture. Construction bakes the
 * layer's tables and fills its texture units; rendering then picks a handler by the name of the
 * first pass. A handler typically packs the script's options into a word of flag bits, binds the
 * table it needs and hands the passes to the operator, which also mixes the result. Names without
 * a handler go to the operator directly. Layers of one engine share its texture cache, which a
 * mutex guards, and a false result means that the layer could not be run.
 */
#include "gpu_compositing/Layer.h"

#include "gpu_compositing/GxHSLCurvesKernel.h"
#include "gpu_compositing/GxKernelLaunch.h"
#include "grading/GxGradingParamStorage.h"
#include "shaders/GxTextureCache.h"
#include "zelcore/Trace.h"

#include <atomic>
#include <bitset>

namespace Tinctora {
namespace {

// Curve tables and the cube are looked up under this unit; the colour curves also read the unit
// after it.
constexpr uint32_t kTableUnit = 2;

using Flags = std::bitset<32>;

/// Only version 3 has a switch for blacks and whites, so its gamma steps lie one bit higher.
constexpr uint32_t kBlacksWhitesBit = 7, kExposureUsesHDRBit = 10;

uint32_t nGetEarlyBasicFlags(const CGxScriptParser& script, const CGxString& kernel, uint32_t gammaSteps) {
    // Bit 7 is cleared first because here it means a gamma step before the work, not blacks and
    // whites. With both steps on, gammaSteps is 3 and sets bits 7 and 8, adding 384.
    return (GxGetBasicCorrectionOptions(script, kernel).nGetBits() & ~(1u << kBlacksWhitesBit)) |
           gammaSteps << kBlacksWhitesBit;
}

// Covers bits 0 to 6, which versions 1 and 3 share. From bit 7 on their meanings part, so the
// callers trace those themselves.
void TraceBasicFlags(const char* kernel, Flags is) {
    ZEL_TRACE("GANTRIX", 10,
              kernel << " bHDR " << is[0] << ", bTempTint " << is[1] << ", bExposure " << is[2] << ", bTone " << is[3]);
    ZEL_TRACE("GANTRIX", 10, "bSaturationPlus " << is[4] << ", bSaturationMinus " << is[5] << ", bSpecular " << is[6]);
}

} // namespace

using CLayer = CGxZVCompositingEngine::COperator::CLayer;

// The base is built before the members, hence the use of `owner` in its arguments. The layer keeps
// references to the operator and its engine, so both must outlive it, and `index` must name a
// layer of the grading.
CLayer::CLayer(COperator& owner, const IGxCompDataProvider& provider, uint32_t index)
    : CGxPreparedLayer(*owner.mGrading->poGetLayer(index), owner.mEngine.mAlgorithmVersion, owner.mEngine.mEnvironment),
      mOwner(owner),
      mEngine(owner.mEngine),
      mIndex(index) {
    // A marker needs no template, so this must come before the check that throws. It gets no
    // tables or textures and is not counted.
    if (bIsMarker()) return;
    if (!bHasTemplate()) throw CGxRenderFailure("there is no template " + sTemplateName);
    ++mEngine.mWorkCounts.nLayersBuilt;

    const CGxShaderParamStorage& values = *owner.mGrading->poGetLayer(index);
    BakeTables(values, mEngine.mEnvironment);
    const auto useTable = [this](uint32_t unit, const CGx3DLUT* table) {
        // A null table leaves the unit empty, which bRunWithCube later reports as a failure.
        // Textures made here are not put into the engine's shared cache.
        mTextures[unit] = CGxRef<CGxZVTexture>::Adopt(table ? new CGxZVTexture(*table, mEngine.mDevice) : nullptr);
    };
    // Two engines may find that out at once.
    if (!bSetUpTextures(values, provider, useTable, std::bind_front(&CLayer::bLoadTexture, this)))
        std::atomic_ref(owner.mGrading->nBadTexture).store(1);
}

bool CLayer::bLoadTexture(uint32_t unit, uint32_t target, const CGxString& name) {
    // Held for the search as well as the loading, since other layers may be using the same cache.
    const CGxScopedLock lock(mEngine.mTexturesMutex);
    CGxRef<CGxZVTexture> texture = poGxShareTexture(mEngine.mTextures, name, target, mEngine.mDevice);
    // The unit keeps what it had when the texture cannot be had.
    if (!texture) return false;
    mTextures[unit] = std::move(texture);
    return true;
}

bool CLayer::bRender(const CGxShaderParamStorage& values, VideoFrameRef& picture, const MaskRef& mask,
                     const MaskRef& key) {
    // Maps the first pass to its handler; the name must match as a whole, letter case aside. A
    // null handler makes the layer fail instead of falling through to the plain call below.
    static constexpr std::pair<const char*, bool (CLayer::*)(SRun&)> kKinds[] = {
        {"SecondaryPass1", &CLayer::bRunRangePasses},
        {"GANTRIX.Primary", &CLayer::bRunPrimary},
        {"GANTRIX.SimplePrimary", &CLayer::bRunSimplePrimary},
        {kGxCalibrationTemplate, nullptr}, // only the CPU has that kernel
        {"GANTRIX.AutoColorMatch", &CLayer::bRunColorMatch},
        {"GANTRIX.StereoColorMatch", &CLayer::bRunColorMatch},
        {"VmColor.BasicCorrection", &CLayer::bRunBasicCorrection},
        {"VmColor.BasicCorrection2", &CLayer::bRunBasicCorrection2},
        {"VmColor.BasicCorrection3", &CLayer::bRunBasicCorrection3},
        {"VmColor.LookAdjustments", &CLayer::bRunLookAdjustments},
        {"Convolve", &CLayer::bRunConvolution},
        {"ConvolveH", &CLayer::bRunConvolution},
        {"VmColor.ToneCurves", &CLayer::bRunToneCurves},
        {"VmColor.Wheels", &CLayer::bRunWheels},
        {"VmColor.SecondaryLayer", &CLayer::bRunSecondary},
        {"GANTRIX.LUT.Adaptive", &CLayer::bRunAdaptiveLUT},
        {"fxTechnicolor(3strip)", &CLayer::bRunWithCube},
        {"PrimaryRGBCurves", &CLayer::bRunWithCurves},
        {"ColorCurves", &CLayer::bRunColorCurves},
        {"Wheels", &CLayer::bRunWithCurves},
        {"Linearize", &CLayer::bRunLinearize},
    };
    // Must precede the use of front(), which an empty list does not allow.
    if (asPasses.empty()) return false;
    // Without a mask the mode is forced to 0, whatever the layer says. The run holds references to
    // the arguments and so must not outlive this call.
    SRun run{values, picture, {fOpacity, nBlendMode, mask ? nMaskMode : 0, mask}, key};
    for (const auto& [firstPass, runKind] : kKinds)
        if (bGxEqualNoCase(asPasses.front(), firstPass)) return runKind && (this->*runKind)(run);
    return mOwner.bInvoke(picture, asPasses, oScript, run.mix);
}

GxBoundTexture CLayer::BindCurves(uint32_t unit, const char* module, ELayout layout) const {
    // Unit 2 gives "texture2_2D", the name under which the module knows its table.
    const std::string name = "texture" + std::to_string(unit) + "_2D";
    // Transposing takes both the caller's consent and an Intel OpenCL device; otherwise the table
    // is bound as baked.
    return GxBindCurves(mEngine.mDevice, module, name.c_str(), poFindLookupTable(unit),
                        layout == ELayout::kTransposable && bGxIsIntelOpenCLDevice(mEngine.mDevice));
}

uint32_t CLayer::nGetGammaSteps() const {
    // A GammaPre that differs from 0 gives 1, a GammaPost that does gives 2, both give 3. Callers
    // shift this pair to where their kernel expects it.
    return SGxKernelOptions{{bGxVectorDiffers3(oScript, "GammaPre", 0), bGxVectorDiffers3(oScript, "GammaPost", 0)}}
        .nGetBits();
}

bool CLayer::bRunFirstPass(SRun& run, uint32_t flags, const GxBoundTexture& table) {
    // Passes after the first are left out; handlers that need the whole list call bInvoke
    // themselves.
    return mOwner.bInvoke(run.picture, std::span(asPasses).first(1), oScript, run.mix, flags, table);
}

bool CLayer::bRunOnCurves(SRun& run, uint32_t flags, ELayout layout) {
    CGxString module = asPasses.front();
    // "VmColor.Wheels" becomes "VmColorWheels". Removing dots is enough because the names that
    // arrive here contain no dashes or parentheses.
    module.bReplace(".", "", false);
    const GxBoundTexture table = BindCurves(kTableUnit, module.pcGetText(), layout);
    return table && bRunFirstPass(run, flags, table);
}

bool CLayer::bRunRangePasses(SRun& run) {
    // The kind is recognised by its first pass, but the table belongs to the second, the one of
    // these passes whose case asks for a table.
    const GxBoundTexture table = BindCurves(kTableUnit, "SecondaryPass2");
    return table && mOwner.bInvoke(run.picture, asPasses, oScript, run.mix, 0, table);
}

bool CLayer::bRunPrimary(SRun& run) { return bRunOnCurves(run, GxGetPrimaryOptions(oScript).nGetBits()); }

bool CLayer::bRunSimplePrimary(SRun& run) { return bRunFirstPass(run, GxGetSimplePrimaryOptions(oScript).nGetBits()); }

bool CLayer::bRunColorMatch(SRun& run) { return bRunFirstPass(run, GxGetColorMatchOptions(oScript).nGetBits()); }

bool CLayer::bRunBasicCorrection(SRun& run) {
    const uint32_t flags = nGetEarlyBasicFlags(oScript, asPasses.front(), nGetGammaSteps());
    const Flags is = flags;
    TraceBasicFlags("BasicCorrection", is);
    ZEL_TRACE("GANTRIX", 10, "bLinearize " << is[7] << ", bDelinearize " << is[8]);
    return bRunOnCurves(run, flags, ELayout::kTransposable);
}

bool CLayer::bRunBasicCorrection2(SRun& run) {
    return bRunOnCurves(run, nGetEarlyBasicFlags(oScript, asPasses.front(), nGetGammaSteps()));
}

bool CLayer::bRunBasicCorrection3(SRun& run) {
    // Bit 7 stays as the options set it, the gamma steps go to bits 8 and 9, and bit 10 tells of a
    // colour-aware engine. A step before the work on such an engine adds 256 + 1024 = 1280.
    const uint32_t flags = GxGetBasicCorrectionOptions(oScript, asPasses.front()).nGetBits() |
                           nGetGammaSteps() << (kBlacksWhitesBit + 1) |
                           uint32_t{mEngine.mEnvironment.bColorSpaceAware} << kExposureUsesHDRBit;
    const Flags is = flags;
    TraceBasicFlags("BasicCorrection3", is);
    ZEL_TRACE("GANTRIX", 10,
              "bLinearize " << is[8] << ", bDelinearize " << is[9] << ", bBlacksWhites " << is[kBlacksWhitesBit]
                            << ", bExposureUsesHDR" << is[kExposureUsesHDRBit]);
    return bRunOnCurves(run, flags, ELayout::kTransposable);
}

bool CLayer::bRunLookAdjustments(SRun& run) {
    constexpr uint32_t kFirstGammaBit = 6, kTransposableLines = 2;
    // The look's own options take bits 0 to 5, so the gamma steps follow in 6 and 7. A step after
    // the work alone, 2, becomes 128.
    const uint32_t flags = GxGetLookOptions(oScript).nGetBits() | nGetGammaSteps() << kFirstGammaBit;
    const Flags is = flags;
    ZEL_TRACE("GANTRIX", 10,
              "LookAdjustments bSplitToning " << is[0] << ", bFade " << is[1] << ", bVibrancePlus " << is[2]
                                              << ", bVibranceMinus " << is[3]);
    ZEL_TRACE("GANTRIX", 10, "bSaturationPlus " << is[4] << ", bSaturationMinus " << is[5]);
    ZEL_TRACE("GANTRIX", 10, "bLinearize " << is[6] << ", bDelinearize " << is[7]);
    const CGxShaderLookupTable* const table = poFindLookupTable(kTableUnit);
    // The table is tested here because its line count is read before bRunOnCurves does its own
    // check. Just tables of two lines may be transposed.
    return table &&
           bRunOnCurves(run, flags,
                        table->nGetLineCount() == kTransposableLines ? ELayout::kTransposable : ELayout::kAsBaked);
}

bool CLayer::bRunConvolution(SRun& run) {
    // This kernel has no other options, so the gamma steps stay unshifted in bits 0 and 1. The
    // same flags go with the whole list of passes.
    const uint32_t flags = nGetGammaSteps();
    const Flags is = flags;
    ZEL_TRACE("GANTRIX", 10, "Convolve/ConvolveH (CSA) bLinearize " << is[0] << ", bDelinearize " << is[1]);
    return mOwner.bInvoke(run.picture, asPasses, oScript, run.mix, flags);
}

bool CLayer::bRunToneCurves(SRun& run) {
    // Unlike the other option words, this one also depends on the stored values, not on the script
    // alone.
    return bRunOnCurves(run, GxGetToneCurveOptions(oScript, run.values).nGetBits(), ELayout::kTransposable);
}

bool CLayer::bRunWheels(SRun& run) {
    return bRunOnCurves(run, GxGetWheelsOptions(oScript).nGetBits(), ELayout::kTransposable);
}

bool CLayer::bRunWithCube(SRun& run) {
    CGxZVTexture* const table = mTextures[kTableUnit].poGet();
    // The unit may be empty or hold a flat texture, and neither can be bound as a cube.
    if (!table || !table->bIs3D()) return false;
    const GxBoundTexture cube = GxBindLUT(mEngine.mDevice, "fxTechnicolor3strip", "texture2_3D", table, false);
    return cube && bRunFirstPass(run, 0, cube);
}

bool CLayer::bRunWithCurves(SRun& run) { return bRunOnCurves(run, 0); }

bool CLayer::bRunColorCurves(SRun& run) {
    const SGxLayerEnvironment& color = mEngine.mEnvironment;
    // Keeps the unprocessed picture, which the final step mixes with the result.
    VideoFrameRef input = run.picture;
    if (!InvokeHSLCurvesKernel(&run.picture, &input, poFindLookupTable(kTableUnit), poFindLookupTable(kTableUnit + 1),
                               &run.values, &oScript, mEngine.mDevice, mEngine.mIsHardwareResident,
                               color.poConvertParams, &mEngine.mColorConverterId, color.bColorSpaceAware))
        return false;

    const auto& [opacity, blendMode, maskMode, mask] = run.mix;
    // This kernel is not run through bInvoke, so opacity, blending and mask have to be applied
    // here. If they would change nothing, the processed picture is already the result.
    if (!bNeedsFinalStep(opacity, blendMode, maskMode)) return true;
    // The new frame becomes the target while the processed one moves out as an input. If no frame
    // can be created, `run.picture` is left null and the method returns false.
    const VideoFrameRef processed = std::exchange(run.picture, mEngine.CreateFrameLike(input));
    return run.picture && mEngine.bRunFinalStep(run.picture, input, processed, opacity, mask, blendMode, maskMode);
}

bool CLayer::bRunLinearize(SRun& run) {
    if (!mEngine.mEnvironment.bColorSpaceAware) return mOwner.bInvoke(run.picture, asPasses, oScript, run.mix);
    ZEL_TRACE("GANTRIX", 10, "GPU Linearize " << oScript.fGetVariable("Linearize.x", 0));
    // The direction travels as bit 0: a Linearize.x of 2.2 gives 1, while 0, a negative value or a
    // missing variable gives 0.
    return bRunFirstPass(run, bDecodes());
}

} // namespace Tinctora

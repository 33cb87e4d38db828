/*
 * Runs a secondary correction, which acts only where a key selects the picture. The key is
 * computed first as a plane of weights, narrowed by the layer's mask and perhaps blurred. It then
 * takes the place of that mask for grading, sharpening and showing the key. Each of these steps is
 * optional and reads what the one before it made.
 */
#include "cpu_compositing/Layer.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "cpu_transform/GxGaussianBlur.h"
#include "zelcore/Trace.h"

namespace Tinctora {
namespace {

constexpr uint32_t kKeyUnit = 2, kGradeUnit = 3;
/// Mask modes.
constexpr uint32_t kEverywhere = 0, kInside = 1, kOutside = 2;

// A mask weight of 0.25 scales the key by 0.25, or by 0.75 when inverted.
void WeightByMask(float* key, const float* mask, size_t count, bool inverted) {
    for (size_t i = 0; i < count; ++i) key[i] *= inverted ? 1 - mask[i] : mask[i];
}

void TraceSteps(const SGxSecondarySteps& steps) {
    const auto is = [&](size_t option) { return int{steps.gradeOptions.abSet[option]}; };
    ZEL_TRACE("GANTRIX", 10,
              "CPU renderer SecondaryLayer bWheels" << is(0) << ", bTempTint " << is(2) << ", bContrast " << is(3));
    ZEL_TRACE("GANTRIX", 10,
              "bSaturationPlus " << is(4) << ", bSaturationMinus " << is(5) << ", bSharpness " << steps.bSharpness);
}

} // namespace

using CLayer = CGxCPUCompositingEngine::COperator::CLayer;

bool CLayer::bRunSecondary(SRun& run) {
    const SGxSecondarySteps steps(oScript);
    const GxPicturePtr key = poMakeKey(run, steps);
    if (!key) return false;
    TraceSteps(steps);

    // Points into the key, which has to live until the last kernel has run. The layer's mask is
    // already part of these weights, so replacing it loses nothing.
    run.pfMask = static_cast<const float*>(key->pvGetData());
    run.nMaskMode = kInside;
    if (steps.bGrade && !(bBindLookupTable(kGradeUnit) && bRunFirstPass(run, steps.gradeOptions))) return false;
    // The first pass is the grade; those after it sharpen.
    if (steps.bSharpen && !bRunKernels(run, std::span(asPasses).subspan(1))) return false;
    if (steps.nShowKey != steps.kHidden && !bShowKey(run, steps.nShowKey)) return false;
    // If no step ran, the run's input is still the caller's picture and has to be copied over.
    return run.poInput == &run.output || run.poInput->bCopyTo(&run.output);
}

GxPicturePtr CLayer::poMakeKey(const SRun& run, const SGxSecondarySteps& steps) {
    // One channel of floats takes the kernel's red, and its rows follow each other without a gap, as a mask's do.
    constexpr SGxFrameBufferFormat kPlane(GxFormat::kIntensity, GxFormat::kFloat, GxFormat::kOrderRGB, false, true);
    const auto [width, height] = GxGetSize(run.output);
    GxPicturePtr key = CGxComplexFrameBuffer::poCreate(width, height, kPlane);
    const CGxString kernel = "VmColor.SecondaryKey";
    ++mEngine.mKernelPassCount;
    // Runs unmixed, at full opacity and without a mask, so the plane receives the bare key
    // whatever the layer's own opacity is.
    if (!bBindLookupTable(kKeyUnit) || !bGxRunCPUKernel(mContext, key.get(), run.poInput, &kernel, 1, &oScript, true, 1,
                                                        nullptr, 0, 0, steps.keyOptions.pGetBytes()))
        return nullptr;

    float* const plane = static_cast<float*>(key->pvGetWritableData());
    // A mask that applies everywhere leaves the key alone. The leading size_t keeps the product
    // from overflowing 32 bits.
    if (run.pfMask && run.nMaskMode != kEverywhere)
        WeightByMask(plane, run.pfMask, size_t{1} * width * height, run.nMaskMode != kInside);
    if (steps.fBlurSigma > 0) {
        ++mEngine.mKernelPassCount;
        const int stride = static_cast<int>(key->nGetLineStride());
        // Blurs in place and after the masking, so the edges of the mask are softened along with
        // the key.
        GxRecursiveGaussianBlur(plane, stride, plane, stride, width, height, steps.fBlurSigma,
                                kGxBlurRows | kGxBlurColumns);
    }
    return key;
}

bool CLayer::bShowKey(SRun& run, int32_t mode) {
    const auto fill = [&](double gray, uint32_t where) {
        const CGxScriptParser color = SGxSecondarySteps::GetFill(gray);
        const CGxString kernel[] = {"SolidFill"};
        // A run of its own carries the fill's script and mask mode, while the exchange moves the
        // outer run on to the output.
        SRun filling{run.values, run.output, std::exchange(run.poInput, &run.output), run.pfMask, where, &color};
        return bRunKernels(filling, kernel);
    };
    // The matte starts out white everywhere, and the black fill below then covers it by 1 - key.
    // At full opacity with plain mixing, a key of 0.25 ends up as a gray of 0.25.
    if (mode == SGxSecondarySteps::kAsMatte && !fill(1, kEverywhere)) return false;
    return fill(mode == SGxSecondarySteps::kOnGray ? SGxSecondarySteps::kGray : 0, kOutside);
}

} // namespace Tinctora

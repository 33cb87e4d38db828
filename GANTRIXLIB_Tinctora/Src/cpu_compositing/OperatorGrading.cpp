/*
 * Runs the layers of a grading over one picture. BuildLayers lists them on first use, bGrade
 * settles which picture is written, and bRunLayers walks the list, where each step reads what the
 * last one wrote. From the first step that writes, input and output are therefore the same
 * picture. A group keeps its starting picture in CGroupStack and is mixed with it at its end.
 * Masks get their weights from buffers that the engine keeps by mask name.
 */
#include "cpu_compositing/GxPixelRows.h"
#include "cpu_compositing/Layer.h"
#include "cpu_compositing/MaskBuffer.h"
#include "grading/GxGradingParamStorage.h"
#include "shaders/GxLayerList.h"

#include <algorithm>

namespace Tinctora {
namespace {

/// The pictures at the start of the groups that are open.
class CGroupStack {
public:
    bool bOpen(const CGxComplexFrameBuffer& picture) {
        if (mSaved.size() == kGxMostOpenGroups) return false;
        mSaved.emplace_back().SharePixelsOf(picture);
        return true;
    }

    /// `output`, which may be `current`, becomes the mix of what the group made and what it began with.
    bool bClose(const CGxComplexFrameBuffer& current, float opacity, CGxComplexFrameBuffer& output) {
        // An end without a beginning fails. The output may share memory with a saved picture, also
        // that of an outer group, so it gets its own before rows are written.
        if (mSaved.empty() || !output.MakeUnique()) return false;
        const uint32_t width = output.nGetWidth();
        std::vector<float> before(size_t{4} * width), after(before.size());
        for (uint32_t y = 0; y < output.nGetHeight(); ++y) {
            mSaved.back().ReadPixelsFloat(y, 0, width, before.data());
            current.ReadPixelsFloat(y, 0, width, after.data());
            // An opacity of 0 gives back the picture from before the group, and 1 what the group
            // made. At 0.25, a value that went from 0.4 to 0.8 ends at 0.5.
            GxLerpRow(before.data(), after.data(), 4 * width, opacity);
            output.WritePixelsFloat(y, 0, width, before.data(), true);
        }
        mSaved.pop_back();
        return true;
    }

private:
    std::deque<CGxComplexFrameBuffer> mSaved;
};

} // namespace

using COperator = CGxCPUCompositingEngine::COperator;

COperator::COperator(CGxCPUCompositingEngine& engine, CGxGradingParamStorage& grading)
    : mEngine(engine),
      mKind(EKind::kGrading),
      mGrading(&grading),
      mAlgorithmVersion(grading.nAlgorithmVersion),
      mSources(engine, grading) {}

bool COperator::bIsReplacedBy(const CGxGradingParamStorage& grading) const {
    // A built-in operator has no grading and so is not replaced by any. The version is the one
    // noted at construction, since a grading can change while its address stays the same.
    return mGrading && (mGrading != &grading || mAlgorithmVersion != grading.nAlgorithmVersion);
}

bool COperator::bUsesShader(const CGxString& name) const {
    return std::ranges::any_of(mLayers, [&](const auto& layer) { return layer->bUsesShader(name); });
}

void COperator::BuildLayers() {
    std::vector<std::unique_ptr<CLayer>> layers;
    for (const uint32_t index : GxGetRenderedLayers(*mGrading)) {
        layers.push_back(std::make_unique<CLayer>(mEngine, *mGrading, index));
        // An edit that was announced for the grading may have been one of a mask.
        if (const CGxShadingMask* const mask = mGrading->poGetLayer(index)->poFindShadingMask())
            if (CMaskBuffer* const buffer = mEngine.mMaskBuffers.poFind(mask->sGetName())) buffer->Doubt();
    }
    // The list is swapped in only when it is complete. If a layer throws while it is made,
    // mIsBuilt stays false and the next run builds again.
    mLayers = std::move(layers);
    mIsBuilt = true;
}

bool COperator::bGrade(COperandInstance& instance) {
    if (!mIsBuilt) BuildLayers();
    const CGxComplexFrameBuffer* input = instance.poGetPicture();
    // Without layers the input is already the result, so a probe is answered from it. A missing
    // picture fails only when there is something to run.
    if (mLayers.empty()) {
        if (input && mEngine.mProbeGrading == mGrading) mEngine.AnswerProbes(*input);
        return true;
    }
    if (!input) return false;
    if (Place(*input).placed.bIsEmpty()) return true;
    if (CGxComplexFrameBuffer* const own = instance.poOperand->poGetExclusivePicture()) return bRunLayers(*own, *own);

    // Kernels would convert another format into a frame of their own first. This way the output is the only new one.
    const SGxFrameBufferFormat& format = input->GetFormat();
    GxPicturePtr output;
    // A mosaic is developed into a float copy, which then serves as input and output at once.
    // Otherwise the input stays apart if the formats match, and is first copied into the output if
    // they do not.
    if (format.nType == GxFormat::kIntensity) {
        input = (output = poGxCreateFloatCopy(*input)).get();
    } else if ((output = poGxCreatePictureLike(*input, std::move(mEngine.mSparePicture))) &&
               !SGxFrameBufferFormat::bFormatsMatch(format, output->GetFormat())) {
        if (!input->bCopyTo(output.get())) return false;
        input = output.get();
    }
    if (!output || !bRunLayers(*input, *output)) return false;
    instance = COperandInstance::Of(std::move(output));
    return true;
}

bool COperator::bRunLayers(const CGxComplexFrameBuffer& input, CGxComplexFrameBuffer& output) {
    // Stays on the input until a layer or the end of a group has written to the output.
    const CGxComplexFrameBuffer* current = &input;
    CGroupStack groups;
    for (const std::unique_ptr<CLayer>& layer : mLayers) {
        if (mEngine.mCancel) return false;
        if (bGxEqualNoCase(layer->sTemplateName, kGxGroupBegin)) {
            if (!groups.bOpen(*current)) return false;
        } else if (bGxEqualNoCase(layer->sTemplateName, kGxGroupEnd)) {
            if (!groups.bClose(*current, layer->fOpacity, output)) return false;
            current = &output;
        } else if (layer->bRendersAt(mEngine.mScale)) {
            if (!bRunLayer(*layer, *current, output)) return false;
            current = &output;
        }
        // The last layer answers whatever its index. With layers 0, 2 and 5, a probe at 3 is met
        // by layer 5, and so is one at 7, which no layer reaches.
        if (mEngine.mProbeGrading == mGrading && (layer == mLayers.back() || layer->nGetIndex() >= mEngine.mProbeLayer))
            mEngine.AnswerProbes(*current);
    }
    // If nothing was written, because no layer renders at this scale for example, the output still
    // has to receive the input.
    return current == &output || current->bCopyTo(&output);
}

bool COperator::bRunLayer(CLayer& layer, const CGxComplexFrameBuffer& input, CGxComplexFrameBuffer& output) {
    const CGxShaderParamStorage* const storage = mGrading->poGetLayer(layer.nGetIndex());
    if (!storage) return false;

    if (layer.nMaskMode == 0) return layer.bEvaluate(*storage, output, input, nullptr);
    if (CGxShadingMask* const mask = storage->poFindShadingMask()) {
        // The area is the one before the cut to the render area, because the layer needs a weight
        // for each pixel of the input, also for those that do not show.
        const float* const weights = pfGetMaskBuffer(*mask, Center(input));
        return weights && layer.bEvaluate(*storage, output, input, weights);
    }
    // As with an empty mask. Giving the layer one would write to a grading that other engines may be reading.
    const std::vector<float> nowhere(size_t{input.nGetWidth()} * input.nGetHeight());
    return layer.bEvaluate(*storage, output, input, nowhere.data());
}

const float* COperator::pfGetMaskBuffer(CGxShadingMask& mask, const CGxRect& area) {
    CMaskBuffer* buffer = mEngine.mMaskBuffers.poFind(mask.sGetName());
    // Layers whose masks have the same name share one buffer. The unique_ptr holds a new one until
    // it has been entered, so that it is not lost if that throws.
    if (!buffer) {
        auto fresh = std::make_unique<CMaskBuffer>(mEngine);
        mEngine.mMaskBuffers.bSet(mask.sGetName(), fresh.get());
        buffer = fresh.release();
    }
    return buffer->pfGetWeights(mask, area);
}

} // namespace Tinctora

/*
 * Runs a grading as a list of layers, which is built on first use and kept by the operator. While
 * building, gamma steps are folded into neighbouring layers whose kernels can do them, which saves
 * passes. A render then takes the picture through the layers in order, with a stack of saved
 * pictures for groups. Layers share one scratch, so that neighbours with the same mask draw it
 * once.
 */
#include "gpu_compositing/Layer.h"
#include "grading/GxGradingParamStorage.h"
#include "masks/GxShadingMask.h"
#include "shaders/GxLayerList.h"
#include "shaders/GxMaskRasterMutex.h"

#include <algorithm>
#include <cmath>

namespace Tinctora {
namespace {

using COperator = CGxZVCompositingEngine::COperator;
using CLayer = COperator::CLayer;

bool bIsOneOf(const CLayer& layer, std::initializer_list<const char*> templates) {
    return std::ranges::any_of(templates, [&](const char* name) { return bGxEqualNoCase(layer.sTemplateName, name); });
}

bool bIsGammaStep(const CLayer& layer) { return bIsOneOf(layer, {"Linearize", "HighlightRecovery"}); }

/// Its kernel can do a gamma step before its work, and one after.
bool bTakesGammaSteps(const CLayer& layer) {
    return bIsOneOf(layer, {"BasicCorrection3", "LookAdjustments", "Sharpness", "ColorCurves"});
}

// Identifies a vignette's plane by all that shapes it: the three parameters and the frame's size.
// Whatever else comes to influence the drawing must be hashed too, or a cached plane with other
// content would be taken for it.
zelcore::utility::Guid GetVignetteIdentity(const CGxShadingMask::SVignette& vignette, int32_t width, int32_t height) {
    constexpr std::string_view kPurpose = "TinctoraShadingMask";
    const double shape[] = {vignette.fMidpoint, vignette.fRoundness, vignette.fFeather};
    const int32_t size[] = {width, height};
    zelcore::utility::HashValueMixerState state;
    UpdateHashState(state, kPurpose.data(), kPurpose.size());
    UpdateHashState(state, shape, sizeof(shape));
    UpdateHashState(state, size, sizeof(size));
    return GetHashResult(state);
}

/// From a mask's coordinates to the frame's pixels.
struct SMaskPlacement {
    CGx2Vector scale = {1, 1};
    CGx2Vector offset = {0, 0};
};

SMaskPlacement PlaceMask(CGxShadingMask& mask, const CGxZVCompositingEngine::SRenderGeometry& geometry,
                         double sequencePixelWidth) {
    // A vignette keeps the default placement. Its identity does not contain the geometry, so its
    // pixels must not depend on it.
    if (mask.nGetKind() == CGxShadingMask::kVignette) return {};
    // A new mask spans the sequence, as on the CPU. To rasterize it first would tie it to the frame.
    const auto toPixels = [](double side) { return uint32_t(std::fmax(1, std::fmin(std::round(side), INT32_MAX))); };
    // A width of 1440 with a pixel width of 0.75 gives 1920. The limits keep the conversion to an
    // integer defined: 0.3 rounds to 0 and becomes 1, and an infinite side becomes INT32_MAX.
    mask.UpdateShape(toPixels(geometry.fWidth / sequencePixelWidth), toPixels(geometry.fHeight));
    const CGx2Vector reference = mask.GetReferenceSize();
    // The reference size is read after UpdateShape, which may have set it. A frame 960 wide and a
    // reference of 1920 give the scale 0.5.
    return {{geometry.fWidth / reference.x, geometry.fHeight / reference.y}, {geometry.fOffsetX, geometry.fOffsetY}};
}

} // namespace

COperator::COperator(CGxZVCompositingEngine& engine, CGxGradingParamStorage& grading, bool waitsForUse)
    : mEngine(engine),
      mKind(EKind::kGrading),
      mGrading(&grading),
      mSources(engine, grading),
      mWaitsForUse(waitsForUse) {}

// False until the first render has built the layers.
bool COperator::bUsesShader(const CGxString& name) const {
    return std::ranges::any_of(mLayers, [&](const auto& layer) { return layer->bUsesShader(name); });
}

// The list is made aside and moved in when complete. If a layer's constructor throws, mIsBuilt
// stays false and the next render tries again.
void COperator::BuildLayers(const IGxCompDataProvider& provider) {
    std::vector<std::unique_ptr<CLayer>> layers;
    for (const uint32_t index : GxGetRenderedLayers(*mGrading))
        layers.push_back(std::make_unique<CLayer>(*this, provider, index));
    mLayers = std::move(layers);
    FoldGammaSteps();
    mIsBuilt = true;
}

// Moves gamma steps into the kernels next to them. It gives up as soon as one layer is neither a
// step, nor able to take one, nor a LUT.
void COperator::FoldGammaSteps() {
    if (!std::ranges::all_of(mLayers, [](const auto& layer) {
            return bIsGammaStep(*layer) || bTakesGammaSteps(*layer) || bIsOneOf(*layer, {"LUT"});
        }))
        return;

    const SGxLayerEnvironment& environment = mEngine.mEnvironment;
    // A mix would take place on the other side of the step.
    const auto isPlain = [&](const CLayer& layer) {
        return !bNeedsFinalStep(layer.fOpacity, layer.nBlendMode, layer.nMaskMode) &&
               layer.bRendersAt(environment.fPixelSize);
    };
    const auto canTake = [&](size_t i) {
        // For i = 0 the caller's i - 1 wraps to the largest size_t, which the first test rejects.
        // Null entries are steps that were folded already.
        return i < mLayers.size() && mLayers[i] && bTakesGammaSteps(*mLayers[i]) && isPlain(*mLayers[i]);
    };
    // A step leaves a gap, so that what lies on its two sides does not become adjacent.
    for (size_t i = 0; i < mLayers.size(); ++i) {
        // Never null: an iteration clears no entry but its own.
        const CLayer& step = *mLayers[i];
        // To a kernel, the gamma 0 means no step.
        if (!bIsGammaStep(step) || !isPlain(step) || !bGxValueDiffers(step.oScript, "Gamma", 0)) continue;
        // In a colour-aware host a decoding step may go only into the layer after it, and another
        // step only into the one before. Elsewhere both sides will do, and the layer before is
        // preferred.
        const bool after = canTake(i - 1) && !(environment.bColorSpaceAware && step.bDecodes());
        const bool before = canTake(i + 1) && (!environment.bColorSpaceAware || step.bDecodes());
        if (!after && !before) continue;
        // In "Sharpness", "Linearize", "ColorCurves" without colour awareness, Sharpness gets
        // GammaPost and the step disappears. A layer's GammaPost can come only from its successor
        // and GammaPre only from its predecessor, so neither is overwritten by a second step.
        mLayers[after ? i - 1 : i + 1]->oScript.bDeclareVariable(after ? "GammaPost" : "GammaPre", nullptr,
                                                                 step.oScript.fGetVariable("Gamma", 0));
        mLayers[i].reset();
    }
    std::erase(mLayers, nullptr);
}

bool COperator::bGrade(const IGxCompDataProvider& provider, double pixelSize, COperandInstance& instance) {
    if (!mIsBuilt) BuildLayers(provider);
    VideoFrameRef picture = instance.GetFrame();
    if (mLayers.empty()) {
        if (mEngine.mColorIDGrading == mGrading) mEngine.ServeColorIDs(picture);
        return true;
    }
    if (!picture || !bRunLayers(picture, pixelSize)) return false;
    // An unchanged picture keeps its operand, because the render pass compares operand pointers to
    // recognize equal inputs.
    if (picture != instance.GetFrame()) instance = COperandInstance({picture, nullptr});
    return true;
}

// A group's begin saves the picture, and its end fades from the saved one to the current one by
// the group's opacity. Bad nesting returns false, while a failing layer throws, so that its name
// reaches the log.
bool COperator::bRunLayers(VideoFrameRef& picture, double pixelSize) {
    std::vector<VideoFrameRef> beforeGroups;
    SScratch scratch;
    for (size_t i = 0; i < mLayers.size(); ++i) {
        CLayer& layer = *mLayers[i];
        if (bIsOneOf(layer, {kGxGroupBegin})) {
            if (beforeGroups.size() == kGxMostOpenGroups) return false;
            beforeGroups.push_back(picture);
        } else if (bIsOneOf(layer, {kGxGroupEnd})) {
            if (beforeGroups.empty() || !bFade(beforeGroups.back(), picture, layer.fOpacity)) return false;
            beforeGroups.pop_back();
        } else if (layer.bRendersAt(pixelSize) && !bRunLayer(layer, picture, scratch)) {
            throw CGxRenderFailure("the layer " + layer.sTemplateName + " cannot be rendered");
        }
        // With layers of index 0, 2 and 5 and a first layer of 3, this holds after 2, as 5 is not
        // below 3, and after 5, the last.
        if (mEngine.mColorIDGrading == mGrading &&
            (i + 1 == mLayers.size() || mLayers[i + 1]->nGetIndex() >= mEngine.mColorIDFirstLayer))
            mEngine.ServeColorIDs(picture);
    }
    return true;
}

bool COperator::bRunLayer(CLayer& layer, VideoFrameRef& picture, SScratch& scratch) {
    const CGxShaderParamStorage* const values = mGrading->poGetLayer(layer.nGetIndex());
    if (!values) return false;
    CGxShadingMask* const mask = layer.nMaskMode != 0 ? values->poFindShadingMask() : nullptr;
    // The last mask stays valid across layers that use none. The old plane is dropped before
    // drawing, and an empty mask leaves null without being a failure.
    if (mask && mask != scratch.poLastMask) {
        const std::scoped_lock lock(GxGetMaskRasterMutex());
        scratch.poLastMask = mask;
        scratch.mask = nullptr;
        if (!mask->bIsEmpty() && !(scratch.mask = DrawMask(*mask, picture))) return false;
    }
    return layer.bRender(*values, picture, mask ? scratch.mask : nullptr, scratch.key);
}

CGxZVCompositingEngine::MaskRef COperator::DrawMask(CGxShadingMask& mask, const VideoFrameRef& frame) {
    const int32_t width = frame->GetBounds().GetWidth(), height = frame->GetBounds().GetHeight();
    const bool isVignette = mask.nGetKind() == CGxShadingMask::kVignette;
    const auto memory = std::make_shared<PX::CachedDeviceMemory>();
    // Only a vignette has an identity and can be found ready; other masks are drawn anew.
    if (bAllocatePlane(*memory, frame,
                       isVignette ? GetVignetteIdentity(mask.GetVignette(), width, height) : zelcore::utility::Guid()))
        return memory;
    // False above means either new memory or none at all, and this tells them apart.
    if (!memory->GetDeviceMemory()) return nullptr;

    ++mEngine.mWorkCounts.nMasksRasterized;
    const auto [scale, offset] = PlaceMask(mask, mEngine.mGeometry, mEngine.mSequencePixelWidth);
    if (mask.nRasterizeOnGPU(mEngine.mDevice, memory->GetFrame(), width, height, scale, offset, isVignette) < 0)
        return nullptr;
    // Published only after rasterizing has succeeded, so that an unfinished plane is not offered
    // under its identity.
    memory->Publish();
    return memory;
}

bool COperator::bAllocatePlane(PX::CachedDeviceMemory& memory, const VideoFrameRef& frame,
                               const zelcore::utility::Guid& identity) const {
    constexpr uint64_t kGrain = 256;
    // Widened before multiplying, so large frames do not overflow. The count is rounded up to
    // whole grains: 100 x 100 pixels give 10240 floats, or 40960 bytes.
    const uint64_t count = uint64_t(frame->GetBounds().GetWidth()) * frame->GetBounds().GetHeight();
    return memory.Allocate(mEngine.mDevice, identity, (count + kGrain - 1) / kGrain * kGrain * sizeof(float),
                           ZV::kFloatPixels);
}

} // namespace Tinctora

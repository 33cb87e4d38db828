/*
 * Turns a shading mask into one float weight per pixel and keeps the result between calls. The
 * weights are used again as long as the recorded conditions still hold; otherwise they are
 * rasterized row by row, with pixel positions mapped into the mask's own coordinates. A failed or
 * cancelled pass leaves no conditions behind, so the next call starts afresh.
 */
#include "cpu_compositing/MaskBuffer.h"

#include "cpu_compositing/GxPixelRows.h"
#include "shaders/GxMaskRasterMutex.h"

#include <cmath>

namespace Tinctora {
namespace {

/// From pixels of the render to the mask's coordinates, along one axis.
struct SAxisMapping {
    double fOffset = 0;
    double fScale = 1;

    double operator()(double pixel) const { return (pixel + fOffset) * fScale; }
};

std::array<SAxisMapping, 2> GetMappings(const CGxShadingMask& mask, const GxPoint& render, const GxPoint& input) {
    constexpr double kLeastSize = 1e-9;
    const CGx2Vector reference = mask.GetReferenceSize();
    // A usable reference size covers the whole render area. With a reference of 1920 and a render
    // width of 960 the scale is 2, and pixel 480 maps to 960.
    if (mask.nGetKind() != CGxShadingMask::kVignette && std::abs(reference.x) >= kLeastSize &&
        std::abs(reference.y) >= kLeastSize)
        return {{{0, reference.x / render[0]}, {0, reference.y / render[1]}}};
    // Without an input size the coordinates stay those of the render.
    if (input[0] <= 0 || input[1] <= 0) return {};

    // The mask spans the clip, which lies centred on the render area.
    const auto overClip = [&](int axis) {
        // For a render width of 1920 and an input of 1440, the offset is -240 and the scale 4/3.
        // Pixel 240 maps to 0 and pixel 1680 to 1920.
        return SAxisMapping{(double(input[axis]) - render[axis]) / 2, double(render[axis]) / input[axis]};
    };
    return {overClip(0), overClip(1)};
}

} // namespace

using CMaskBuffer = CGxCPUCompositingEngine::CMaskBuffer;

// Dropping the conditions makes the next request rasterize again.
void CMaskBuffer::Doubt() {
    if (mConditions && mConditions->nKind != CGxShadingMask::kVignette) mConditions.reset();
}

CMaskBuffer::SConditions CMaskBuffer::GetConditions(const CGxShadingMask& mask, const CGxRect& area) const {
    const CGxShadingMask::SVignette& vignette = mask.GetVignette();
    return {area,
            mEngine.mRenderSize,
            mEngine.mInputSize,
            mask.nGetKind(),
            {vignette.fMidpoint, vignette.fRoundness, vignette.fFeather}};
}

// The pointer belongs to this buffer and holds only until the weights are next rasterized.
const float* CMaskBuffer::pfGetWeights(CGxShadingMask& mask, const CGxRect& area) {
    mUsed = true;
    // Held during the rasterizing too, because that sets the frame rectangle on the mask itself.
    const std::scoped_lock lock(GxGetMaskRasterMutex());
    if (mConditions != GetConditions(mask, area)) {
        // Cleared first, so that an early return cannot leave old conditions beside half-finished
        // weights.
        mConditions.reset();
        mEngine.Watch(mMask = &mask);
        if (!bRasterize(mask, area)) return nullptr;
        // Only now: a preset has turned into contours.
        mConditions = GetConditions(mask, area);
        mIsAnimated = mask.bIsAnimated();
    }
    return mWeights.get();
}

bool CMaskBuffer::bRasterize(CGxShadingMask& mask, const CGxRect& area) {
    const uint32_t width = area.nGetWidth(), height = area.nGetHeight();
    const uint64_t count = uint64_t{width} * height;
    // Frees the old weights before allocating, so that both never take up memory at once.
    mWeights.reset();
    mWeights.reset(static_cast<float*>(GxAlignedAlloc(count * sizeof(float))));
    if (!mWeights) return false;
    // Pixels that the mask does not touch keep a weight of zero.
    GxFill32(mWeights.get(), 0, count);

    ++mEngine.mWorkCounts.nMasksRasterized;
    mask.SetFrameRect({0, 0, mEngine.mRenderSize[0], mEngine.mRenderSize[1]}, false);
    const auto [toX, toY] = GetMappings(mask, mEngine.mRenderSize, mEngine.mInputSize);
    for (uint32_t row = 0; row < height; ++row) {
        if (mEngine.mCancel) return false;
        // Row 0 of the weights is the top of the area, not of the render, hence the added offset.
        mask.BuildRasterEdges(toY(double(area.top) + row), toX(area.left), toX(area.right), width, row, mWeights.get(),
                              false);
    }
    return true;
}

} // namespace Tinctora

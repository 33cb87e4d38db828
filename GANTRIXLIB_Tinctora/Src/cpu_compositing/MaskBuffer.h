#pragma once

#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "masks/GxShadingMask.h"
#include "services/GxAlignedAlloc.h"

namespace Tinctora {

/** A shading mask as a weight for each pixel, kept for as long as it would come out the same. */
class CGxCPUCompositingEngine::CMaskBuffer {
public:
    explicit CMaskBuffer(CGxCPUCompositingEngine& engine) : mEngine(engine) {}

    /// For a picture that lies in `area` of the render. Null when memory runs out or the render is cancelled.
    const float* pfGetWeights(CGxShadingMask& mask, const CGxRect& area);

    /// The mask may have been edited without a word. That shows in a vignette's numbers, but not in contours.
    void Doubt();
    bool bDependsOnAny(const Objects& objects) const { return objects.contains(mMask); }
    /// At the end of a render: false unless that used it, and the next one may.
    bool bIsWorthKeeping() { return std::exchange(mUsed, false) && !mIsAnimated; }

private:
    /// All that the weights depend on, but for the mask's contours.
    struct SConditions {
        CGxRect area;
        GxPoint renderSize;
        GxPoint inputSize;
        uint32_t nKind;
        std::array<double, 3> afVignette;

        bool operator==(const SConditions&) const = default;
    };

    SConditions GetConditions(const CGxShadingMask& mask, const CGxRect& area) const;
    bool bRasterize(CGxShadingMask& mask, const CGxRect& area);

    CGxCPUCompositingEngine& mEngine;
    const CGxRunTimeTypeInfo* mMask = nullptr; ///< may be gone
    std::optional<SConditions> mConditions;    ///< empty while the weights are not valid
    CGxAlignedPtr<float[]> mWeights;
    bool mUsed = false;
    bool mIsAnimated = false;
};

} // namespace Tinctora

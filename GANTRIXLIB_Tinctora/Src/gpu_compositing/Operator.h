#pragma once

#include "Plexon/GPUVideoFrames.h"
#include "gpu_compositing/LayerTextures.h"
#include "gpu_compositing/Operand.h"

#include <span>
#include <utility>

namespace Tinctora {

class CGxShadingMask;

/** What a token that begins with "*" does to the stack: a built-in operator, or a grading. */
class CGxZVCompositingEngine::COperator {
public:
    class CLayer;

    /// Its last entry is the top.
    using Stack = std::vector<COperandInstance>;

    enum class EKind { kGrading, kLUT, kFade };

    COperator(CGxZVCompositingEngine& engine, EKind kind);
    /// The grading is not owned: the engine drops the operator when it goes. One that `waitsForUse` is kept by renders
    /// that don't name it.
    COperator(CGxZVCompositingEngine& engine, CGxGradingParamStorage& grading, bool waitsForUse);
    ~COperator();

    EKind eGetKind() const { return mKind; }
    uint32_t nGetOperandCount() const { return mKind == EKind::kGrading ? 1 : 2; }

    /// Replaces its inputs, which have been resolved, by its result. After a failure, which may also be thrown, the
    /// stack is as it was. Without GPU acceleration it succeeds and changes nothing.
    bool bRender(const IGxCompDataProvider* provider, double amount, double pixelSize, Stack& stack);

    // Whether the engine keeps it

    void MarkUsed() { mIsUsed = true; }
    /// Clears the mark.
    bool bIsWorthKeeping() { return std::exchange(mIsUsed, false) || mWaitsForUse; }
    bool bIsReplacedBy(const CGxGradingParamStorage& grading) const { return mGrading && mGrading != &grading; }
    bool bDependsOnAny(const Objects& objects) const { return mSources.bIsAmong(objects); }
    bool bUsesShader(const CGxString& name) const;

private:
    /// How a kernel's result is mixed with its input. As it is made, not at all.
    struct SMix {
        float fOpacity = 1;
        uint32_t nBlendMode = 0;
        uint32_t nMaskMode = 0;
        MaskRef mask = {};
    };
    /// Planes of a float for each pixel, which the layers of one render take turns with.
    struct SScratch {
        const CGxShadingMask* poLastMask = nullptr;
        MaskRef mask;                                                   ///< null when the last one is empty
        const MaskRef key = std::make_shared<PX::CachedDeviceMemory>(); ///< without memory until a secondary needs it
    };

    // Those that take a `picture` make it refer to their result.

    /// Without kernels the picture stays as it is.
    bool bInvoke(VideoFrameRef& picture, std::span<const CGxString> kernels, const CGxScriptParser& parser,
                 const SMix& mix, uint32_t flags = 0, const GxBoundTexture& table = {},
                 const GxBoundTexture& cube = {});
    bool bFade(const VideoFrameRef& from, VideoFrameRef& picture, float amount);
    /// Declares the table's domain in `parser`.
    bool bApplyLUT(VideoFrameRef& picture, CGxZVTexture& table, CGxScriptParser& parser, const SMix& mix);

    // Of a grading

    void BuildLayers(const IGxCompDataProvider& provider);
    void FoldGammaSteps();
    bool bGrade(const IGxCompDataProvider& provider, double pixelSize, COperandInstance& instance);
    bool bRunLayers(VideoFrameRef& picture, double pixelSize);
    bool bRunLayer(CLayer& layer, VideoFrameRef& picture, SScratch& scratch);
    /// A weight for each pixel of the frame; null on failure. The caller holds the masks' mutex.
    MaskRef DrawMask(CGxShadingMask& mask, const VideoFrameRef& frame);
    /// For a float for each pixel. True when the memory holds the content of that identity already.
    bool bAllocatePlane(PX::CachedDeviceMemory& memory, const VideoFrameRef& frame,
                        const zelcore::utility::Guid& identity = {}) const;

    CGxZVCompositingEngine& mEngine;
    const EKind mKind;
    CGxGradingParamStorage* const mGrading = nullptr;
    const CGxWatchedGrading mSources;
    const bool mWaitsForUse = true;
    bool mIsUsed = false;
    bool mIsBuilt = false;
    std::vector<std::unique_ptr<CLayer>> mLayers;
};

} // namespace Tinctora

#pragma once

#include "cpu_compositing/Operand.h"

namespace Tinctora {

class CGxShadingMask;

/** What a token that begins with "*" does to the stack: a built-in operator, or a grading. */
class CGxCPUCompositingEngine::COperator {
public:
    class CLayer;

    /// Its last entry is the top.
    using Stack = std::vector<COperandInstance>;

    enum class EKind { kNoOp, kReadout, kGrading, kOver, kOverPremultiplied, kFade, kLUT };

    COperator(CGxCPUCompositingEngine& engine, EKind kind);
    /// The grading is not owned: the engine drops the operator when it goes.
    COperator(CGxCPUCompositingEngine& engine, CGxGradingParamStorage& grading);
    ~COperator();

    EKind eGetKind() const { return mKind; }
    uint32_t nGetInputCount() const { return mKind <= EKind::kGrading ? 1 : 2; }

    /// Replaces its inputs, which have been flushed, by its result. Throws kUnknownTemplate.
    bool bExecute(double amount, Stack& stack);

    // Whether what it has built still holds

    /// Whether it is a grading's, and `grading` another one or of another version by now.
    bool bIsReplacedBy(const CGxGradingParamStorage& grading) const;
    bool bDependsOnAny(const Objects& objects) const { return mSources.bIsAmong(objects); }
    bool bUsesShader(const CGxString& name) const;

private:
    /// Where a picture that is centred on the render area shows in it, and the first of its pixels that does.
    struct SPlacement {
        CGxRect placed;
        GxPoint sourceStart;
    };
    SPlacement Place(const CGxComplexFrameBuffer& picture) const;
    /// That rectangle before it is cut to the render area.
    CGxRect Center(const CGxComplexFrameBuffer& picture) const;

    void Readout(const CGxComplexFrameBuffer& picture);
    bool bBlend(float amount, Stack& stack);
    void BlendRows(float amount, const CGxComplexFrameBuffer& background, const CGxComplexFrameBuffer& foreground,
                   CGxComplexFrameBuffer& output) const;
    bool bApplyLUT(Stack& stack);

    // Of a grading

    void BuildLayers();
    bool bGrade(COperandInstance& instance);
    bool bRunLayers(const CGxComplexFrameBuffer& input, CGxComplexFrameBuffer& output);
    bool bRunLayer(CLayer& layer, const CGxComplexFrameBuffer& input, CGxComplexFrameBuffer& output);
    /// A weight for each pixel of a picture in `area`. Null when memory runs out or the render is cancelled.
    const float* pfGetMaskBuffer(CGxShadingMask& mask, const CGxRect& area);

    CGxCPUCompositingEngine& mEngine;
    const EKind mKind;
    CGxGradingParamStorage* const mGrading = nullptr;
    const uint32_t mAlgorithmVersion = 0;
    const CGxWatchedGrading mSources;
    bool mIsBuilt = false;
    std::vector<std::unique_ptr<CLayer>> mLayers;
};

} // namespace Tinctora

/*
 * Interprets an operator string as a small stack program. Tokens are separated by "|": plain ones
 * push a frame or a LUT, "?" pushes a placeholder, and those with "*" act on the stack. Gradings
 * are only noted on their operand and rendered when a pixel result is needed, so equal inputs can
 * be merged first. Failures travel as exceptions up to Engine::bRender, which logs them and
 * returns false.
 */
#include "gpu_compositing/Operator.h"
#include "services/GxGlobalSettings.h"
#include "shaders/GxCompDataProvider.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <cmath>

namespace Tinctora {

using Engine = CGxZVCompositingEngine;

/** One run through an operator string. Whatever fails throws. */
class Engine::CRenderPass {
public:
    CRenderPass(Engine& engine, const IGxCompDataProvider& provider, double pixelSize)
        : mEngine(engine), mProvider(provider), mPixelSize(pixelSize) {}

    void Run(CGxString operators, VideoFrameRef& frame) {
        for (CGxString token; operators.bExtractToken("|", token);) Interpret(token);
        // An empty stack leaves the frame as it is but still drops unused operators. Otherwise the
        // bottom entry is the result.
        if (!mStack.empty()) {
            // Nothing was rendered, so nothing is known about which operators are still needed.
            if (mStack.front().bIsPlaceholder()) return;
            Resolve(mStack.front());
            Require(bool(mStack.front().GetFrame()), "the result is no frame");
            frame = mStack.front().GetFrame();
        }
        mEngine.DropUnusedOperators();
    }

private:
    static void Require(bool holds, const char* otherwise) {
        if (!holds) throw CGxRenderFailure(otherwise);
    }

    void Resolve(COperandInstance& instance) { mEngine.ResolveDeferredOperators(instance, &mProvider, mPixelSize); }

    // The fixed words are tested before operators are looked up, so a name that begins with one of
    // them never reaches GetOperator. Tokens with "*mask" are skipped.
    void Interpret(const CGxString& token) {
        if (token == "?") return void(mStack.emplace_back());
        if (token[0] != '*') return PushInput(token);
        if (token.bStartsWith("*push", false)) return Push();
        if (token.bStartsWith("*pop", false)) return Pop();
        if (!token.bStartsWith("*mask", false)) InterpretOperator(token);
    }

    void PushInput(const CGxString& name) {
        if (const VideoFrameRef* const frame = mProvider.poGetVideoFrame(name))
            return void(mStack.emplace_back(COperand{*frame, nullptr}));
        // The provider's own LUT goes first; only without one is the name looked up through the
        // global settings.
        const CGx3DLUT* lut = mProvider.poGetLUT(name);
        if (!lut) lut = &mEngine.GetOperandLUT(CGxGlobalSettings::poGetInstance()->sFindLUT(name, CGxString()));
        mStack.emplace_back(COperand{nullptr, CGxRef<CGxZVTexture>::Adopt(new CGxZVTexture(*lut, mEngine.mDevice))});
    }

    void Push() {
        Require(!mStack.empty(), "nothing to push");
        // Resolved before it is copied: both copies then share one rendered operand, and its
        // gradings do not run twice.
        Resolve(mStack.back());
        mPushed.push_back(mStack.back());
    }

    void Pop() {
        Require(!mPushed.empty(), "nothing to pop");
        mStack.push_back(std::move(mPushed.back()));
        mPushed.pop_back();
    }

    void InterpretOperator(CGxString words) {
        CGxString name, number;
        words.bExtractToken(" ", name);
        // "*name! 0.5" gives the name "*name" and the amount 0.5. Without a number the amount is
        // 0.
        if (name.bEndsWith("!")) name.CutRight(1);
        double amount = 0;
        if (words.bExtractToken(" ", number)) number.bGetDouble(amount);

        COperator& op = mEngine.GetOperator(name, mProvider);
        // Marked even if the operator is then skipped for an idle input, so that
        // DropUnusedOperators keeps it for the next render.
        op.MarkUsed();
        Require(mStack.size() >= op.nGetOperandCount(), "too few operands");
        COperandInstance& top = mStack.back();
        if (op.eGetKind() == COperator::EKind::kLUT)
            Require(top.poOperand && top.poOperand->poTexture, "the top operand is no LUT");

        if (op.nGetOperandCount() == 2) {
            if (!bDropIdleInput()) Combine(op, amount);
        } else if (!top.bIsPlaceholder()) {
            // It waits, so that two inputs that turn out to be the same are rendered only once.
            top.aDeferred.push_back({&op, amount});
        }
    }

    /// True when one of the two top instances is gone, and the other stands for the result.
    bool bDropIdleInput() {
        constexpr double kTolerance = 1e-9;
        const auto isSameStep = [](const auto& a, const auto& b) {
            return a.poOperator == b.poOperator && std::abs(a.fAmount - b.fAmount) <= kTolerance;
        };
        // Needs two entries, which the operand count has ensured. Equal means the same operand and
        // the same waiting steps in the same order; the survivor keeps those steps unrendered. Of
        // two placeholders, one remains.
        const auto top = mStack.end() - 1, second = top - 1;
        if (top->bIsPlaceholder() ||
            (top->poOperand == second->poOperand && std::ranges::equal(top->aDeferred, second->aDeferred, isSameStep)))
            mStack.erase(top);
        else if (second->bIsPlaceholder())
            mStack.erase(second);
        else
            return false;
        return true;
    }

    void Combine(COperator& op, double amount) {
        const auto top = mStack.end() - 1, second = top - 1;
        Resolve(*top);
        Resolve(*second);
        // Inputs whose waiting steps differed can still end as one operand, for example when those
        // gradings have no layers. Combining them would change nothing.
        if (top->poOperand == second->poOperand)
            mStack.pop_back();
        else
            Require(op.bRender(&mProvider, amount, mPixelSize, mStack), "an operator failed");
    }

    Engine& mEngine;
    const IGxCompDataProvider& mProvider;
    const double mPixelSize;
    COperator::Stack mStack;
    COperator::Stack mPushed;
};

void Engine::ResolveDeferredOperators(COperandInstance& instance, const IGxCompDataProvider* provider,
                                      double pixelSize) {
    // The list is taken out first, so the instance that comes back has no steps waiting. A
    // placeholder just loses its list.
    const auto deferred = std::exchange(instance.aDeferred, {});
    if (deferred.empty() || instance.bIsPlaceholder()) return;
    COperator::Stack stack;
    // Gradings work on the top of a stack, so the instance gets one of its own. If one throws, the
    // instance stays moved from, which is harmless as the render ends.
    stack.push_back(std::move(instance));
    for (const auto& [op, amount] : deferred)
        if (!op->bRender(provider, amount, pixelSize, stack)) throw CGxRenderFailure("a grading failed");
    instance = std::move(stack.back());
}

bool Engine::bRender(const CGxString& operatorList, const IGxCompDataProvider* provider, VideoFrameRef* frame,
                     int32_t sequenceId, double pixelSize, uint32_t algorithmVersion) try {
    if (!provider || !frame) return false;
    const CFrameScope scope(*this, *frame);
    if (!scope.bIsReady()) return false;
    // The geometry must be set before the run, since drawing a mask reads it.
    SetRenderGeometry(*frame, sequenceId, pixelSize);
    DropStaleOperators(pixelSize, algorithmVersion);
    // The pass assigns the frame only at its end, once the result is resolved and known to be a
    // frame.
    CRenderPass(*this, *provider, pixelSize).Run(operatorList, *frame);
    return true;
} catch (const std::exception& failure) {
    constexpr char kFunction[] = "Tinctora::CGxZVCompositingEngine::bRender";
    zelcore::logging::LogException(failure, kFunction);
    zelcore::debug::ReportFailedCondition(R"(GANTRIXLIB_Tinctora\Src\GxZVCompositingEngine)", __LINE__, kFunction,
                                          "false", std::string("Error: ") + failure.what());
    return false;
}

} // namespace Tinctora

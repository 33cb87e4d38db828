/*
 * Runs a string of tokens, divided by "|", as a program on a stack and delivers the entry at the
 * bottom. Interpret takes each token as an input, a control or an operator. The fitting of a frame
 * gathers in mPending and then passes to the operand on top, and operators with one input mostly
 * wait on their entry until a Flush. bRender sets up the engine before the pass, because operands
 * and operators read the sizes and the cancel flag there, and it turns what is thrown into
 * mLastError.
 */
#include "cpu_compositing/Operator.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "cpu_transform/GxFrameTransform.h"
#include "grading/GxFraming.h"
#include "masks/GxFloatingWindow.h"
#include "services/GxGlobalSettings.h"
#include "services/GxScriptParser.h"
#include "shaders/GxCompDataProvider.h"

#include <algorithm>
#include <cmath>

namespace Tinctora {
namespace {

// Also compared with a squared distance between pixel aspects, where it allows a difference of
// about 0.00003.
constexpr double kTolerance = 1e-9;
constexpr char kStretch[] = "*stretch";
constexpr char kFloatingWindow[] = "*fwindow";

/// Makes the part of a picture on one side of a cut fill a half of the render area, or with "H" all its own length.
struct SStretch {
    int nAxis = 0;
    bool bFarSide = false; ///< right or bottom
    bool bWhole = false;
    // The place of the cut as a share of the picture's length, counted from the left or the top.
    double fCut = 0;

    /// `nominal` is the full size of a proxy of `size`.
    void AppendTo(CGx2DTransformation& geometry, const GxPoint& size, const GxPoint& nominal) const {
        constexpr double kEndless = 1e9;
        const auto along = [this](double value, double other) {
            return nAxis == 0 ? GxVector2{value, other} : GxVector2{other, value};
        };
        // A proxy of length 500 for a nominal 1000 fills 500 * 500 / 1000 = 250 of its own pixels.
        // The half is a whole number, so a nominal 1001 gives 500.
        const double length = size[nAxis], half = nominal[nAxis] / 2;
        const double filled = bWhole ? length : half * length / nominal[nAxis];
        const double share = bFarSide ? 1 - fCut : fCut;
        // Moves the cut to the centre, scales around it, then centres the part. With length 1000,
        // a cut at 0.25 and the left side, the part lies at -250 to 0 after the first move, at
        // -500 to 0 after a scale of 2, and at -250 to 250 in the end.
        geometry.Translate(along((0.5 - fCut) * length, 0));
        // With the cut on the border the part has no length, and the quotient would divide by
        // zero.
        geometry.Scale(along(share <= kTolerance ? kEndless : filled / (length * share), 1));
        geometry.Translate(along((bFarSide ? -0.5 : 0.5) * filled, 0));
    }

    bool bParseSide(const CGxString& side) {
        constexpr const char* kSides[] = {"left", "top", "right", "bottom"};
        const auto found = std::find_if(std::begin(kSides), std::end(kSides),
                                        [&](const char* name) { return side.bStartsWith(name, false); });
        // The order of the names carries the meaning: odd places are vertical, and the last two
        // are far sides. "bottom" at 3 gives axis 1 and the far side. An unknown name sets the
        // fields too, so only the returned value tells.
        nAxis = (found - kSides) % 2;
        bFarSide = found - kSides >= 2;
        bWhole = side.bEndsWith("H", false);
        return found != std::end(kSides);
    }
};

CGxScriptParser GetWindowParameters(const CGxFloatingWindow& window, const GxPoint& frameSize, uint8_t eye) {
    double edges[4], factors[2];
    // The edges belong to the delivered frame, not to the render area, so the kernel has to read a
    // picture of that size.
    window.GetEdges(frameSize.data(), edges, factors, eye);
    const std::pair<const char*, double> values[] = {
        {"windowXZ.x", edges[0]},      {"windowXZ.y", edges[0]},      {"windowXZ.z", edges[2]},
        {"windowXZ.w", edges[2]},      {"windowYW.x", edges[1]},      {"windowYW.y", edges[1]},
        {"windowYW.z", edges[3]},      {"windowYW.w", edges[3]},      {"rcpHeightAA.x", 1.0 / frameSize[1]},
        {"rcpHeightAA.y", factors[0]}, {"rcpHeightAA.z", factors[1]},
    };
    CGxScriptParser parameters;
    for (const auto& [name, value] : values) parameters.bDeclareVariable(name, nullptr, value);
    return parameters;
}

GxPoint GetInputSize(const CGxPropertyList& properties) {
    // If either one is missing, both count as 0.
    if (!properties.poFind("inData.width") || !properties.poFind("inData.height")) return {};
    return {properties.nGetInt("inData.width"), properties.nGetInt("inData.height")};
}

} // namespace

/** One run through an operator string. Whatever fails throws its ERenderError. */
class CGxCPUCompositingEngine::CRenderPass {
public:
    CRenderPass(CGxCPUCompositingEngine& engine, CGxString operators, const GxPoint& frameSize, uint8_t eye)
        : mEngine(engine), mRemaining(std::move(operators)), mFrameSize(frameSize), mEye(eye) {}

    void Run(CGxFrameBuffer& output) {
        for (CGxString token; mRemaining.bExtractToken("|", token); StopIfCancelled()) Interpret(token);
        // An empty stack, or a placeholder at the bottom, leaves the output untouched and is no
        // error.
        if (!mStack.empty() && !mStack.front().bIsPlaceholder()) Deliver(output);
    }

private:
    void StopIfCancelled() const {
        if (mEngine.mCancel) throw kCancelled;
    }

    bool bHasOperandOnTop() const { return !mStack.empty() && !mStack.back().bIsPlaceholder(); }

    void Interpret(CGxString& token) {
        // Each gets what follows its name.
        static constexpr std::pair<const char*, void (CRenderPass::*)(CGxString&)> kControls[] = {
            {"*mask", &CRenderPass::Ignore},       {"*push", &CRenderPass::Push},
            {"*pop", &CRenderPass::Pop},           {"*flip", &CRenderPass::Flip},
            {"*opxform", &CRenderPass::Transform}, {kStretch, &CRenderPass::Stretch},
            {"*rgb", &CRenderPass::PushColor},     {kFloatingWindow, &CRenderPass::ApplyFloatingWindow},
        };
        if (token == "?") return void(mStack.emplace_back());
        if (token[0] != '*') return PushInput(token);
        // The first name that the token starts with wins and is cut off. These come before the
        // operators, so an operator whose name begins with one of them would not be reached.
        for (const auto& [name, interpret] : kControls)
            if (token.bCutPrefix(name, false)) return (this->*interpret)(token);
        InterpretOperator(token);
    }

    // Operands

    void PushInput(const CGxString& name) {
        // A frame takes precedence over a LUT of the same name, and a LUT of the provider over one
        // that the global settings find.
        if (const CGxFrameBuffer* const frame = mEngine.mProvider->poGetFrameBuffer(name)) {
            mStack.push_back(COperandInstance::Of(*frame));
            return FitFrame(*frame);
        }
        const CGx3DLUT* lut = mEngine.mProvider->poGetLUT(name);
        if (!lut) lut = &mEngine.GetOperandLUT(CGxGlobalSettings::poGetInstance()->sFindLUT(name, CGxString()));
        mStack.push_back(COperandInstance::Of(*lut));
    }

    void FitFrame(const CGxFrameBuffer& frame) {
        // A frame without pixels stays on the stack, but it has no size to fit, and the scaling
        // would divide by it.
        if (!frame.pvGetData()) return;
        const CGxFraming* const framing = mEngine.mProvider->poGetFraming();
        if (framing && framing->isEnabled)
            PlaceByFraming(frame, *framing);
        else
            ScaleIntoArea(frame);
        // A stretch comes before the fitting, and then applies it itself.
        if (!mRemaining.bStartsWith(kStretch, false)) ApplyPendingTransform();
    }

    void ScaleToFullSize(const CGxFrameBuffer& frame, double scale) {
        // A proxy of 960 by 540 for a nominal 1920 by 1080, at a scale of 0.5, gets a factor of
        // 0.5 * 1920 / 960 = 1.
        const GxPoint nominal = GxGetNominalSize(frame), pixels = GxGetSize(frame);
        mPending.Scale({scale * nominal[0] / pixels[0], scale * nominal[1] / pixels[1]});
    }

    void PlaceByFraming(const CGxFrameBuffer& frame, const CGxFraming& framing) {
        const GxVector2 aspect = GxGetPixelAspect(frame).value_or(framing.pixelAspect);
        const double scale = mEngine.mScale;
        const bool isMoved = !framing.bIsIdentity();
        // A framing that moves the picture needs it at full size first, and the render scale then
        // follows as a later step. Without one the scale can go in at once.
        ScaleToFullSize(frame, isMoved ? 1 : scale);
        mPending.Scale(aspect);
        if (!isMoved) return;

        // Its distances are pixels of the full picture, as that looks right.
        constexpr GxVector2 kSquare = {1, 1};
        framing.BuildTransformation(framing.GetPixelAspectSize(GxGetViewSize(frame), &aspect), mPending, &kSquare);
        mPending.Scale({scale, scale});
        // The part that is delivered may lie half a pixel beside the area's centre.
        const auto shift = [&](int axis) { return (mEngine.mRenderSize[axis] - mFrameSize[axis]) % 2 * -0.5; };
        // If the area is 1921 wide and the delivered frame 1920, the odd pixel gives a shift of
        // -0.5. An even difference gives none.
        mPending.Translate({shift(0), shift(1)});
    }

    void ScaleIntoArea(const CGxFrameBuffer& frame) {
        const GxPoint view = GxGetViewSize(frame), &area = mEngine.mRenderSize;
        const double scale = mEngine.mScale;
        // Allows for a size that was rounded: a view of 1999 at a scale of 0.5 makes 999.5 and
        // still fills an area of 999.
        const auto isFilled = [&](int axis) { return std::abs(view[axis] * scale - area[axis]) < 1; };
        const bool isInPlace = GxGetSize(frame) == area, fillsArea = isInPlace || (isFilled(0) && isFilled(1));

        // This has to come before the return below, because the first frame that names an aspect
        // also settles mAreaAspect for those that follow.
        const GxVector2 aspect = GetAspectInArea(frame, fillsArea);
        const bool isSquare = std::pow(aspect[0] - 1, 2) + std::pow(aspect[1] - 1, 2) <= kTolerance;
        const bool isFullSize = GxGetNominalSize(frame) == GxGetSize(frame);
        // With square pixels, a frame that has the size of the area needs no transform, and a full
        // size frame that does not fill the area keeps its own pixels.
        if (isSquare && (isInPlace || (isFullSize && !fillsArea))) return;
        ScaleToFullSize(frame, scale);
        mPending.Scale(aspect);
    }

    /** What is left to correct of a frame's pixel aspect. One that fills the area keeps its own. If the first does, the
     *  area has that aspect, and others are brought to it. */
    GxVector2 GetAspectInArea(const CGxFrameBuffer& frame, bool fillsArea) {
        const std::optional<GxVector2> aspect = GxGetPixelAspect(frame);
        if (!aspect) return {1, 1};
        if (!mAreaAspect) mAreaAspect = fillsArea ? *aspect : GxVector2{1, 1};
        if (fillsArea) return {1, 1};
        // If the first frame fills the area with an aspect of 2 to 1, a later one with square
        // pixels that does not fill it is narrowed by 1 / 2 = 0.5.
        return {(*aspect)[0] / (*mAreaAspect)[0], (*aspect)[1] / (*mAreaAspect)[1]};
    }

    void PushColor(CGxString& numbers) {
        std::array<float, 4> color;
        double component = 0;
        for (float& channel : color) {
            // A channel without a number repeats the last one: "0.5" gives 0.5 four times, and
            // "1,0" gives 1, 0, 0, 0.
            if (CGxString number; numbers.bExtractToken(",", number)) number.bGetDouble(component);
            channel = static_cast<float>(component);
        }
        mStack.push_back(COperandInstance::Of(color, CGxRect{0, 0, mEngine.mRenderSize[0], mEngine.mRenderSize[1]}));
        if (!mStack.back().poGetPicture()) throw kOperatorFailed;
    }

    // Control

    void Ignore(CGxString&) {}

    void Push(CGxString&) {
        if (mStack.empty()) throw kNothingToPush;
        // Flushed before it is copied, so that the work is done once and both entries have its
        // result. They share the operand until one of them is changed.
        mStack.back().Flush(mEngine);
        mPushed.push_back(mStack.back());
    }

    void Pop(CGxString&) {
        if (mPushed.empty()) throw kNothingToPop;
        mStack.push_back(std::move(mPushed.back()));
        mPushed.pop_back();
    }

    // Geometry

    void Flip(CGxString& direction) {
        // Placeholders, LUTs and frames without pixels pass through unchanged.
        if (mStack.empty() || !mStack.back().poGetPicture()) return;
        COperand& operand = mStack.back().GetOwnOperand();
        if (!(GxToLower(direction[0]) == 'v' ? operand.FlipVertically() : operand.FlipHorizontally()))
            throw kOperatorFailed;
    }

    void Transform(CGxString&) { ApplyPendingTransform(); }

    void ApplyPendingTransform() {
        // Emptied even if no operand is there to take it, so that it does not end up on a later
        // one. A crop alone is reason enough to pass it on.
        const CGx2DTransformation pending = std::exchange(mPending, {});
        if (bHasOperandOnTop() && (!pending.isIdentity || pending.crop.bIsSet()))
            mStack.back().GetOwnOperand().oGeometry.bConcatenate(pending);
    }

    void Stretch(CGxString& arguments) {
        SStretch stretch;
        const int space = arguments.nFindChar(' ');
        if (space < 0 || !arguments.sMid(space + 1).bGetDouble(stretch.fCut, 0, 1)) throw kBadStretch;
        if (!bHasOperandOnTop()) throw kTooFewOperands;

        COperand& operand = mStack.back().GetOwnOperand();
        // Earlier geometry is drawn first, because the stretch is measured on the picture as it is
        // then. A LUT passes this step and is refused by the next.
        if (!operand.Resolve(mEngine.mRenderSize)) throw kOperatorFailed;
        if (!operand.poGetPicture()) throw kMissingOperand;
        if (!stretch.bParseSide(arguments.sMid(0, space))) throw kBadStretch;
        const CGxComplexFrameBuffer& picture = *operand.poGetPicture();
        // The stretch goes in before the fitting that FitFrame left pending, and the Resolve below
        // draws both in one go. That replaces the picture, so the reference to it must not be used
        // afterwards.
        stretch.AppendTo(operand.oGeometry, GxGetSize(picture), GxGetNominalSize(picture));
        ApplyPendingTransform();
        if (!operand.Resolve(mEngine.mRenderSize)) throw kOperatorFailed;
    }

    void ApplyFloatingWindow(CGxString& name) {
        if (mStack.empty()) throw kNoPictureForOperator;
        // A window's own name is the whole token.
        const CGxFloatingWindow* window = mEngine.mProvider->poGetFloatingWindow(kFloatingWindow + name);
        name.Trim();
        if (!window) window = mEngine.mProvider->poGetFloatingWindow(name);
        if (!window) throw kUnknownWindow;
        // Checked after the lookup, so that an unknown window is an error even over a placeholder.
        if (!bHasOperandOnTop()) return;

        mStack.back().Flush(mEngine);
        const CGxComplexFrameBuffer* input = mStack.back().poGetPicture();
        GxPicturePtr output = input ? poGxCreatePicture(mFrameSize, input->GetColorSpaceID()) : nullptr;
        GxPicturePtr cut;
        // The edges are those of the delivered frame, so a picture of another size is first cut or
        // padded around its centre. From here on the entry has that size and not the one of the
        // render area.
        if (output && GxGetSize(*input) != mFrameSize) {
            cut = poGxCreatePicture(mFrameSize, input->GetColorSpaceID());
            if (!cut || !GxBlitCentered(*input, *cut)) throw kOperatorFailed;
            input = cut.get();
        }
        const CGxScriptParser parameters = GetWindowParameters(*window, mFrameSize, mEye);
        const CGxString kernel = "FloatingWindow";
        CGxCPUShaderContext context;
        if (!bGxRunCPUKernel(context, output.get(), input, &kernel, 1, &parameters)) throw kOperatorFailed;
        mStack.back() = COperandInstance::Of(std::move(output));
    }

    // Operators

    void InterpretOperator(CGxString& name) {
        double amount = 0;
        // The number is taken off before the mark is looked for, as the mark belongs to the name:
        // "*name! 0.5" gives the name "*name", forced, with an amount of 0.5. Without a number the
        // amount is 0.
        if (const int space = name.nFindChar(' '); space >= 0) {
            name.sMid(space + 1).bGetDouble(amount);
            name = name.sMid(0, space);
        }
        const bool isForced = name.bEndsWith("!");
        if (isForced) name.CutRight(1);

        COperator& op = mEngine.GetOperator(name);
        // Both have to be settled here, because bApplyLUT reads the operand on top without asking
        // whether there is one.
        if (op.eGetKind() == COperator::EKind::kLUT) {
            if (mStack.size() < 2) throw kNoPictureForOperator;
            if (!bHasOperandOnTop() || !mStack.back().poOperand->poGetLUT()) throw kNotALUT;
        }

        if (op.nGetInputCount() == 2) {
            if (mStack.size() < 2) throw kTooFewOperands;
            if (!bDropIdleInput(isForced)) Apply(op, amount);
        } else if (op.eGetKind() == COperator::EKind::kReadout && mEngine.bHasReadoutThread()) {
            // Runs at once, so that the thread gets the picture of this point in the program.
            if (bHasOperandOnTop()) Apply(op, amount);
        } else {
            // It waits, so that two inputs that turn out to be the same are rendered only once.
            if (mStack.empty()) throw kEmptyStack;
            if (bHasOperandOnTop()) mStack.back().aDeferred.push_back({&op, amount});
        }
    }

    /// True when one of the two top instances is gone, and the other stands for the result.
    bool bDropIdleInput(bool isForced) {
        const auto top = mStack.end() - 1, second = top - 1;
        // An entry is idle if something waits on it and all of that is kNoOp. An entry on which
        // nothing waits does not count as idle, and a forced operator turns this rule off.
        const auto doesNothing = [isForced](const COperandInstance& instance) {
            return !isForced && !instance.aDeferred.empty() &&
                   std::all_of(instance.aDeferred.begin(), instance.aDeferred.end(), [](const auto& deferred) {
                       return deferred.poOperator->eGetKind() == COperator::EKind::kNoOp;
                   });
        };
        const auto isSameStep = [](const auto& a, const auto& b) {
            return a.poOperator == b.poOperator && std::abs(a.fAmount - b.fAmount) <= kTolerance;
        };
        const auto drop = [this](auto instance) {
            mStack.erase(instance);
            return true;
        };

        if (top->bIsPlaceholder()) return drop(top);
        if (second->bIsPlaceholder()) return drop(second);
        // What follows holds only for two branches of the same operand. If one is idle, the other
        // becomes the result, whatever the operator and its amount are.
        if (top->poOperand != second->poOperand) return false;
        if (doesNothing(*top)) return drop(top);
        if (doesNothing(*second)) return drop(second);
        // The same steps on the same operand give the same pixels, so a blend of the two is
        // skipped, even a forced one.
        return std::ranges::equal(top->aDeferred, second->aDeferred, isSameStep) && drop(top);
    }

    void Apply(COperator& op, double amount) {
        const auto top = mStack.rbegin();
        for (uint32_t i = 0; i < op.nGetInputCount(); ++i) top[i].Flush(mEngine);
        // Both can still hold one operand after the flush, when nothing that waited on them made
        // another picture. They are then equal, and one is enough.
        if (op.nGetInputCount() == 2 && top[0].poOperand == top[1].poOperand)
            mStack.pop_back();
        else if (!op.bExecute(amount, mStack))
            throw kOperatorFailed;
    }

    // The end

    void Deliver(CGxFrameBuffer& output) {
        // Dropping the other entries first also drops their hold on the result's operand, which
        // lets the flush work in place instead of in a new picture.
        mStack.resize(1);
        mPushed.clear();
        COperandInstance& result = mStack.front();
        result.Flush(mEngine);
        // A blend that was cancelled leaves rows unfinished and does not fail, so the flag is
        // checked again before anything is written to the output.
        StopIfCancelled();
        if (!result.poGetPicture()) throw kResultIsNoPicture;
        // The program handed the output frame back unchanged, so the pixels are already where they
        // belong.
        if (result.poOperand->bBorrows(output)) return;

        const bool isOneChannel = result.poGetPicture()->GetFormat().nType == GxFormat::kIntensity;
        if (isOneChannel && !result.poOperand->MakeOwned()) throw kOperatorFailed;
        // Keeps memory for a later grading or LUT that needs a new picture. It is taken only from
        // a picture that the operand owns and no other entry holds.
        if (const CGxComplexFrameBuffer* const own = result.poOperand->poGetExclusivePicture())
            mEngine.mSparePicture = poGxGetLeftOver(*own, output);
        if (!bGxDeliverPicture(*result.poGetPicture(), output)) throw kOperatorFailed;
    }

    CGxCPUCompositingEngine& mEngine;
    CGxString mRemaining;
    // May differ from the engine's render size, which is the area that pictures are centred on.
    const GxPoint mFrameSize;
    const uint8_t mEye;
    COperator::Stack mStack;
    COperator::Stack mPushed;
    CGx2DTransformation mPending;         ///< fits the last frame into the render area
    std::optional<GxVector2> mAreaAspect; ///< of the area's pixels; empty before the first frame that names one
};

bool CGxCPUCompositingEngine::bRender(const CGxString& operators, const IGxCompDataProvider* provider,
                                      const GxPoint& renderSize, const GxPoint& frameSize, const GxPoint*,
                                      CGxFrameBuffer* output, uint64_t, double, uint8_t eye, uint8_t bank,
                                      bool useReadout, double scale, uint32_t) {
    mProvider = provider;
    mRenderSize = renderSize;
    mKernelPassCount = 0;
    // Cleared at the start, so only a cancel that arrives after this point stops the render.
    mCancel = false;
    mLastError = operators.bIsEmpty() || !provider || !output ? kNothingToRender : kNoError;
    if (mLastError != kNoError) return false;

    mInputSize = GetInputSize(output->oProperties);
    // Any bank other than 0 selects the second set. Null makes COperator::Readout return at once.
    mActiveReadouts = useReadout ? &mReadouts[bank != 0] : nullptr;
    CGxString program = operators;
    if (!useReadout) program.bReplace("*readout", "", false);
    // Has to happen before the pass: its entries hold plain pointers to the engine's operators and
    // to LUTs, which must stay in place while it runs.
    DropChangedObjects();
    if (!bPrepareEnvironment(*output, scale)) return false;

    try {
        // The pass is a temporary, so its stacks are gone after this statement, also when it
        // throws. The count of holders that is tested below therefore no longer includes its
        // operands.
        CRenderPass(*this, std::move(program), frameSize, eye).Run(*output);
    } catch (ERenderError error) {
        mLastError = error;
    }
    // The clean-up follows a failed or cancelled run as well as a good one.
    DropUnusedMaskBuffers();
    // Whoever else holds that memory would have to copy it before writing.
    if (mSparePicture && mSparePicture->poGetSharedBuffer()->nGetRefCount() != 1) mSparePicture.reset();
    return mLastError == kNoError;
}

} // namespace Tinctora

/*
 * Holds one picture or LUT of a render and does its work late. Geometry gathers in the operand
 * until Resolve draws it, and the pixels of a borrowed frame are copied only when something has to
 * write. New pixels then come in through Adopt, which lets go of the frame. Instances share an
 * operand: GetOwnOperand splits a copy off before a change, and Flush draws the geometry first and
 * then runs the deferred operators.
 */
#include "cpu_compositing/Operand.h"

#include "cpu_compositing/GxPixelRows.h"
#include "cpu_compositing/Operator.h"
#include "cpu_transform/GxFrameTransform.h"
#include "foundation/GxSaturate.h"

#include <cstring>

namespace Tinctora {
namespace {

constexpr size_t kPixelBytes = 4 * sizeof(float);

/// A part of a picture whose top row comes first. What it writes shows in the picture.
CGxComplexFrameBuffer ViewOf(CGxComplexFrameBuffer& picture, const CGxRect& part) {
    // The view keeps the stride of the whole picture, so that its next row starts in the same
    // column. A part with left 10 and top 2 begins two strides and 160 bytes in.
    const uint64_t stride = picture.nGetLineStride();
    return GxLayPictureOver(picture.ppGetSharedRows()[0], stride * picture.nGetHeight(),
                            {part.nGetWidth(), part.nGetHeight()}, picture.GetFormat(),
                            stride * part.top + kPixelBytes * part.left);
}

void ClearOutside(CGxComplexFrameBuffer& picture, const CGxRect& kept) {
    const auto [width, height] = GxGetSize(picture);
    for (int32_t y = 0; y < height; ++y) {
        const auto clear = [row = picture.ppGetSharedRows()[y]](int32_t from, int32_t to) {
            GxFill32(row + kPixelBytes * from, 0, uint64_t{4} * (to - from));
        };
        const bool crossesKept = y >= kept.top && y < kept.bottom;
        clear(0, crossesKept ? kept.left : width);
        if (crossesKept) clear(kept.right, width);
    }
}

} // namespace

using COperand = CGxCPUCompositingEngine::COperand;

COperand::COperand(const std::array<float, 4>& color, const CGxRect& area) {
    // A rectangle that runs backwards counts by its length, so -20 becomes 20. The detour over
    // double is needed because the lowest int32_t has no positive counterpart.
    const auto length = [](int32_t signedLength) { return nGxSaturateToInt(std::abs(double(signedLength))); };
    mOwned = poGxCreatePicture({length(area.nGetWidth()), length(area.nGetHeight())});
    for (uint32_t y = 0; mOwned && y < mOwned->nGetHeight(); ++y)
        for (uint32_t x = 0; x < mOwned->nGetWidth(); ++x)
            std::memcpy(mOwned->ppGetSharedRows()[y] + kPixelBytes * x, color.data(), kPixelBytes);
}

COperand::COperand(const COperand& other)
    : CGxSharedObject(), oGeometry(other.oGeometry), mBorrowedFrame(other.mBorrowedFrame), mLUT(other.mLUT) {
    if (mBorrowedFrame) mBorrowed.emplace(*mBorrowedFrame);
    if (other.mOwned) mOwned = poGxCreateFloatCopy(*other.mOwned);
}

// poGetPicture prefers the borrowed frame, which would hide the new picture if it stayed. The
// pointer goes too, or bBorrows would still say yes and Deliver would take the output for already
// filled.
void COperand::Adopt(GxPicturePtr picture) {
    mOwned = std::move(picture);
    mBorrowed.reset();
    mBorrowedFrame = nullptr;
}

bool COperand::Resolve(const GxPoint& renderSize) {
    const CGxComplexFrameBuffer* source = poGetPicture();
    if (!source || (oGeometry.isIdentity && oGeometry.crop.bIsIdentity())) return true;

    GxPicturePtr picture = poGxCreatePicture(renderSize, source->GetColorSpaceID());
    GxPicturePtr floats;
    if (source->GetFormat().nType == GxFormat::kIntensity) source = (floats = poGxCreateFloatCopy(*source)).get();
    if (!picture || !source) return false;

    CGxRect kept;
    oGeometry.crop.Resolve(renderSize[0], renderSize[1], kept, false);
    CGxComplexFrameBuffer target = ViewOf(*picture, kept);
    if (!GxTransformCentered(oGeometry, *source, target)) return false;
    ClearOutside(*picture, kept);

    Adopt(std::move(picture));
    // Otherwise the next call would apply the same geometry a second time. Stretch, for one,
    // resolves twice.
    oGeometry = {};
    return true;
}

bool COperand::MakeOwned() {
    if (mOwned) return true;
    GxPicturePtr copy = poGetPicture() ? poGxCreateFloatCopy(*poGetPicture()) : nullptr;
    if (!copy) return false;
    Adopt(std::move(copy));
    return true;
}

bool COperand::FlipHorizontally() { return MakeOwned() && mOwned->bMirrorHorizontally(); }

bool COperand::FlipVertically() {
    if (!MakeOwned()) return false;
    mOwned->FlipVertically();
    return true;
}

COperand& CGxCPUCompositingEngine::COperandInstance::GetOwnOperand() {
    // After a push, for example, the top and the saved entry hold one operand. A flip of the top
    // then changes the copy made here, and the saved entry keeps its pixels.
    if (poOperand->nGetRefCount() > 1) poOperand = CGxRef<COperand>::Adopt(new COperand(*poOperand));
    return *poOperand;
}

void CGxCPUCompositingEngine::COperandInstance::Flush(const CGxCPUCompositingEngine& engine) {
    const std::vector<CDeferredOperator> operators = std::exchange(aDeferred, {});
    if (bIsPlaceholder()) return;
    if (!poOperand->Resolve(engine.mRenderSize)) throw kDeferredOperatorFailed;

    COperator::Stack stack;
    // The entry works on a stack of its own. Operators are deferred only if they take one input,
    // so exactly one entry is left to move back.
    stack.push_back(std::move(*this));
    for (const CDeferredOperator& deferred : operators)
        if (!deferred.poOperator->bExecute(deferred.fAmount, stack))
            throw engine.mCancel ? kCancelled : kDeferredOperatorFailed;
    *this = std::move(stack.back());
}

} // namespace Tinctora

/*
 * Carries out one operator on the top of the stack. bExecute chooses by kind: blends and LUTs take
 * two entries and leave one, the others work on the top entry alone. Place centres each picture on
 * the render area, and BlendRows mixes them there row by row as float RGBA, while a LUT runs as a
 * kernel. Results are written in place where an operand has a single holder, and into another
 * picture otherwise, so that shared and borrowed pixels stay as they are.
 */
#include "cpu_compositing/Operator.h"

#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_compositing/GxPixelRows.h"
#include "cpu_compositing/Layer.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "foundation/GxThread.h"

namespace Tinctora {
namespace {

/// A mosaic is developed into `developed`, any other picture serves as it is. Null when that fails.
const CGxComplexFrameBuffer* poDeveloped(const CGxComplexFrameBuffer* picture, GxPicturePtr& developed) {
    if (!picture || !picture->oColorInfo.bBayer) return picture;
    developed = poGxCreateFloatCopy(*picture);
    return developed.get();
}

} // namespace

using COperator = CGxCPUCompositingEngine::COperator;

COperator::COperator(CGxCPUCompositingEngine& engine, EKind kind) : mEngine(engine), mKind(kind) {}

COperator::~COperator() = default;

bool COperator::bExecute(double amount, Stack& stack) {
    if (stack.size() < nGetInputCount()) return false;
    switch (mKind) {
    case EKind::kNoOp:
        return true;
    case EKind::kReadout:
        // An entry without a picture is no error here: there is nothing to read out, and the stack
        // stays as it was.
        if (const CGxComplexFrameBuffer* const picture = stack.back().poGetPicture()) Readout(*picture);
        return true;
    case EKind::kGrading:
        return bGrade(stack.back());
    case EKind::kLUT:
        return bApplyLUT(stack);
    default:
        return bBlend(static_cast<float>(amount), stack);
    }
}

CGxRect COperator::Center(const CGxComplexFrameBuffer& picture) const {
    const auto [width, height] = GxGetSize(picture);
    CGxRect area{0, 0, width, height};
    // In a render area of 1920 by 1080, a picture of 2048 by 858 spans -64 to 1984 across and 111
    // to 969 down.
    area.AlignTo({mEngine.mRenderSize[0] / 2, mEngine.mRenderSize[1] / 2}, EGxAlign::kCenter, EGxAlign::kCenter);
    return area;
}

COperator::SPlacement COperator::Place(const CGxComplexFrameBuffer& picture) const {
    CGxRect placed = Center(picture);
    if (!placed.bIntersect({0, 0, mEngine.mRenderSize[0], mEngine.mRenderSize[1]})) return {};
    const auto [width, height] = GxGetSize(picture);
    // For that same picture the cut leaves 0 to 1920 across, and the first column that shows is
    // (2048 - 1920) / 2 = 64. Its height fits, so the rows start at 0.
    return {placed, {(width - placed.nGetWidth()) / 2, (height - placed.nGetHeight()) / 2}};
}

void COperator::Readout(const CGxComplexFrameBuffer& picture) {
    if (!mEngine.mActiveReadouts) return;
    for (SReadout& readout : *mEngine.mActiveReadouts) {
        if (!readout.poThread) continue;
        // The thread may still be reading the buffer from the last time, so the copy waits for it,
        // and the thread starts again only after the new pixels are in.
        readout.poThread->bWait();
        readout.poBuffer->CopyPixelsFrom(picture);
        readout.poThread->bStart();
    }
}

bool COperator::bBlend(float amount, Stack& stack) {
    COperandInstance &above = stack.back(), &below = stack[stack.size() - 2];
    GxPicturePtr developedAbove, developedBelow;
    const CGxComplexFrameBuffer* const foreground = poDeveloped(above.poGetPicture(), developedAbove);
    const CGxComplexFrameBuffer* const background = poDeveloped(below.poGetPicture(), developedBelow);
    if (!foreground || !background) return false;
    // Centred pictures miss the render area only when that is empty.
    if (Place(*foreground).placed.bIsEmpty()) {
        stack.pop_back();
        return true;
    }

    const auto canTakeResult = [this](COperandInstance& instance) {
        const CGxComplexFrameBuffer* const picture = instance.poOperand->poGetExclusivePicture();
        return picture && GxGetSize(*picture) == mEngine.mRenderSize;
    };
    COperandInstance fresh;
    // The lower entry comes first, as the result belongs in its place and then need not be moved.
    // The picture of the upper one saves an allocation too.
    COperandInstance& result = canTakeResult(below) ? below : canTakeResult(above) ? above : fresh;
    if (&result == &fresh)
        fresh = COperandInstance::Of(poGxCreatePicture(mEngine.mRenderSize, background->GetColorSpaceID()));
    CGxComplexFrameBuffer* const output = result.poOperand->poGetExclusivePicture();
    // An operand with one holder can still share its pixel memory with another picture, so that
    // memory is separated before the first write.
    if (!output || !output->MakeUnique()) return false;

    ++mEngine.mKernelPassCount;
    // The output may be one of the two inputs. That works because it then has the render size, so
    // row y is read from row y, and both rows are in buffers before it is written.
    BlendRows(amount, *background, *foreground, *output);
    if (&result != &below) below = std::move(result);
    stack.pop_back();
    return true;
}

void COperator::BlendRows(float amount, const CGxComplexFrameBuffer& background,
                          const CGxComplexFrameBuffer& foreground, CGxComplexFrameBuffer& output) const {
    const auto readRow = [](const CGxComplexFrameBuffer& picture, const SPlacement& where, int32_t y, float* pixels) {
        if (y < where.placed.top || y >= where.placed.bottom) return false;
        picture.ReadPixelsFloat(where.sourceStart[1] + y - where.placed.top, where.sourceStart[0],
                                where.placed.nGetWidth(), pixels);
        return true;
    };
    const SPlacement below = Place(background), above = Place(foreground);
    const auto [width, height] = mEngine.mRenderSize;
    const uint32_t count = above.placed.nGetWidth();
    std::vector<float> row(size_t{4} * width), upperRow(size_t{4} * count);
    // The part of the row that the foreground covers. Pixels beside it keep the background.
    float* const covered = row.data() + size_t{4} * above.placed.left;

    for (int32_t y = 0; y < height && !mEngine.mCancel; ++y) {
        // A smaller background does not reach the whole row, and without this the rest would still
        // hold the blend of the row before.
        if (GxGetSize(background) != mEngine.mRenderSize) GxFill32(row.data(), 0, row.size());
        readRow(background, below, y, row.data() + size_t{4} * below.placed.left);
        if (readRow(foreground, above, y, upperRow.data())) {
            if (mKind == EKind::kFade)
                GxLerpRow(covered, upperRow.data(), 4 * count, amount);
            else
                (mKind == EKind::kOver ? GxOverRow : GxOverPremultipliedRow)(covered, upperRow.data(), count, amount);
        }
        // A cancel ends the loop with rows missing, yet bBlend reports success. The pass checks
        // the flag after each token and again before it delivers, so such a picture does not get
        // out.
        output.WritePixelsFloat(y, 0, width, row.data(), true);
    }
}

bool COperator::bApplyLUT(Stack& stack) {
    const CGx3DLUT* const lut = stack.back().poOperand->poGetLUT();
    COperandInstance& instance = stack[stack.size() - 2];
    const CGxComplexFrameBuffer* const input = instance.poGetPicture();
    if (!lut || !input) return false;

    // A picture that has no pixel in the render area is left as it is, and only the LUT is taken
    // off.
    if (!Place(*input).placed.bIsEmpty()) {
        ++mEngine.mKernelPassCount;
        CGxComplexFrameBuffer* const inPlace = instance.poOperand->poGetExclusivePicture();
        GxPicturePtr fresh = inPlace ? nullptr : poGxCreatePictureLike(*input, std::move(mEngine.mSparePicture));
        CGxScriptParser parameters;
        CGxCPUShaderContext context;
        const CGxString kernel = pcGxGetLUTKernel(*lut);
        if (!bGxBindLUT(context, 1, *lut, parameters) ||
            !bGxRunCPUKernel(context, inPlace ? inPlace : fresh.get(), input, &kernel, 1, &parameters))
            return false;
        // This waits until the kernel is done, because the input belongs to the operand that is
        // replaced here.
        if (fresh) instance = COperandInstance::Of(std::move(fresh));
    }
    stack.pop_back();
    return true;
}

} // namespace Tinctora

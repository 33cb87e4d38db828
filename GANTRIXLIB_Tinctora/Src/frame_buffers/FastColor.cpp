// The operations that change the values of channels and leave the colour model as it is.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/FastRows.h"
#include "pixel_kernels/ValueKernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

using Fast = CGxFastFrameBuffer;
using GxPrecision::kFloat;
using GxPrecision::kHalf;

namespace {

// Changes channel values by matrix, scale, power, table, fill, inversion or clamping, and finds
// the extremes of channels. The methods build recipes and hand a single step to bApplyInPlace or a
// list to bApplyChain; where a precision has no step of its own, the list goes through floats and
// back. While mDeferred is set, bApplyChain records steps instead of running them, so a path that
// writes planes directly has to refuse that state. A null recipe empties its list, and an empty
// list makes the operation fail.
constexpr uint32_t kAllChannels = 15, kColorChannels = 3;

/// Empty when one of them is null.
Fast::RecipeList ListOf(std::initializer_list<Fast::RecipePtr> recipes) {
    // One null pointer discards the steps gathered so far, so bApplyChain sees an empty list and
    // fails instead of running part of a chain.
    Fast::RecipeList list;
    for (const Fast::RecipePtr& recipe : recipes) {
        if (!recipe) return {};
        list.push_back(*recipe);
    }
    return list;
}

/// What applies a step for floats to components of any precision.
Fast::RecipeList ThroughFloats(uint32_t precision, Fast::RecipePtr recipe) {
    // Floats need just the one step. Other precisions get three: widen, compute, narrow back. A
    // conversion that is missing in either direction is a null recipe, and ListOf then returns an
    // empty list.
    if (precision == kFloat) return ListOf({std::move(recipe)});
    return ListOf({Fast::ptMakeDepthConvertRecipe(precision, kFloat), std::move(recipe),
                   Fast::ptMakeDepthConvertRecipe(kFloat, precision)});
}

/// `build(precision)` for the precision itself where there is such a step, else for floats.
template <class Build>
Fast::RecipeList DirectOrThroughFloats(uint32_t precision, Build build) {
    // `build` can run twice, first for the precision and then for kFloat, so it must tolerate a
    // second call. If it has nothing for floats either, the null travels on to ListOf and the
    // result is empty.
    Fast::RecipePtr direct = build(precision);
    return direct ? ListOf({std::move(direct)}) : ThroughFloats(precision, build(kFloat));
}

struct Limits {
    std::array<float, 4> lows, highs;

    // A precision with a largest value holds integers, which cannot leave the range 0 to 1, so
    // bounds at or outside that range have no effect. Lows of 0 and highs of 1 give true; one high
    // of 0.5 makes the smallest high 0.5 and gives false. Floats and halves can hold values beyond
    // 0 and 1 and have to be clamped even then.
    bool ChangeNothingIn(const Fast::SFormat& format) const {
        return Fast::nGetMaxValue(format.nPrecision) != 0 && *std::max_element(lows.begin(), lows.end()) <= 0 &&
               *std::min_element(highs.begin(), highs.end()) >= 1;
    }
    Fast::RecipeList RecipesFor(const Fast::SFormat& format) const {
        return DirectOrThroughFloats(format.nPrecision, [&](uint32_t precision) {
            return Fast::ptMakeChannelRangeRecipe(precision, format.nChannelOrder, lows[0], highs[0], lows[1], highs[1],
                                                  lows[2], highs[2], lows[3], highs[3]);
        });
    }
};

/// The extremes of the finite values in each slot.
struct Range {
    // The start values are reversed so that the first finite value replaces both. A slot without
    // finite values keeps them, and its low then stays above its high.
    std::array<float, 4> lows = {FLT_MAX, FLT_MAX, FLT_MAX, FLT_MAX}, highs = {-FLT_MAX, -FLT_MAX, -FLT_MAX, -FLT_MAX};

    void Scan(const float* pixels, uint32_t width) {
        for (size_t i = 0; i < size_t{width} * 4; ++i) {
            // The negated comparison also skips NaN, for which `<` is false; `fabs(x) >= FLT_MAX`
            // would let NaN through.
            if (!(std::fabs(pixels[i]) < FLT_MAX)) continue;
            lows[i % 4] = std::min(lows[i % 4], pixels[i]);
            highs[i % 4] = std::max(highs[i % 4], pixels[i]);
        }
    }

    /// The same for a padded row, but faster.
    void Fold(const Fast::COpRecipe& statistics, const float* pixels, uint32_t width) {
        using Accumulator = SGxRangeAccumulator;
        Accumulator row;
        // The accumulator has to be seeded before the run, with the same reversed extremes as
        // Range, because the kernel folds pixels into what it finds there.
        for (size_t i = 0; i < Accumulator::kPixels; ++i) {
            std::fill_n(row.afMinima[i], 4, FLT_MAX);
            std::fill_n(row.afMaxima[i], 4, -FLT_MAX);
        }
        const size_t paddedWidth = statistics.nUnitsForBytes(width * kGxUnitBytes);
        statistics.Run(&row, pixels, paddedWidth);

        // The row is merged into a copy, which is stored at the very end. A row that turns out to
        // need Scan therefore leaves no half-merged values behind.
        Range found = *this;
        for (size_t i = 0; i < Accumulator::kPixels - (paddedWidth - width); ++i) {
            for (size_t slot = 0; slot < 4; ++slot) {
                // The kernel lets an infinite value in, which then hides the finite ones.
                if (row.afMinima[i][slot] <= -FLT_MAX || row.afMaxima[i][slot] >= FLT_MAX) return Scan(pixels, width);
                found.lows[slot] = std::min(found.lows[slot], row.afMinima[i][slot]);
                found.highs[slot] = std::max(found.highs[slot], row.afMaxima[i][slot]);
            }
        }
        *this = found;
    }

    bool FoldAllRows(const Fast& buffer) {
        const Fast::SFormat& format = buffer.GetFormat();
        const Fast::RecipePtr statistics = Fast::ptMakeLayoutRecipe64(kFloat);
        const Fast::RecipePtr widen = Fast::ptMakeDepthConvertRecipe(format.nPrecision, kFloat);
        CGxScratchRows floats;
        // Halves are widened row by row into one scratch row, twice as long in bytes because a
        // float takes twice the space of a half. Floats are read where they lie: no scratch memory
        // exists for them, so `widen` has to be null in that case.
        if (format.nPrecision == kHalf && !(widen && floats.bAllocate(1, 2 * format.nGetLineStride()))) return false;
        for (uint32_t y = 0; y < format.nHeight; ++y) {
            if (widen) widen->Run(floats[0], buffer.pGetRow(0, y), format.nGetLineUnits());
            Fold(*statistics, reinterpret_cast<const float*>(widen ? floats[0] : buffer.pGetRow(0, y)), format.nWidth);
        }
        return true;
    }
};

// Guards the operations whose kernels work on pixels of four floats and have no detour through
// another precision.
bool IsInterleavedFloat(const Fast::SFormat& format) { return !format.bPlanar && format.nPrecision == kFloat; }

} // namespace

// False for an empty list, so callers can pass on the result of ListOf unchecked. Running several
// steps goes through a batch with this buffer as both source and destination.
bool CGxFastFrameBuffer::bApplyChain(const RecipeList& recipes, uint32_t nPlaneMask) {
    if (recipes.empty() || !bCanRunOrRecord()) return false;
    // One bit per plane: three planes give (1 << 3) - 1 = 7. Mask bits above the planes are
    // ignored by the comparison, so 15 also counts as the full mask for a single interleaved
    // plane.
    const uint32_t nPlanes = (1 << mFormat.nGetPlaneCount()) - 1;
    const bool bOnAllPlanes = (nPlaneMask & nPlanes) == nPlanes;
    if (mDeferred) {
        // Record takes a recipe without a plane mask, so a partial mask cannot be expressed and is
        // refused before anything is recorded.
        if (!bOnAllPlanes) return false;
        for (const COpRecipe& recipe : recipes) Record(recipe);
        return true;
    }
    if (recipes.size() == 1 && bOnAllPlanes) return bApplyInPlace(&recipes.front());

    CBatch batch(*this, *this, nullptr, nPlaneMask);
    // The first step reads the source, the last writes the destination, and those between work on
    // temporary A. Three steps run source to A, A to A, A to destination; a single step, which
    // gets here with a partial mask, runs from source to destination directly.
    for (const COpRecipe& recipe : recipes)
        batch.bAddStep(&recipe == &recipes.back() ? CBatch::kDestination : CBatch::kTemporaryA,
                       &recipe == &recipes.front() ? CBatch::kSource : CBatch::kTemporaryA, &recipe);
    return batch.bProcess();
}

bool CGxFastFrameBuffer::bApplyToFloats(RecipePtr recipe, bool bFloatResult) {
    // Converting first makes ThroughFloats see kFloat and return one step, so the result is not
    // rounded back to the old precision. The order matters, as mFormat.nPrecision is read after
    // the conversion. If the chain fails afterwards, the buffer remains converted.
    if (bFloatResult && !bConvertPrecision(kFloat)) return false;
    return bApplyChain(ThroughFloats(mFormat.nPrecision, std::move(recipe)));
}

bool CGxFastFrameBuffer::bApplyColorMatrix(const CGx3x4Matrix& matrix, bool bFloatResult) {
    // Fewer than three channels cannot take a 3x4 matrix. Source and target order are the same
    // because the values change and their places do not.
    return bCanRunOrRecord() && mFormat.nGetChannelCount() >= kColorChannels &&
           bApplyToFloats(ptGxMakeMatrixRecipe(matrix, mFormat.nChannelOrder, mFormat.nChannelOrder, mFormat.bPlanar),
                          bFloatResult);
}

bool CGxFastFrameBuffer::bApplyChannelWeights(double dA, double dB, double dC, bool bFloatResult) {
    // Three equal rows give the three colour channels the same weighted sum. Weights 0.25, 0.5,
    // 0.25 turn (0.4, 0.8, 0.4) into 0.1 + 0.4 + 0.1 = 0.6 in each of them.
    return bApplyColorMatrix({{{dA, dB, dC, 0}, {dA, dB, dC, 0}, {dA, dB, dC, 0}}}, bFloatResult);
}

bool CGxFastFrameBuffer::bScaleAndOffset(float fScale0, float fOffset0, float fScale1, float fOffset1, float fScale2,
                                         float fOffset2, float fScale3, float fOffset3) {
    const RecipePtr recipe = ptMakeChannelRangeRecipeLayout(mFormat.nChannelOrder, fScale0, fOffset0, fScale1, fOffset1,
                                                            fScale2, fOffset2, fScale3, fOffset3);
    return IsInterleavedFloat(mFormat) && bApplyInPlace(recipe.get());
}

bool CGxFastFrameBuffer::bApplyChannelPower(float fExponent0, float fExponent1, float fExponent2, float fExponent3) {
    const RecipePtr recipe =
        ptMakeChannelScaleRecipe(mFormat.nChannelOrder, fExponent0, fExponent1, fExponent2, fExponent3);
    return IsInterleavedFloat(mFormat) && bApplyInPlace(recipe.get());
}

bool CGxFastFrameBuffer::bApplyLUT(const void* pvTable, bool bColorOnly) {
    if (!pvTable) return false;
    // The colour-only step keeps the fourth lane of a pixel, wherever alpha is, so orders with
    // alpha elsewhere are refused.
    if (bColorOnly && !(IsInterleavedFloat(mFormat) && mFormat.nChannelOrder <= GxChannelOrder::kLastWithAlphaLast))
        return false;
    const uint32_t nBytes = mFormat.nGetBytesPerComponent();
    RecipePtr lookup = ptMakeStepRecipe(pvTable, nBytes, bColorOnly);
    // Two-byte components serve as table indices as they are. Others are first converted to 16
    // bits, and the lookup then writes entries of the original component size, so the precision of
    // the buffer stays the same: bytes become 16-bit indices and come out as bytes.
    if (nBytes == sizeof(uint16_t)) return bApplyInPlace(lookup.get());
    return bApplyChain(ListOf({ptMakeDepthConvertRecipe(mFormat.nPrecision, GxPrecision::k16Bit), std::move(lookup)}));
}

bool CGxFastFrameBuffer::bFillChannels(uint32_t nMask, float fValue0, float fValue1, float fValue2, float fValue3) {
    // An empty selection is a success even for a buffer that could neither run nor record.
    if ((nMask & kAllChannels) == 0) return true;
    if (!bCanRunOrRecord()) return false;
    const std::array<float, 4> values = {fValue0, fValue1, fValue2, fValue3};
    if (!mFormat.bPlanar)
        return bApplyInPlace(ptGxMakeFillRecipe(mFormat.nPrecision, mFormat.nChannelOrder, nMask, values).get());

    // The loop below writes to the planes at once and has no recipe to record.
    if (mDeferred) return false;
    for (uint32_t p = 0; p < mFormat.nGetPlaneCount(); ++p) {
        // Bit p selects plane p: a mask of 5 fills planes 0 and 2. The plane is filled in one run
        // from its first row, and the null source is fine because a fill reads nothing.
        if (!(nMask >> p & 1)) continue;
        const Unit value = GxUnitOfValues(mFormat.nPrecision, {values[p], values[p], values[p], values[p]});
        ptMakeMaskRecipe(value)->Run(pGetRow(p, 0), nullptr, mFormat.nGetPlaneUnits());
    }
    return true;
}

bool CGxFastFrameBuffer::bClear() {
    // Colour becomes 0 and alpha 1. Alpha is the first value in a buffer of the kAlpha model, the
    // second where there are two channels, and otherwise the fourth; the two comparisons supply
    // that 1.
    return bFillChannels(kAllChannels, mFormat.nColorModel == GxColorModel::kAlpha, mFormat.nGetChannelCount() == 2, 0,
                         1);
}

bool CGxFastFrameBuffer::bInvertChannels(uint32_t nMask) {
    if ((nMask & kAllChannels) == 0) return true;
    const auto build = [&](uint32_t nPrecision) -> RecipePtr {
        // Null sends halves through floats, since the recipe builder has no case of its own for
        // them.
        if (nPrecision == kHalf) return nullptr;
        return ptMakeBytePatternRecipe(
            nPrecision, mFormat.bPlanar ? GxUnitOfChannels(nPrecision, GxChannelOrder::kRGBA, kAllChannels)
                                        : GxUnitOfChannels(nPrecision, mFormat.nChannelOrder, nMask));
    };
    // Planar buffers select by plane: the pattern covers whole units and nMask picks the planes.
    // Interleaved buffers select within the pixel, so the mask is in the pattern and the single
    // plane is processed whole. Swapping these would invert channels that were not asked for.
    return bApplyChain(DirectOrThroughFloats(mFormat.nPrecision, build), mFormat.bPlanar ? nMask : kAllChannels);
}

bool CGxFastFrameBuffer::bClampChannels(float fMin0, float fMax0, float fMin1, float fMax1, float fMin2, float fMax2,
                                        float fMin3, float fMax3) {
    const Limits limits = {{fMin0, fMin1, fMin2, fMin3}, {fMax0, fMax1, fMax2, fMax3}};
    // The four pairs of bounds are laid out for the slots of an interleaved pixel, which a plane
    // does not have.
    if (!bCanRunOrRecord() || mFormat.bPlanar) return false;
    return limits.ChangeNothingIn(mFormat) || bApplyChain(limits.RecipesFor(mFormat));
}

Fast::Ptr CGxFastFrameBuffer::poCreateClampedCopy(float fMin0, float fMax0, float fMin1, float fMax1, float fMin2,
                                                  float fMax2, float fMin3, float fMax3) {
    const Limits limits = {{fMin0, fMin1, fMin2, fMin3}, {fMax0, fMax1, fMax2, fMax3}};
    if (!bCanRunOrRecord() || mFormat.bPlanar) return nullptr;
    // With nothing to clamp, a clone made with kCloneShare replaces allocation and processing.
    if (limits.ChangeNothingIn(mFormat)) return poClone(kCloneShare);

    const RecipeList recipes = limits.RecipesFor(mFormat);
    Ptr copy = std::make_unique<CGxFastFrameBuffer>(mFormat);
    copy->CopyDescriptionFrom(*this);
    // Null is the answer to an empty list, a failed allocation and a failed run alike.
    if (recipes.empty() || !copy->bAllocate()) return nullptr;
    return (mDeferred ? bApplyChain(recipes) : bRunRecipes(*copy, recipes, 1)) ? std::move(copy) : nullptr;
}

bool CGxFastFrameBuffer::bGetChannelRange(float* pfMin0, float* pfMax0, float* pfMin1, float* pfMax1, float* pfMin2,
                                          float* pfMax2, bool bDirect) {
    const uint32_t nPrecision = mFormat.nPrecision;
    if (!bCanRunOrRecord() || mFormat.bPlanar || (nPrecision != kFloat && nPrecision != kHalf)) return false;
    // In the deferred state the statistics step is recorded and the method returns before it
    // writes to the output pointers.
    if (mDeferred)
        return bApplyChain(DirectOrThroughFloats(nPrecision, [](uint32_t n) { return ptMakeLayoutRecipe64(n); }));

    Range range;
    if (bDirect && nPrecision == kFloat) {
        range.Scan(reinterpret_cast<const float*>(pGetRow(0, 0)), mFormat.nWidth);
    } else if (!range.FoldAllRows(*this)) {
        return false;
    }
    float* const outputs[kColorChannels][2] = {{pfMin0, pfMax0}, {pfMin1, pfMax1}, {pfMin2, pfMax2}};
    // Extremes are gathered by place in memory and reported by channel. If channel 0 lies in slot
    // 2, *pfMin0 receives lows[2]. The fourth channel is scanned but not reported, and null
    // outputs are skipped.
    const GxChannelOrder::Positions slots = GxChannelOrder::SlotsOfChannels(mFormat.nChannelOrder);
    for (uint32_t c = 0; c < kColorChannels; ++c) {
        if (outputs[c][0]) *outputs[c][0] = range.lows[slots[c]];
        if (outputs[c][1]) *outputs[c][1] = range.highs[slots[c]];
    }
    return true;
}

bool CGxFastFrameBuffer::bQuantize(float fScale) {
    // The same factor fills the four lanes, so the channel order is irrelevant and planar buffers
    // are accepted too, unlike in bScaleAndOffset.
    return mFormat.nPrecision == kFloat && bApplyInPlace(ptMakeFloatToIntRecipe(fScale).get());
}

bool CGxFastFrameBuffer::bDequantize(float fScale) {
    return mFormat.nPrecision == kFloat && bApplyInPlace(ptMakeIntToFloatRecipe(fScale).get());
}

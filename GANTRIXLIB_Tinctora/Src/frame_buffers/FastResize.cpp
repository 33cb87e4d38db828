/*
 * Resizes pictures by averaging and doubling boxes, by resampling rows and columns, or by both in
 * turn. bResize works on a clone and swaps it in at the end; SResizing picks the way from the two
 * filters and the sizes. Each pass calls Renew, which gives the buffer new planes and hands back
 * the old ones as the source, so formats and recipes that depend on the old size are taken before
 * it. A deferred buffer can only record a change of width, as a recipe for rows.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "pixel_kernels/GatherKernels.h"

#include <algorithm>
#include <cstring>

namespace {

using Buffer = CGxFastFrameBuffer;
using SFormat = Buffer::SFormat;

constexpr uint32_t kLastFraction = kGxWholePixel - 1;

struct SSize {
    uint32_t nWidth, nHeight;
    bool operator==(const SSize&) const = default;
};

SSize SizeOf(const Buffer& buffer) { return {buffer.GetFormat().nWidth, buffer.GetFormat().nHeight}; }

SFormat WithSize(SFormat format, SSize size) {
    format.nWidth = size.nWidth;
    format.nHeight = size.nHeight;
    return format;
}

/// Gives it new planes of that size, and returns what it was; null without memory.
Buffer::Ptr Renew(Buffer& buffer, SSize size) { return buffer.poReformat(WithSize(buffer.GetFormat(), size), true); }

// When it resamples, the filter of blended boxes is a linear one too.
bool IsLinear(uint32_t nFilter) { return nFilter == Buffer::kFilterLinear || nFilter == Buffer::kFilterBlendedBoxes; }

// The weight in the recipe is the share of the second row, so the order of the two rows matters
// wherever it is not one half.
void Blend(const Buffer::COpRecipe& blend, void* pDst, const void* pFirst, const void* pSecond, size_t nUnits) {
    const void* const rows[] = {pFirst, pSecond};
    blend.Run(pDst, rows, nUnits);
}

// Boxes

bool Halve(Buffer& buffer, bool bWidth, bool bHeight) {
    // A copy, since Renew changes the format of the buffer.
    const SFormat from = buffer.GetFormat();
    const Buffer::RecipePtr average = Buffer::ptMakeScaleRecipe(from.nPrecision, Buffer::kHalfWeight);
    const Buffer::RecipePtr halve = Buffer::ptMakeExpandRecipe(from.nPrecision, from.bPlanar, false, 0);
    Buffer scratch(WithSize(from, {from.nWidth, 1}));
    // An axis that is not asked for is shifted by 0 and stays. An odd side loses its last pixel,
    // so 5 becomes 2.
    const Buffer::Ptr source = Renew(buffer, {from.nWidth >> bWidth, from.nHeight >> bHeight});
    if (!source || !scratch.bAllocate()) return false;

    const SFormat& to = buffer.GetFormat();
    // A row of the source can have more units than the new row has room for, so the new row sets
    // the bound too.
    const size_t nUnits = std::min(from.nGetLineUnits(), to.nGetLineUnits() << bWidth);
    for (uint32_t p = 0; p < to.nGetPlaneCount(); ++p) {
        for (uint32_t y = 0; y < to.nHeight; ++y) {
            uint8_t* pRow = source->pGetRow(p, y);
            if (bHeight) {
                // The mean of two rows goes through the scratch row only if it still has to be
                // narrowed; otherwise it is written straight to its place. When the height stays,
                // the source row itself is narrowed.
                pRow = bWidth ? scratch.pGetRow(0, 0) : buffer.pGetRow(p, y);
                Blend(*average, pRow, source->pGetRow(p, 2 * y), source->pGetRow(p, 2 * y + 1), nUnits);
            }
            if (bWidth) halve->Run(buffer.pGetRow(p, y), pRow, nUnits);
        }
    }
    return true;
}

// Each new pixel takes three quarters of the nearer old one and a quarter of the next one, first
// over the rows and then along them.
bool Double(Buffer& buffer) {
    const SFormat from = buffer.GetFormat();
    const Buffer::RecipePtr mix = Buffer::ptMakeScaleRecipe(from.nPrecision, Buffer::kThreeQuarterWeight);
    const Buffer::RecipePtr widen = Buffer::ptMakeExpandRecipe(from.nPrecision, from.bPlanar, true, from.nWidth);
    Buffer scratch(WithSize(from, {from.nWidth, 1}));
    const Buffer::Ptr source = Renew(buffer, {2 * from.nWidth, 2 * from.nHeight});
    if (!source || !scratch.bAllocate()) return false;

    const SFormat& to = buffer.GetFormat();
    const size_t nUnits = std::min(from.nGetLineUnits(), to.nGetLineUnits() / 2);
    for (uint32_t p = 0; p < to.nGetPlaneCount(); ++p) {
        for (uint32_t y = 0; y < to.nHeight; ++y) {
            const uint32_t nNear = y / 2;
            // Rows 2 and 3 both lie nearest to old row 1; row 2 mixes in row 0, and row 3 row 2.
            // At the top and the bottom edge the far row is the near one, so the edge repeats.
            const uint32_t nFar = y % 2 ? std::min(nNear + 1, from.nHeight - 1) : std::max(nNear, 1u) - 1;
            // The near row goes second, because the weight of three quarters belongs to the
            // second.
            Blend(*mix, scratch.pGetRow(0, 0), source->pGetRow(p, nFar), source->pGetRow(p, nNear), nUnits);
            widen->Run(buffer.pGetRow(p, y), scratch.pGetRow(0, 0), nUnits);
        }
    }
    return true;
}

/// Halves each axis for as long as `halves(side, target side)` says.
template <class Halves>
bool HalveWhile(Buffer& buffer, SSize target, Halves halves) {
    for (;;) {
        // Each axis is asked again before every pass, so one can stop while the other goes on.
        const bool bWidth = halves(buffer.GetFormat().nWidth, target.nWidth);
        const bool bHeight = halves(buffer.GetFormat().nHeight, target.nHeight);
        if (!bWidth && !bHeight) return true;
        if (!Halve(buffer, bWidth, bHeight)) return false;
    }
}

/// The smallest side that halving reaches without falling below the target.
uint32_t LevelAbove(uint32_t nSide, uint32_t nTarget) {
    while (nSide / 2 >= nTarget) nSide /= 2;
    // A side of 100 toward 30 gives 50, as 25 would be too small. The target must not be 0, or the
    // loop would not end; bResize refuses such sizes before it gets here.
    return nSide;
}

/// False for a size that neither halving nor doubling both axes alike reaches.
bool ScaleByBoxes(Buffer& buffer, SSize target) {
    SSize size = SizeOf(buffer);
    // The axes may need different numbers of halvings: 100 x 80 reaches 25 x 40 with two and one.
    // As both levels equal the target, halving until the sides match is sure to end.
    if (target == SSize{LevelAbove(size.nWidth, target.nWidth), LevelAbove(size.nHeight, target.nHeight)})
        return HalveWhile(buffer, target, [](uint32_t nSide, uint32_t nTarget) { return nSide != nTarget; });

    while (size.nWidth < target.nWidth && size.nHeight < target.nHeight) size = {2 * size.nWidth, 2 * size.nHeight};
    // Decided before any pixel is touched: 30 x 20 reaches 120 x 80, but not 60 x 20.
    if (size != target) return false;
    while (SizeOf(buffer) != target)
        if (!Double(buffer)) return false;
    return true;
}

// The general resampler

SGxResamplePositions PositionsFor(uint32_t nFrom, uint32_t nTo) {
    // Positions are fixed-point numbers in units of source pixels, and the first one is the centre
    // of the first target pixel. From 4 pixels to 2 the step is 2 pixels and the positions are 1
    // and 3; a linear filter takes half a pixel off and mixes pixels 0 and 1, then 2 and 3,
    // equally.
    const auto nStep = static_cast<uint32_t>(static_cast<double>(nFrom) / nTo * kGxWholePixel);
    // The limit lies just before the last pixel's centre, so that a second pixel is always there.
    return {nStep / 2, nStep, nFrom * kGxWholePixel - kGxHalfPixel - 1};
}

Buffer::RecipePtr MakeRowResampler(const SFormat& from, uint32_t nWidth, uint32_t nFilter) {
    const SGxResamplePositions x = PositionsFor(from.nWidth, nWidth);
    return Buffer::ptMakeStrideGatherRecipe(from.nPrecision, from.bPlanar, nFilter, x.nStart, x.nStep, x.nLimit, false);
}

/// Gives a general blend the weight of a row's fraction, of which the last one means all of the second row.
void SetWeight(Buffer::COpRecipe& blend, uint32_t nPrecision, uint32_t nFraction) {
    // Each precision wants its own form of weight. For words the fraction moves up by four bits,
    // and an odd one fills these with ones, so 2 becomes 32 and 3 becomes 63; the last fraction is
    // odd and so reaches the top of the range.
    if (nPrecision == GxPrecision::k8Bit)
        blend.SetConstU16(0, nFraction >> 4);
    else if (nPrecision == GxPrecision::kFloat)
        blend.SetConstFloat(0, nFraction * (1.0f / kLastFraction));
    else
        blend.SetConstU32(0, nFraction << 4 | (nFraction % 2 ? 0xF : 0));
}

/** The rows of a source plane at the new width. It keeps an even and an odd one, for the next blend to use again. */
class CResampledRows {
public:
    /// Without a resampler the width stays.
    CResampledRows(const Buffer& source, uint32_t nPlane, const Buffer::COpRecipe* pResampler, Buffer& cache)
        : mSource(source), mPlane(nPlane), mResampler(pResampler), mCache(cache) {}

    const uint8_t* pGet(uint32_t nRow) {
        if (!mResampler) return mSource.pGetRow(mPlane, nRow);
        // Rows n and n + 1 differ in parity, so fetching the second never overwrites the first. A
        // pointer stays good until another row of the same parity is fetched.
        uint8_t* pCached = mCache.pGetRow(0, nRow % 2);
        // Going down the picture, the lower row of one blend is often the upper row of the next,
        // and is then not resampled again.
        if (mCachedRows[nRow % 2] != nRow) Write(pCached, nRow);
        mCachedRows[nRow % 2] = nRow;
        return pCached;
    }

    // Bypasses the cache, for rows that go to the target unblended.
    void Write(uint8_t* pDst, uint32_t nRow) const {
        // The cache has the target's width. Without a resampler that is the source's width as
        // well, so its stride also fits the copy.
        const SFormat& format = mCache.GetFormat();
        if (mResampler)
            mResampler->Run(pDst, mSource.pGetRow(mPlane, nRow), format.nGetLineUnits());
        else
            std::memcpy(pDst, mSource.pGetRow(mPlane, nRow), format.nGetLineStride());
    }

private:
    const Buffer& mSource;
    uint32_t mPlane;
    const Buffer::COpRecipe* mResampler;
    Buffer& mCache;
    // kAllRows stands for an empty place. Each plane starts with a new object, so the rows left in
    // the shared cache by the plane before are not taken for its own.
    uint32_t mCachedRows[2] = {Buffer::kAllRows, Buffer::kAllRows};
};

/// Without a blend, each row is the nearest one.
void ResamplePlane(Buffer& target, uint32_t nPlane, CResampledRows rows, SGxResamplePositions positions,
                   Buffer::COpRecipe* pBlend) {
    const SFormat& format = target.GetFormat();
    for (uint32_t y = 0; y < format.nHeight; ++y) {
        uint32_t nPosition = std::min(positions.nStart + y * positions.nStep, positions.nLimit);
        // Counted from the centre of the first row, the whole part names the upper of the two
        // rows. Positions in the top half pixel are held at row 0.
        if (pBlend) nPosition = std::max(nPosition, kGxHalfPixel) - kGxHalfPixel;
        const uint32_t nRow = nPosition / kGxWholePixel, nFraction = pBlend ? nPosition % kGxWholePixel : 0;
        uint8_t* pDst = target.pGetRow(nPlane, y);
        // A fraction at either end needs no blend. At the limit the position is the last fraction
        // of the row before the last, and this makes it the last row itself.
        if (nFraction == 0 || nFraction == kLastFraction) {
            rows.Write(pDst, nFraction ? nRow + 1 : nRow);
        } else {
            SetWeight(*pBlend, format.nPrecision, nFraction);
            Blend(*pBlend, pDst, rows.pGet(nRow), rows.pGet(nRow + 1), format.nGetLineUnits());
        }
    }
}

bool Resample(Buffer& buffer, SSize target, uint32_t nHorizontalFilter, uint32_t nVerticalFilter) {
    if (SizeOf(buffer) == target) return true;
    const SFormat from = buffer.GetFormat();
    Buffer::RecipePtr resampler;
    // Without a change of width the resampler stays null, and CResampledRows passes the source
    // rows through.
    if (target.nWidth != from.nWidth && !(resampler = MakeRowResampler(from, target.nWidth, nHorizontalFilter)))
        return false;
    // The weight of 0 is only a start, as SetWeight replaces it before each blend.
    const Buffer::RecipePtr blend = IsLinear(nVerticalFilter) ? Buffer::ptMakeScaleRecipe(from.nPrecision, 0) : nullptr;
    // Two rows of the new width, one for the even and one for the odd row. Planes are done one
    // after the other, so they can share it.
    Buffer cache(WithSize(from, {target.nWidth, 2}));
    const Buffer::Ptr source = Renew(buffer, target);
    if (!source || !cache.bAllocate()) return false;

    // When only the width changes, the step is one whole pixel and the fractions fall on 0 or on
    // the last one, so each row is written once without blending.
    for (uint32_t p = 0; p < from.nGetPlaneCount(); ++p)
        ResamplePlane(buffer, p, CResampledRows(*source, p, resampler.get(), cache),
                      PositionsFor(from.nHeight, target.nHeight), blend.get());
    return true;
}

// Both together

/// How far the target lies from the larger level toward the smaller.
double Progress(uint32_t nLarger, uint32_t nSmaller, uint32_t nTarget) {
    // From 50 to 25, a target of 30 has gone 20 of the 25, or 0.8. Equal levels, a side of 1, give
    // no direction and count as half.
    return nLarger == nSmaller ? 0.5 : static_cast<double>(nLarger - nTarget) / (nLarger - nSmaller);
}

/// The target is nowhere larger than the buffer, and somewhere smaller.
bool BlendBoxLevels(Buffer& buffer, SSize target) {
    const SSize size = SizeOf(buffer);
    // For a side of 100 and a target of 30 these levels are 50 and 25. The first is shrunk to the
    // target and the second enlarged to it, and the two results are mixed.
    const SSize larger = {LevelAbove(size.nWidth, target.nWidth), LevelAbove(size.nHeight, target.nHeight)};
    const SSize smaller = {std::max(larger.nWidth / 2, 1u), std::max(larger.nHeight / 2, 1u)};
    const auto scaleThrough = [=](Buffer& picture, SSize level) {
        return ScaleByBoxes(picture, level) && Resample(picture, target, Buffer::kFilterLinear, Buffer::kFilterLinear);
    };
    // Taken before the buffer changes, so both ways start from the same pixels. Sharing is enough,
    // since each pass makes new planes.
    const Buffer::Ptr soft = buffer.poClone(Buffer::kCloneShare);
    if (!scaleThrough(buffer, larger) || !scaleThrough(*soft, smaller)) return false;

    // The axis that has gone further toward its smaller level decides for both. An axis that keeps
    // its size, if longer than 1, adds 0.
    const double dWeight = std::max(Progress(larger.nWidth, smaller.nWidth, target.nWidth),
                                    Progress(larger.nHeight, smaller.nHeight, target.nHeight));
    const SFormat& format = buffer.GetFormat();
    // The mix is written over the buffer's own planes. They are new by now, because the target
    // differs from the first size and at least one pass has run, so planes shared with another
    // buffer stay untouched.
    const auto blend = Buffer::ptMakeScaleRecipe(format.nPrecision, static_cast<uint16_t>(dWeight * UINT16_MAX));
    for (uint32_t p = 0; p < format.nGetPlaneCount(); ++p)
        Blend(*blend, buffer.pGetRow(p, 0), buffer.pGetRow(p, 0), soft->pGetRow(p, 0), format.nGetPlaneUnits());
    return true;
}

/** What `bResize` was asked for. */
struct SResizing {
    SSize from, to;
    uint32_t nShrinkFilter, nEnlargeFilter;

    // The box filters have numbers below kFilterPoint. With one of them for enlarging nothing can
    // be resampled, and bApplyTo takes only kFilterBox for both.
    bool bBoxesOnly() const { return nEnlargeFilter < Buffer::kFilterPoint; }
    bool bShrinkFilterIsOfBoxes() const {
        return nShrinkFilter == Buffer::kFilterBox || nShrinkFilter == Buffer::kFilterBlendedBoxes;
    }
    bool bUsesBoxes() const {
        // Shrinking on one axis is enough to start with boxes; the other axis is then resampled
        // afterwards.
        return bBoxesOnly() || (bShrinkFilterIsOfBoxes() && (to.nWidth < from.nWidth || to.nHeight < from.nHeight));
    }
    // A width that stays counts as shrinking, which has no effect since it needs no resampler.
    uint32_t nHorizontalFilter() const { return to.nWidth > from.nWidth ? nEnlargeFilter : nShrinkFilter; }
    uint32_t nVerticalFilter() const { return to.nHeight > from.nHeight ? nEnlargeFilter : nShrinkFilter; }

    /// The buffer holds no halves, unless both filters take points. After a failure it holds anything.
    bool bApplyTo(Buffer& buffer) const {
        // Without boxes a single pass does both axes, each with its own filter.
        if (!bUsesBoxes()) return Resample(buffer, to, nHorizontalFilter(), nVerticalFilter());
        if (bBoxesOnly())
            return nShrinkFilter == Buffer::kFilterBox && nEnlargeFilter == Buffer::kFilterBox &&
                   ScaleByBoxes(buffer, to);

        const auto halvesEvenly = [](uint32_t nSide, uint32_t nTarget) {
            // Stops at odd sides, so that no column or row is dropped: 50 toward 10 stops at 25,
            // and the resampler does the rest.
            return nSide % 2 == 0 && nSide / 2 >= nTarget;
        };
        const bool bShrunk =
            nShrinkFilter == Buffer::kFilterBox
                ? HalveWhile(buffer, to, halvesEvenly)
                : BlendBoxLevels(buffer, {std::min(to.nWidth, from.nWidth), std::min(to.nHeight, from.nHeight)});
        // Does what boxes left over, including an axis to be enlarged, which they did not touch.
        // If the size is already right, it returns at once.
        return bShrunk && Resample(buffer, to, nEnlargeFilter, nEnlargeFilter);
    }
};

} // namespace

bool CGxFastFrameBuffer::bResize(uint32_t nWidth, uint32_t nHeight, uint32_t nShrinkFilter, uint32_t nEnlargeFilter,
                                 bool bInner) {
    const SResizing resizing = {SizeOf(*this), {nWidth, nHeight}, nShrinkFilter, nEnlargeFilter};
    if (resizing.from == resizing.to) return true;
    // A recorded step works along rows, so boxes and changes of the height alone are not recorded
    // and need pixels at hand.
    const bool bRecords = mDeferred && nWidth != mFormat.nWidth && !resizing.bUsesBoxes();
    // A recorded resizing must leave the height alone.
    if (bRecords ? !bCanRunOrRecord() || nHeight != mFormat.nHeight : !bHoldsPixels()) return false;
    if (!WithSize(mFormat, resizing.to).bIsValid()) return false;
    if (mFormat.bMirrored && nWidth < mFormat.nWidth && resizing.bShrinkFilterIsOfBoxes()) return false;
    const bool bSubsampled = nGetColorFamily(mFormat.nColorModel) >= GxColorModel::kFamily422;
    if (bSubsampled && bRecords) return false;

    // The steps work on a clone, so that a failure of any of them leaves this buffer as it was.
    const Ptr work = poClone(bSubsampled ? kCloneCopy : kCloneShare);
    if (!work || (bSubsampled && !work->bFillChroma())) return false;
    // Set directly, because SetDeferred would replace the recipes recorded so far.
    work->mDeferred = bRecords;
    // Halves can only be resized as they are when both filters take points; otherwise the work is
    // done in floats.
    const bool bThroughFloats =
        mFormat.nPrecision == GxPrecision::kHalf && (nShrinkFilter != kFilterPoint || nEnlargeFilter != kFilterPoint);
    if (bThroughFloats && !work->bConvertPrecision(GxPrecision::kFloat)) return false;
    if (bRecords) {
        const RecipePtr resampler = MakeRowResampler(work->mFormat, nWidth, resizing.nHorizontalFilter());
        if (!resampler) return false;
        // Recorded before the width changes, so that the format of the planes is saved with the
        // old width.
        work->Record(*resampler);
        work->mFormat.nWidth = nWidth;
    } else if (!resizing.bApplyTo(*work)) {
        return false;
    }
    // An inner call leaves the picture in floats and spares the way back; its caller has to reckon
    // with the changed precision.
    if (bThroughFloats && !bInner && !work->bConvertPrecision(GxPrecision::kHalf)) return false;
    work->mDeferred = mDeferred;
    Swap(*work);
    return true;
}

bool CGxFastFrameBuffer::bResizeInto(uint32_t nShrinkFilter, uint32_t nEnlargeFilter, CGxFastFrameBuffer& target,
                                     bool bUnshare, bool bAllowFlagChange) const {
    // An empty target has no format or size to aim for.
    if (target.mState == EState::kEmpty) return false;
    const SSize size = SizeOf(target);
    if (size == SizeOf(*this)) return bConvertInto(target, bUnshare, bAllowFlagChange);

    // Resizing makes new planes, so nothing stays shared.
    CGxFastFrameBuffer converted(WithSize(target.mFormat, SizeOf(*this)));
    converted.CopyDescriptionFrom(target);
    if (!bConvertInto(converted, false, bAllowFlagChange)) return false;
    // Makes bResize work on the pixels now, instead of recording a step.
    converted.SetDeferred(false);
    if (!converted.bResize(size.nWidth, size.nHeight, nShrinkFilter, nEnlargeFilter)) return false;
    target.Swap(converted);
    return true;
}

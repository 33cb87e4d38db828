// A picture in another format, in one pass over its rows.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/FastColorRoute.h"
#include "frame_buffers/FastRows.h"

#include <algorithm>
#include <cstring>

using Fast = CGxFastFrameBuffer;
using GxPrecision::kFloat;
using namespace GxColorModel;

namespace {

// Relies on the numbering of the families, in which those of YCbCr, subsampled ones included,
// stand last.
bool IsYCbCr(uint32_t family) { return family >= kFamilyYCbCr; }

/** The rows of a 4:2:2 or 4:2:0 picture as floats in canonical order, with chroma in every pixel. */
class ChromaFiller {
public:
    explicit ChromaFiller(const Fast& source) : mSource(source), mToFloats(source.GetFormat().nGetRowBytes()) {}

    // Channels are put in canonical order while still in the source's precision and widened to
    // floats after that, so what follows needs to know one layout only. False means that memory or
    // a recipe was not to be had, and Row must not be called then.
    bool Prepare() {
        const Fast::SFormat& format = mSource.GetFormat();
        mToFloats.AppendOrder(format.nChannelOrder, GxChannelOrder::kRGBA, format.nPrecision);
        mToFloats.AppendPrecision(format.nPrecision, kFloat);
        // Three rows, because an odd row of 4:2:0 is made from itself, the row above and the row
        // below.
        return mToFloats.bPrepare(format.nWidth * kGxUnitBytes) && mRows.bAllocate(3, format.nWidth * kGxUnitBytes);
    }

    /// Rows are asked for in their order.
    const uint8_t* Row(uint32_t y) const {
        const Fast::SFormat& format = mSource.GetFormat();
        // In 4:2:2 each row has chroma of its own, so reading it is enough. Row 0 of 4:2:0 has no
        // reader before it and is read here as well.
        if (format.nColorModel != kYCbCrA420 || y == 0) return Read(y);
        if (y % 2 == 0) return Place(y); // the row before it has read it
        // For y = 1, row 0 still lies in slot 0, row 2 is read into slot 2 and row 1 into slot 1.
        // The call for y = 2 then finds its row ready. In a picture of 4 rows, row 3 has none
        // below it and takes row 2 for both neighbours. Skipping or repeating rows would leave
        // other rows in these slots.
        const uint8_t* rows[] = {Place(y - 1), y + 1 < format.nHeight ? Read(y + 1) : Place(y - 1), Read(y)};
        mDown->Run(Place(y), rows, format.nWidth);
        return Place(y);
    }

private:
    // Any three rows in succession get different slots, so reading the row below does not
    // overwrite the one above.
    uint8_t* Place(uint32_t y) const { return mRows[y % 3]; }
    const uint8_t* Read(uint32_t y) const {
        mToFloats.Run(Place(y), mSource.pGetRow(0, y));
        mAcross->Run(Place(y), nullptr, mSource.GetFormat().nWidth);
        return Place(y);
    }

    const Fast& mSource;
    CGxRowChain mToFloats;
    CGxScratchRows mRows;
    const Fast::RecipePtr mAcross = Fast::ptMakeFlagRecipe(kFloat, true), mDown = Fast::ptMakeFlagRecipe(kFloat, false);
};

/** The part of the way that needs planes: rows of pixels are split, become HLS if asked, and go to the target. */
class PlaneWriter {
public:
    /// `row` describes the pixels that it is given.
    PlaneWriter(const Fast& target, const Fast::SFormat& row, bool toHLS, uint32_t rawChannel)
        : mTarget(target),
          mRow(row),
          mRawChannel(rawChannel),
          mSplit(Fast::ptMakeLayoutDepthRecipe(row.nPrecision, 4)),
          mToHLS(toHLS ? Fast::ptMakeModeRecipe(kHLS) : nullptr),
          mJoin(Fast::ptMakeShiftRecipe(row.nPrecision, false)),
          mFinish(row.nGetRowBytes() / (target.GetFormat().bPlanar ? 4 : 1)) {}

    bool Prepare() {
        // Runs on a single plane when the target is planar, on joined pixels otherwise, and is the
        // one place on this path where the target's precision is reached.
        mFinish.AppendPrecision(mRow.nPrecision, mTarget.GetFormat().nPrecision);
        return mFinish.bPrepare(mTarget.GetFormat().nGetRowBytes()) && mPixels.bAllocate(1, mRow.nGetLineStride()) &&
               mPlanes.bAllocate(4, Fast::nGetLineStride(mRow.nWidth, mRow.nPrecision, true));
    }

    /// Where the next row is to be put.
    uint8_t* Pixels() const { return mPixels[0]; }

    // Splits the row that the caller has put at Pixels(), so the chain must have run for this row
    // first. The planes are scratch memory and hold the channels in canonical order, whatever the
    // order of the row was.
    void Write(uint32_t y) const {
        const Fast::SFormat& format = mTarget.GetFormat();
        std::array<uint8_t*, 4> channels = {mPlanes[0], mPlanes[1], mPlanes[2], mPlanes[3]};
        const size_t planeUnits = mSplit->nOutputCount(mRow.nGetLineUnits());
        // InSlots sorts the plane pointers by the slots of the row: if blue comes first in a
        // pixel, the first output pointer is that of the third plane.
        mSplit->Run(GxChannelOrder::InSlots(mRow.nChannelOrder, channels).data(), Pixels(), mRow.nGetLineUnits());
        if (mToHLS) mToHLS->Run(channels.data(), channels.data(), planeUnits);

        if (format.bPlanar) {
            // Planes that the target lacks are simply not copied, which is how alpha is dropped or
            // a single channel is taken.
            for (uint32_t p = 0; p < format.nGetPlaneCount(); ++p)
                mFinish.Run(mTarget.pGetRow(p, y), channels[ChannelOfPlane(p)]);
        } else {
            // Pixels() has been split by now, so it can be used again for the joined row.
            mJoin->Run(Pixels(), GxChannelOrder::InSlots(format.nChannelOrder, channels).data(), planeUnits);
            mFinish.Run(mTarget.pGetRow(0, y), Pixels());
        }
    }

private:
    uint32_t ChannelOfPlane(uint32_t plane) const {
        // The bit for raw samples belongs to none of the models with four channels, so a lookup
        // would not find it; the channel chosen from the source is used instead.
        const uint32_t bit = mTarget.GetFormat().nGetChannelMask(plane);
        return bit == GxChannel::kRaw ? mRawChannel : nGxCanonicalChannel(bit);
    }

    const Fast& mTarget;
    const Fast::SFormat mRow;
    const uint32_t mRawChannel;
    const Fast::RecipePtr mSplit, mToHLS, mJoin;
    CGxRowChain mFinish;
    CGxScratchRows mPixels, mPlanes;
};

// Builds the chain once and then runs it for each row. All that can fail is prepared before the
// first row is written. Both pictures must have the same size and orientation, since row y goes to
// row y.
bool ConvertRows(const Fast& source, const Fast& target, const SGxColorRoute& route) {
    const Fast::SFormat& wanted = target.GetFormat();
    const bool throughPlanes = wanted.bPlanar || route.bToHLS;

    // `row` follows the pixels along the chain.
    Fast::SFormat row = source.GetFormat();
    // The filler delivers floats in canonical order, so the chain has to start from those and not
    // from the source's own format.
    if (route.bFillsChroma) {
        row.nPrecision = kFloat;
        row.nChannelOrder = GxChannelOrder::kRGBA;
    }
    CGxRowChain chain(row.nGetRowBytes());
    // The exchange hands over the old precision as the one to convert from and notes the new one
    // in `row`.
    const auto toPrecision = [&](uint32_t next) { chain.AppendPrecision(std::exchange(row.nPrecision, next), next); };
    // On the way through planes the order is left alone, because the split undoes it. That keeps
    // `row` a true description of what PlaneWriter receives.
    const uint32_t order = throughPlanes ? row.nChannelOrder : wanted.nChannelOrder;
    if (route.bUsesFloats()) toPrecision(kFloat);
    // The matrix recipe takes both orders and reorders in the same step. From 8-bit YCbCr to 8-bit
    // RGB the chain is therefore: to floats, matrix with reordering, back to 8 bits.
    if (route.bMatrix) {
        chain.Append(ptGxMakeMatrixRecipe(source.GetMatrix(route.bInverse), row.nChannelOrder, order, false));
    } else {
        chain.AppendOrder(row.nChannelOrder, order, row.nPrecision);
    }
    if (!throughPlanes) toPrecision(wanted.nPrecision);

    ChromaFiller filler(source);
    PlaneWriter planes(target, row, route.bToHLS, nGxChannelForRaw(source));
    if (!chain.bPrepare(row.nGetRowBytes()) || (route.bFillsChroma && !filler.Prepare()) ||
        (throughPlanes && !planes.Prepare()))
        return false;
    // Must go upward one by one, as ChromaFiller::Row keeps only the last rows.
    for (uint32_t y = 0; y < wanted.nHeight; ++y) {
        chain.Run(throughPlanes ? planes.Pixels() : target.pGetRow(0, y),
                  route.bFillsChroma ? filler.Row(y) : source.pGetRow(0, y));
        if (throughPlanes) planes.Write(y);
    }
    return true;
}

// For pictures that differ in orientation at most. A difference across is mended in the pixels of
// a copy. A difference down alone may stay if allowFlagChange is set: the target then shares the
// source's rows and takes over its bBottomUp.
bool ShareWith(const Fast& source, Fast& target, bool unshare, bool allowFlagChange) {
    const bool across = source.GetFormat().bMirrored != target.GetFormat().bMirrored;
    const bool down = source.GetFormat().bBottomUp != target.GetFormat().bBottomUp && (across || !allowFlagChange);
    const Fast::Ptr result = source.poClone(unshare || across || down ? Fast::kCloneCopy : Fast::kCloneShare);
    if (!result) return false;
    result->SetDeferred(false);
    // Turning the pixels and the flag together leaves the picture looking the same while its flag
    // comes to match the target's.
    const auto mode = [](bool turns) { return turns ? Fast::kMirrorPixelsAndFlag : Fast::kMirrorNone; };
    if ((across || down) && !result->bMirror(mode(down), mode(across))) return false;
    // Comes last, so the target keeps what it had if the copy or the mirroring fails.
    target.Swap(*result);
    return true;
}

} // namespace

// Gives each pixel its own chroma and leaves the colour model as it is. Geometry relies on this
// before it moves pixels by odd distances.
bool CGxFastFrameBuffer::bFillChroma() {
    if (!bHoldsPixels()) return false;
    if (nGetColorFamily(mFormat.nColorModel) < kFamily422) return true;
    if (mFormat.bPlanar) {
        // The filler reads interleaved rows, so planes take a detour through an interleaved clone.
        // The inner call gets that clone and takes the other branch, so it goes one level deep.
        const Ptr pixels = poClone(kCloneShare);
        pixels->SetDeferred(false);
        if (!pixels->bSetPlanar(false) || !pixels->bFillChroma() || !pixels->bSetPlanar(true)) return false;
        // Just the two chroma planes have changed. Both buffers have the same planar format here,
        // so a plane can be copied whole, padding included.
        for (const uint32_t p : {1, 2}) std::memcpy(pGetRow(p, 0), pixels->pGetRow(p, 0), mFormat.nGetPlaneSize());
        return true;
    }

    ChromaFiller filler(*this);
    CGxRowChain chain(mFormat.nWidth * kGxUnitBytes);
    chain.AppendPrecision(kFloat, mFormat.nPrecision);
    chain.AppendOrder(GxChannelOrder::kRGBA, mFormat.nChannelOrder, mFormat.nPrecision);
    if (!filler.Prepare() || !chain.bPrepare(mFormat.nGetRowBytes())) return false;
    // Works in place: when row y is written, the filler has already read it and, where needed, the
    // row below, and it takes the row above from its scratch memory.
    for (uint32_t y = 0; y < mFormat.nHeight; ++y) chain.Run(pGetRow(0, y), filler.Row(y));
    return true;
}

SGxColorRoute::SGxColorRoute(uint32_t nFromModel, uint32_t nToModel) {
    const uint32_t nFrom = Fast::nGetColorFamily(nFromModel);
    // Raw samples and alpha are a channel as it is, of any family.
    const uint32_t nTo = bIsRaw(nToModel) || nToModel == kAlpha ? nFrom : Fast::nGetColorFamily(nToModel);
    // From 4:2:0 to RGB the chroma is filled and the inverse matrix applied. To HLS the same
    // happens, with the HLS step after it. From 4:2:0 to 4:2:2 only the filling remains. The other
    // flags mean nothing if bExists is false.
    bExists = nFrom != kFamilyHLS || nTo == kFamilyHLS;
    bFillsChroma = nFrom >= kFamily422 && nTo != nFrom;
    bMatrix = IsYCbCr(nFrom) != IsYCbCr(nTo);
    bInverse = IsYCbCr(nFrom);
    bToHLS = nTo == kFamilyHLS && nFrom != kFamilyHLS;
}

// Tries the models in turn and returns the position in the first that has the bit, or 0 if none
// has it.
uint32_t nGxCanonicalChannel(uint32_t nChannelBit) {
    for (const uint32_t nModel : {kRGBA, kHLSA, kYCbCrA}) {
        const std::array<uint32_t, 4> channels = Describe(nModel).anChannels;
        const auto found = std::find(channels.begin(), channels.end(), nChannelBit);
        if (found != channels.end()) return found - channels.begin();
    }
    return 0;
}

uint32_t nGxChannelForRaw(const Fast& buffer) {
    if (buffer.nGetSelectedChannel()) return nGxCanonicalChannel(buffer.nGetSelectedChannel());
    return Fast::bIsRGBOrHLS(buffer.GetFormat().nColorModel) ? 1 : 0;
}

// The target's format says what is wanted. A refusal by the first checks leaves the target
// untouched, while a conversion that fails takes its buffers away, even those it had before the
// call.
bool CGxFastFrameBuffer::bConvertInto(CGxFastFrameBuffer& target, bool bUnshare, bool bAllowFlagChange) const {
    const SFormat& wanted = target.mFormat;
    if (!bHoldsPixels() || target.bHasPendingRecipes() || wanted.nWidth != mFormat.nWidth ||
        wanted.nHeight != mFormat.nHeight)
        return false;
    // Orientation is left out of this comparison because ShareWith can deal with it; the
    // conversion below cannot and refuses a difference.
    if (wanted.nPrecision == mFormat.nPrecision && wanted.nChannelOrder == mFormat.nChannelOrder &&
        wanted.nColorModel == mFormat.nColorModel && wanted.bPlanar == mFormat.bPlanar)
        return ShareWith(*this, target, bUnshare, bAllowFlagChange);

    const SGxColorRoute route(mFormat.nColorModel, wanted.nColorModel);
    if (mFormat.bPlanar || wanted.bBottomUp != mFormat.bBottomUp || wanted.bMirrored != mFormat.bMirrored ||
        !route.bExists)
        return false;
    if (!(target.bHoldsPixels() || target.bAllocate()) || !ConvertRows(*this, target, route)) {
        target.ReleaseBuffers();
        return false;
    }
    target.mForwardMatrix = mForwardMatrix;
    target.mInverseMatrix = mInverseMatrix;
    return true;
}

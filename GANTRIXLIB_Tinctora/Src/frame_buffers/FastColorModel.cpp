// A buffer changes its own colour model, or its whole format.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/FastColorRoute.h"
#include "frame_buffers/FastRows.h"
#include "services/GxSharedBuffer.h"

using Fast = CGxFastFrameBuffer;
using SFormat = Fast::SFormat;
using namespace GxColorModel;

namespace {

// Changes the colour model of a buffer in one of three ways: by exchanging or relabelling planes,
// by computing in place, or by filling a second buffer and taking over its planes. bSetColorModel
// picks the way from the layout and the two models; bConvertFormat wraps it with changes of
// precision, channel order and layout. The new format is adopted after the pixels are ready, since
// mFormat tells the other methods how to read the planes.
constexpr uint32_t kAlphaChannel = 3, kLightnessChannel = 1;

SFormat WithModel(SFormat format, uint32_t model) {
    format.nColorModel = model;
    // The old order may not suit the new number of channels, so it is adapted along with the
    // model.
    format.nChannelOrder = Fast::nAdaptChannelOrder(format.nChannelOrder, Fast::nGetChannelCount(model));
    // Models from kRGB upwards exist here as planes only. The `|=` leaves a buffer that is planar
    // already as it is, whatever the model.
    format.bPlanar |= model >= kRGB;
    return format;
}

bool DifferInAlphaOnly(uint32_t a, uint32_t b) {
    // A model and its partner without alpha lie kDropAlpha apart. The upper bound keeps later
    // models, which do not follow this pairing, from matching by chance.
    return a <= kYCbCr420 && b <= kYCbCr420 && (a == b + kDropAlpha || b == a + kDropAlpha);
}

bool IsRGB(uint32_t model) { return model == kRGBA || model == kRGB; }
bool IsHLS(uint32_t model) { return model == kHLSA || model == kHLS; }
bool IsFullYCbCr(uint32_t model) { return model == kYCbCrA || model == kYCbCr; }

bool ConvertAnew(const Fast& source, Fast& target) { return source.bConvertInto(target, true, false); }

/// One channel of interleaved pixels, as it is.
bool Extract(const Fast& source, Fast& target) {
    const SFormat& from = source.GetFormat();
    const uint32_t model = target.GetFormat().nColorModel;
    // RGB and HLS both yield channel 1, unweighted, and other sources channel 0. Raw leaves the
    // choice to nGxChannelForRaw.
    const uint32_t channel = model == kRaw                         ? nGxChannelForRaw(source)
                             : model == kAlpha                     ? kAlphaChannel
                             : Fast::bIsRGBOrHLS(from.nColorModel) ? kLightnessChannel
                                                                   : 0;
    if (!target.bAllocate()) return false;
    // The swizzle wants a place in memory, not a channel number, hence the lookup through the
    // channel order of the source.
    const Fast::RecipePtr extract =
        Fast::ptMakeSwizzleRecipe(from.nPrecision, GxChannelOrder::SlotsOfChannels(from.nChannelOrder)[channel]);
    for (uint32_t y = 0; y < from.nHeight; ++y)
        extract->Run(target.pGetRow(0, y), source.pGetRow(0, y), from.nGetLineUnits());
    return true;
}

/// Three planes and opaque alpha become pixels of another precision, without a picture in between.
bool InterleaveAndWiden(const Fast& source, Fast& target) {
    const SFormat& to = target.GetFormat();
    // The row in between has the layout of the target and the precision of the source. One such
    // row is enough, because it is joined and widened before the next one is read.
    SFormat between = to;
    between.nPrecision = source.GetFormat().nPrecision;
    CGxScratchRows pixels;
    CGxRowChain widen(between.nGetRowBytes());
    widen.AppendPrecision(between.nPrecision, to.nPrecision);
    // Everything that can fail comes before the first row.
    if (!pixels.bAllocate(1, between.nGetLineStride()) || !widen.bPrepare(to.nGetRowBytes()) || !target.bAllocate())
        return false;

    const Fast::RecipePtr join = Fast::ptMakeShiftRecipe(between.nPrecision, true);
    Fast::Unit opaque = Fast::GetOpaqueUnit(between.nPrecision);
    for (uint32_t y = 0; y < to.nHeight; ++y) {
        std::array<uint8_t*, Fast::kMaxPlanes> channels = source.GetRows(y);
        // Alpha has no plane in the source. Its pointer leads to a single opaque unit rather than
        // a row, so the join step must not advance beyond it.
        channels[kAlphaChannel] = opaque.data();
        // Pointers are sorted into the order of the target, so the join also arranges the
        // channels: if channel 2 comes first in memory, plane 2 becomes the first input.
        join->Run(pixels[0], GxChannelOrder::InSlots(to.nChannelOrder, channels).data(),
                  join->nInputCount(between.nGetLineUnits()));
        widen.Run(target.pGetRow(0, y), pixels[0]);
    }
    return true;
}

} // namespace

bool CGxFastFrameBuffer::bBecome(const SFormat& format, bool (*pfnFill)(const Fast& source, Fast& target)) {
    // The new buffer starts with a format and no pixels; Extract and InterleaveAndWiden allocate
    // it themselves. This buffer takes the planes after the fill has succeeded, so a failure
    // leaves it unchanged.
    CGxFastFrameBuffer result(format);
    if (!bHoldsPixels() || !pfnFill(*this, result)) return false;
    mPlanes = result.mPlanes;
    AdoptFormat(format);
    return true;
}

bool CGxFastFrameBuffer::bRearrangePlanes(uint32_t nColorModel) {
    const SFormat format = WithModel(mFormat, nColorModel);
    const uint32_t nHad = mFormat.nGetPlaneCount(), nNeeded = format.nGetPlaneCount();
    if (!bHoldsPixels() || !format.bIsValid()) return false;

    // The work is done on a copy of the references, and mPlanes is replaced at the end. Early
    // returns therefore leave the buffer as it was.
    std::array<PlaneRef, kMaxPlanes> planes = mPlanes;
    if (DifferInAlphaOnly(mFormat.nColorModel, nColorModel)) {
        // This serves both directions. When alpha is dropped, the reference goes; when it is
        // gained, the empty place is filled with opaque alpha below.
        planes[kAlphaChannel] = nullptr;
    } else if (nHad >= 3 && nColorModel >= kRawAlpha && nColorModel <= kLightness) {
        const uint32_t nKept = bIsRaw(nColorModel)          ? nGetSelectedPlane()
                               : IsHLS(mFormat.nColorModel) ? kLightnessChannel
                                                            : 0;
        // One or two planes are kept: the chosen one and, if needed, alpha. A source of three
        // planes has none, which the fill below makes up for.
        planes = {mPlanes[nKept], nNeeded == 2 ? mPlanes[kAlphaChannel] : nullptr};
        // If alpha itself is the chosen plane, both places would refer to the same memory, and a
        // change to one channel would alter the other. The first gets its own copy.
        if (nKept == kAlphaChannel && nNeeded == 2 && !(planes[0] = NewCopiedPlane(format, *mPlanes[nKept])))
            return false;
    } else if (mFormat.nColorModel == kRaw && nColorModel == kRGBA) {
        if (!(planes[1] = NewPlane(format)) || !(planes[2] = NewPlane(format))) return false;
        uint8_t* copies[] = {planes[1]->pGetData(), planes[2]->pGetData()};
        // The raw plane stays as the first channel and is copied into the other two in one pass.
        ptMakeFixedRecipe()->Run(copies, pGetRow(0, 0), format.nGetPlaneUnits());
    } else if (nHad != nNeeded || nColorModel < kRawAlpha) {
        return false;
    }

    // Only alpha can still be missing.
    PlaneRef& last = planes[nNeeded - 1];
    if (!last && !(last = NewFilledPlane(format, GxChannel::kAlpha))) return false;
    mPlanes = std::move(planes);
    AdoptFormat(format);
    return true;
}

bool CGxFastFrameBuffer::bTransformInPlace(uint32_t nColorModel, bool bKeepFloat) {
    const uint32_t nFrom = mFormat.nColorModel;
    // Alpha is added or dropped before the colours are computed. From kRGBA to kYCbCr, the buffer
    // first becomes kRGB and then goes through the matrix.
    if (nGetChannelCount(nColorModel) != nGetChannelCount(nFrom) &&
        !bRearrangePlanes(nFrom < kRGB ? nFrom + kDropAlpha : nFrom - kDropAlpha))
        return false;

    if (IsHLS(nColorModel)) {
        if (!bHoldsPixels()) return false;
        // Only a matrix is recorded.
        const bool bWasDeferred = std::exchange(mDeferred, false);
        const bool bDone = bApplyToFloats(ptMakeModeRecipe(kHLS), bKeepFloat);
        mDeferred = bWasDeferred;
        if (!bDone) return false;
    } else if (!bApplyColorMatrix(GetMatrix(IsRGB(nColorModel)), bKeepFloat)) {
        return false;
    }
    // mFormat is read afresh here because bKeepFloat may have changed its precision to floats.
    AdoptFormat(WithModel(mFormat, nColorModel));
    return true;
}

bool CGxFastFrameBuffer::bSetColorModel(uint32_t nColorModel, bool bKeepFloat) {
    const uint32_t nFrom = mFormat.nColorModel;
    if (nColorModel == nFrom) return true;
    // A family of 0 marks a model that cannot be a target.
    if (!bCanRunOrRecord() || nGetColorFamily(nColorModel) == 0) return false;

    const bool bByMatrix = (IsRGB(nFrom) && IsFullYCbCr(nColorModel)) || (IsFullYCbCr(nFrom) && IsRGB(nColorModel));
    if (mFormat.bPlanar)
        return bByMatrix || (IsRGB(nFrom) && IsHLS(nColorModel)) ? bTransformInPlace(nColorModel, bKeepFloat)
                                                                 : bRearrangePlanes(nColorModel);
    // Interleaved pixels can be transformed in place just for targets with alpha; WithModel would
    // make the others planar.
    if (bByMatrix && nColorModel < kRGB) return bTransformInPlace(nColorModel, bKeepFloat);

    SFormat format = WithModel(mFormat, nColorModel);
    if (nColorModel >= kRaw) return bBecome(format, Extract);
    // Floats are kept only where the route computes with them; otherwise the result has the old
    // precision and nothing would be gained.
    if (bKeepFloat && SGxColorRoute(nFrom, nColorModel).bUsesFloats()) format.nPrecision = GxPrecision::kFloat;
    return bBecome(format, ConvertAnew);
}

bool CGxFastFrameBuffer::bConvertFormat(uint32_t nPrecision, uint32_t nColorModel, uint32_t nChannelOrder,
                                        bool bPlanar) {
    const SFormat format = {mFormat.nWidth, mFormat.nHeight, bPlanar,           nPrecision,
                            nColorModel,    nChannelOrder,   mFormat.bBottomUp, mFormat.bMirrored};
    if (!format.bIsValid()) return false;
    const uint32_t nFrom = mFormat.nColorModel;
    const bool bWidens = format.nGetBytesPerComponent() > mFormat.nGetBytesPerComponent();

    // Joining three planes and widening them is done in one pass if the model differs by alpha
    // alone and the requested order is the one that adapting would give.
    if (!bPlanar && bWidens && nFrom == nColorModel + kDropAlpha &&
        nAdaptChannelOrder(mFormat.nChannelOrder, 4) == nChannelOrder)
        return bBecome(format, InterleaveAndWiden);
    if (!bPlanar && !mFormat.bPlanar && nColorModel == kRGBA && (nFrom == kYCbCrA422 || nFrom == kYCbCrA420))
        return bBecome(format, ConvertAnew);

    // Pixels are moved while they are smallest, and colours converted while they are finest.
    const auto layout = [&] {
        // When the layout switches, the order is set on the planar side: after splitting, or
        // before joining.
        return bPlanar ? bSetPlanar(true) && bSetChannelOrder(nChannelOrder)
                       : bSetChannelOrder(nChannelOrder) && bSetPlanar(false);
    };
    const bool bKeepFloat = nPrecision == GxPrecision::kFloat;
    // Going from bytes to floats, bKeepFloat lets the colours stay in floats instead of being
    // rounded to bytes and widened again. Steps are joined by &&, so a failure stops the rest but
    // does not undo those already done.
    if (bWidens) return bSetColorModel(nColorModel, bKeepFloat) && layout() && bConvertPrecision(nPrecision);
    if (nFrom <= kYCbCr420 && nColorModel <= kYCbCr420 && !DifferInAlphaOnly(nFrom, nColorModel))
        return bSetColorModel(nColorModel, bKeepFloat) && bConvertPrecision(nPrecision) && layout();
    // No colours are computed with here beyond adding, dropping or picking channels, so narrowing
    // first costs no accuracy and leaves fewer bytes to move.
    return bConvertPrecision(nPrecision) && bSetColorModel(nColorModel) && layout();
}

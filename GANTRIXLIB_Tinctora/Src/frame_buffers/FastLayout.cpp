// The order of bytes and of channels, and pixels against planes.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "pixel_kernels/OrderKernels.h"
#include "pixel_kernels/PlaneKernels.h"

#include <algorithm>
#include <bit>

using COpRecipe = CGxFastFrameBuffer::COpRecipe;
using RecipePtr = CGxFastFrameBuffer::RecipePtr;
using Unit = CGxFastFrameBuffer::Unit;

namespace {

using Family = GxKernelFamily<GxStepKernel>;

/// 0 for components of one byte, 1 for those of two, 2 for floats.
int SizeIndex(uint32_t precision) { return std::countr_zero(CGxFastFrameBuffer::nGetBytesPerComponent(precision)); }

/// Floats go in groups twice as long as the others.
RecipePtr CreateForPrecision(GxStepKernel kernel, uint32_t precision, uint32_t in, uint32_t out, uint32_t slot0) {
    // A group of 4 in and 1 out thus becomes 8 and 2 for floats. The kernel must exist, because
    // the constant is set without testing the recipe.
    const uint32_t factor = precision == GxPrecision::kFloat ? 2 : 1;
    RecipePtr recipe = COpRecipe::ptCreate(kernel, in * factor, out * factor);
    recipe->SetConstU32(0, slot0);
    return recipe;
}

/// Byte i of each unit comes from byte `placeOf(i)`. Null on a processor that cannot shuffle bytes.
template <class PlaceOf>
RecipePtr CreateShuffle(PlaceOf placeOf) {
    // One table of places serves every unit of the row, so a pattern must repeat within a unit.
    Unit places;
    for (uint32_t i = 0; i < places.size(); ++i) places[i] = placeOf(i);
    RecipePtr recipe = COpRecipe::ptCreate(ShuffleBytes.pfnChoose());
    if (recipe) recipe->SetConst16(0, places.data());
    return recipe;
}

} // namespace

// Reverses the bytes within groups of 2, 4 or 8, for the codes 2, 4 and 5. Any other code gives
// null.
RecipePtr CGxFastFrameBuffer::ptMakeDepthRecipe(uint32_t nSizeCode) {
    struct Swap {
        uint32_t code, bytes;
        const Family& plain;
    };
    static constexpr Swap kSwaps[] = {{2, 2, SwapBytes16}, {4, 4, SwapBytes32}, {5, 8, SwapBytes64}};
    for (const Swap& swap : kSwaps) {
        if (swap.code != nSizeCode) continue;
        // Flipping the low bits of an index mirrors it within its group: with 4 bytes, byte 0
        // comes from 3, 1 from 2 and 5 from 6.
        RecipePtr recipe = CreateShuffle([&](uint32_t i) { return i ^ (swap.bytes - 1); });
        return recipe ? std::move(recipe) : COpRecipe::ptCreate(swap.plain.pfnChoose());
    }
    return nullptr;
}

RecipePtr CGxFastFrameBuffer::ptMakeSwizzleRecipe2(uint32_t nSwizzle, uint32_t nPrecision) {
    static constexpr const Family* kPlain[] = {&SwizzleU8MaskShift, &SwizzleU16ByOffset, &SwizzleF32ByOrder};
    // kRGBA as a swizzle would leave the channels where they are, so it gets no recipe, and
    // neither do orders that are not of four channels.
    if (nSwizzle <= GxChannelOrder::kRGBA || nSwizzle > GxChannelOrder::kLastOfFour) return nullptr;

    const GxChannelOrder::Positions slots = GxChannelOrder::ChannelsOfSlots(nSwizzle);
    const uint32_t nBytes = nGetBytesPerComponent(nPrecision);
    // Each byte moves by the distance between its component and the one wanted there. With slots
    // 2, 1, 0, 3 and 2-byte components, byte 1 comes from 1 + (2 - 0) * 2 = 5. Negative distances
    // wrap around in unsigned arithmetic and still come out right. Floats go straight to the plain
    // kernel.
    if (nPrecision != GxPrecision::kFloat)
        if (RecipePtr recipe =
                CreateShuffle([&](uint32_t i) { return i + (slots[i / nBytes % 4] - i / nBytes % 4) * nBytes; }))
            return recipe;
    return CreateForPrecision(kPlain[SizeIndex(nPrecision)]->pfnChoose(), nPrecision, 4, 4,
                              std::bit_cast<uint32_t>(slots));
}

// Takes one channel out of pixels of four, so four units of input give one of output. A slot
// beyond the fourth gives null.
RecipePtr CGxFastFrameBuffer::ptMakeSwizzleRecipe(uint32_t nPrecision, uint32_t nSlot) {
    static constexpr const Family* kBySize[] = {&GxExtractChannelKernel8, &GxExtractChannelKernel16,
                                                &GxExtractChannelKernel32};
    return nSlot < 4 ? CreateForPrecision(kBySize[SizeIndex(nPrecision)]->pfnChoose(), nPrecision, 4, 1, nSlot)
                     : nullptr;
}

// The constant is the step of the fourth source. With 0 it stays in place, so that bSetPlanar can
// feed a single opaque unit to a whole row.
RecipePtr CGxFastFrameBuffer::ptMakeShiftRecipe(uint32_t nPrecision, bool bFixedFourth) {
    static constexpr const Family* kBySize[] = {&GxInterleaveKernel8, &GxInterleaveKernel16, &GxInterleaveKernel32};
    return CreateForPrecision(kBySize[SizeIndex(nPrecision)]->pfnChoose(), nPrecision, 1, 4,
                              bFixedFourth ? 0 : kGxUnitBytes);
}

RecipePtr CGxFastFrameBuffer::ptMakeLayoutDepthRecipe(uint32_t nPrecision, uint32_t nPlanes) {
    struct Split {
        const Family& anySize;
        const Family* bySize[3];
    };
    static constexpr Split kSplits[] = {
        {DeinterleaveTo2Planes, {&DeinterleaveU8To2Planes, &DeinterleaveU16To2Planes, &DeinterleaveF32To2Planes}},
        {DeinterleaveTo3Planes, {&DeinterleaveU8To3Planes, &DeinterleaveU16To3Planes, &DeinterleaveF32To3Planes}},
        {DeinterleaveTo4Planes, {&DeinterleaveU8To4Planes, &DeinterleaveU16To4Planes, &DeinterleaveF32To4Planes}}};

    // Counts of 2, 3 and 4 pick entries 0, 1 and 2. Any other count ends at the last entry,
    // because a count below 2 wraps around to a large number.
    const Split& split = kSplits[std::min(nPlanes - 2, 2u)];
    // The kernels for any size take floats only with XOP. In the other cases, or when no such
    // kernel is available, the one made for the component's size steps in.
    const bool bAnySizeFits = nPrecision != GxPrecision::kFloat || bGxIsEnabled(GxInstructionSet::XOP);
    GxStepKernel pfnKernel = bAnySizeFits ? split.anySize.pfnChoose() : nullptr;
    if (!pfnKernel) pfnKernel = split.bySize[SizeIndex(nPrecision)]->pfnChoose();
    return CreateForPrecision(pfnKernel, nPrecision, 4, 1, nGetBytesPerComponent(nPrecision));
}

bool CGxFastFrameBuffer::bSetChannelOrder(uint32_t nChannelOrder) {
    if (mState == EState::kEmpty) return false;
    if (nChannelOrder == mFormat.nChannelOrder) return true;
    if (!bIsValidModelOrder(mFormat.nColorModel, nChannelOrder)) return false;
    // Planes stay where they are, as only the recorded order changes. Interleaved pixels must be
    // rearranged first, and if that fails the old order remains, which still describes them.
    if (!mFormat.bPlanar) {
        const uint32_t nSwizzle = nGetChannelSwizzle(mFormat.nChannelOrder, nChannelOrder);
        if (!bApplyInPlace(ptMakeSwizzleRecipe2(nSwizzle, mFormat.nPrecision).get())) return false;
    }
    mFormat.nChannelOrder = nChannelOrder;
    return true;
}

// Three channels become four on the way, with opaque alpha, so the colour model and the channel
// order change together with the arrangement.
bool CGxFastFrameBuffer::bSetPlanar(bool bPlanar) {
    if (bPlanar == mFormat.bPlanar) return true;
    if (!bHoldsPixels()) return false;
    const bool bAddsAlpha = mFormat.nGetChannelCount() == 3;
    SFormat format = mFormat;
    format.bPlanar = bPlanar;
    if (bAddsAlpha) {
        format.nColorModel -= GxColorModel::kDropAlpha;
        format.nChannelOrder = nAdaptChannelOrder(format.nChannelOrder, 4);
    }
    // From here on this buffer has the new format, and `old` holds the pixels to read.
    const Ptr old = poReformat(format, true);
    if (!old) return false;

    const CGxFastFrameBuffer& planar = bPlanar ? *this : *old;
    const CGxFastFrameBuffer& interleaved = bPlanar ? *old : *this;
    const RecipePtr recipe =
        bPlanar ? ptMakeLayoutDepthRecipe(format.nPrecision, 4) : ptMakeShiftRecipe(format.nPrecision, bAddsAlpha);
    // The planes' rows are padded further than a quarter of the pixels' rows, never less.
    const size_t nPixelUnits = interleaved.mFormat.nGetLineUnits();
    Unit opaque = GetOpaqueUnit(format.nPrecision);
    for (uint32_t nRow = 0; nRow < format.nHeight; ++nRow) {
        // The rows come by channel, but the kernels want them by place in the pixel, so InSlots
        // sorts them by the channel order. The opaque unit takes the place of the missing fourth
        // plane.
        std::array<uint8_t*, kMaxPlanes> channels = planar.GetRows(nRow);
        if (bAddsAlpha) channels.back() = opaque.data();
        std::array<uint8_t*, kMaxPlanes> slots = GxChannelOrder::InSlots(format.nChannelOrder, channels);
        if (bPlanar) {
            recipe->Run(slots.data(), interleaved.pGetRow(0, nRow), nPixelUnits);
        } else {
            // Run counts units of input. Here these are units of a single plane, so the length of
            // the pixel row has to be converted first.
            recipe->Run(interleaved.pGetRow(0, nRow), slots.data(), recipe->nInputCount(nPixelUnits));
        }
    }
    return true;
}

/*
 * Builds the steps that fill, transform and swap pixels, and chains such steps so that one row
 * becomes another of exact byte length. A chain is filled with the Append methods, then `bPrepare`
 * fixes the final length and allocates scratch rows, and only then may `Run` be called. The byte
 * counts kept beside the steps tell `RunExactly` where each row ends, so that a cut-off last group
 * passes through small local buffers.
 */
#include "frame_buffers/FastRows.h"

#include <algorithm>
#include <bit>
#include <cstring>

using Fast = CGxFastFrameBuffer;

namespace {

/// No step has a longer group, on either side.
constexpr size_t kMaxGroupBytes = 9 * kGxUnitBytes;

// Copies the low bytes of each slot's word, which relies on little-endian order. The four slots
// repeat until the unit is full.
Fast::Unit UnitOfComponents(uint32_t precision, const std::array<uint32_t, 4>& bySlot) {
    const uint32_t bytes = Fast::nGetBytesPerComponent(precision);
    Fast::Unit unit;
    for (size_t i = 0; i < unit.size() / bytes; ++i) std::memcpy(&unit[i * bytes], &bySlot[i % 4], bytes);
    return unit;
}

uint32_t ComponentOf(uint32_t precision, float value) {
    if (precision == GxPrecision::kFloat) return std::bit_cast<uint32_t>(value);
    if (precision == GxPrecision::kHalf) return Fast::nFloatToTableHalf(value);
    // Not-a-number fails the comparison and becomes 0, like negatives. With a maximum of 255, 0.5
    // gives 127.5 and is cut to 127.
    return value > 0 ? static_cast<uint32_t>(std::min(value, 1.0f) * Fast::nGetMaxValue(precision)) : 0;
}

/// The groups that fit both rows are done where they lie. One more may be cut off by either; it sees zeros behind the
/// source.
void RunExactly(const Fast::COpRecipe& recipe, uint8_t* to, size_t toBytes, const uint8_t* from, size_t fromBytes) {
    const size_t groupIn = recipe.nInElements * kGxUnitBytes, groupOut = recipe.nOutElements * kGxUnitBytes;
    // Were a group 16 bytes in and 32 out, 40 bytes to 80 would give two whole groups. The last 8
    // source bytes then go through `in`, and 16 bytes of `out` are kept.
    const size_t groups = std::min(fromBytes / groupIn, toBytes / groupOut);
    const size_t read = groups * groupIn, written = groups * groupOut;
    recipe.Run(to, from, groups * recipe.nInElements);
    if (written == toBytes) return;

    uint8_t in[kMaxGroupBytes] = {}, out[kMaxGroupBytes];
    std::memcpy(in, from + read, std::min(fromBytes - read, groupIn));
    recipe.Run(out, in, recipe.nInElements);
    std::memcpy(to + written, out, std::min(toBytes - written, groupOut));
}

// Compares addresses as integers, with ends exclusive: rows that merely touch do not overlap.
bool Overlap(const void* a, size_t aBytes, const void* b, size_t bBytes) {
    const auto aStart = reinterpret_cast<uintptr_t>(a), bStart = reinterpret_cast<uintptr_t>(b);
    return aStart < bStart + bBytes && bStart < aStart + aBytes;
}

} // namespace

Fast::Unit GxUnitOfValues(uint32_t nPrecision, const std::array<float, 4>& afBySlot) {
    std::array<uint32_t, 4> components;
    for (size_t i = 0; i < components.size(); ++i) components[i] = ComponentOf(nPrecision, afBySlot[i]);
    return UnitOfComponents(nPrecision, components);
}

Fast::Unit GxUnitOfChannels(uint32_t nPrecision, uint32_t nChannelOrder, uint32_t nMask) {
    std::array<uint32_t, 4> components;
    // Bit i of the mask stands for channel i, not slot i; `InSlots` reorders afterwards. All ones
    // serve every component width, as only the low bytes are taken.
    for (size_t i = 0; i < components.size(); ++i) components[i] = nMask >> i & 1 ? UINT32_MAX : 0;
    return UnitOfComponents(nPrecision, GxChannelOrder::InSlots(nChannelOrder, components));
}

Fast::RecipePtr ptGxMakeFillRecipe(uint32_t nPrecision, uint32_t nChannelOrder, uint32_t nMask,
                                   const std::array<float, 4>& afByChannel) {
    Fast::Unit value = GxUnitOfValues(nPrecision, GxChannelOrder::InSlots(nChannelOrder, afByChannel));
    const Fast::Unit kept = GxUnitOfChannels(nPrecision, nChannelOrder, ~nMask);
    // Leaves the value zero wherever the old bits stay.
    for (size_t i = 0; i < value.size(); ++i) value[i] &= ~kept[i];
    return Fast::ptMakeMaskRecipe(value, kept == Fast::Unit{} ? nullptr : &kept);
}

Fast::RecipePtr ptGxMakeMatrixRecipe(const CGx3x4Matrix& matrix, uint32_t nFromOrder, uint32_t nToOrder, bool bPlanar) {
    // The cast compiles only while the matrix is exactly as large as twelve doubles. The array
    // lives just until the call returns.
    return Fast::ptMakeMatrixRecipe(std::bit_cast<std::array<double, 12>>(matrix).data(), nFromOrder, nToOrder,
                                    bPlanar);
}

Fast::RecipePtr ptGxMakeSwapRecipe(uint32_t nBytes) {
    constexpr uint32_t kCodeOfEightBytes = 5;
    // A caller's 5 must give null, or it would pass for the code of eight bytes.
    return nBytes == kCodeOfEightBytes ? nullptr : Fast::ptMakeDepthRecipe(nBytes == 8 ? kCodeOfEightBytes : nBytes);
}

bool CGxScratchRows::bAllocate(size_t nRows, size_t nRowBytes) {
    constexpr size_t kPadding = 2 * kGxAlignment;
    // Rounds up to the next multiple even when the row already is one, so padding always follows.
    // With a `kPadding` of 64, both 64 and 100 bytes give a stride of 128.
    mStride = (nRowBytes / kPadding + 1) * kPadding;
    mBytes.reset(static_cast<uint8_t*>(GxAlignedAlloc(nRows * mStride)));
    if (mBytes) std::memset(mBytes.get(), 0, nRows * mStride);
    return mBytes != nullptr;
}

void CGxRowChain::Append(const Fast::RecipePtr& recipe) {
    // One null spoils the chain for good; later valid steps do not restore it.
    mValid &= recipe != nullptr;
    if (!recipe) return;
    mSteps.push_back(*recipe);
    // A step may move what it has of its last unit anywhere in what that unit becomes.
    mBytes.push_back(recipe->nOutputCount(recipe->nUnitsForBytes(mBytes.back())) * kGxUnitBytes);
}

void CGxRowChain::AppendPrecision(uint32_t nFrom, uint32_t nTo) {
    if (nFrom != nTo) Append(Fast::ptMakeDepthConvertRecipe(nFrom, nTo));
}

void CGxRowChain::AppendOrder(uint32_t nFrom, uint32_t nTo, uint32_t nPrecision) {
    if (nFrom != nTo) Append(Fast::ptMakeSwizzleRecipe2(Fast::nGetChannelSwizzle(nFrom, nTo), nPrecision));
}

bool CGxRowChain::bPrepare(size_t nDestinationBytes) {
    mBytes.back() = std::min(mBytes.back(), nDestinationBytes);
    // The largest size leaves out the last entry, which goes to the caller's row, but includes the
    // source, which `Run` may have to copy. With no steps that range would be empty, so it is not
    // looked at.
    return mValid && (mSteps.empty() || mBetween.bAllocate(2, *std::max_element(mBytes.begin(), mBytes.end() - 1)));
}

void CGxRowChain::Run(void* pvDestination, const void* pvSource) const {
    if (mSteps.empty()) {
        if (pvDestination != pvSource) std::memmove(pvDestination, pvSource, mBytes.back());
        return;
    }
    // A single step would overwrite source bytes it has yet to read. Longer chains need no copy,
    // since their first step writes to scratch and has finished with the source before the
    // destination is touched.
    if (mSteps.size() == 1 && Overlap(pvDestination, mBytes.back(), pvSource, mBytes.front()))
        pvSource = std::memcpy(mBetween[0], pvSource, mBytes.front());

    const auto* pFrom = static_cast<const uint8_t*>(pvSource);
    for (size_t i = 0; i < mSteps.size(); ++i) {
        // Scratch rows alternate, so no step reads the row it writes: step 0 fills row 0, step 1
        // reads it and fills row 1, step 2 may then reuse row 0.
        uint8_t* pTo = i + 1 < mSteps.size() ? mBetween[i % 2] : static_cast<uint8_t*>(pvDestination);
        RunExactly(mSteps[i], pTo, mBytes[i + 1], pFrom, mBytes[i]);
        pFrom = pTo;
    }
}

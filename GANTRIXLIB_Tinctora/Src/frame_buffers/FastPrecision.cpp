/*
 * Converts components between 8 bits, 9 to 16 bits, halves and floats. FindConversion picks a
 * kernel family by the two precisions, and SetConversionConstants gives the kernel its shift,
 * factors or limit. Where the processor has no variant for a conversion with halves, a lookup
 * kernel reads a table that SharedTable makes once and keeps. bConvertPrecision records the
 * recipe, runs it in place when the component size stays, or runs it from the old planes into new
 * ones.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "pixel_kernels/PrecisionKernels.h"
#include "services/GxHalf.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <mutex>

using COpRecipe = CGxFastFrameBuffer::COpRecipe;
using RecipePtr = CGxFastFrameBuffer::RecipePtr;
using GxPrecision::k8Bit;
using GxPrecision::kFloat;
using GxPrecision::kHalf;

namespace {

// A table indexed by words has an entry for each of the 65536 values, so no word in a picture can
// lie outside it.
constexpr uint32_t kWordCodes = 0x10000, kByteCodes = 0x100;
constexpr uint32_t kHalfSign = 0x8000, kHalfExponent = 0x7C00, kHalfMantissa = 0x3FF;
constexpr float kLargestHalf = 65504;

float HalfToFloat(uint32_t half) {
    const uint32_t sign = (half & kHalfSign) << 16, exponent = half & kHalfExponent, mantissa = half & kHalfMantissa;
    // As the processor does it, a NaN keeps its payload and becomes quiet.
    if (exponent == kHalfExponent)
        return std::bit_cast<float>(sign | (mantissa ? 0x7FC00000 | mantissa << 13 : 0x7F800000));
    // The mantissa with its hidden bit is an integer that is scaled by the exponent: 0x3C00 has
    // exponent 15 and mantissa 0, and 1024 * 2^(15 - 25) is 1. With exponent 0 there is no hidden
    // bit, and the value is a multiple of 2^-24.
    const float magnitude =
        exponent ? std::ldexp(float(mantissa + 1024), int(exponent >> 10) - 25) : mantissa * 0x1p-24f;
    return sign ? -magnitude : magnitude;
}

/// In floats, so that it gives the same codes as the kernels.
uint32_t HalfToCode(uint32_t half, uint32_t largest) {
    const float value = HalfToFloat(half);
    // NaN fails the comparison and gives 0 like the negative values, and infinity is cut to the
    // largest code. Halves round up: 0.5 toward 255 is 127.5, plus 0.5 is 128.
    return value > 0 ? static_cast<uint32_t>(std::min(value, 1.0f) * largest + 0.5f) : 0;
}

float Reciprocal(uint32_t precision) { return static_cast<float>(1.0 / CGxFastFrameBuffer::nGetMaxValue(precision)); }

template <class Entry, class EntryOf>
CGxAlignedPtr<Entry[]> CreateTable(uint32_t count, EntryOf entryOf) {
    CGxAlignedPtr<Entry[]> table(static_cast<Entry*>(GxAlignedAlloc(count * sizeof(Entry))));
    // Without memory the loop does not start, and the caller gets null.
    for (uint32_t i = 0; table && i < count; ++i) table[i] = entryOf(i);
    return table;
}

CGxAlignedPtr<uint16_t[]> CreateCodeToHalfTable(uint32_t count, uint32_t precision) {
    const uint32_t largest = CGxFastFrameBuffer::nGetMaxValue(precision);
    return CreateTable<uint16_t>(count, [=](uint32_t code) -> uint16_t {
        // Words above the largest code of the precision give 0, not a value above 1.
        return code != 0 && code <= largest ? CGxFastFrameBuffer::nFloatToTableHalf(code * Reciprocal(precision)) : 0;
    });
}

/// One side is halves. The table is made when it is first needed, and lives as long as the process.
const void* SharedTable(uint32_t from, uint32_t to) {
    using Fast = CGxFastFrameBuffer;
    // Each table has its own mutex, so making one does not hold up those who need another.
    struct Shared {
        std::mutex mutex;
        const void* table = nullptr;
    };
    // Row 0 is for conversions from halves, by target; row 1 for those to halves, by source.
    static Shared tables[2][GxPrecision::k9Bit + 1];

    Shared& shared = from == kHalf ? tables[0][to] : tables[1][from];
    const std::lock_guard lock(shared.mutex);
    // A table that could not be made stays null, so the next call tries again.
    if (shared.table) return shared.table;
    // release() gives up ownership, as nothing frees a shared table. From 8 bits the table has
    // only 256 entries, and so has its own maker.
    if (from == k8Bit) return shared.table = Fast::pnCreate8BitToHalfTable().release();
    if (from != kHalf) return shared.table = Fast::pnCreateIntToHalfTable(from).release();
    if (to == k8Bit) return shared.table = Fast::pbCreateHalfTo8BitTable().release();
    if (to == kFloat) return shared.table = Fast::pfCreateHalfToFloatTable().release();
    return shared.table = Fast::pnCreateHalfToIntTable(to).release();
}

struct Conversion {
    // Null when there is no such conversion, as between two equal precisions of 8 bits, floats or
    // halves.
    const GxKernelFamily<GxStepKernel>* family;
    /// For a processor on which the family has no variant.
    GxStepKernel lookup = nullptr;
};

Conversion FindConversion(uint32_t from, uint32_t to) {
    // From, then to: 8 bits, floats, halves, 9 to 16 bits.
    static constexpr Conversion kConversions[4][4] = {
        {{}, {&ConvertU8ToF32}, {&ConvertU8ToF16, LookupU8ToU16}, {&ConvertU8ToU16N}},
        {{&ConvertF32ToU8}, {}, {&ConvertF32ToF16}, {&ConvertF32ToU16N}},
        {{&ConvertF16ToU8, LookupU16ToU8}, {&ConvertF16ToF32, LookupU16ToU32}, {}, {&ConvertF16ToU16N, LookupU16ToU16}},
        {{&ConvertU16NToU8}, {&ConvertU16NToF32}, {&ConvertU16NToF16, LookupU16ToU16}, {&NarrowU16N}}};

    if (!GxPrecision::bIsValid(from) || !GxPrecision::bIsValid(to)) return {};
    // Among the words a smaller precision number means more bits, so this is the way from fewer
    // bits to more, such as from 10 to 12.
    if (GxPrecision::bIsWord(to) && to < from) return {&WidenU16N};
    // All words share the last row and column: 10 bits to 8 bits takes row 3, column 0, which is
    // ConvertU16NToU8.
    return kConversions[std::min(from, GxPrecision::k16Bit) - 1][std::min(to, GxPrecision::k16Bit) - 1];
}

void SetConversionConstants(COpRecipe& recipe, uint32_t from, uint32_t to, const float* scale) {
    const int fromBits = GxPrecision::nBits(from), toBits = GxPrecision::nBits(to);
    // Floats and halves count as 0 bits here. Between two integer precisions the constant is the
    // difference in bits, so 10 to 8 bits gives 2.
    if (fromBits && toBits) {
        recipe.SetConstU32(0, std::abs(fromBits - toBits));
    } else if (fromBits) {
        float factors[4];
        // One factor for each of four components. The caller's scale takes part only on the way
        // from integers to floats, and is passed over otherwise.
        for (int i = 0; i < 4; ++i) factors[i] = Reciprocal(from) * (scale && to == kFloat ? scale[i] : 1);
        recipe.SetConst16(0, factors);
    } else {
        // Toward integers this is the largest code, as a float. Between floats and halves it is
        // the largest finite half.
        recipe.SetConstFloat(0, toBits ? CGxFastFrameBuffer::nGetMaxValue(to) : kLargestHalf);
    }
}

} // namespace

uint16_t CGxFastFrameBuffer::nFloatToTableHalf(float fValue) {
    const uint16_t nHalf = GxFloatToHalf(std::bit_cast<uint32_t>(fValue));
    // A result without exponent bits, a zero or a subnormal, becomes plain 0. At 16 bits this
    // turns the codes 1 to 3 into 0, since 3 / 65535 lies below 2^-14, while 4 / 65535 lies just
    // above it.
    return nHalf & kHalfExponent ? nHalf : 0;
}

CGxAlignedPtr<uint8_t[]> CGxFastFrameBuffer::pbCreateHalfTo8BitTable() {
    return CreateTable<uint8_t>(kWordCodes, [](uint32_t half) { return HalfToCode(half, UINT8_MAX); });
}

CGxAlignedPtr<float[]> CGxFastFrameBuffer::pfCreateHalfToFloatTable() {
    return CreateTable<float>(kWordCodes, HalfToFloat);
}

CGxAlignedPtr<uint16_t[]> CGxFastFrameBuffer::pnCreateHalfToIntTable(uint32_t nPrecision) {
    return CreateTable<uint16_t>(kWordCodes, [=](uint32_t half) { return HalfToCode(half, nGetMaxValue(nPrecision)); });
}

CGxAlignedPtr<uint16_t[]> CGxFastFrameBuffer::pnCreateIntToHalfTable(uint32_t nPrecision) {
    return CreateCodeToHalfTable(kWordCodes, nPrecision);
}

CGxAlignedPtr<uint16_t[]> CGxFastFrameBuffer::pnCreate8BitToHalfTable() {
    return CreateCodeToHalfTable(kByteCodes, k8Bit);
}

RecipePtr CGxFastFrameBuffer::ptMakeDepthConvertRecipe(uint32_t nFromPrecision, uint32_t nToPrecision,
                                                       const float* pfScale) {
    const Conversion conversion = FindConversion(nFromPrecision, nToPrecision);
    if (!conversion.family) return nullptr;
    // Only the ratio follows from the sizes: 8 bits to floats reads 2 units and writes 8.
    const uint32_t nIn = 2 * nGetBytesPerComponent(nFromPrecision), nOut = 2 * nGetBytesPerComponent(nToPrecision);
    if (RecipePtr recipe = COpRecipe::ptCreate(conversion.family->pfnChoose(), nIn, nOut)) {
        SetConversionConstants(*recipe, nFromPrecision, nToPrecision, pfScale);
        return recipe;
    }

    // The family has no variant here. The scaling is already in the table, so the lookup kernel
    // gets only its address.
    const void* pvTable = SharedTable(nFromPrecision, nToPrecision);
    if (!pvTable) return nullptr;
    RecipePtr recipe = COpRecipe::ptCreate(conversion.lookup, nIn, nOut);
    recipe->SetConstPointer(0, pvTable);
    recipe->bReadsExternal = nToPrecision != kFloat;
    return recipe;
}

bool CGxFastFrameBuffer::bConvertPrecision(uint32_t nPrecision) {
    if (nPrecision == mFormat.nPrecision) return true;
    SFormat format = mFormat;
    format.nPrecision = nPrecision;
    if (!bCanRunOrRecord() || !format.bIsValid()) return false;
    const RecipePtr recipe = ptMakeDepthConvertRecipe(mFormat.nPrecision, nPrecision);
    if (!recipe) return false;

    // Components of the same size can be written back where they were read. bApplyInPlace also
    // does the recording, and what it tests, the recipe and bCanRunOrRecord, has been tested
    // above.
    if (mDeferred || format.nGetBytesPerComponent() == mFormat.nGetBytesPerComponent()) {
        bApplyInPlace(recipe.get());
        // The format changes only now, because Record and the in-place run both need the old one.
        AdoptFormat(format);
        return true;
    }
    // The buffer now has new planes in the new format, and `old` has the former ones as the
    // source. If the batch fails, swapping the two brings the former state back.
    const Ptr old = poReformat(format, true);
    if (!old) return false;
    CBatch batch(*this, *old);
    if (batch.bAddStep(CBatch::kDestination, CBatch::kSource, recipe) && batch.bProcess()) return true;
    Swap(*old);
    return false;
}

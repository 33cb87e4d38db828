/*
 * Builds lookup tables that turn each code of a source precision into an encoded value of a target
 * precision, and caches them for the process. A code is first read as a double, where full scale
 * is 1.0 for integers, and then encoded by the target's function. bBuildLookupTable makes a fresh
 * table for its caller, while bGetLookupTables keeps one per pair of precisions under a lock.
 */
#include "frame_buffers/FloatSampleKernels.h"
#include "frame_buffers/GxFrameBufferConverter.h"
#include "services/GxAlignedAlloc.h"
#include "services/GxHalf.h"

#include <algorithm>
#include <bit>
#include <mutex>

using namespace GxFormat;

namespace Tinctora {
namespace {

double ValueOfCode(uint32_t precision, uint32_t code) {
    if (precision != kHalf) return double(code) / (CGxDefaultChannelConverter::nGetLookupTableSize(precision) - 1);

    constexpr uint32_t kExponentBits = 0x7C00;
    constexpr double kNotFinite = 1e9;
    // Infinities and NaNs of either sign become one large positive number, which ToInteger clamps
    // to full scale. A NaN would pass through std::clamp and have no defined conversion to an
    // integer.
    if ((code & kExponentBits) == kExponentBits) return kNotFinite;
    const auto half = uint16_t(code);
    float value = 0;
    GxSamplesToFloats(&value, &half, 1, GxSampleKind::Half);
    return value;
}

template <class Entry, uint32_t kFullScale>
Entry ToInteger(double value) {
    // Adding 0.5 before the truncating cast rounds to nearest. Code 512 of 1024 gives 512/1023 *
    // 255 + 0.5 = 128.1, stored as 128; negative half floats end at 0.
    return Entry(std::clamp(value * kFullScale + 0.5, 0.0, double{kFullScale}));
}

uint16_t ToHalf(double value) { return GxFloatToHalf(std::bit_cast<uint32_t>(float(value))); }

float ToFloat(double value) { return float(value); }

template <auto kEncode>
void* BuildTable(uint32_t sourcePrecision) {
    using Entry = decltype(kEncode(0));
    const uint32_t size = CGxDefaultChannelConverter::nGetLookupTableSize(sourcePrecision);
    auto* const table = static_cast<Entry*>(GxAlignedAlloc(size * sizeof(Entry)));
    for (uint32_t code = 0; table && code < size; ++code) table[code] = kEncode(ValueOfCode(sourcePrecision, code));
    return table;
}

// Indexed by target precision, so the order must match that of the sizes in nGetLookupTableSize.
constexpr void* (*kBuildersByTarget[kPrecisionCount])(uint32_t) = {
    BuildTable<ToInteger<uint8_t, 255>>,
    BuildTable<ToInteger<uint32_t, 1023>>,
    BuildTable<ToInteger<uint32_t, 1023>>,
    BuildTable<ToInteger<uint16_t, 65535>>,
    BuildTable<ToHalf>,
    BuildTable<ToInteger<uint32_t, 0xFFFFFFFE>>,
    BuildTable<ToFloat>,
};

} // namespace

uint32_t CGxDefaultChannelConverter::nGetLookupTableSize(uint32_t precision) {
    constexpr uint32_t kSizes[kPrecisionCount] = {256, 1024, 1024, 65536, 65536, 0, 0};
    return precision < kPrecisionCount ? kSizes[precision] : 0;
}

bool CGxDefaultChannelConverter::bBuildLookupTable(uint32_t sourcePrecision, uint32_t targetPrecision, void** table) {
    // A size of 0 marks sources without tables, here the two 32-bit precisions and unknown values.
    if (nGetLookupTableSize(sourcePrecision) == 0 || targetPrecision >= kPrecisionCount) return false;
    *table = kBuildersByTarget[targetPrecision](sourcePrecision);
    return *table != nullptr;
}

bool CGxDefaultChannelConverter::bGetLookupTables(uint32_t sourcePrecision, uint32_t targetPrecision, bool,
                                                  const void** table0, const void** table1, const void** table2,
                                                  const void** table3) {
    if (sourcePrecision >= kPrecisionCount || targetPrecision >= kPrecisionCount) return false;
    static std::mutex mutex;
    static void* cache[kPrecisionCount][kPrecisionCount];

    const std::lock_guard lock(mutex);
    void*& table = cache[sourcePrecision][targetPrecision];
    // A failed build leaves the entry null, so a later call tries again.
    if (!table && !bBuildLookupTable(sourcePrecision, targetPrecision, &table)) return false;
    *table0 = *table1 = *table2 = *table3 = table;
    return true;
}

} // namespace Tinctora

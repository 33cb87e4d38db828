/*
 * Turns what the processor reports into a record of features, model numbers and a few combined
 * flags. ProbeCpuidFeatures collects the answer, the constructor decodes it, and
 * GetCpuFeatureRecord shares one constant record. `detected` stays as the processor gave it, while
 * `enabled` can be cut down.
 */
#include "Audio/CpuFeatures.h"

#include "zelcore/Processor.h"
#include "zelcore/Utility.h"

#include <algorithm>
#include <iterator>

namespace {

using zelcore::processor::Extensions;

/// By the numbers of CpuFeature.
constexpr Extensions::Extension kExtensions[] = {
    Extensions::kMMX,   Extensions::k3DNowPlus, Extensions::kSSE,   Extensions::kSSE2,   Extensions::kSSE3,
    Extensions::kSSSE3, Extensions::kSSE4A,     Extensions::kSSE41, Extensions::kSSE42,  Extensions::kAES,
    Extensions::kAVX,   Extensions::kAVX2,      Extensions::kFMA,   Extensions::kFMA4,   Extensions::kXOP,
    Extensions::kF16C,  Extensions::kPOPCNT,    Extensions::kUAL,   Extensions::kRDTSCP, Extensions::kRDRAND,
};
// Catches a wrong number of entries but not a wrong order, which would file features under the
// wrong index.
static_assert(std::size(kExtensions) == kCpuFeatureCount);

} // namespace

CpuidAnswer ProbeCpuidFeatures() {
    const zelcore::processor::Description& processor = zelcore::processor::GetDescription();
    CpuidAnswer answer{
        .signature = processor.signature, .vendor = processor.vendor.data(), .brand = processor.brand.data()};
    std::ranges::transform(kExtensions, answer.features.begin(), zelcore::processor::Has);
    return answer;
}

// Model, family and stepping are cut out of the member `signature`, which therefore has to be
// declared before them. Signature 0x600F20 gives family 6 + 15 = 0x15, model 0 * 16 + 2 = 2 and
// stepping 0.
CpuFeatureRecord::CpuFeatureRecord(const CpuidAnswer& answer)
    : detected(answer.features),
      enabled(answer.features),
      signature(answer.signature),
      model((signature >> 16 & 15) * 16 + (signature >> 4 & 15)),
      family((signature >> 20 & 255) + (signature >> 8 & 15)),
      stepping(signature & 15),
      processorCount(zelcore::utility::CPUCount()),
      vendor(answer.vendor),
      brand(answer.brand) {
    const auto has = [this](CpuFeature feature) { return detected[static_cast<size_t>(feature)]; };
    using enum CpuFeature;
    hasSsse3OrSse4a = has(ssse3) || has(sse4a);
    hasSsse3Only = has(ssse3) && !has(sse4a) && !has(sse41);
    hasNeitherSse41NorSse4a = !has(sse41) && !has(sse4a);
    hasXopAndFma4OrRdrandWithoutAvx = (has(xop) && has(fma4)) || (has(rdrand) && !has(avx));
    const bool isPiledriverModel = family == 0x15 && (model == 0x02 || (model >= 0x10 && model <= 0x1F));
    isPiledriver = isPiledriverModel && has(sse4a) && has(xop) && has(fma4) && has(fma) && !has(avx2);
}

// Tells whether the processor has the feature, not whether it was still enabled. The combined
// flags come from `detected` and do not change.
bool CpuFeatureRecord::DisableFeature(int32_t index) {
    if (index < 0 || index >= static_cast<int32_t>(kCpuFeatureCount)) return false;
    enabled[index] = false;
    return detected[index];
}

const CpuFeatureRecord& GetCpuFeatureRecord() {
    static const CpuFeatureRecord record;
    return record;
}

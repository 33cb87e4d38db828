#include "Audio/CpuFeatures.h"

#include "zelcore/Utility.h"

#include <cpuid.h>

#include <cstring>

namespace {

struct Registers {
    uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;
};

Registers AskCpuid(uint32_t leaf) {
    Registers r;
    __cpuid_count(leaf, 0, r.eax, r.ebx, r.ecx, r.edx);
    return r;
}

std::string GetText(std::initializer_list<uint32_t> registers) {
    std::string text(registers.size() * sizeof(uint32_t), '\0');
    std::memcpy(text.data(), registers.begin(), text.size());
    return text.c_str();
}

/// The leaves that tell features.
enum Leaf : uint32_t { kStandard = 1, kStructured = 7, kExtended = 0x80000001 };

struct FeatureBit {
    CpuFeature feature;
    Leaf leaf;
    uint32_t Registers::*reg;
    int bit;
    bool needsAvx = false;
};

constexpr FeatureBit kFeatureBits[] = {
    {CpuFeature::mmx, kStandard, &Registers::edx, 23},
    {CpuFeature::amd3DNowExtensions, kExtended, &Registers::edx, 30},
    {CpuFeature::sse, kStandard, &Registers::edx, 25},
    {CpuFeature::sse2, kStandard, &Registers::edx, 26},
    {CpuFeature::sse3, kStandard, &Registers::ecx, 0},
    {CpuFeature::ssse3, kStandard, &Registers::ecx, 9},
    {CpuFeature::sse4a, kExtended, &Registers::ecx, 6},
    {CpuFeature::sse41, kStandard, &Registers::ecx, 19},
    {CpuFeature::sse42, kStandard, &Registers::ecx, 20},
    {CpuFeature::aes, kStandard, &Registers::ecx, 25},
    {CpuFeature::avx, kStandard, &Registers::ecx, 28, true},
    {CpuFeature::avx2, kStructured, &Registers::ebx, 5, true},
    {CpuFeature::fma, kStandard, &Registers::ecx, 12, true},
    {CpuFeature::fma4, kExtended, &Registers::ecx, 16, true},
    {CpuFeature::xop, kExtended, &Registers::ecx, 11, true},
    {CpuFeature::f16c, kStandard, &Registers::ecx, 29, true},
    {CpuFeature::popcnt, kStandard, &Registers::ecx, 23},
    {CpuFeature::misalignedSse, kExtended, &Registers::ecx, 7},
    {CpuFeature::rdtscp, kExtended, &Registers::edx, 27},
    {CpuFeature::rdrand, kStandard, &Registers::ecx, 30},
};

/// Whether the processor has AVX and the system saves its registers.
bool HasUsableAvx(const Registers& standard) {
    constexpr uint32_t kSystemSavesRegisters = 1 << 27, kAvx = 1 << 28;
    constexpr uint32_t kSseAndAvxState = 6;
    if ((standard.ecx & kSystemSavesRegisters) == 0 || (standard.ecx & kAvx) == 0) return false;
    uint32_t low, high;
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return (low & kSseAndAvxState) == kSseAndAvxState;
}

constexpr uint32_t kFirstExtendedLeaf = 0x80000000;
constexpr uint32_t kFirstBrandLeaf = 0x80000002, kLastBrandLeaf = 0x80000004;

} // namespace

CpuidAnswer ProbeCpuidFeatures() {
    CpuidAnswer answer;
    const Registers first = AskCpuid(0);
    answer.vendor = GetText({first.ebx, first.edx, first.ecx});
    if (first.eax < kStandard) return answer;

    const Registers standard = AskCpuid(kStandard);
    const uint32_t lastExtendedLeaf = AskCpuid(kFirstExtendedLeaf).eax;
    answer.signature = standard.eax;
    const Registers structured = first.eax >= kStructured ? AskCpuid(kStructured) : Registers();
    const Registers extended = lastExtendedLeaf >= kExtended ? AskCpuid(kExtended) : Registers();
    const bool hasAvx = HasUsableAvx(standard);
    for (const FeatureBit& row : kFeatureBits) {
        const Registers& registers = row.leaf == kStandard ? standard : row.leaf == kExtended ? extended : structured;
        const bool isSet = registers.*row.reg >> row.bit & 1;
        answer.features[static_cast<size_t>(row.feature)] = isSet && (hasAvx || !row.needsAvx);
    }
    if (lastExtendedLeaf >= kLastBrandLeaf)
        for (uint32_t leaf = kFirstBrandLeaf; leaf <= kLastBrandLeaf; ++leaf) {
            const Registers part = AskCpuid(leaf);
            answer.brand += GetText({part.eax, part.ebx, part.ecx, part.edx});
        }
    return answer;
}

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

bool CpuFeatureRecord::DisableFeature(int32_t index) {
    if (index < 0 || index >= static_cast<int32_t>(kCpuFeatureCount)) return false;
    enabled[index] = false;
    return detected[index];
}

const CpuFeatureRecord& GetCpuFeatureRecord() {
    static const CpuFeatureRecord record;
    return record;
}

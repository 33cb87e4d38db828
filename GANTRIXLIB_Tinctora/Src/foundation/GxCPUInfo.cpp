#include "foundation/GxCPUInfo.h"

#include <cpuid.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

using F = SGxCpuFeatures;
using Registers = IGxProcessor::Registers;
using DetectedFlags = CGxCPUInfo::DetectedFlags;
using EnabledFlags = CGxCPUInfo::EnabledFlags;

enum Leaf : uint32_t {
    kVendor = 0,
    kStandard = 1,
    kStructured = 7,
    kHighestExtended = 0x80000000,
    kExtended = 0x80000001,
    kFirstBrand = 0x80000002,
    kLastBrand = 0x80000004,
};
enum Register { kEax, kEbx, kEcx, kEdx };
constexpr int kNothing = -1;

struct Feature {
    const char* name;
    Leaf leaf;
    Register in;
    int bit;
    int needs = kNothing; ///< an earlier feature, and through it all that this needs
};

// clang-format off
constexpr Feature kFeatures[] = {
    {"MMX",             kStandard,   kEdx, 23},
    {"3DNow!+",         kExtended,   kEdx, 30},
    {"SSE",             kStandard,   kEdx, 25},
    {"SSE2",            kStandard,   kEdx, 26, F::kSSE},
    {"SSE3",            kStandard,   kEcx,  0, F::kSSE2},
    {"SSSE3",           kStandard,   kEcx,  9, F::kSSE3},
    {"SSE4A",           kExtended,   kEcx,  6, F::kSSE3},
    {"SSE4.1",          kStandard,   kEcx, 19, F::kSSSE3},
    {"SSE4.2",          kStandard,   kEcx, 20, F::kSSE41},
    {"AVX",             kStandard,   kEcx, 28, F::kSSE2},
    {"XOP",             kExtended,   kEcx, 11, F::kAVX},
    {"FMA4",            kExtended,   kEcx, 16, F::kAVX},
    {"F16C",            kStandard,   kEcx, 29, F::kAVX},
    {"FMA",             kStandard,   kEcx, 12, F::kAVX},
    {"AVX2",            kStructured, kEbx,  5, F::kAVX},
    {"AVX512F",         kStructured, kEbx, 16, F::kAVX2},
    {"AVX512CD",        kStructured, kEbx, 28, F::kAVX512F},
    {"AVX512DQ",        kStructured, kEbx, 17, F::kAVX512CD},
    {"AVX512VL",        kStructured, kEbx, 31, F::kAVX512DQ},
    {"AVX512BW",        kStructured, kEbx, 30, F::kAVX512VL},
    {"AVX512IFMA",      kStructured, kEbx, 21, F::kAVX512BW},
    {"AVX512VBMI",      kStructured, kEcx,  1, F::kAVX512IFMA},
    {"AVX512VBMI2",     kStructured, kEcx,  6, F::kAVX512VBMI},
    {"AVX512VNNI",      kStructured, kEcx, 11, F::kAVX512VBMI2},
    {"AVX512BITALG",    kStructured, kEcx, 12, F::kAVX512VNNI},
    {"AVX512VPOPCNTDQ", kStructured, kEcx, 14, F::kAVX512CD},
    {"AVX512ER",        kStructured, kEbx, 27, F::kAVX512CD},
    {"AVX512PF",        kStructured, kEbx, 26, F::kAVX512ER},
    {"AVX5124FMAPS",    kStructured, kEdx,  3, F::kAVX512PF},
    {"AVX5124VNNIW",    kStructured, kEdx,  2, F::kAVX5124FMAPS},
    {"UAL",             kExtended,   kEcx,  7},
    {"RDTSCP",          kExtended,   kEdx, 27},
    {"CLMUL",           kStandard,   kEcx,  1},
    {"AES",             kStandard,   kEcx, 25},
    {"SHA",             kStructured, kEbx, 29},
    {"RDRAND",          kStandard,   kEcx, 30},
    {"RDSEED",          kStructured, kEbx, 18},
    {"POPCNT",          kStandard,   kEcx, 23},
    {"ABM",             kExtended,   kEcx,  5},
    {"TBM",             kExtended,   kEcx, 21},
    {"BMI",             kStructured, kEbx,  3},
    {"BMI2",            kStructured, kEbx,  8, F::kBMI},
    {"ADX",             kStructured, kEbx, 19},
    {"MOVBE",           kStandard,   kEcx, 22},
};
// clang-format on
static_assert(std::size(kFeatures) == F::kFeatureCount);

bool IsFeature(int feature) { return feature >= 0 && feature < F::kFeatureCount; }

class ThisProcessor : public IGxProcessor {
public:
    Registers Cpuid(uint32_t leaf) const override {
        Registers r{};
        __cpuid_count(leaf, 0, r[kEax], r[kEbx], r[kEcx], r[kEdx]);
        return r;
    }

    uint64_t nGetSavedState() const override {
        uint32_t low, high;
        asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
        return uint64_t(high) << 32 | low;
    }
};

Registers ReadFeatures(CGxCpuProbe& probe, const IGxProcessor& processor, Leaf leaf) {
    const Registers registers = processor.Cpuid(leaf);
    for (int i = 0; i < F::kFeatureCount; ++i)
        if (kFeatures[i].leaf == leaf) probe.abFeatures[i] = registers[kFeatures[i].in] >> kFeatures[i].bit & 1;
    return registers;
}

/// Wide registers are of no use unless the operating system saves them when it changes threads.
void DropUnsavedRegisters(CGxCpuProbe& probe, const IGxProcessor& processor, const Registers& standard) {
    constexpr uint32_t kSystemUsesXsave = 1 << 27;
    constexpr uint64_t kYmmState = 0x06, kZmmState = 0xE0;

    const bool canAsk = probe.abFeatures[F::kAVX] && (standard[kEcx] & kSystemUsesXsave);
    const uint64_t saved = canAsk ? processor.nGetSavedState() : 0;
    if ((saved & kYmmState) != kYmmState) probe.abFeatures[F::kAVX] = false;
    if ((saved & kZmmState) != kZmmState) probe.abFeatures[F::kAVX512F] = false;
}

void ReadBrand(CGxCpuProbe& probe, const IGxProcessor& processor) {
    for (uint32_t leaf = kFirstBrand; leaf <= kLastBrand; ++leaf)
        std::memcpy(&probe.szBrand[(leaf - kFirstBrand) * sizeof(Registers)], processor.Cpuid(leaf).data(),
                    sizeof(Registers));
}

CGxCpuProbe ProbeThisProcessor() {
    CGxCpuProbe probe;
    ProbeEngineCpuidFeatures(probe);
    return probe;
}

uint32_t CountProcessors() {
    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
    return uint32_t(std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L));
}

template <class Flags>
CGxString ListNames(const Flags& flags) {
    CGxString names;
    for (int i = 0; i < F::kFeatureCount; ++i) {
        if (!flags[i]) continue;
        if (!names.bIsEmpty()) names += ' ';
        names += kFeatures[i].name;
    }
    return names;
}

void EnableListed(CGxString list, const DetectedFlags& detected, CGxString& detectedNames, EnabledFlags& enabled) {
    if (detectedNames.bIsEmpty()) detectedNames = ListNames(detected);

    DetectedFlags wanted{};
    for (CGxString name; list.bExtractToken(" ", name);) {
        name.Trim();
        for (int i = 0; i < F::kFeatureCount; ++i)
            if (name.nCompare(kFeatures[i].name, CGxString::kCompareNoCase) == 0) wanted[i] = true;
    }
    for (int i = 0; i < F::kFeatureCount; ++i) enabled[i] = detected[i] && wanted[i];
}

} // namespace

void ProbeEngineCpuidFeatures(CGxCpuProbe& probe) { ProbeEngineCpuidFeatures(probe, ThisProcessor()); }

void ProbeEngineCpuidFeatures(CGxCpuProbe& probe, const IGxProcessor& processor) {
    const Registers basic = processor.Cpuid(kVendor);
    const uint32_t vendor[] = {basic[kEbx], basic[kEdx], basic[kEcx]};
    std::memcpy(probe.szVendor.data(), vendor, sizeof vendor);
    if (basic[kEax] < kStandard) return;

    const Registers standard = ReadFeatures(probe, processor, kStandard);
    probe.nSignature = standard[kEax];
    if (basic[kEax] >= kStructured) ReadFeatures(probe, processor, kStructured);
    DropUnsavedRegisters(probe, processor, standard);

    const uint32_t highestExtended = processor.Cpuid(kHighestExtended)[kEax];
    if (highestExtended != kHighestExtended) ReadFeatures(probe, processor, kExtended);
    if (highestExtended >= kLastBrand) ReadBrand(probe, processor);
}

CGxCPUInfo::CGxCPUInfo() : CGxCPUInfo(ProbeThisProcessor()) {}

CGxCPUInfo::CGxCPUInfo(const CGxCpuProbe& probe) {
    Describe(probe);
    for (int i = 0; i < kFeatureCount; ++i) bEnableFeature(i);
}

void CGxCPUInfo::Detect() { Describe(ProbeThisProcessor()); }

void CGxCPUInfo::Describe(const CGxCpuProbe& probe) {
    nSignature = probe.nSignature;
    nStepping = nSignature & 0xF;
    nModel = (nSignature >> 4 & 0xF) + 16 * (nSignature >> 16 & 0xF);
    nFamily = (nSignature >> 8 & 0xF) + (nSignature >> 20 & 0xFF);
    nProcessorCount = CountProcessors();

    szVendor = probe.szVendor;
    szBrand = probe.szBrand;
    sVendor = szVendor.data();
    sBrand = szBrand.data();
    while (sBrand.bReplace("  ", " ")) continue;

    for (int i = 0; i < kFeatureCount; ++i)
        abDetected[i] = probe.abFeatures[i] && (kFeatures[i].needs == kNothing || abDetected[kFeatures[i].needs]);
    abDetected2 = abDetected;
    DeriveHints(probe.abFeatures);
}

void CGxCPUInfo::DeriveHints(const DetectedFlags& reported) {
    constexpr uint32_t kBulldozerFamily = 21;
    const bool xopAndFma4 = reported[kXOP] && reported[kFMA4];
    const bool piledriverModel = nFamily == kBulldozerFamily && (nModel == 2 || (nModel >= 16 && nModel <= 31));

    bSSSE3OrSSE4A = reported[kSSSE3] || reported[kSSE4A];
    bNoSSE41NorSSE4A = !reported[kSSE41] && !reported[kSSE4A];
    bSSSE3WithoutSSE41 = reported[kSSSE3] && bNoSSE41NorSSE4A;
    bXopFma4OrRdrandWithoutAvx = xopAndFma4 || (reported[kRDRAND] && !reported[kAVX]);
    bAmdPiledriver = piledriverModel && xopAndFma4 && reported[kSSE4A] && reported[kFMA] && !reported[kAVX2];
}

void CGxCPUInfo::SetFeatureList(CGxString list) {
    EnableListed(std::move(list), abDetected, sDetectedFeatures, abEnabled);
}

void CGxCPUInfo::SetFeatureList2(CGxString list) {
    EnableListed(std::move(list), abDetected2, sDetectedFeatures2, abEnabled2);
}

bool CGxCPUInfo::bDisableFeature(int feature) {
    if (!IsFeature(feature)) return false;
    abEnabled[feature] = false;
    abEnabled2[feature] = false;
    return abDetected[feature];
}

bool CGxCPUInfo::bEnableFeature(int feature) {
    if (!IsFeature(feature)) return false;
    abEnabled[feature] = abDetected[feature];
    abEnabled2[feature] = abDetected2[feature];
    return abDetected[feature];
}

CGxString CGxCPUInfo::sGetEnabledFeatures() const { return ListNames(abEnabled); }

CGxString CGxCPUInfo::sGetEnabledFeatures2() const { return ListNames(abEnabled2); }

CGxCPUInfo& GetEngineCpuInfo() {
    static CGxCPUInfo info; // the plug-in has one, and leaves nothing behind when it is unloaded
    return info;
}

const CGxString& GetCpuFeatureName(int feature) {
    static const auto names = [] {
        std::array<CGxString, F::kFeatureCount> all;
        for (int i = 0; i < F::kFeatureCount; ++i) all[i] = kFeatures[i].name;
        return all;
    }();
    return IsFeature(feature) ? names[feature] : CGxString::sEmpty();
}

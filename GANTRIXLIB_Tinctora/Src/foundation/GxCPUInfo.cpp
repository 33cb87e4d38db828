/*
 * Finds out what the processor can do and keeps, beside the detected features, the subset that is
 * switched on. A probe supplies the raw facts, Describe turns them into numbers, names, detected
 * flags and hints, and the enable, disable and list functions then change the enabled flags. There
 * are two pairs of detected and enabled flags: the single-feature functions change both enabled
 * sets, while each list function changes its own. Switching on goes through the detected flags, so
 * a feature that was not detected stays off.
 */
#include "foundation/GxCPUInfo.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>

namespace {

using Cpu = CGxCPUInfo;
using DetectedFlags = CGxCPUInfo::DetectedFlags;
using EnabledFlags = CGxCPUInfo::EnabledFlags;

/// By their numbers.
// clang-format off
constexpr const char* kNames[] = {
    "MMX", "3DNow!+", "SSE", "SSE2", "SSE3", "SSSE3", "SSE4A", "SSE4.1", "SSE4.2", "AVX",
    "XOP", "FMA4", "F16C", "FMA", "AVX2", "AVX512F", "AVX512CD", "AVX512DQ", "AVX512VL", "AVX512BW",
    "AVX512IFMA", "AVX512VBMI", "AVX512VBMI2", "AVX512VNNI", "AVX512BITALG",
    "AVX512VPOPCNTDQ", "AVX512ER", "AVX512PF", "AVX5124FMAPS", "AVX5124VNNIW",
    "UAL", "RDTSCP", "CLMUL", "AES", "SHA", "RDRAND", "RDSEED", "POPCNT", "ABM", "TBM",
    "BMI", "BMI2", "ADX", "MOVBE",
};
// clang-format on
static_assert(std::size(kNames) == Cpu::kFeatureCount);

bool IsFeature(int feature) { return feature >= 0 && feature < Cpu::kFeatureCount; }

void Fill(CGxCpuProbe& probe, const zelcore::processor::Description& processor) {
    probe.abFeatures = processor.reported;
    probe.nSignature = processor.signature;
    probe.szBrand = processor.brand;
    probe.szVendor = processor.vendor;
}

CGxCpuProbe ProbeThisProcessor() {
    CGxCpuProbe probe;
    ProbeEngineCpuidFeatures(probe);
    return probe;
}

uint32_t CountProcessors() {
    cpu_set_t allowed;
    // Counts the processors this thread may run on, so one tied to 4 of 16 gets 4. The call fails
    // when the kernel's mask is larger than cpu_set_t; sysconf then answers, and its -1 for an
    // error becomes 1.
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
    return uint32_t(std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L));
}

// Names are joined by single spaces and contain none, so the result can be given back to
// EnableListed.
template <class Flags>
CGxString ListNames(const Flags& flags) {
    CGxString names;
    for (int i = 0; i < Cpu::kFeatureCount; ++i) {
        if (!flags[i]) continue;
        if (!names.bIsEmpty()) names += ' ';
        names += kNames[i];
    }
    return names;
}

void EnableListed(CGxString list, const DetectedFlags& detected, CGxString& detectedNames, EnabledFlags& enabled) {
    if (detectedNames.bIsEmpty()) detectedNames = ListNames(detected);

    DetectedFlags wanted{};
    for (CGxString name; list.bExtractToken(" ", name);) {
        name.Trim();
        for (int i = 0; i < Cpu::kFeatureCount; ++i)
            if (name.nCompare(kNames[i], CGxString::kCompareNoCase) == 0) wanted[i] = true;
    }
    // What the list leaves out is turned off, so an empty list disables everything; names that are
    // unknown or not detected have no effect.
    for (int i = 0; i < Cpu::kFeatureCount; ++i) enabled[i] = detected[i] && wanted[i];
}

} // namespace

void ProbeEngineCpuidFeatures(CGxCpuProbe& probe) { Fill(probe, zelcore::processor::GetDescription()); }

void ProbeEngineCpuidFeatures(CGxCpuProbe& probe, const zelcore::processor::Instructions& processor) {
    Fill(probe, Describe(processor));
}

CGxCPUInfo::CGxCPUInfo() : CGxCPUInfo(ProbeThisProcessor()) {}

CGxCPUInfo::CGxCPUInfo(const CGxCpuProbe& probe) {
    // Must come first, as bEnableFeature copies from the detected flags.
    Describe(probe);
    for (int i = 0; i < kFeatureCount; ++i) bEnableFeature(i);
}

// The enabled flags stay as they are.
void CGxCPUInfo::Detect() { Describe(ProbeThisProcessor()); }

void CGxCPUInfo::Describe(const CGxCpuProbe& probe) {
    nSignature = probe.nSignature;
    // The layout is that of CPUID leaf 1: 0x00600F20 gives stepping 0, model 2 + 16 * 0 = 2 and
    // family 15 + 6 = 21.
    nStepping = nSignature & 0xF;
    nModel = (nSignature >> 4 & 0xF) + 16 * (nSignature >> 16 & 0xF);
    nFamily = (nSignature >> 8 & 0xF) + (nSignature >> 20 & 0xFF);
    nProcessorCount = CountProcessors();

    szVendor = probe.szVendor;
    szBrand = probe.szBrand;
    sVendor = szVendor.data();
    sBrand = szBrand.data();
    while (sBrand.bReplace("  ", " ")) continue;

    abDetected = abDetected2 = zelcore::processor::GetUsable(probe.abFeatures);
    // Needs nFamily and nModel from above, and takes the reported flags, so a hint may rest on a
    // feature that GetUsable left out.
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
    // Tells whether the feature was detected, not whether it was enabled before.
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
    // Built once and kept, because the caller gets a reference.
    static const auto names = [] {
        std::array<CGxString, Cpu::kFeatureCount> all;
        for (int i = 0; i < Cpu::kFeatureCount; ++i) all[i] = kNames[i];
        return all;
    }();
    return IsFeature(feature) ? names[feature] : CGxString::sEmpty();
}

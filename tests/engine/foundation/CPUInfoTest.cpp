/*
 * Tests how processor features are probed, reduced to a usable set and narrowed by lists of names.
 * One test compares the real processor with the compiler's own detection; the others use made-up
 * register contents or a probe filled by hand, so they do not depend on the machine. Data runs
 * from the Cpuid answers into a CGxCpuProbe, and from there into a CGxCPUInfo, whose constructor
 * drops features that lack their foundation. A test can therefore alter the probe between the two
 * steps to look at the second alone.
 */
#include "foundation/GxCPUInfo.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>

namespace CPUInfoTest {
namespace {

using Cpu = CGxCPUInfo;

TEST(CPUInfo, ThisProcessorHasWhatTheCompilerFinds) {
// The builtin returns some nonzero number for a supported feature, not necessarily 1, hence the
// comparison with 0.
#define FEATURE(ours, compilers)                                                                                       \
    { Cpu::ours, __builtin_cpu_supports(compilers) != 0 }
    // clang-format off
    const std::pair<int, bool> expected[] = {
        FEATURE(kMMX, "mmx"), FEATURE(k3DNowPlus, "3dnowp"), FEATURE(kSSE, "sse"), FEATURE(kSSE2, "sse2"),
        FEATURE(kSSE3, "sse3"), FEATURE(kSSSE3, "ssse3"), FEATURE(kSSE4A, "sse4a"), FEATURE(kSSE41, "sse4.1"),
        FEATURE(kSSE42, "sse4.2"), FEATURE(kAVX, "avx"), FEATURE(kXOP, "xop"), FEATURE(kFMA4, "fma4"),
        FEATURE(kF16C, "f16c"), FEATURE(kFMA, "fma"), FEATURE(kAVX2, "avx2"), FEATURE(kAVX512F, "avx512f"),
        FEATURE(kAVX512CD, "avx512cd"), FEATURE(kAVX512DQ, "avx512dq"), FEATURE(kAVX512VL, "avx512vl"),
        FEATURE(kAVX512BW, "avx512bw"), FEATURE(kAVX512IFMA, "avx512ifma"), FEATURE(kAVX512VBMI, "avx512vbmi"),
        FEATURE(kAVX512VBMI2, "avx512vbmi2"), FEATURE(kAVX512VNNI, "avx512vnni"),
        FEATURE(kAVX512BITALG, "avx512bitalg"), FEATURE(kAVX512VPOPCNTDQ, "avx512vpopcntdq"),
        FEATURE(kAVX512ER, "avx512er"), FEATURE(kAVX512PF, "avx512pf"), FEATURE(kAVX5124FMAPS, "avx5124fmaps"),
        FEATURE(kAVX5124VNNIW, "avx5124vnniw"), FEATURE(kCLMUL, "pclmul"), FEATURE(kAES, "aes"), FEATURE(kSHA, "sha"),
        FEATURE(kRDRAND, "rdrnd"), FEATURE(kRDSEED, "rdseed"), FEATURE(kPOPCNT, "popcnt"), FEATURE(kABM, "abm"),
        FEATURE(kTBM, "tbm"), FEATURE(kBMI, "bmi"), FEATURE(kBMI2, "bmi2"), FEATURE(kADX, "adx"),
        FEATURE(kMOVBE, "movbe"),
    };
    // clang-format on
#undef FEATURE
    CGxCpuProbe probe;
    ProbeEngineCpuidFeatures(probe);
    for (const auto& [feature, supported] : expected)
        EXPECT_EQ(probe.abFeatures[feature], supported) << GetCpuFeatureName(feature).View();

    const Cpu& info = GetEngineCpuInfo();
    // Looks at the detected features because the enabled ones can be narrowed by a list.
    EXPECT_EQ(info.abDetected[Cpu::kAVX2], __builtin_cpu_supports("avx2") != 0);
    EXPECT_EQ(info.sVendor == "GenuineIntel", __builtin_cpu_is("intel") != 0);
    EXPECT_GE(info.nProcessorCount, 1u);
}

/// Has every feature until a test takes some away.
struct MadeUpProcessor : zelcore::processor::Instructions {
    Registers Cpuid(uint32_t leaf) const override {
        // An unlisted leaf answers with all bits set, which also makes the highest supported leaf
        // look huge. A listed leaf may name fewer than four registers; the others are then 0.
        return leaves.count(leaf) ? leaves.at(leaf) : Registers{~0u, ~0u, ~0u, ~0u};
    }
    uint64_t GetSavedState() const override {
        // Bit 27 of ECX in leaf 1 is OSXSAVE. XGETBV is an illegal instruction without it, so the
        // probe has to look at this bit before it asks for the state.
        EXPECT_TRUE(Cpuid(1)[2] >> 27 & 1) << "this instruction would have been illegal";
        return savedState;
    }
    CGxCpuProbe Probe() const {
        CGxCpuProbe probe;
        ProbeEngineCpuidFeatures(probe, *this);
        return probe;
    }

    std::map<uint32_t, Registers> leaves;
    // Bits 1 and 2 stand for the SSE and AVX registers and bits 5 to 7 for those of AVX-512.
    uint64_t savedState = 0xE7;
};

// Names what the constructor left disabled, in the order of the feature numbers and with a space
// after each name. The expected strings must keep that order and the trailing space.
std::string ListMissing(const CGxCpuProbe& probe) {
    const Cpu info(probe);
    EXPECT_EQ(info.sGetEnabledFeatures(), info.sGetEnabledFeatures2());
    std::string missing;
    for (int i = 0; i < Cpu::kFeatureCount; ++i)
        if (!info.abEnabled[i]) missing += std::string(GetCpuFeatureName(i).View()) + " ";
    return missing;
}

// Each of these strings is built from the one before, so their order of definition matters.
const std::string kAfterDQ = "AVX512VL AVX512BW AVX512IFMA AVX512VBMI AVX512VBMI2 AVX512VNNI AVX512BITALG ";
const std::string kAllOf512 =
    "AVX512F AVX512CD AVX512DQ " + kAfterDQ + "AVX512VPOPCNTDQ AVX512ER AVX512PF AVX5124FMAPS AVX5124VNNIW ";
const std::string kAllOfAVX = "AVX XOP FMA4 F16C FMA AVX2 " + kAllOf512;

TEST(CPUInfo, AMissingFeatureTakesAllThatBuildOnIt) {
    // The dependencies are no simple chain: losing SSE3 leaves AVX alone, and losing AVX512DQ
    // spares AVX512VPOPCNTDQ and the AVX512ER group.
    const std::pair<int, std::string> cases[] = {
        {Cpu::kMMX, "MMX "},
        {Cpu::kSSE, "SSE SSE2 SSE3 SSSE3 SSE4A SSE4.1 SSE4.2 " + kAllOfAVX},
        {Cpu::kSSE3, "SSE3 SSSE3 SSE4A SSE4.1 SSE4.2 "},
        {Cpu::kSSSE3, "SSSE3 SSE4.1 SSE4.2 "},
        {Cpu::kAVX2, "AVX2 " + kAllOf512},
        {Cpu::kAVX512DQ, "AVX512DQ " + kAfterDQ},
        {Cpu::kAVX512ER, "AVX512ER AVX512PF AVX5124FMAPS AVX5124VNNIW "},
        {Cpu::kBMI, "BMI BMI2 "},
    };
    for (const auto& [feature, missing] : cases) {
        CGxCpuProbe probe = MadeUpProcessor().Probe();
        // Cleared after probing, so it is the constructor of CGxCPUInfo that has to take away the
        // dependent features.
        probe.abFeatures[feature] = false;
        EXPECT_EQ(ListMissing(probe), missing);
    }
}

TEST(CPUInfo, RegistersThatTheSystemDoesNotSaveAndLeavesThatAreNotThereGiveNothing) {
    EXPECT_EQ(ListMissing(MadeUpProcessor().Probe()), "");
    MadeUpProcessor noYmm, noZmm, noXsave, noLeaf7, noExtended;
    // 0xE3 lacks bit 2, the upper halves of the YMM registers; 0x67 below lacks bit 7, the upper
    // sixteen ZMM registers.
    noYmm.savedState = 0xE3;
    noZmm.savedState = 0x67;
    noXsave.leaves[1] = {0, 0, ~(1u << 27), ~0u};
    // The highest leaf is now 6. Leaf 7 would still answer with all bits set, so the test fails if
    // the probe reads it regardless. The extended leaves are cut off in the same way below.
    noLeaf7.leaves[0] = {6};
    noExtended.leaves[0x80000000] = {0x80000000};
    EXPECT_EQ(ListMissing(noYmm.Probe()), kAllOfAVX);
    EXPECT_EQ(ListMissing(noZmm.Probe()), kAllOf512);
    EXPECT_EQ(ListMissing(noXsave.Probe()), kAllOfAVX);
    EXPECT_EQ(ListMissing(noLeaf7.Probe()), "AVX2 " + kAllOf512 + "SHA RDSEED BMI BMI2 ADX ");
    EXPECT_EQ(ListMissing(noExtended.Probe()), "3DNow!+ SSE4A XOP FMA4 UAL RDTSCP ABM TBM ");
    EXPECT_EQ(Cpu(noExtended.Probe()).sBrand, "");
}

TEST(CPUInfo, TellsIdentityAndGeneration) {
    MadeUpProcessor processor;
    // The vendor name is put together from the second, fourth and third register, in that order.
    processor.leaves[0] = {6, 0x68747541, 0x444D4163, 0x69746E65};
    const char brand[48] = "  Some     Processor 8350   at 4 GHz in all ";
    // The 48 bytes of the brand are spread over three leaves of 16 bytes each.
    for (uint32_t i = 0; i < 3; ++i) std::memcpy(processor.leaves[0x80000002 + i].data(), brand + 16 * i, 16);
    CGxCpuProbe probe = processor.Probe();

    probe.nSignature = 0x00610F31;
    const Cpu info(probe);
    EXPECT_EQ(info.sVendor, "AuthenticAMD");
    // Each run of spaces shrinks to one, at both ends as well.
    EXPECT_EQ(info.sBrand, " Some Processor 8350 at 4 GHz in all ");
    // From 0x00610F31: family 0xF + 6 = 21, model 1 * 16 + 3 = 19, stepping 1.
    EXPECT_EQ((std::array{info.nFamily, info.nModel, info.nStepping}), (std::array{21u, 19u, 1u}));
    EXPECT_TRUE(info.bAmdPiledriver && info.bXopFma4OrRdrandWithoutAvx && info.bSSSE3OrSSE4A);
    EXPECT_FALSE(info.bSSSE3WithoutSSE41 || info.bNoSSE41NorSSE4A);

    // All three are of family 21, with the models 1, 2 and 48, so the model decides.
    for (const auto& [signature, piledriver] : {std::pair{0x600F12, false}, {0x600F20, true}, {0x630F01, false}}) {
        probe.nSignature = signature;
        EXPECT_EQ(Cpu(probe).bAmdPiledriver, piledriver) << signature;
    }

    probe.abFeatures = {};
    // RDRAND without AVX now sets the flag that XOP and FMA4 could account for before.
    probe.abFeatures[Cpu::kSSSE3] = probe.abFeatures[Cpu::kRDRAND] = true;
    const Cpu small(probe);
    EXPECT_TRUE(small.bSSSE3WithoutSSE41 && small.bNoSSE41NorSSE4A && small.bXopFma4OrRdrandWithoutAvx);
}

TEST(CPUInfo, AListOnlyNarrowsAndOnlyItsOwnBlock) {
    CGxCpuProbe probe;
    for (const int feature : {Cpu::kSSE, Cpu::kSSE2, Cpu::kAVX, Cpu::kAVX2}) probe.abFeatures[feature] = true;
    Cpu info(probe);
    // Case, repeated spaces and line ends do not matter, and unknown names are skipped. AVX512F
    // was not detected, so naming it does not enable it. SSE and AVX go although AVX2 stays, as a
    // list does not follow dependencies.
    info.SetFeatureList("aVx2  sse2\r\n AVX512F nonsense");
    EXPECT_EQ(info.sGetEnabledFeatures(), "SSE2 AVX2");
    EXPECT_EQ(info.sGetEnabledFeatures2(), "SSE SSE2 AVX AVX2");
    EXPECT_EQ(info.sDetectedFeatures, "SSE SSE2 AVX AVX2");
    EXPECT_EQ(info.sDetectedFeatures2, "");

    info.SetFeatureList("AVX");
    info.SetFeatureList2("SSE AVX");
    // Single switches reach both blocks, unlike the lists: AVX gives way to AVX2 in each.
    EXPECT_TRUE(info.bEnableFeature(Cpu::kAVX2) && info.bDisableFeature(Cpu::kAVX));
    // XOP was not detected, and 44 and -1 are no features, so all three calls must refuse.
    EXPECT_FALSE(info.bEnableFeature(Cpu::kXOP) || info.bEnableFeature(44) || info.bDisableFeature(-1));
    EXPECT_EQ(info.sGetEnabledFeatures(), "AVX2");
    EXPECT_EQ(info.sGetEnabledFeatures2(), "SSE AVX2");
    EXPECT_TRUE(GetCpuFeatureName(44).bIsEmpty() && GetCpuFeatureName(-1).bIsEmpty());
}

} // namespace
} // namespace CPUInfoTest

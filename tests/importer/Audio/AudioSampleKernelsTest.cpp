/*
 * Checks the vectorised sample conversions and deinterleavers against plain scalar models, and the
 * CPU detection that picks among them. Tables pair each kernel, as a pointer to a member of
 * KernelSet, with what is needed to predict its output. The tests run such a row on the kernel set
 * of each listed instruction set that this processor has. Guard values around the output reveal
 * stray writes. The choice of variant is tested with made-up processor records, so it does not
 * depend on the machine.
 */
#include "Audio/AudioSampleKernels.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/platform/x86.h>

#include <bit>
#include <cstring>
#include <random>
#include <string>
#include <tuple>
#include <vector>

namespace AudioSampleKernelsTest {
namespace {

using namespace AudioKernels;
using enum CpuFeature;

struct InstructionSet {
    const char* name;
    CpuFeature feature;
};
constexpr InstructionSet kInstructionSets[] = {{"SSE2", sse2}, {"SSSE3", ssse3}, {"SSE4.1", sse41},
                                               {"AVX", avx},   {"AVX2", avx2},   {"XOP", xop}};

/// Those that this processor runs.
std::vector<InstructionSet> GetInstructionSets() {
    // Running a kernel whose instructions the processor lacks would end the whole program, so such
    // sets are left out.
    std::vector<InstructionSet> sets;
    for (const auto& set : kInstructionSets)
        if (GetCpuFeatureRecord().IsEnabled(set.feature)) sets.push_back(set);
    return sets;
}

/// An integer of up to four bytes as a fraction of its largest magnitude.
template <int kBytes, bool kBigEndian = false, bool kUnsigned = false>
float Fraction(const uint8_t* bytes) {
    int64_t value = 0;
    // The first byte is shifted furthest when big-endian and not at all otherwise: C0 00 00 gives
    // 0xC00000 or 0x0000C0.
    for (int i = 0; i < kBytes; ++i) value |= int64_t{bytes[i]} << 8 * (kBigEndian ? kBytes - 1 - i : i);
    constexpr int64_t kHalf = int64_t{1} << (8 * kBytes - 1);
    // Signed values from the half up are negative: one byte 0xFF is 255 - 256 = -1. Unsigned ones
    // are moved down by the half, so 0xFF is 127 and 0x80 is silence.
    if (kUnsigned || value >= kHalf) value -= kUnsigned ? kHalf : 2 * kHalf;
    // Divided as double, which holds 32 bits exactly, so rounding happens once, in the last cast.
    return static_cast<float>(static_cast<double>(value) / kHalf);
}

template <class Number, bool kBigEndian = false>
float Floating(const uint8_t* bytes) {
    // Copying byte by byte allows for the odd address and turns the order where needed. A double
    // is narrowed to float afterwards.
    uint8_t ordered[sizeof(Number)];
    for (size_t i = 0; i < sizeof(Number); ++i) ordered[i] = bytes[kBigEndian ? sizeof(Number) - 1 - i : i];
    return static_cast<float>(std::bit_cast<Number>(ordered));
}

// `kernel` names a member and not a function, so that one row serves each instruction set. `bytes`
// is the size of one input sample.
struct Conversion {
    const char* name;
    ConvertFunction KernelSet::*kernel;
    size_t bytes;
    float (*model)(const uint8_t*);
};
constexpr Conversion kConversions[] = {
    {"S8", &KernelSet::convertS8, 1, Fraction<1>},
    {"U8", &KernelSet::convertU8, 1, Fraction<1, false, true>},
    {"S16", &KernelSet::convertS16, 2, Fraction<2>},
    {"S24", &KernelSet::convertS24, 3, Fraction<3>},
    {"S32", &KernelSet::convertS32, 4, Fraction<4>},
    {"float", &KernelSet::copyFloat, 4, Floating<float>},
    {"double", &KernelSet::convertDouble, 8, Floating<double>},
    {"S16BE", &KernelSet::convertS16BE, 2, Fraction<2, true>},
    {"S24BE", &KernelSet::convertS24BE, 3, Fraction<3, true>},
    {"S32BE", &KernelSet::convertS32BE, 4, Fraction<4, true>},
    {"floatBE", &KernelSet::convertFloatBE, 4, Floating<float, true>},
};

// Stands behind the last result; a vector store that runs over the end changes it.
constexpr uint32_t kGuard = 0xA5A5A5A5;

/// Bits, because numbers that are none differ from themselves.
std::vector<uint32_t> GetBits(const std::vector<float>& values) {
    std::vector<uint32_t> bits(values.size());
    std::memcpy(bits.data(), values.data(), values.size() * sizeof(float));
    return bits;
}

TEST(AudioSampleKernels, ConvertLikeTheFormulaOnEveryInstructionSet) {
    for (const Conversion& conversion : kConversions) {
        // Small and odd counts leave a rest behind the full vectors. 65536 lets the two-byte
        // formats run through each possible sample.
        for (const uint32_t count : {1u, 2u, 5u, 6u, 7u, 33u, 100u, 65536u}) {
            // Nothing lies behind the last sample, and the first begins at an odd address.
            std::vector<uint8_t> memory(count * conversion.bytes + 1);
            // Seeded with the count, so a failing case has the same bytes again on the next run.
            std::mt19937 random(count);
            for (uint8_t& byte : memory) byte = static_cast<uint8_t>(random());
            uint8_t* samples = memory.data() + 1;
            // All 16-bit samples, and the ends of the wider ones.
            if (conversion.bytes == 2)
                for (uint32_t i = 0; i < count; ++i) std::memcpy(samples + 2 * i, &i, 2);
            if (count > 2 && conversion.bytes != 2) {
                // Read as little-endian, the four-byte patterns are 0x80000000 and 0x7FFFFFFF: the
                // lowest and highest S32, and as floats negative zero and a NaN. Each literal has
                // seven bytes and its closing zero, just enough for a double.
                std::memcpy(samples, "\0\0\0\x80\x80\0\0", conversion.bytes);
                std::memcpy(samples + conversion.bytes, "\xFF\xFF\xFF\x7F\xFF\xFF\xFF", conversion.bytes);
            }
            std::vector<float> expected;
            for (uint32_t i = 0; i < count; ++i) expected.push_back(conversion.model(samples + i * conversion.bytes));
            // The guard is expected too, so one comparison covers the values and the untouched
            // place behind them.
            expected.push_back(std::bit_cast<float>(kGuard));

            for (const auto& [name, feature] : GetInstructionSets()) {
                std::vector<float> converted(count + 1, std::bit_cast<float>(kGuard));
                (GetKernelSet(feature).*conversion.kernel)(converted.data(), samples, count);
                EXPECT_EQ(GetBits(converted), GetBits(expected)) << conversion.name << " " << name << " " << count;
            }
        }
    }
}

// `whole` takes frames made up of just the wanted channels, `strided` skips others between them.
// Six channels have no strided kernel, hence the nullptr.
struct Deinterleaving {
    uint32_t channels;
    DeinterleaveFunction KernelSet::*whole;
    DeinterleaveStridedFunction KernelSet::*strided;
};
constexpr Deinterleaving kDeinterleavings[] = {
    {1, &KernelSet::deinterleave1, &KernelSet::deinterleave1Strided},
    {2, &KernelSet::deinterleave2, &KernelSet::deinterleave2Strided},
    {4, &KernelSet::deinterleave4, &KernelSet::deinterleave4Strided},
    {6, &KernelSet::deinterleave6, nullptr},
    {8, &KernelSet::deinterleave8, &KernelSet::deinterleave8Strided},
};

TEST(AudioSampleKernels, GiveEachChannelItsArrayOnEveryInstructionSet) {
    // Output begins at element 3, so the kernels must cope with unaligned destinations and leave
    // the first three elements alone.
    constexpr uint32_t kOffset = 3, kOtherChannels = 5;
    for (const auto& [channels, whole, strided] : kDeinterleavings)
        for (const uint32_t otherChannels : {0u, kOtherChannels})
            for (const uint32_t frames : {1u, 3u, 4u, 8u, 37u}) {
                // Calling through the null member pointer would be undefined.
                if (otherChannels && !strided) continue;
                // Floats from one frame to the next: 2 wanted and 5 others make 7. Three such
                // frames need 21 - 5 = 16 floats, and a kernel that loads the whole last frame
                // reads past the end.
                const uint32_t width = channels + otherChannels;
                // The last frame ends with the wanted channels.
                std::vector<float> source(width * frames - otherChannels);
                // Numbers from 1 up are all different and never equal the -1 that marks untouched
                // places.
                for (size_t i = 0; i < source.size(); ++i) source[i] = static_cast<float>(i + 1);

                for (const auto& [name, feature] : GetInstructionSets()) {
                    std::vector<std::vector<float>> arrays(channels, std::vector<float>(kOffset + frames + 1, -1.f));
                    std::vector<float*> pointers;
                    for (auto& array : arrays) pointers.push_back(array.data());
                    const KernelSet& kernels = GetKernelSet(feature);
                    // The stride is given in bytes, the offset in elements.
                    if (otherChannels)
                        (kernels.*strided)(pointers.data(), source.data(), frames, width * sizeof(float), kOffset);
                    else
                        (kernels.*whole)(pointers.data(), source.data(), frames, kOffset);

                    for (uint32_t c = 0; c < channels; ++c) {
                        std::vector<float> expected(kOffset, -1.f);
                        // Channel c of frame i lies at i * width + c: with width 7, channel 1 of
                        // frame 2 is element 15.
                        for (uint32_t i = 0; i < frames; ++i) expected.push_back(source[i * width + c]);
                        expected.push_back(-1.f);
                        EXPECT_EQ(arrays[c], expected) << name << " " << channels << " of " << width << " " << frames;
                    }
                }
            }
}

// Describes a processor by its features alone, so that choices can be tested which this machine
// would not make. Nothing is implied: AVX has to be listed together with the SSE levels below it.
CpuFeatureRecord MakeRecord(std::initializer_list<CpuFeature> features) {
    CpuidAnswer answer;
    for (const CpuFeature feature : features) answer.features[static_cast<size_t>(feature)] = true;
    return CpuFeatureRecord(answer);
}

TEST(AudioSampleKernels, ChooseTheBestVariantForTheProcessor) {
    // The fields after `processor` name the variant expected for each kernel.
    struct Case {
        CpuFeatureRecord processor;
        CpuFeature s16, s24, s32, s16BE, pairs, one;
    };
    // A kernel without a variant for the newest feature keeps its best older one: s16BE stays at
    // SSE4.1 when AVX is added, and s32 stays at AVX when AVX2 is. XOP wins for s24 and pairs, but
    // s16 stays at AVX there.
    const Case kCases[] = {
        {MakeRecord({sse2}), sse2, sse2, sse2, sse2, sse2, sse2},
        {MakeRecord({sse2, ssse3}), sse2, ssse3, sse2, ssse3, sse2, sse2},
        {MakeRecord({sse2, ssse3, sse41}), sse41, ssse3, sse2, sse41, sse2, sse41},
        {MakeRecord({sse2, ssse3, sse41, avx}), avx, avx, avx, sse41, sse2, sse41},
        {MakeRecord({sse2, ssse3, sse41, avx, avx2}), avx2, avx2, avx, avx2, avx2, sse41},
        {MakeRecord({sse2, ssse3, sse41, avx, xop}), avx, xop, avx, sse41, xop, sse41},
    };
    for (const Case& row : kCases) {
        EXPECT_EQ(ConvertS16ToFloat.Choose(row.processor), row.s16);
        EXPECT_EQ(ConvertS24ToFloat.Choose(row.processor), row.s24);
        EXPECT_EQ(ConvertS32ToFloat.Choose(row.processor), row.s32);
        EXPECT_EQ(ConvertS16BEToFloat.Choose(row.processor), row.s16BE);
        EXPECT_EQ(Deinterleave2.Choose(row.processor), row.pairs);
        EXPECT_EQ(Deinterleave1Strided.Choose(row.processor), row.one);
    }
}

// Not compared with /proc/cpuinfo: in a virtual machine that was moved, it tells of the processor that booted it.
TEST(CpuFeatures, AreThoseThatCompilerAndLibraryFind) {
    // The builtin promises only a value other than zero, so the numbers are compared with 0 below.
    // RDTSCP is asked of glibc instead.
    const std::pair<CpuFeature, int> expected[] = {
        {mmx, __builtin_cpu_supports("mmx")},       {amd3DNowExtensions, __builtin_cpu_supports("3dnowp")},
        {sse, __builtin_cpu_supports("sse")},       {sse2, __builtin_cpu_supports("sse2")},
        {sse3, __builtin_cpu_supports("sse3")},     {ssse3, __builtin_cpu_supports("ssse3")},
        {sse4a, __builtin_cpu_supports("sse4a")},   {sse41, __builtin_cpu_supports("sse4.1")},
        {sse42, __builtin_cpu_supports("sse4.2")},  {aes, __builtin_cpu_supports("aes")},
        {avx, __builtin_cpu_supports("avx")},       {avx2, __builtin_cpu_supports("avx2")},
        {fma, __builtin_cpu_supports("fma")},       {fma4, __builtin_cpu_supports("fma4")},
        {xop, __builtin_cpu_supports("xop")},       {f16c, __builtin_cpu_supports("f16c")},
        {popcnt, __builtin_cpu_supports("popcnt")}, {rdtscp, CPU_FEATURE_PRESENT(RDTSCP)},
        {rdrand, __builtin_cpu_supports("rdrnd")}};
    const CpuFeatureRecord& record = GetCpuFeatureRecord();
    for (const auto& [feature, isThere] : expected)
        EXPECT_EQ(record.IsEnabled(feature), isThere != 0) << static_cast<int>(feature);
    // Compared as truth values, so on a processor of a third maker both sides are false and the
    // check still holds.
    EXPECT_EQ(record.vendor == "AuthenticAMD", __builtin_cpu_is("amd") != 0) << record.vendor;
    EXPECT_EQ(record.vendor == "GenuineIntel", __builtin_cpu_is("intel") != 0) << record.vendor;
    // CPUID gives the brand in 48 bytes. Only printable characters may remain, so padding zeros
    // must have been cut off.
    EXPECT_THAT(record.brand, testing::MatchesRegex("[ -~]{4,48}"));
}

TEST(CpuFeatures, TheSignatureTellsFamilyModelAndStepping) {
    struct Case {
        uint32_t signature, family, model, stepping;
    };
    // The lowest digit is the stepping. 0x000506E3 has family 6 and model 5 * 16 + 14 = 94. Where
    // the family digit is F, the extended family is added: 15 + 6 = 21 in the second row, and in
    // the third 15 + 8 = 23 with model 3 * 16 + 1 = 49.
    for (const Case& test : {Case{0x000506E3, 6, 94, 3}, {0x00600F20, 21, 2, 0}, {0x00830F10, 23, 49, 0}}) {
        CpuidAnswer answer;
        answer.signature = test.signature;
        const CpuFeatureRecord record(answer);
        EXPECT_EQ(std::tie(record.family, record.model, record.stepping),
                  std::tie(test.family, test.model, test.stepping));
    }
}

} // namespace
} // namespace AudioSampleKernelsTest

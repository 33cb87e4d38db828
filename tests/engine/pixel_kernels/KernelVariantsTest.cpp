/*
 * Tests how a kernel family chooses a variant from the enabled processor features, and how a
 * dispatch entry remembers that choice. Each variant of the made-up family Tell adds its own
 * number to the argument, so a result reveals which one ran. The last test runs the variants of
 * the copy kernels against models that work on whole rows.
 */
#include "../support/KernelTesting.h"

#include "pixel_kernels/CopyKernels.h"

#include <thread>

namespace KernelVariantsTest {
namespace {

using namespace test_support;

// A family whose variants tell which they are.
GX_KERNEL_FAMILY(Tell, std::add_pointer_t<int(int)>, (wide, AVX512BW, SSSE3), XOP, (AVX2, AVX2F16C), (fused, AVX2FMA),
                 SSE41, SSE2);
template <int kNumber>
int TellNumber(int argument) {
    return argument + kNumber;
}
const decltype(Tell)::Kernel TellCompiledForAVX512BW = TellNumber<1>, TellCompiledForXOP = TellNumber<2>,
                             TellCompiledForAVX2F16C = TellNumber<3>, TellCompiledForAVX2FMA = TellNumber<4>,
                             TellCompiledForSSE41 = TellNumber<5>, TellCompiledForSSE2 = TellNumber<6>;

TEST(KernelVariants, TheFirstWhoseFeaturesAreAllEnabledIsChosen) {
    // Without SSSE3 the first variant is passed over although AVX512BW is enabled, so variant 2
    // follows. Without AVX2 the choice falls to SSE41, and with no features at all to the last
    // variant.
    constexpr struct {
        const char* features;
        int variant;
    } kCases[] = {{"SSSE3 XOP AVX2 AVX512BW", 1}, {"XOP AVX2 AVX512BW", 2},
                  {"F16C AVX2 AVX512F", 3},       {"SSE4.1 AVX2", 4},
                  {"SSE4.1 F16C FMA", 5},         {"", 6}};
    for (const auto& c : kCases) {
        const ScopedFeatures features(c.features);
        EXPECT_EQ(Tell.pfnChoose()(0), c.variant) << c.features;
    }
    EXPECT_EQ(Choices(Tell), "wide XOP AVX2 SSE41 SSE2");
    EXPECT_EQ(Tell_fused(10), 14);
}

TEST(KernelVariants, AGivenRecordChoosesByEitherBlock) {
    CGxCPUInfo cpu{CGxCpuProbe()};
    cpu.abEnabled[CGxCPUInfo::kXOP] = true;
    cpu.abEnabled2[CGxCPUInfo::kSSE41] = true;
    // One record enables XOP in its first block and SSE4.1 in its second, so the block argument
    // alone decides the result.
    EXPECT_EQ(Tell.pfnChoose(cpu), Tell_XOP.pfnGet());
    EXPECT_EQ(Tell.pfnChoose(cpu, GxFeatureBlock::Second), Tell_SSE41.pfnGet());
}

TEST(KernelVariantsThreads, AnEntryKeepsTheChoiceOfItsFirstCall) {
    // The tags Early and Late give the entries different types, so that each keeps a choice of its
    // own.
    constexpr GxDispatchEntry<Tell, GxFeatureBlock::First, struct Early> early;
    constexpr GxDispatchEntry<Tell, GxFeatureBlock::Second, struct Late> late;
    const ScopedFeatures features("XOP SSE4.1");
    {
        // The threads are joined at the closing brace, before the features are changed below.
        std::vector<std::jthread> callers;
        for (int i = 0; i < 4; ++i) callers.emplace_back([&] { EXPECT_EQ(early(10), 12); });
    }
    GetEngineCpuInfo().abEnabled2[CGxCPUInfo::kXOP] = false;
    // This is the first call of `late`, so it sees XOP disabled and takes variant 5, while `early`
    // stays with variant 2.
    EXPECT_EQ(late(10), 15);
    GetEngineCpuInfo().abEnabled[CGxCPUInfo::kXOP] = false;
    EXPECT_EQ(early(10), 12);
    EXPECT_EQ(early.pfnGetChosen(), Tell_XOP.pfnGet());
}

TEST(CopyKernels, EveryVariantCopiesAndImposesPatterns) {
    using Rows = std::vector<Bytes>;
    const Bytes slots = RandomBytes(2 * kGxUnitBytes);
    // The second 16 bytes of `slots` say which bits of the row stay, and the first 16 are then set
    // on top. A `keep` of 0 drops the row altogether, which turns masking into filling.
    const auto masked = [&](uint8_t keep) {
        return [&slots, keep](Rows rows) {
            for (size_t i = 0; i < rows[0].size(); ++i)
                rows[0][i] = (rows[0][i] & slots[16 + i % 16] & keep) | slots[i % 16];
            return rows;
        };
    };
    ExpectVariantsEqual(GxCopyKernel, nullptr, {1, 1}, [](Rows rows) { return rows; });
    ExpectVariantsEqual(GxDuplicateKernel, nullptr, {1, 1, 1, 2}, [](Rows rows) { return Rows{rows[0], rows[0]}; });
    ExpectVariantsEqual(GxMaskKernel, slots.data(), {1, 1}, masked(0xFF));
    ExpectVariantsEqual(GxFillKernel, slots.data(), {1, 1}, masked(0));

    ForEachVariant(GxCopyTailKernel, [](GxStepKernel kernel) {
        for (const uint32_t tail : {0, 5, 63}) {
            const Rows rows = {RandomBytes(7 * kGxUnitBytes + tail)};
            EXPECT_EQ(RunStep(kernel, &tail, {rows, 7, rows[0].size()}), rows);
        }
    });
}

} // namespace
} // namespace KernelVariantsTest

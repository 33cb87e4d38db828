/*
 * Checks kernels for copying, filling, mirroring, byte swapping and compositing against models
 * written byte by byte. ExpectRows gives the kernel and the model equal random rows of many
 * lengths and compares the targets. ExpectBytes does this for each variant of a family, with a
 * model that needs only a formula for one byte. The integer models fix the rounding too, so a
 * result that is off by one fails.
 */
#include "../support/KernelTesting.h"
#include "pixel_kernels/ByteSwapKernels.h"
#include "pixel_kernels/CompositingKernels.h"
#include "pixel_kernels/MemoryKernels.h"

#include <algorithm>
#include <cstring>

namespace MemoryAndCompositingKernelsTest {
using namespace test_support;

namespace {

/// The bytes of one element of the target and of the source.
struct Shape {
    size_t to, from;
};

/** `run(to, from, count)` must make of random rows what `model(to, from, count)` makes of them: rows of awkward
 *  lengths, at even and odd addresses, with nothing behind them that may be touched. */
template <class Run, class Model>
void ExpectRows(Shape shape, Run run, Model model) {
    for (const size_t count : {0, 1, 2, 3, 7, 8, 15, 16, 17, 31, 32, 33, 129, 1001}) {
        // The two rows get different gaps, so a kernel cannot count on them sharing an alignment.
        for (const size_t gap : {0, 3}) {
            // The seeds keep the target and the source different from each other and change with
            // the length.
            Bytes expected = RandomBytes(count * shape.to, 1 + count);
            const Bytes source = RandomBytes(count * shape.from, 5000 + count);
            const GuardedBytes to(expected, gap), from(source, gap ? 1 : 0);
            run(to.data(), from.data(), count);
            model(expected.data(), source.data(), count);
            ASSERT_EQ(to.Content(), expected) << count << " elements";
        }
    }
}

/// The same for every variant, with a model that gives byte i of the target: `byteAt(to, from, i)`.
template <class Family, class Run, class ByteAt>
void ExpectBytes(const Family& family, Shape shape, Run run, ByteAt byteAt) {
    ForEachVariant(family, [&](auto kernel) {
        ExpectRows(
            shape, [&](uint8_t* to, const uint8_t* from, size_t count) { run(kernel, to, from, count); },
            [&](uint8_t* to, const uint8_t* from, size_t count) {
                // The formula must see the target as it was: a byte swap in place reads byte 0 for
                // byte 1, after byte 0 has already been overwritten.
                const Bytes before(to, to + count * shape.to);
                for (size_t i = 0; i < before.size(); ++i) to[i] = byteAt(before.data(), from, i);
            });
    });
}

using Row = const uint8_t*;

constexpr auto kPlainCall = [](auto kernel, uint8_t* to, Row from, size_t count) { kernel(to, from, count); };

/// Where byte i of a doubled row comes from.
size_t Halved(size_t i) { return i / 8 * 4 + i % 4; }

TEST(MemoryKernels, CopyFillAndDuplicate) {
    ExpectBytes(memcpy_prefetch, {1, 1}, kPlainCall, [](Row, Row from, size_t i) { return from[i]; });
    // The kernel counts source bytes, hence `4 * count`. Byte 13 of the target comes from byte 13
    // / 8 * 4 + 13 % 4 = 5.
    ExpectBytes(
        duplicate32, {8, 4}, [](auto kernel, uint8_t* to, Row from, size_t count) { kernel(to, from, 4 * count); },
        [](Row, Row from, size_t i) { return from[Halved(i)]; });
    // In little-endian order the value is stored as 0, 1, 2, 3, so each byte equals its place in
    // the pixel. The kernel also has to return the value.
    ExpectBytes(
        fill32, {4, 0},
        [](auto kernel, uint8_t* to, Row, size_t count) { EXPECT_EQ(kernel(to, 0x03020100, count), 0x03020100u); },
        [](Row, Row, size_t i) { return i % 4; });
    // Only the three lower bytes are written, so the 3 at the top must not appear.
    ExpectRows(
        {3, 0}, [](uint8_t* to, Row, size_t count) { GxFillPixels24(to, 0x03020100, count); },
        [](uint8_t* to, Row, size_t count) {
            for (size_t i = 0; i < 3 * count; ++i) to[i] = i % 3;
        });
}

TEST(MemoryKernels, LerpMovesPartOfTheWay) {
    std::vector<float> to, from, expected;
    // A quarter of the way from i to 100 - 3i is i + (100 - 4i) / 4 = 25 for each i, so one
    // wrongly paired element stands out.
    for (int i = 0; i < 35; ++i) to.push_back(i), from.push_back(100 - 3 * i), expected.push_back(25);
    const GuardedBytes row(BytesOf(to));
    const float amount = 0.25f;
    lerp_f32_unaligned(reinterpret_cast<float*>(row.data()), from.data(), to.size(), &amount);
    EXPECT_EQ(ValuesOf<float>(row.Content()), expected);
}

TEST(MemoryKernels, MirrorRowsOfAnyWidth) {
    const auto check = [](auto mirror, size_t size, size_t blockBytes) {
        // The kernel works in place and gets the start of the row and the start of the block that
        // ends with it.
        ExpectRows(
            {size, 0}, [=](uint8_t* row, Row, size_t count) { mirror(row, row + count * size - blockBytes, count); },
            [=](uint8_t* row, Row, size_t count) {
                // Reversing all bytes also turns each pixel around, and the second pass undoes
                // that: AB CD becomes DC BA and then CD AB.
                std::reverse(row, row + count * size);
                for (size_t x = 0; x < count; ++x) std::reverse(row + x * size, row + (x + 1) * size);
            });
    };
    check(mirror_swap_px16_unaligned, 16, 64);
    check(mirror_swap_px8_unaligned, 8, 32);
    check(mirror_swap_px4_unaligned, 4, 32);
}

TEST(ByteSwapKernels, ReverseEveryUnit) {
    const auto check = [](const auto& family, Row pattern, auto anyCount, size_t unit) {
        // The exclusive or mirrors a place within its unit: with units of 4, byte 1 comes from 2
        // and byte 4 from 7.
        const auto swapped = [=](Row, Row from, size_t i) { return from[i ^ (unit - 1)]; };
        ExpectBytes(
            family, {4, 4}, [=](auto kernel, uint8_t* to, Row from, size_t words) { kernel(to, from, words, pattern); },
            swapped);
        // The same swap in place, with the target passed as its own source.
        ExpectBytes(
            family, {4, 0}, [=](auto kernel, uint8_t* to, Row, size_t words) { kernel(to, to, words, pattern); },
            [=](Row to, Row, size_t i) { return swapped(to, to, i); });
        // The variants count words of 32 bits even for units of 2, while the entry counts units
        // and so also meets odd numbers of them.
        ExpectRows({unit, unit}, anyCount, [=](uint8_t* to, Row from, size_t count) {
            for (size_t i = 0; i < count * unit; ++i) to[i] = swapped(to, from, i);
        });
    };
    check(GxSwapBytes16Kernel, kGxSwap16Pattern, GxByteSwap16, 2);
    check(GxSwapBytes32Kernel, kGxSwap32Pattern, GxByteSwap32, 4);
}

// The target lies one unit ahead of the source, so each step reads what the previous one wrote.
// The first pair therefore runs through the whole array, turned around each time: a b, b a, a b.
// Loading several units at once would read bytes that have not been replaced yet.
TEST(ByteSwapKernels, OverlappingRunsGoUnitByUnit) {
    Bytes bytes = RandomBytes(2 * 41);
    const uint8_t first[] = {bytes[0], bytes[1]};
    GxByteSwap16(&bytes[2], &bytes[0], 40);
    for (size_t i = 0; i < bytes.size(); ++i) ASSERT_EQ(bytes[i], first[(i + i / 2) % 2]) << i;
}

// The colour above already contains its alpha. Alpha 0 keeps what is below, and alpha 255 leaves
// at most 255 / 256, which is 0. Random rows hold colours larger than their alpha, so the sum
// needs the limit: 255 over 255 with alpha 0 would be 510.
int Over(int below, Row above, size_t i) { return std::min(255, below * (256 - above[i | 3]) / 256 + above[i]); }

TEST(CompositingKernels, PremultiplyAndOver) {
    // Adding 1 to alpha lets 255 keep the colour exactly, while 0 still gives 0, since 255 * 1 /
    // 256 rounds down. Alpha itself stays.
    ExpectBytes(
        GxPremultiplyKernel, {4, 0}, [](auto kernel, uint8_t* to, Row, size_t count) { kernel(to, count); },
        [](Row to, Row, size_t i) { return i % 4 == 3 ? to[i] : to[i] * (to[i | 3] + 1) / 256; });
    ExpectBytes(GxOverKernel, {4, 4}, kPlainCall, [](Row to, Row from, size_t i) { return Over(to[i], from, i); });
    ExpectBytes(GxOverDoubledKernel, {8, 4}, kPlainCall,
                [](Row to, Row from, size_t i) { return Over(to[i], from, Halved(i)); });
}

TEST(CompositingKernels, OverAColourAlongRowsAndColumns) {
    // Alpha is the top byte, stored last: the first colour changes nothing and the second replaces
    // the target. The last has components above its alpha and so reaches the limit of 255.
    for (const uint32_t color : {0u, 0xFF123456u, 0x80104080u, 0x40F000FFu}) {
        const auto over = [&](Row to, Row, size_t i) { return Over(to[i], reinterpret_cast<Row>(&color), i % 4); };
        ExpectBytes(
            GxOverColorKernel, {4, 0}, [=](auto kernel, uint8_t* to, Row, size_t count) { kernel(to, color, count); },
            over);
        // A column of a picture three pixels wide, taken from the bottom up: the start is the last
        // pixel and the step is -12. The first 8 bytes of each 12 must stay untouched.
        ExpectBytes(
            GxOverColorStridedKernel, {12, 0},
            [=](auto kernel, uint8_t* to, Row, size_t count) { kernel(to + 12 * count - 4, color, count, -12); },
            [&](Row to, Row, size_t i) { return i % 12 < 8 ? to[i] : over(to, to, i); });
    }
}

TEST(CompositingKernels, OverWithOpacity) {
    for (const uint16_t opacity : {0, 77, 256}) {
        const auto run = [=](auto kernel, uint8_t* to, Row from, size_t count) { kernel(to, from, count, opacity); };
        const auto mix = [=](int below, Row above, size_t i) {
            // The sum wraps at 16 bits instead of being limited as in Over: 255 above with alpha 0
            // and opacity 256 over 255 gives 130305, which wraps to 64769 and yields 253. With
            // opacity 0 the factor below is 255, so 200 becomes 199.
            return (above[i] * opacity + below * (255 - above[i | 3] * opacity / 256)) % 65536 / 256;
        };
        ExpectBytes(GxOverWithOpacityKernel, {4, 4}, run,
                    [=](Row to, Row from, size_t i) { return mix(to[i], from, i); });
        ExpectBytes(GxOverWithOpacityDoubledKernel, {8, 4}, run,
                    [=](Row to, Row from, size_t i) { return mix(to[i], from, Halved(i)); });
    }
}

TEST(CompositingKernels, MaskedBlends) {
    // Long enough for the longest row that ExpectRows tries, 1001 pixels.
    const Bytes goal = RandomBytes(4 * 1001, 9);
    // The scales repeat every four pixels. The second set overshoots the goal, moves away from it
    // and overflows 32 bits.
    for (const auto& scales : {std::array{1.0f, 0.5f, 0.0f, 0.73f}, std::array{1.7f, -0.4f, 1e9f, 1.0f}}) {
        const auto blend = [&](int below, int above, Row mask, size_t i) {
            // A mask of 255 with scale 1 gives 256, which reaches the goal exactly. A mask of 127
            // with scale 0.5 gives 64, taking 0 towards 255 as far as 255 * 64 >> 8 = 63. The
            // 64-bit type holds the product for a scale of 1e9, and the clamp follows only after
            // the shift.
            const auto weight = int64_t((mask[i / 4] + 1) * scales[i / 4 % 4]);
            return i % 4 == 3 ? 255 : std::clamp<int64_t>((below * 256 + (above - below) * weight) >> 8, 0, 255);
        };
        ExpectBytes(
            GxMaskedBlendKernel, {4, 1},
            [&](auto kernel, uint8_t* to, Row mask, size_t count) {
                kernel(to, mask, count, scales.data(), goal.data());
            },
            [&](Row to, Row mask, size_t i) { return blend(to[i], goal[i], mask, i); });
        ExpectBytes(
            GxMaskedBlendToWhiteKernel, {4, 1},
            [&](auto kernel, uint8_t* to, Row mask, size_t count) { kernel(to, mask, count, scales.data()); },
            [&](Row to, Row mask, size_t i) { return blend(to[i], 255, mask, i); });
    }
}

// The comparisons above call the variants directly, so they would not notice a family choosing the
// wrong one.
TEST(MemoryAndCompositingKernels, AreTakenInVariantsThatTheProcessorRuns) {
    EXPECT_TRUE(TakesWhatRuns(memcpy_prefetch));
    EXPECT_TRUE(TakesWhatRuns(fill32));
    EXPECT_TRUE(TakesWhatRuns(duplicate32));
    EXPECT_TRUE(TakesWhatRuns(GxSwapBytes16Kernel));
    EXPECT_TRUE(TakesWhatRuns(GxOverKernel));
    EXPECT_TRUE(TakesWhatRuns(GxOverColorKernel));
    EXPECT_TRUE(TakesWhatRuns(GxMaskedBlendKernel));
    EXPECT_TRUE(TakesWhatRuns(GxMaskedBlendToWhiteKernel));
}

} // namespace
} // namespace MemoryAndCompositingKernelsTest

/*
 * Checks the kernels that work on rows of pixels, and the scalar functions beside them, against
 * simple models. ForEachVariant hands each variant of a kernel family to a check, which runs it on
 * seeded noise and compares the outcome with a direct calculation per component. The blending
 * models work in double precision, and the resampling kernels are held against SlowResampler.
 * Where a family has a fixed order of preference, Choices turns it into text, so that a changed
 * order fails as well.
 */
#include "../support/KernelTesting.h"
#include "../support/SlowResampler.h"
#include "pixel_kernels/MixKernels.h"
#include "pixel_kernels/PixelFunctions.h"
#include "pixel_kernels/PixelShuffle.h"
#include "pixel_kernels/ResampleKernels.h"
#include "zelmediatypes/PixelFormat.h"

#include <algorithm>
#include <cmath>

namespace FloatRowKernelsTest {
using namespace test_support;

namespace {

using Floats = std::vector<float>;

/// From -0.25 to 1.25.
Floats RandomFloats(size_t count, uint32_t seed) {
    // Values below 0 and above 1 expose a blending kernel that clamps its input or its result,
    // since the model does neither.
    Floats floats;
    for (const uint8_t byte : RandomBytes(count, seed)) floats.push_back(byte / 170.0f - 0.25f);
    return floats;
}

float* FloatsIn(const GuardedBytes& bytes) { return reinterpret_cast<float*>(bytes.data()); }

using Weight = double (*)(double alpha, double mask);

// The weight times `amount` is the share of the row that stays; the rest comes from the source.
// With 0 in the row, 1 in the source and a weight of 1, the result is 1 + (0 - 1) * 0.7 = 0.3.
template <class Mix>
void ExpectMixes(Mix mix, Weight weight) {
    const float amount = 0.7f;
    // Besides the empty row, 5 and 37 leave a remainder behind blocks of four or eight pixels, and
    // 8 leaves none.
    for (const uint32_t count : {0, 1, 5, 8, 37}) {
        const Floats before = RandomFloats(4 * count, 1), from = RandomFloats(4 * count, 2), m = RandomFloats(count, 3);
        const GuardedBytes row(BytesOf(before), 4), source(BytesOf(from)), mask(BytesOf(m));
        // A kernel that cannot be called without a mask takes it between the source and the count,
        // so its signature alone selects the call.
        if constexpr (!std::is_invocable_v<Mix, float*, float*, uint32_t, const float*>)
            mix(FloatsIn(row), FloatsIn(source), FloatsIn(mask), count, &amount);
        else
            mix(FloatsIn(row), FloatsIn(source), count, &amount);

        for (size_t i = 0; i < before.size(); ++i) {
            // The weight belongs to the whole pixel: for component 5, `i | 3` finds the source's
            // alpha at 7 and `i / 4` finds mask value 1.
            const double mixed = from[i] + (before[i] - from[i]) * amount * weight(from[i | 3], m[i / 4]);
            // The row's own alpha must survive bit for bit, hence its tolerance of 0.
            ASSERT_NEAR(FloatsIn(row)[i], i % 4 == 3 ? before[i] : mixed, i % 4 == 3 ? 0 : 1e-6) << i << "/" << count;
        }
    }
}

// The public entry is checked like a variant, because it may be correct in each kernel and still
// pass its arguments on wrongly.
template <class Family, class Entry>
void ExpectMixFamily(const Family& family, Entry entry, const char* order, Weight weight) {
    ForEachVariant(family, [&](auto kernel) { ExpectMixes(kernel, weight); });
    ExpectMixes(entry, weight);
    EXPECT_EQ(Choices(family), order);
}

TEST(MixKernels, AllNineFollowTheirWeights) {
    // Families that share a set of variants share a string; adding, removing or reordering
    // variants requires a change here too.
    const char *plain = "FMA4 FMA AVX SSE41 SSE2", *masked = "AVX2 FMA4 AVX SSE41 SSE2", *both = "FMA4 FMA SSE41 SSE2";
    ExpectMixFamily(mix_plain, GxBlendRows, plain, [](double, double) { return 1.0; });
    ExpectMixFamily(mix_alpha, GxBlendRowsAlpha, plain, [](double a, double) { return a; });
    ExpectMixFamily(mix_invalpha, GxBlendRowsInvAlpha, plain, [](double a, double) { return 1 - a; });
    ExpectMixFamily(mix_plain_mask, GxBlendRowsMask, masked, [](double, double m) { return m; });
    ExpectMixFamily(mix_plain_invmask, GxBlendRowsInvMask, masked, [](double, double m) { return 1 - m; });
    ExpectMixFamily(mix_alpha_mask, GxBlendRowsAlphaMask, both, [](double a, double m) { return a * m; });
    ExpectMixFamily(mix_alpha_invmask, GxBlendRowsAlphaInvMask, both, [](double a, double m) { return a * (1 - m); });
    ExpectMixFamily(mix_invalpha_mask, GxBlendRowsInvAlphaMask, both, [](double a, double m) { return (1 - a) * m; });
    ExpectMixFamily(mix_invalpha_invmask, GxBlendRowsInvAlphaInvMask, both,
                    [](double a, double m) { return (1 - a) * (1 - m); });
}

TEST(MixKernels, CompanionsTouchOnlyWhatIsTheirs) {
    Floats row = {1, 2, 3, 4, 5, 6, 7, 8};
    // Only one pixel is asked for, so element 3 becomes 1 while the second pixel keeps its alpha
    // of 8.
    fill_alpha_one(row.data(), 1);
    EXPECT_EQ(row, (Floats{1, 2, 3, 1, 5, 6, 7, 8}));

    const GuardedBytes block(RandomBytes(kGxRegisterBlockBytes));
    GxSaveVectorRegisters(block.data());
    GxRestoreVectorRegisters(block.data());
    // Equal arguments give equal noise, so this shows that saving and restoring together leave the
    // block's content as it was.
    EXPECT_EQ(block.Content(), RandomBytes(kGxRegisterBlockBytes));
}

TEST(PixelFunctions, HueLightnessAndSaturationGoBothWays) {
    // The expected values treat components as limited to 0 to 1 and NaN as 0, so 2, -1, NAN counts
    // as pure red. In the last row the hue lies about 6e-8 below a full turn, which rounds to 360
    // in float, yet 0 is expected.
    constexpr float kCases[][6] = {
        // R, G, B, hue, lightness, saturation
        {1, 0, 0, 0, 0.5f, 1},
        {0, 0, 1, 240, 0.5f, 1},
        {1, 0, 0.5f, 330, 0.5f, 1},
        {0.3f, 0.3f, 0.3f, 0, 0.3f, 0},
        {2, -1, NAN, 0, 0.5f, 1},
        {0.7f, 0.9f, 0.8f, 150, 0.8f, 0.5f},
        {0.2f, 0.3f, 0.1f, 90, 0.2f, 0.5f},
        {1, 0, 1e-9f, 0, 0.5f, 1},
    };
    for (const auto& c : kCases) {
        float hue, lightness, saturation, back[3];
        RGBToHSL(c, &hue, &lightness, &saturation);
        EXPECT_NEAR(hue, c[3], 1e-3);
        EXPECT_NEAR(lightness, c[4], 1e-6);
        EXPECT_NEAR(saturation, c[5], 1e-6);
        // Two whole turns less must give the same colour, which tests that negative hues are
        // wrapped.
        HSLToRGB(back, hue - 720, lightness, saturation);
        // NaN fails `c[i] > 0` and so becomes 0, just as negative components do.
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(back[i], c[i] > 0 ? std::min(c[i], 1.0f) : 0, 1e-5);
    }
}

TEST(PixelFunctions, IllegalColoursLoseChromaAndKeepTheirLuma) {
    for (const float grey : {0.0f, 0.4f}) {
        // A grey has no chroma to lose: the function returns true and leaves even the unusual
        // alpha of 2 alone.
        float pixel[] = {grey, grey, grey, 2};
        EXPECT_TRUE(bGxLimitToLegalGamut(pixel));
        EXPECT_EQ(pixel[3], 2);
    }
    float blue[] = {0, 0, 1, 2};
    EXPECT_FALSE(bGxLimitToLegalGamut(blue));
    // Each component keeps this part of its distance from the luma. With kept at about 0.918, blue
    // goes from 0, 0, 1 to about 0.0094, 0.0094, 0.9276, and its luma remains 0.1144.
    const double kept = 76.15 / 82.93, luma = 0.1144;
    EXPECT_NEAR(blue[0], luma * (1 - kept), 1e-3);
    EXPECT_NEAR(blue[1], luma * (1 - kept), 1e-3);
    EXPECT_NEAR(blue[2], luma + (1 - luma) * kept, 1e-3);
    // A pixel that had to be changed also gets an alpha of 1, unlike the grey above.
    EXPECT_EQ(blue[3], 1);
}

TEST(PixelFunctions, ChannelOrderChangesInPlaceAndBetweenRuns) {
    using Convert = void (*)(void*, uint32_t, const void*, uint32_t, uint32_t);
    // Gives the float conversion the signature of the byte versions. The number of components is a
    // template parameter because a lambda that captured it could not become a plain function
    // pointer.
    const auto floats = []<uint32_t kComponents>() -> Convert {
        return [](void* to, uint32_t toOrder, const void* from, uint32_t fromOrder, uint32_t count) {
            GxConvertChannelOrderFloat(static_cast<float*>(to), toOrder, static_cast<const float*>(from), fromOrder,
                                       count, kComponents);
        };
    };
    const std::tuple<Convert, size_t, size_t> cases[] = {{GxConvertChannelOrder24, 3, 1},
                                                         {GxConvertChannelOrder32, 4, 1},
                                                         {floats.operator()<3>(), 12, 4},
                                                         {floats.operator()<4>(), 16, 4}};
    for (const auto& [convert, pixelBytes, componentBytes] : cases) {
        for (uint32_t count = 0; count < 40; ++count) {
            const Bytes original = RandomBytes(count * pixelBytes);
            Bytes exchanged = original;
            // The two orders differ in the first and third component; the second, and a fourth if
            // there is one, stay in place.
            for (auto p = exchanged.begin(); p != exchanged.end(); p += pixelBytes)
                std::swap_ranges(p, p + componentBytes, p + 2 * componentBytes);

            const GuardedBytes source(original), target(original.size());
            // Different orders exchange components and equal orders copy. The second call
            // therefore puts the original back into the target, and the third exchanges it in
            // place.
            convert(target.data(), 0, source.data(), 1, count);
            ASSERT_EQ(target.Content(), exchanged);
            convert(target.data(), 1, source.data(), 1, count);
            ASSERT_EQ(target.Content(), original);
            convert(target.data(), 1, target.data(), 0, count);
            ASSERT_EQ(target.Content(), exchanged);
        }
    }
}

TEST(PixelFunctions, EveryShuffleNarrowsReordersAndFills) {
    // Three components of two bytes become four of one byte. The upper byte of each is kept, their
    // order is reversed, and 77 fills the fourth.
    const SGxPixelShuffle shuffle({4, 1}, {3, 2}, true, 77);
    ForEachVariant(GxShufflePixelsKernel, [&](auto kernel) {
        for (uint32_t count = 0; count < 20; ++count) {
            const Bytes from = RandomBytes(6 * count);
            Bytes expected;
            for (size_t at = 0; at < from.size(); at += 6)
                expected.insert(expected.end(), {from[at + 5], from[at + 3], from[at + 1], 77});
            const GuardedBytes source(from), target(expected.size());
            kernel(target.data(), source.data(), count, &shuffle);
            ASSERT_EQ(target.Content(), expected);
        }
    });
}

TEST(PixelFunctions, KnowTheSizeOfTheHostsPixels) {
    const std::pair<VmPixelFormat, int32_t> cases[] = {
        {MakePixelFormatName("BGra"), 16}, {MakePixelFormatName("Bgrx"), 8}, {MakePixelFormatName("argb"), 4},
        {MakePixelFormatName("RGB1"), 4},  {MakePixelFormatName("uyvy"), 2}, {MakePixelFormatName("UYvy"), 8},
        {MakePixelFormatName("nv12"), 0},  {kInvalidPixelFormat, 0},
    };
    // The argument carries the format's properties in its upper 32 bits and its name in the lower
    // ones. Planar nv12 has no size per pixel and gives 0, like the invalid format.
    for (const auto& [name, bytes] : cases)
        EXPECT_EQ(nGxBytesPerPixel(uint64_t{zelmediatypes::LookupPropertiesForName(name)} << 32 | name), bytes) << name;
}

TEST(ResampleKernels, FiltersHaveTheirShapesAndEdges) {
    double radius;
    for (uint32_t id = 0; id <= 10; ++id) {
        const GxResampleFilter filter = GetResampleFilter(id, &radius);
        EXPECT_EQ(radius, ExactRadius(id));
        // Starting at -3.49 keeps the samples off multiples of a sixteenth, and so off a jump at
        // -0.5 or 0.5. The radius, the centre and the box's lower edge are tested separately
        // below.
        for (float x = -3.49f; x < 3.5f; x += 0.0625f)
            ASSERT_NEAR(filter(x), ExactFilter(id, x), 3e-6) << id << " " << x;
        EXPECT_NEAR(filter(float(radius)), 0, 1e-6) << id;
        EXPECT_NEAR(filter(0), ExactFilter(id, 0), 1e-6) << id;
    }
    // The lower edge belongs to the box, so a pixel exactly half a step away on that side still
    // counts.
    EXPECT_EQ(ResampleFilterBox(-0.5f), 1);
    EXPECT_NEAR(ResampleFilterHermiteScaled(-1), 0.08, 1e-6);
}

/// A picture of noise in memory that ends with its last pixel.
struct NoisePicture {
    static constexpr int kWidth = 45, kHeight = 38;
    const Floats values = RandomFloats(4 * kWidth * kHeight, 5);
    // Initialised from `values`, which therefore has to be declared first.
    const GuardedBytes memory{BytesOf(values)};

    ExactPixel At(int x, int y, bool topRowFirst) const {
        // With the bottom row first, y = 0 reads row 37 of the memory.
        const float* p = &values[4 * ((topRowFirst ? y : kHeight - 1 - y) * kWidth + x)];
        return {p[0], p[1], p[2], p[3]};
    }
};

// One row of output pixels: it starts at x, y in the picture and moves by dx, dy for each pixel. A
// scale below 1 in magnitude reduces the picture, and a negative one mirrors it.
struct Walk {
    double scaleX, scaleY;
    float x, y, dx, dy;
    bool topRowFirst;
    uint32_t pixels;

    Floats Run(GxResampleRowKernel kernel, uint32_t filter, const NoisePicture& picture) const {
        float table[kGxResampleTableEntries];
        const double radius = GxFillResampleTable(filter, table);
        // The radius returned with the table goes into both axes. A picture row takes 16 bytes per
        // pixel, four floats, so 720 in all.
        SGxResampleRowParams params({picture.kWidth, radius, scaleX}, {picture.kHeight, radius, scaleY},
                                    16 * picture.kWidth, topRowFirst);
        // StartRow puts the position and step of each axis into the parameters, so both calls must
        // come before the kernel runs.
        params.x.StartRow(x, dx);
        params.y.StartRow(y, dy);
        const GuardedBytes row(16 * pixels);
        // The kernel gets the end of the row instead of a count; with 0 pixels both pointers are
        // equal.
        kernel(table, FloatsIn(row), FloatsIn(row) + 4 * pixels, &params, picture.memory.data());
        return ValuesOf<float>(row.Content());
    }
};

TEST(ResampleKernels, RowsEqualASlowResamplerWithEveryFilter) {
    // The positions lie clear of the steps that the box and the Gaussian have at their radius.
    constexpr Walk kWalks[] = {
        {2, 2, -9.3125f, -6.1875f, 0.625f, 0.5f, true, 101},        // from outside through two corners
        {-0.5, 0.25, 52.0625f, 1.3125f, -2.125f, 1.25f, false, 29}, // reduced and mirrored
        {1.0 / 32, 1.0 / 16, 3.3125f, 9.5625f, 9.25f, 5, true, 9},  // windows of several pieces
        {1, 1, 3.25f, 3.25f, 1, 0, true, 0},
    };
    const NoisePicture picture;
    for (uint32_t filter = 0; filter < 10; ++filter) {
        for (const Walk& walk : kWalks) {
            const SlowResampler slow = {[&](int x, int y) { return picture.At(x, y, walk.topRowFirst); },
                                        picture.kWidth,
                                        picture.kHeight,
                                        filter,
                                        walk.scaleX,
                                        walk.scaleY};
            // Worked out once for each filter and walk, since the slow result does not depend on
            // the kernel variant.
            std::vector<ExactPixel> expected;
            for (uint32_t i = 0; i < walk.pixels; ++i)
                expected.push_back(slow.At(walk.x + i * walk.dx, walk.y + i * walk.dy));

            // The table of weights has steps of a thousandth of the radius.
            ForEachVariant(resample_row, [&](auto kernel) {
                const Floats row = walk.Run(kernel, filter, picture);
                for (size_t i = 0; i < row.size(); ++i)
                    ASSERT_NEAR(row[i], expected[i / 4][i % 4], 6e-3) << "filter " << filter << ", pixel " << i / 4;
            });
        }
    }
    EXPECT_EQ(Choices(resample_row), "avx2 fma4 avx sse41 sse2");
}

// The wild coordinate has a step of 0 and so stays wild for all nine pixels, which must come out
// as 36 zeros. 3e9 is beyond the range of a 32-bit integer, and NaN makes ordinary comparisons
// false, so limits must hold before a position becomes an index.
TEST(ResampleKernels, WildPositionsAreTransparent) {
    const NoisePicture picture;
    ForEachVariant(resample_row, [&](auto kernel) {
        for (const float wild : {-3.0f, 1e6f, 3e9f, -3e9f, 1e30f, INFINITY, NAN}) {
            EXPECT_EQ((Walk{1, 1, wild, 5, 0, 1, true, 9}.Run(kernel, 6, picture)), Floats(36)) << wild;
            EXPECT_EQ((Walk{1, 1, 5, wild, 1, 0, false, 9}.Run(kernel, 6, picture)), Floats(36)) << wild;
        }
    });
}

} // namespace
} // namespace FloatRowKernelsTest

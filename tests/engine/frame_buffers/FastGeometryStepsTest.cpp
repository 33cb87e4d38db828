// The steps of geometry and mosaics as their builders make them, at every level of processor features.

#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"
#include "pixel_kernels/AveragingKernels.h"
#include "pixel_kernels/GatherKernels.h"
#include "pixel_kernels/MirrorKernels.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace FastGeometryStepsTest {
using namespace test_support;
using namespace GxPrecision;

namespace {

using Samples = std::vector<double>;

// Everything but k8Bit and kFloat takes 2 bytes, halves included.
size_t BytesOfSample(uint32_t precision) { return precision == k8Bit ? 1 : precision == kFloat ? 4 : 2; }

/// With many zeros and full scales.
Samples RandomSamples(size_t count, uint32_t precision, uint32_t seed = 1) {
    std::minstd_rand random(seed);
    Samples samples(count);
    for (double& sample : samples) {
        // The random part runs from -0.1 to about 1.1 before it is clamped, so about one sample in
        // twelve is 0 and as many are full scale. A draw of 650000 gives 0.55, which is code 140
        // with 8 bits.
        const double fraction = std::clamp(random() % 1200007 * 1e-6 - 0.1, 0.0, 1.0);
        // Rounding to float or to a whole code here makes the sample exactly what the row can
        // store, so the models calculate with the same inputs as the kernels.
        sample = precision == kFloat ? static_cast<float>(fraction) : std::floor(fraction * FullScale(precision));
    }
    return samples;
}

/// Runs a recipe on guarded rows and compares sample i of each destination p with `model(i, p)`.
void ExpectMakes(const Fast::RecipePtr& recipe, uint32_t precision, const std::vector<Samples>& sources, size_t units,
                 size_t unitsMade, const std::function<double(size_t, size_t)>& model, size_t destinations = 1) {
    StepRows rows = {{}, units, unitsMade * kGxUnitBytes, destinations};
    for (const Samples& source : sources) {
        // The reference is used up before the next source is added, which matters because growing
        // the vector may move its elements.
        Bytes& bytes = rows.sources.emplace_back(source.size() * BytesOfSample(precision));
        for (size_t i = 0; i < source.size(); ++i) WriteComponent(bytes.data(), i, precision, source[i]);
    }
    const std::vector<Bytes> made = RunStep(recipe->pfnKernel, recipe->pParams, rows, units % 3);
    for (size_t p = 0; p < destinations; ++p)
        for (size_t i = 0; i < rows.destinationBytes / BytesOfSample(precision); ++i)
            ASSERT_NEAR(ReadComponent(made[p].data(), i, precision), model(i, p), precision == kFloat ? 3e-7 : 0)
                << "sample " << i << " of " << units << " units";
}

void ForEachPrecision(const std::function<void(uint32_t precision)>& test) {
    ForEachFeatureLevel([&] {
        for (const uint32_t precision : {k8Bit, k16Bit, kFloat}) {
            SCOPED_TRACE(testing::Message() << "precision " << precision);
            test(precision);
        }
    });
}

// One channel stands for a single plane, four for interleaved pixels.
void ForEachKindOfPixel(const std::function<void(uint32_t precision, size_t channels)>& test) {
    ForEachPrecision([&](uint32_t precision) {
        for (const size_t channels : {1, 4}) {
            SCOPED_TRACE(testing::Message() << channels << " channels");
            test(precision, channels);
        }
    });
}

Samples RandomUnits(size_t units, uint32_t precision, uint32_t seed = 1) {
    return RandomSamples(units * kGxUnitBytes / BytesOfSample(precision), precision, seed);
}

// Integer means round halves up: 3 and 4 give 4.
double Mean(double a, double b, uint32_t precision) {
    return precision == kFloat ? (a + b) / 2 : std::ceil((a + b) / 2);
}

// A quarter of the neighbour and three quarters of the centre, rounded to the nearest code with
// halves going up. One integer case is expected to be 1 higher: with neighbour 0 and centre 3 the
// exact 2.25 would round to 2, but 3 is expected.
double WithQuarter(double neighbour, double centre, uint32_t precision) {
    const double exact = (neighbour + 3 * centre) / 4;
    return precision == kFloat ? exact : std::floor(exact + 0.5) + (neighbour == 0 && std::fmod(centre, 4) == 3);
}

TEST(GeometrySteps, ResampleAtTheirPositionsAndReadNoPixelBehindTheLast) {
    constexpr struct {
        // Steps are in 1/4096 of a source pixel, so 4096 keeps the size and 2048 doubles it. The
        // last case steps so far that its second position is already beyond the limit, and sums of
        // 32 bits would wrap around.
        uint32_t width, step;
    } kCases[] = {{1, 700}, {2, 2048}, {37, 1111}, {100, 4096}, {300, 5825}, {5, 0xFFFF0000}};
    ForEachKindOfPixel([&](uint32_t precision, size_t channels) {
        for (const auto& c : kCases) {
            SCOPED_TRACE(c.width);
            // The greatest position lies just under half a pixel before the end. For width 2 it is
            // 6143: nearest takes pixel 6143 / 4096 = 1, and linear, half a pixel lower at 4095,
            // mixes pixels 0 and 1. Neither touches a pixel 2.
            const uint32_t limit = c.width * 4096 - 2049;
            const Samples row = RandomSamples(c.width * channels, precision);
            const auto position = [&](size_t i) {
                // Sampling starts half a step in, at the middle of the first pixel made. All
                // channels of a pixel share a position, hence the division before the
                // multiplication. The sum is calculated in 64 bits and then held at the limit.
                return std::min<uint64_t>(c.step / 2 + i / channels * c.step, limit);
            };
            const auto at = [&](size_t pixel, size_t i) {
                return row[std::min<size_t>(pixel, c.width - 1) * channels + i % channels];
            };
            const auto make = [&](uint32_t filter) {
                return Fast::ptMakeStrideGatherRecipe(precision, channels == 1, filter, c.step / 2, c.step, limit,
                                                      true);
            };

            ExpectMakes(make(3), precision, {row}, 40, 40, [&](size_t i, size_t) { return at(position(i) / 4096, i); });
            // There is no linear kernel for a single plane of floats, so the builder would give
            // null here, and ExpectMakes uses the recipe unchecked.
            if (precision == kFloat && channels == 1) continue;
            ExpectMakes(make(4), precision, {row}, 40, 40, [&](size_t i, size_t) {
                // Pixel centres lie at half positions, so 2048 is taken off, and the maximum keeps
                // the unsigned value from falling below 0. Position 4999 gives q = 2951, which
                // mixes pixels 0 and 1.
                const uint64_t q = std::max<uint64_t>(position(i), 2048) - 2048;
                // Integers add 1 to the fraction, so their weight runs from 1/4096 to 1. For q =
                // 2951 it is 2952 / 4096 = 0.72, and samples 10 and 20 give 17.2, cut to 17.
                const double weight = (q % 4096 + (precision != kFloat)) / 4096.0;
                const double mixed = at(q / 4096, i) * (1 - weight) + at(q / 4096 + 1, i) * weight;
                return precision == kFloat ? mixed : std::floor(mixed);
            });
        }
    });
}

TEST(GeometrySteps, HalveAndDoubleRows) {
    ForEachKindOfPixel([](uint32_t precision, size_t channels) {
        // Zero groups check that an empty row is left alone.
        for (const size_t groups : {0, 1, 2, 7}) {
            const auto halve = Fast::ptMakeExpandRecipe(precision, channels == 1, false, 0);
            // The long row is a multiple of what the kernel reads in one go, since it works on
            // whole groups only.
            const size_t longUnits = groups * halve->nInElements, shortUnits = longUnits / 2;
            const Samples wide = RandomUnits(longUnits, precision), narrow = RandomUnits(shortUnits, precision);
            ExpectMakes(halve, precision, {wide}, longUnits, shortUnits, [&](size_t i, size_t) {
                // The index finds the same channel in two neighbouring pixels. With 4 channels,
                // sample 5 averages samples 10 - 1 = 9 and 13, which are channel 1 of pixels 2 and
                // 3.
                return Mean(wide[2 * i - i % channels], wide[2 * i - i % channels + channels], precision);
            });

            const size_t pixels = narrow.size() / channels;
            // A width of one pixel less than the row holds puts the end of the picture inside the
            // last unit, where a further pixel follows in memory.
            for (const size_t width : {pixels, pixels - 1}) {
                const auto twice = Fast::ptMakeExpandRecipe(precision, channels == 1, true, width);
                ExpectMakes(twice, precision, {narrow}, shortUnits, longUnits, [&](size_t i, size_t) {
                    const size_t x = i / channels, near = x / 2;
                    // Each source pixel makes two: the left one leans to the left neighbour, the
                    // right one to the right. For x = 4 and 5 the centre is pixel 2, and the
                    // neighbours are 1 and 3. At both ends the pixel is its own neighbour.
                    const size_t far = x % 2 ? std::min(near + 1, pixels - 1) : std::max<size_t>(near, 1) - 1;
                    const double centre = narrow[near * channels + i % channels];
                    // The last pixel of the picture has no right neighbour and stays pure. With
                    // the shorter width this shows that the pixel behind the end is not mixed in.
                    return x == 2 * width - 1 ? centre
                                              : WithQuarter(narrow[far * channels + i % channels], centre, precision);
                });
            }
        }
    });
}

TEST(GeometrySteps, BlendAndMergeTwoRows) {
    ForEachPrecision([](uint32_t precision) {
        const size_t units = precision == kFloat ? 40 : 36;
        const Samples a = RandomUnits(units, precision, 1), b = RandomUnits(units, precision, 2);
        for (const uint16_t weight : {0, 255, 12345, 32767, 32768, 49151, 65535}) {
            SCOPED_TRACE(weight);
            ExpectMakes(Fast::ptMakeScaleRecipe(precision, weight), precision, {a, b}, units, units,
                        [&](size_t i, size_t) {
                            // The weights 32767 and 49151 stand for exactly one half and three
                            // quarters. Even for floats the difference shows: 49151 / 65535 is
                            // 0.749996, and the error can exceed the tolerance of 3e-7.
                            if (weight == 32767) return Mean(a[i], b[i], precision);
                            if (weight == 49151) return WithQuarter(a[i], b[i], precision);
                            if (precision == kFloat) return a[i] + (b[i] - a[i]) * weight / 65535;
                            // With 8 bits only the upper byte of the weight counts, so 255 acts
                            // like 0 and 12345 becomes 48.
                            const double full = FullScale(precision), w = precision == k8Bit ? weight / 256 : weight;
                            // Adding `full` before the division by full + 1 makes both ends exact:
                            // weight 0 gives a, full weight gives b. For 100 and 200 with w = 48
                            // it is (20700 + 9600 + 255) / 256, cut to 119.
                            return std::floor((a[i] * (full - w) + b[i] * w + full) / (full + 1));
                        });
        }
        // Merging takes the even samples from the first row and the odd ones from the second, each
        // at its own place.
        ExpectMakes(Fast::ptMakeDepthRecipe2(precision), precision, {a, b}, units, units,
                    [&](size_t i, size_t) { return i % 2 ? b[i] : a[i]; });
    });
}

TEST(GeometrySteps, SplitCellsIntoThreePlanes) {
    ForEachFeatureLevel([] {
        for (const uint32_t precision : {k8Bit, k15Bit}) {
            const Samples a = RandomUnits(22, precision, 1), b = RandomUnits(22, precision, 2);
            const auto model = [&](size_t i, size_t plane) {
                // A cell is two samples wide and two rows high. The first sample of the upper row
                // and the second of the lower go to the outer planes, and the mean of the other
                // two goes to the middle one. So 22 units of each row make 11 units per plane.
                return plane == 0 ? a[2 * i] : plane == 1 ? Mean(a[2 * i + 1], b[2 * i], precision) : b[2 * i + 1];
            };
            ExpectMakes(Fast::ptMakeDeBayerRecipe(precision), precision, {a, b}, 22, 11, model, 3);
        }
    });
}

TEST(GeometrySteps, AreRefusedWhereNoKernelExists) {
    // Halves are refused wherever samples would have to be calculated with. Nearest resampling
    // only moves them, so it does accept them.
    EXPECT_FALSE(Fast::ptMakeScaleRecipe(kHalf, 100));
    EXPECT_FALSE(Fast::ptMakeExpandRecipe(kHalf, false, true, 8));
    EXPECT_FALSE(Fast::ptMakeExpandRecipe(kHalf, true, false, 8));
    EXPECT_FALSE(Fast::ptMakeStrideGatherRecipe(kHalf, false, 4, 0, 4096, 9999, true));
    EXPECT_FALSE(Fast::ptMakeStrideGatherRecipe(kFloat, true, 5, 0, 4096, 9999, true));
    // Here k16Bit is refused too, which is why the test of the split uses 15 bits.
    for (const uint32_t precision : {0u, kFloat, kHalf, k16Bit}) EXPECT_FALSE(Fast::ptMakeDeBayerRecipe(precision));
}

TEST(GeometrySteps, TakeVariantsThatTheProcessorRuns) {
    using Build = std::function<Fast::RecipePtr()>;
    const auto gather = [](uint32_t precision, bool plane, uint32_t filter, bool overRead = true) -> Build {
        // The captures are copies, because the function returned is called after this helper has
        // ended.
        return [=] { return Fast::ptMakeStrideGatherRecipe(precision, plane, filter, 0, 1, 9999, overRead); };
    };
    const auto expand = [](uint32_t precision, bool plane, bool up) -> Build {
        return [=] { return Fast::ptMakeExpandRecipe(precision, plane, up, 8); };
    };
    const auto blend = [](uint32_t precision, uint16_t weight) -> Build {
        return [=] { return Fast::ptMakeScaleRecipe(precision, weight); };
    };
    // In these rows filters 2, 3 and 6 lead to nearest and 4 and 5 to linear kernels. Nearest
    // families go by the bytes of a whole pixel: four halves are 64 bits, one float is 32. Floats
    // have no three-quarter family, so weight 49151 leads to the general BlendRowsF32.
    const struct {
        const StepFamily& family;
        Build build;
    } kCases[] = {
        {ResampleLinearPlaneU8, gather(k8Bit, true, 4)},
        {ResampleLinearPlaneU8, gather(k8Bit, true, 4, false)},
        {ResampleLinearPlaneU16, gather(k10Bit, true, 5)},
        {ResampleLinearRGBA8, gather(k8Bit, false, 4)},
        {ResampleLinearRGBA16, gather(k16Bit, false, 4)},
        {ResampleLinearRGBAF32, gather(kFloat, false, 4)},
        {ResampleNearestPlane8, gather(k8Bit, true, 3)},
        {ResampleNearestPlane16, gather(kHalf, true, 3)},
        {ResampleNearestPixel32, gather(kFloat, true, 3)},
        {ResampleNearestPixel64, gather(kHalf, false, 2)},
        {ResampleNearestPixel128, gather(kFloat, false, 6)},
        {HalveRowRGBA8, expand(k8Bit, false, false)},
        {HalveRowRGBA16, expand(k16Bit, false, false)},
        {HalveRowRGBAF32, expand(kFloat, false, false)},
        {HalveRowPlaneU8, expand(k8Bit, true, false)},
        {HalveRowPlaneU16, expand(k16Bit, true, false)},
        {HalveRowPlaneF32, expand(kFloat, true, false)},
        {DoubleRowPlaneU8, expand(k8Bit, true, true)},
        {DoubleRowPlaneU16, expand(k16Bit, true, true)},
        {DoubleRowPlaneF32, expand(kFloat, true, true)},
        {DoubleRowRGBA8, expand(k8Bit, false, true)},
        {DoubleRowRGBA16, expand(k16Bit, false, true)},
        {DoubleRowRGBAF32, expand(kFloat, false, true)},
        {BlendRowsHalfU8, blend(k8Bit, 32767)},
        {BlendRowsHalfU16, blend(k16Bit, 32767)},
        {BlendRowsHalfF32, blend(kFloat, 32767)},
        {BlendRowsThreeQuarterU8, blend(k8Bit, 49151)},
        {BlendRowsThreeQuarterU16, blend(k16Bit, 49151)},
        {BlendRowsF32, blend(kFloat, 49151)},
        {BlendRowsU8, blend(k8Bit, 1)},
        {BlendRowsU16, blend(k16Bit, 1)},
        {BlendRowsF32, blend(kFloat, 1)},
        {DebayerHalfU8, [] { return Fast::ptMakeDeBayerRecipe(k8Bit); }},
        {DebayerHalfU16, [] { return Fast::ptMakeDeBayerRecipe(k12Bit); }},
        {GxRepackKernel8, [] { return Fast::ptMakePackRecipe(k8Bit, true, false); }},
        {GxRepackKernel16, [] { return Fast::ptMakePackRecipe(kHalf, true, false); }},
        {GxSwapRowsKernel, [] { return Fast::ptMakePackRecipe(k8Bit, true, true); }},
        {GxMergeKernel, [] { return Fast::ptMakeDepthRecipe2(kFloat); }},
    };
    for (const auto& c : kCases) {
        // The family's first name is added to the message, since the table has no other label for
        // a failing row.
        EXPECT_TRUE(TakesWhatRuns([&] { return c.build()->pfnKernel; }, c.family)) << c.family.begin()->pcName;
        for (const auto& variant : c.family) CanRun(variant.pcName, variant.eSet, variant.eAlsoNeeds);
    }
}

} // namespace
} // namespace FastGeometryStepsTest

// Colour steps in every variant, the operations made of them, and changes of colour model.

#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"

#include "pixel_kernels/ColorKernels.h"
#include "pixel_kernels/ValueKernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

namespace FastColorTest {
namespace {

using namespace test_support;
using namespace GxPrecision;
using Pixel = Picture::Pixel;
using Rows = std::vector<Bytes>;

// Checks colour operations on frame buffers against plain formulas computed in double on pictures
// read from those buffers. The lower tests turn recipes into kernels and run them on bare rows,
// comparing either with a formula or among the variants of a kernel family. The upper tests read a
// buffer's picture, run an operation on the buffer, map the picture through a model and compare,
// often with a recorded run as well. Changes of colour model are predicted by sorting models into
// five families and combining chroma filling, a matrix and channel picking. The picture has to be
// read before the operation, which works in place, and matrices must be set before a change
// between RGB and YCbCr.
constexpr uint32_t kPrecisions[] = {k8Bit, kFloat, kHalf, k16Bit, k10Bit};

// BT.709 in video levels.
constexpr CGx3x4Matrix kForward = {{{0.182586, 0.614231, 0.062007, 16 / 255.0},
                                    {-0.100644, -0.338572, 0.439216, 128 / 255.0},
                                    {0.439216, -0.398942, -0.040274, 128 / 255.0}}};
// The offsets already contain the removal of the video level offsets: for red, -(1.164384 * 16 +
// 1.792741 * 128) / 255 = -0.972945. Samples therefore go in as they are stored, with chroma
// centred on 128 / 255.
constexpr CGx3x4Matrix kInverse = {{{1.164384, 0, 1.792741, -0.972945},
                                    {1.164384, -0.213249, -0.532909, 0.301483},
                                    {1.164384, 2.112402, 0, -1.133402}}};

Pixel Times(const CGx3x4Matrix& matrix, Pixel p) {
    // Starting from a copy lets the fourth sample, alpha, pass through, since the loop writes
    // three rows.
    Pixel result = p;
    for (int r = 0; r < 3; ++r)
        result[r] = matrix.m[r][0] * p[0] + matrix.m[r][1] * p[1] + matrix.m[r][2] * p[2] + matrix.m[r][3];
    return result;
}

// Returns hue, lightness, saturation and the unchanged alpha. The extremes are clamped but the
// channels are not, so a channel above 1 never equals the maximum. For (1.5, 0.5, 0) the maximum
// is 1, which neither red nor green matches, so the blue branch gives (4 + 1) / 6 = 0.833.
Pixel ToHLS(Pixel p) {
    const auto [r, g, b, a] = p;
    const double most = std::clamp(std::max({r, g, b}), 0.0, 1.0), least = std::clamp(std::min({r, g, b}), 0.0, 1.0);
    const double sum = most + least, d = most - least;
    // Greys have no hue, and the division by d below would fail for them. Pixels whose channels
    // are all below 0 or all above 1 end here too, because clamping makes their extremes equal.
    if (d == 0) return {0, sum / 2, 0, a};
    // Hue counts in sixths of a turn from red. When several channels share the maximum, red wins
    // over green and green over blue, and the kernels must break ties in the same way.
    const double hue = (most == r ? (g - b) / d : most == g ? 2 + (b - r) / d : 4 + (r - g) / d) / 6;
    // Subtracting the floor wraps negative hues: magenta (1, 0, 1) gives -1 / 6, which becomes 5 /
    // 6. The constant a little above 2 keeps the divisor above zero when the sum is close to 2.
    return {hue - std::floor(hue), sum / 2, d / (sum > 1 ? 2.00000095 - sum : sum), a};
}

/// With samples from 0 to 1.
Picture Values(const Fast& buffer) {
    return ReadPicture(buffer).Mapped([scale = FullScale(buffer.GetFormat().nPrecision)](Pixel p) {
        for (double& sample : p) sample /= scale;
        return p;
    });
}

/// To within the rounding of the buffer's precision.
testing::AssertionResult ShowsValues(const Fast& buffer, const Picture& values, double error = 1e-6) {
    // The precision is taken from the buffer as it is now, so an operation that changes the
    // precision is judged by the result's rounding, not by that of its input.
    const uint32_t precision = buffer.GetFormat().nPrecision;
    const double scale = FullScale(precision);
    // Expected samples are clamped for integer precisions, which cannot hold values beyond 0 to 1,
    // but not rounded. Floats and halves keep values outside that range.
    const Picture samples = values.Mapped([=](Pixel p) {
        for (double& sample : p) sample = scale > 1 ? std::clamp(sample, 0.0, 1.0) * scale : sample;
        return p;
    });
    // The unrounded expectation may lie half a code from the stored sample, hence 0.5. With the
    // default error an 8 bit buffer may differ by 1e-6 * 255 + 0.5, or about 0.5003 codes.
    return Shows(buffer, samples, error * scale + (scale > 1 ? 0.5 : precision == kHalf ? 1e-3 : 0));
}

// The height is always 4. Models from 6 on exist here only as planes, so the planar argument has
// no effect for them, and the order is adapted to the number of channels of the model.
Fast::SFormat FormatOf(uint32_t width, uint32_t precision, uint32_t model, bool planar, uint32_t order = 10) {
    return {width,     4,     planar || model >= 6,
            precision, model, Fast::nAdaptChannelOrder(order, Fast::nGetChannelCount(model))};
}

// The flag of SetMatrix tells the two directions apart: false stores the matrix to YCbCr, true the
// one back to RGB.
Fast::Ptr WithMatrices(const Fast::SFormat& format) {
    Fast::Ptr buffer = MakeBuffer(format);
    buffer->SetMatrix(kForward, false);
    buffer->SetMatrix(kInverse, true);
    return buffer;
}

// Asks every recipe maker for a kernel and checks the choice against the family that it should
// come from. The recipes are not run here, so a zero matrix and an empty pattern will do.
TEST(FastColorSteps, TakeVariantsThatTheProcessorRuns) {
    const auto clamp = [](uint32_t p) { return Fast::ptMakeChannelRangeRecipe(p, 1, 0, 1, 0, 1, 0, 1, 0, 1); };
    const double m[12] = {};
    const struct {
        // A function rather than a finished recipe, because the kernel is chosen while the recipe
        // is being built and the choice has to be made anew at each call.
        std::function<Fast::RecipePtr()> build;
        const StepFamily& family;
    } cases[] = {
        {[&] { return clamp(k8Bit); }, GxClampKernel8},
        {[&] { return clamp(k12Bit); }, GxClampKernel16},
        {[&] { return clamp(kFloat); }, GxClampKernelFloat},
        {[&] { return clamp(kHalf); }, GxClampKernelHalf},
        {[] { return Fast::ptMakeChannelRangeRecipeLayout(1, 1, 0, 1, 0, 1, 0, 1, 0); }, GxAffineChannelKernel},
        {[] { return Fast::ptMakeChannelScaleRecipe(1, 1, 1, 1, 1); }, PowRGBAF32},
        {[] { return Fast::ptMakeBytePatternRecipe(k8Bit, {}); }, GxInvertKernel},
        {[] { return Fast::ptMakeBytePatternRecipe(kHalf, {}); }, GxInvertKernelFloat},
        {[&] { return Fast::ptMakeStepRecipe(m, 4); }, GxTableKernel},
        {[&] { return Fast::ptMakeMatrixRecipe(m, 1, 6, false); }, ApplyMatrix4},
        {[&] { return Fast::ptMakeMatrixRecipe(m, 1, 7, false); }, ApplyMatrix4},
        {[&] { return Fast::ptMakeMatrixRecipe(m, 1, 1, true); }, ApplyMatrixPlanar3},
        {[&] { return Fast::ptMakeMatrixRecipe(m, 1, 1, true, true); }, ApplyMatrixPlanar2},
        {[] { return Fast::ptMakeModeRecipe(7); }, ConvertRGBToHLS},
        {[] { return Fast::ptMakeModeRecipe(11); }, ConvertRGBToHS},
        {[] { return Fast::ptMakeModeRecipe(1); }, ConvertYCCKToRGBAF32},
        {[] { return Fast::ptMakeFlagRecipe(k10Bit, true); }, GxNeighbourFillKernel16},
        {[] { return Fast::ptMakeFlagRecipe(kFloat, false); }, GxNeighbourFillKernelRows},
        {[] { return Fast::ptMakeLayoutRecipe64(kFloat); }, AccumulateMinMaxF32},
        {[] { return Fast::ptMakeLayoutRecipe64(kHalf); }, AccumulateMinMaxF16}};
    for (const auto& c : cases) {
        const auto choose = [&] {
            const Fast::RecipePtr recipe = c.build();
            // A maker that refuses returns an empty recipe. Passing on a null kernel turns that
            // into a failed expectation instead of a crash.
            return recipe ? recipe->pfnKernel : nullptr;
        };
        EXPECT_TRUE(TakesWhatRuns(choose, c.family)) << c.family.begin()->pcName;
    }
    // Arguments for which no step exists must give an empty recipe. Some differ from an accepted
    // case in a single argument: the neighbour fill with true takes k10Bit above, but k8Bit is
    // refused.
    for (const Fast::RecipePtr& refused : {Fast::ptMakeStepRecipe(m, 2, true), Fast::ptMakeStepRecipe(m, 3),
                                           Fast::ptMakeModeRecipe(2), Fast::ptMakeFlagRecipe(k8Bit, true),
                                           Fast::ptMakeFlagRecipe(k16Bit, false), Fast::ptMakeLayoutRecipe64(k16Bit)})
        EXPECT_FALSE(refused);
}

TEST(FastColorSteps, TheMatrixFollowsTheTuningHintsBelowAVX) {
    const double m[12] = {};
    const auto choose = [&] { return Fast::ptMakeMatrixRecipe(m, 1, 6, false)->pfnKernel; };
    // Pointers to members name the hint to switch on. The first hint drops SSE41 from the order of
    // choices, the second drops SSE3.
    const std::pair<bool CGxCPUInfo::*, const char*> cases[] = {
        {&CGxCPUInfo::bXopFma4OrRdrandWithoutAvx, "AVX512DQ AVX SSE3 SSE2"},
        {&CGxCPUInfo::bSSSE3WithoutSSE41, "AVX512DQ AVX SSE41 SSE2"}};
    for (const auto& [hint, order] : cases) {
        // The processor information is shared with the other tests, so the detected value is saved
        // here and put back below. The check in between must stay an EXPECT, since a failing
        // ASSERT would return before the value is restored.
        const bool detected = std::exchange(GetEngineCpuInfo().*hint, true);
        EXPECT_EQ(Choices(choose, ApplyMatrix4), order);
        GetEngineCpuInfo().*hint = detected;
    }
}

/// Runs a step from rows of floats to others, each against a forbidden page.
std::vector<std::vector<float>> RunOnFloats(const Fast::RecipePtr& recipe,
                                            const std::vector<std::vector<float>>& sources, size_t destinations = 1) {
    // The kernel counts in units of four floats, so the length of the first row must be a multiple
    // of four. The other rows must be as long, because the count, and the size of every
    // destination, come from the first.
    StepRows rows = {{}, sources[0].size() / 4, sources[0].size() * sizeof(float), destinations};
    for (const auto& source : sources) rows.sources.push_back(BytesOf(source));
    std::vector<std::vector<float>> made;
    for (const Bytes& row : RunStep(recipe->pfnKernel, recipe->pParams, rows, 3)) made.push_back(ValuesOf<float>(row));
    return made;
}

TEST(FastColorSteps, ThePowerIsAccurateOddAndFinite) {
    std::vector<float> x;
    // Each value is -1.01 times the one before, so signs alternate while magnitudes climb by one
    // percent from 1e-6 to 1e4. The second condition goes on past the limit until the row holds
    // whole groups of four.
    for (float value = 1e-6f; std::fabs(value) < 1e4f || x.size() % 4; value *= -1.01f) x.push_back(value);
    ForEachFeatureLevel([&] {
        const float exponents[] = {1 / 2.4f, 1, 2, 2.4f};
        // Order 10 puts the fourth channel into slot 0, so the last exponent given, 1 / 2.4, is
        // the first one expected. The differing exponents would show any mistake in that placing.
        const auto y = RunOnFloats(Fast::ptMakeChannelScaleRecipe(10, 1, 2, 2.4f, 1 / 2.4f), {x})[0];
        // The result is divided by the expected power, which makes the tolerance relative and
        // equally strict over ten decades. The sign of the input is carried over to the
        // expectation.
        for (size_t i = 0; i < x.size(); ++i)
            ASSERT_NEAR(y[i] / std::copysign(std::pow(std::fabs(x[i]), exponents[i % 4]), x[i]), 1, 1e-4) << x[i];

        // Covers zero, NaN, one and an overflow. NaN has to become 0, and 1e30 cubed, far beyond
        // the range of a float, has to stop near 2 to the power 127.5 instead of becoming
        // infinite.
        const auto edges = RunOnFloats(Fast::ptMakeChannelScaleRecipe(1, 2.2f, 2.2f, 2.2f, 3), {{0, NAN, 1, 1e30f}})[0];
        EXPECT_EQ(std::vector(edges.begin(), edges.end() - 1), (std::vector<float>{0, 0, 1}));
        EXPECT_NEAR(std::log2(edges[3]), 127.5, 1e-3);
    });
}

TEST(FastColorSteps, StepsOnPlanesFollowTheirFormulas) {
    // Greys, ties, and channels beyond 0 to 1, which never count as the maximum.
    const float levels[] = {-0.25f, 0, 0.2f, 0.5f, 1, 1.5f};
    std::vector<std::vector<float>> rgb(3);
    // The digits of i in base 6 pick the three levels, so 216 values cover every combination and
    // the last four repeat the first. A row of 220 floats is not a multiple of 8 or 16, which
    // leaves wide vectors a remainder.
    for (size_t i = 0; i < 220; ++i)
        for (size_t c = 0, n = i; c < 3; ++c, n /= 6) rgb[c].push_back(levels[n % 6]);
    ForEachFeatureLevel([&] {
        const auto hls = RunOnFloats(Fast::ptMakeModeRecipe(7), rgb, 3);
        // Mode 11 must write exactly what mode 7 writes for hue and saturation, leaving out
        // lightness.
        EXPECT_EQ(RunOnFloats(Fast::ptMakeModeRecipe(11), rgb, 2), (std::vector{hls[0], hls[2]}));
        // The last flag makes the step write two planes, those of rows 1 and 2 of the matrix. That
        // is why plane c - 1 is compared with channel c below.
        const auto chroma = RunOnFloats(Fast::ptMakeMatrixRecipe(kForward.m[0], 1, 1, true, true), rgb, 2);
        for (size_t i = 0; i < rgb[0].size(); ++i) {
            const Pixel pixel = {rgb[0][i], rgb[1][i], rgb[2][i]};
            // Hue is circular, so the difference is reduced to the nearest whole turn: 0.999999
            // and 0 count as close. The next check then makes sure that the hue itself stays
            // within 0 to 1.
            ASSERT_NEAR(std::remainder(hls[0][i] - ToHLS(pixel)[0], 1), 0, 1e-5) << i;
            ASSERT_TRUE(hls[0][i] >= 0 && hls[0][i] <= 1) << i;
            for (int c = 1; c < 3; ++c) {
                ASSERT_NEAR(hls[c][i], ToHLS(pixel)[c], 1e-5) << i;
                ASSERT_NEAR(chroma[c - 1][i], Times(kForward, pixel)[c], 1e-6) << i;
            }
        }
    });
}

TEST(FastColorSteps, TheMatrixCarriesAlphaBetweenAnyTwoOrders) {
    ForEachFeatureLevel([] {
        for (uint32_t from = 1; from <= 24; ++from) {
            // As 7 and 24 have no common factor, every target order occurs once, and none equals
            // its source order: 1 goes to 8, 2 to 15, 24 to 1.
            const uint32_t to = from * 7 % 24 + 1;
            const Fast::Ptr source = MakeBuffer(7, 1, kFloat, from), target = MakeBuffer(7, 1, kFloat, to, 2);
            Fast::ptMakeMatrixRecipe(kForward.m[0], from, to, false)
                ->Run(target->pGetRow(0, 0), source->pGetRow(0, 0), 7);
            // Both buffers are read back by channel, so the comparison does not depend on the
            // slots. Alpha must arrive unchanged although it usually lands in another slot.
            ASSERT_TRUE(ShowsValues(*target, Values(*source).Mapped([](Pixel p) { return Times(kForward, p); })));
        }
    });
}

TEST(FastColorSteps, WordsGetChromaFromTheirNeighbours) {
    ExpectVariantsEqual(GxNeighbourFillKernel16, nullptr, {}, [](const Rows& rows) {
        return Rows{Bytes(rows[0].size(), GuardedBytes::kUnwritten)}; // it reads only the destination, to its end
    });
    ForEachVariant(GxNeighbourFillKernel16, [](GxStepKernel kernel) {
        // Two units are four pixels of four words, with chroma in slots 1 and 2 and missing from
        // every second pixel. The second pixel gets averages: (1 + 2) / 2 rounds up to 2, and
        // (65535 + 65533) / 2 is 65534, which would overflow if added in 16 bits. The last pixel
        // has no right neighbour and repeats the chroma on its left.
        std::vector<uint16_t> row = {1, 1, 65535, 2, 3, 0, 0, 4, 5, 2, 65533, 6, 7, 0, 0, 8};
        kernel(row.data(), nullptr, 2, nullptr);
        EXPECT_EQ(row, (std::vector<uint16_t>{1, 1, 65535, 2, 3, 2, 65534, 4, 5, 2, 65533, 6, 7, 2, 65533, 8}));
    });
}

TEST(FastColorSteps, StatisticsKeepTheTailApartAndNaNOut) {
    for (const uint32_t precision : {kFloat, kHalf})
        ForEachVariant(precision == kFloat ? AccumulateMinMaxF32 : AccumulateMinMaxF16, [=](GxStepKernel kernel) {
            for (const uint32_t width : {8, 16, 40}) {
                const Fast::Ptr row = MakeBuffer(width, 1, precision);
                // Component 1 is NaN and must leave the statistics untouched, whereas the infinity
                // in component 6 counts as a maximum.
                WriteComponent(row->pGetRow(0, 0), 1, precision, NAN);
                WriteComponent(row->pGetRow(0, 0), 6, precision, INFINITY);
                // The first 40 floats are minima, the last 40 maxima. They start from ordinary
                // values, not from extremes, so a kernel that overwrites them instead of
                // accumulating would be noticed.
                std::vector<float> found(80, 0.75f);
                std::fill_n(found.begin() + 40, 40, 0.25f);
                std::vector<float> expected = found;
                for (size_t i = 0; i < 4 * width; ++i) {
                    // The last eight pixels keep a place for each component, 8 to 39, while
                    // earlier ones share places 0 to 7, two pixels wide. At width 40, component
                    // 128 starts the tail and goes to 128 + 40 - 160 = 8. At width 8 the whole row
                    // is tail.
                    const size_t place = i / 4 + 8 < width ? i % 8 : i + 40 - 4 * width;
                    const float value = ReadComponent(row->pGetRow(0, 0), i, precision);
                    // fmin and fmax return the other operand when one is NaN, which is the
                    // behaviour expected of the kernels.
                    expected[place] = std::fmin(expected[place], value);
                    expected[40 + place] = std::fmax(expected[40 + place], value);
                }
                kernel(found.data(), row->pGetRow(0, 0), row->GetFormat().nGetLineUnits(), nullptr);
                EXPECT_EQ(found, expected) << width;
            }
        });
}

/// Entry i stands for 1 - i / 65535; for halves, whose bits are the index, the table turns the sign.
const void* FallingTable(uint32_t precision) {
    // Each table is built at the first request for its precision and then kept, so the returned
    // pointer stays valid and callers must not free it.
    static Bytes tables[k9Bit + 1];
    Bytes& table = tables[precision];
    if (!table.empty()) return table.data();
    // Room for 65536 entries of up to four bytes, enough for any of the precisions.
    table.resize(4 << 16);
    // Word precisions are looked up by their own code, so 10 bits need the entries 0 to 1023.
    // Other precisions, 8 bits included, use the full 16 bit index.
    const double scale = FullScale(precision), codes = bIsWord(precision) ? scale : 65535;
    for (size_t i = 0; i <= codes; ++i) {
        const double value = (1 - i / codes) * scale;
        WriteComponent(table.data(), i, precision,
                       precision == kHalf ? -HalfValue(i)
                       : scale > 1        ? std::round(value)
                                          : value);
    }
    return table.data();
}

/// What a constant becomes in a precision.
double Stored(float value, uint32_t precision) {
    const float scale = FullScale(precision);
    // Integers are clamped and then cut off, not rounded: 0.1 in 8 bits is 25.5, stored as 25, and
    // 1.5 becomes full scale. Other precisions keep the constant as given.
    return scale > 1 ? std::trunc(std::clamp(value, 0.0f, 1.0f) * scale) / double{scale} : value;
}

struct Operation {
    const char* name;
    // The values act as bits: 1 asks for interleaved samples, 2 for floats, and 3 for both. The
    // test relies on that when it masks them, so the order of the names matters.
    enum { kAnything, kInterleaved, kFloats, kInterleavedFloats } takes;
    std::function<bool(Fast&)> run;
    // Gets a pixel from 0 to 1 and the precision before the operation, and returns the pixel
    // expected afterwards. It is not consulted when the buffer has to refuse.
    std::function<Pixel(Pixel, uint32_t precision)> model;
    double error = 1e-6;
};

const Operation kOperations[] = {
    {"matrix", Operation::kAnything, [](Fast& b) { return b.bApplyColorMatrix(kForward); },
     [](Pixel p, uint32_t) { return Times(kForward, p); }},
    {"weights to floats", Operation::kAnything,
     [](Fast& b) { return b.bApplyChannelWeights(0.25, 1.5, -0.5, true) && b.GetFormat().nPrecision == kFloat; },
     [](Pixel p, uint32_t) {
         // The weights add up to 1.25, so bright pixels can pass 1. The result is compared in
         // floats, where it is not cut off.
         const double grey = 0.25 * p[0] + 1.5 * p[1] - 0.5 * p[2];
         return Pixel{grey, grey, grey, p[3]};
     }},
    {"scale", Operation::kInterleavedFloats, [](Fast& b) { return b.bScaleAndOffset(2, 0.5, 3, -1, -1, 0, 1, 0.25); },
     [](Pixel p, uint32_t) {
         // The arguments come in pairs of factor and offset, one pair per channel.
         return Pixel{2 * p[0] + 0.5, 3 * p[1] - 1, -p[2], p[3] + 0.25};
     }},
    {"power", Operation::kInterleavedFloats, [](Fast& b) { return b.bApplyChannelPower(2, 0.5, 3, 1); },
     [](Pixel p, uint32_t) {
         return Pixel{p[0] * p[0], std::sqrt(p[1]), std::pow(p[2], 3), p[3]};
     },
     1e-5},
    {"table", Operation::kAnything, [](Fast& b) { return b.bApplyLUT(FallingTable(b.GetFormat().nPrecision)); },
     [](Pixel p, uint32_t precision) {
         for (double& x : p)
             x = precision == kHalf ? -x : 1 - (precision == k8Bit ? ConvertSample(x * 255, k8Bit, k16Bit) / 65535 : x);
         return p;
     },
     1e-5},
    {"fill", Operation::kAnything, [](Fast& b) { return b.bFillChannels(0b1001, 1.5, 0, 0, 0.5); },
     [](Pixel p, uint32_t precision) {
         // Bit i of the mask selects channel i. Here bits 0 and 3 are set, so the zeros given for
         // channels 1 and 2 must have no effect.
         return Pixel{Stored(1.5, precision), p[1], p[2], Stored(0.5, precision)};
     }},
    {"clear", Operation::kAnything, [](Fast& b) { return b.bClear(); },
     [](Pixel, uint32_t) {
         return Pixel{0, 0, 0, 1};
     }},
    {"invert", Operation::kAnything, [](Fast& b) { return b.bInvertChannels(0b0101); },
     [](Pixel p, uint32_t) {
         return Pixel{1 - p[0], p[1], 1 - p[2], p[3]};
     }},
    {"clamp", Operation::kInterleaved, [](Fast& b) { return b.bClampChannels(0.1f, 0.9f, -1, 0.5, 0.75, 0.25, 0, 2); },
     [](Pixel p, uint32_t precision) {
         // The third pair of limits is reversed, 0.75 and 0.25, and the upper limit wins, which
         // makes the channel constant. The lower limit -1 and the last pair 0 to 2 change nothing.
         return Pixel{std::clamp(p[0], Stored(0.1f, precision), Stored(0.9f, precision)),
                      std::min(p[1], Stored(0.5, precision)), Stored(0.25, precision), p[3]};
     }},
    {"quantize", Operation::kFloats, [](Fast& b) { return b.bQuantize(-8); },
     [](Pixel p, uint32_t) {
         // A negative step count reverses the direction in which ties round. For 0.3 the sum is
         // -2.4 + 0.5 = -1.9, its floor is -2, and the result is 0.25.
         for (double& x : p) x = std::floor(x * -8 + 0.5) / -8;
         return p;
     }}};

TEST(FastColor, EveryOperationEqualsItsModelAlsoWhenRecorded) {
    ForEachFeatureLevel([] {
        for (const Operation& operation : kOperations)
            for (const uint32_t precision : kPrecisions)
                for (const Fast::SFormat& format :
                     {FormatOf(1, precision, 1, false, 4), FormatOf(17, precision, 1, false, 10),
                      FormatOf(129, precision, 1, true), FormatOf(17, precision, 6, true)}) {
                    SCOPED_TRACE(testing::Message() << operation.name << " " << precision << " " << format.nWidth);
                    // The copy for recording is made before the operation runs, so both start from
                    // the same samples.
                    const Fast::Ptr buffer = MakeBuffer(format), recording = buffer->poClone(Fast::kCloneCopy);
                    const Picture before = Values(*buffer);
                    // The operation must be refused if it needs interleaved samples and gets
                    // planes, or needs floats and gets another precision. A refusal must also
                    // leave the picture as it was.
                    const bool fits = !(operation.takes & Operation::kInterleaved && format.bPlanar) &&
                                      !(operation.takes & Operation::kFloats && precision != kFloat);
                    ASSERT_EQ(operation.run(*buffer), fits);
                    const Picture after =
                        before.Mapped([&](Pixel p) { return fits ? operation.model(p, precision) : p; });
                    ASSERT_TRUE(ShowsValues(*buffer, after, operation.error));
                    if (!fits || format.bPlanar) continue;

                    // From here on operations are queued instead of carried out. The replay is
                    // compared with the direct result rather than with the model, so both ways
                    // must agree with each other.
                    recording->SetDeferred(true);
                    ASSERT_TRUE(operation.run(*recording) && recording->bHasPendingRecipes());
                    ASSERT_TRUE(Shows(*recording->poReplay(), ReadPicture(*buffer)));
                }
    });
}

TEST(FastColor, VideoLevelsChangeTwoSlots) {
    const Fast::Ptr buffer = MakeBuffer(17, 2, kFloat);
    // Stretches the first two channels by 2x - 1, so that the formula also meets negative input.
    ASSERT_TRUE(buffer->bScaleAndOffset(2, -1, 2, -1, 1, 0, 1, 0));
    const Picture expected = ReadPicture(*buffer).Mapped([](Pixel p) {
        // The inner value is rounded to a whole code first. An input of 0 gives 512, then 0.5 -
        // 428 / 876 = 0.0114. The other two channels must stay.
        for (int c = 0; c < 2; ++c) p[c] = 0.5 - (940 - std::round(4 * (224 * p[c] + 128))) / 876;
        return p;
    });
    ASSERT_TRUE(buffer->bDequantize(876));
    EXPECT_TRUE(Shows(*buffer, expected, 1e-6));
}

TEST(FastColor, WhatCannotBeDoneIsRefused) {
    // An empty mask asks for nothing, so it succeeds even on a buffer without a picture, while
    // clearing one fails.
    EXPECT_TRUE(Fast().bFillChannels(0, 1, 1, 1, 1));
    EXPECT_FALSE(Fast().bClear());
    EXPECT_FALSE(MakeBuffer(3, 3, kFloat)->bApplyLUT(nullptr));
    EXPECT_FALSE(MakeBuffer(3, 3, kFloat, 10)->bApplyLUT(FallingTable(kFloat), true));
    EXPECT_FALSE(MakeBuffer(FormatOf(3, kFloat, 14, true))->bApplyColorMatrix(kForward));

    // Planes that record refuse to clear or invert but accept the matrix. Once the matrix is
    // recorded, both changes of colour model are refused.
    const Fast::Ptr planes = MakeBuffer(FormatOf(3, kFloat, 1, true));
    planes->SetDeferred(true);
    EXPECT_FALSE(planes->bClear());
    EXPECT_FALSE(planes->bInvertChannels(1));
    ASSERT_TRUE(planes->bApplyColorMatrix(kForward));
    EXPECT_FALSE(planes->bSetColorModel(GxColorModel::kHLSA));
    EXPECT_FALSE(planes->bSetColorModel(GxColorModel::kRGB));
}

TEST(FastColor, ClearingKnowsWhereAlphaIs) {
    // Raw 10 bit codes: alpha is cleared to opaque, 1023, and other channels to 0. Model 14 has
    // alpha second, model 15 has none, and model 17 consists of alpha alone. The pixel looked at
    // is the last of the picture.
    for (const auto& [model, pixel] : {std::pair{14, Pixel{0, 1023}}, {15, Pixel{0}}, {17, Pixel{1023}}}) {
        const Fast::Ptr buffer = MakeBuffer(FormatOf(17, k10Bit, model, true));
        ASSERT_TRUE(buffer->bClear());
        EXPECT_EQ(ReadPicture(*buffer).At(16, 3), pixel);
    }
}

TEST(FastColor, AClampedCopyLeavesTheOriginal) {
    const Fast::Ptr buffer = MakeBuffer(17, 3, k8Bit, 4);
    const Picture before = ReadPicture(*buffer);
    EXPECT_TRUE(Shows(*buffer->poCreateClampedCopy(0.1f, 0.9f, 0, 1, 0, 1, 0, 1), before.Mapped([](Pixel p) {
        // The limits are cut off to whole codes: 0.1 * 255 = 25.5 gives 25, and 0.9 * 255 = 229.5
        // gives 229.
        return Pixel{std::clamp(p[0], 25.0, 229.0), p[1], p[2], p[3]};
    })));
    EXPECT_TRUE(Shows(*buffer, before));
    // Limits that exclude no 8 bit value leave nothing to do, so the copy shares the plane with
    // its original.
    EXPECT_EQ(buffer->poCreateClampedCopy(0, 1, -1, 2, 0, 1, 0, 1)->poGetPlane(0), buffer->poGetPlane(0));
}

TEST(FastColor, TheRangeIsThatOfTheFiniteValuesOfThePicture) {
    for (const uint32_t precision : {kFloat, kHalf})
        for (const uint32_t width : kAwkwardWidths)
            for (const bool direct : {false, true}) {
                const Fast::Ptr buffer = MakeBuffer(width, 4, precision, 10);
                Picture picture = ReadPicture(*buffer);
                // Infinities must be skipped here, as must the NaN below. The values 9 and -9 sit
                // in alpha, which has no place among the six results.
                picture.At(0, 1) = {INFINITY, -INFINITY, 7, 9};
                picture.At(width - 1, 2) = {-3, NAN, 0.5, -9};
                ASSERT_TRUE(buffer->bFillChannels(15, 100, -100, 100, 100)); // for the padding
                // Writing the picture after the fill leaves the fill values of 100 and -100
                // outside the picture. A search that strays into the padding would return them.
                WritePicture(*buffer, picture);

                std::array<float, 6> found, expected = {FLT_MAX, -FLT_MAX, FLT_MAX, -FLT_MAX, FLT_MAX, -FLT_MAX};
                // With the direct flag, floats are searched in the first row alone, whereas halves
                // are still searched in all four. Pixels lie row by row, so cutting the list to
                // the width keeps that first row.
                picture.pixels.resize(direct && precision == kFloat ? width : 4 * width);
                for (const Pixel& p : picture.pixels)
                    for (int c = 0; c < 3; ++c) {
                        if (!std::isfinite(p[c])) continue;
                        expected[2 * c] = std::min<float>(expected[2 * c], p[c]);
                        expected[2 * c + 1] = std::max<float>(expected[2 * c + 1], p[c]);
                    }
                float* f = found.data();
                ASSERT_TRUE(buffer->bGetChannelRange(f, f + 1, f + 2, f + 3, f + 4, f + 5, direct));
                EXPECT_EQ(found, expected) << precision << " " << width << " " << direct;
            }
}

TEST(FastColorThreads, ARecordedDevelopmentEqualsItsStepsOneByOne) {
    float unwritten = 0, *u = &unwritten;
    const auto develop = [&](Fast& b) {
        // The same chain serves both runs. The range is asked for only when recording, where it
        // becomes a step that gathers statistics and leaves its outputs unwritten, so six pointers
        // to one float do no harm.
        return b.bConvertPrecision(kFloat) && b.bApplyColorMatrix(kForward, true) &&
               (!b.bIsDeferred() || b.bGetChannelRange(u, u, u, u, u, u)) && b.bApplyLUT(FallingTable(kFloat), true) &&
               b.bFillChannels(4, 0, 0, 0.5, 0) && b.bConvertPrecision(k8Bit) && b.bSetChannelOrder(6);
    };
    // The direct run needs samples of its own because it changes them. The recording may share
    // those of the source, which is also the input of the threaded runs below.
    const Fast::Ptr source = MakeBuffer(136, 11, k16Bit), direct = source->poClone(Fast::kCloneCopy);
    const Fast::Ptr recording = source->poClone(Fast::kCloneShare);
    recording->SetDeferred(true);
    ASSERT_TRUE(develop(*direct) && develop(*recording));
    EXPECT_EQ(unwritten, 0);
    EXPECT_EQ(ReadPicture(*direct).At(5, 5)[3], 0) << "a table for colour only clears alpha";

    double brightest = 0;
    const Picture values = Values(*source);
    // The range step stands right after the matrix, so the expected maximum is that of the first
    // matrix row, before the table and the later steps.
    for (const Pixel& p : values.pixels) brightest = std::max(brightest, Times(kForward, p)[0]);
    for (uint32_t threads = 1; threads <= 8; ++threads) {
        const Fast::Ptr target = MakeBuffer(recording->GetFormat(), 2);
        Fast statistics;
        ASSERT_TRUE(source->bRunRecipes(*target, recording->GetRecordedRecipes(), threads, &statistics));
        EXPECT_TRUE(Shows(*target, ReadPicture(*direct)));
        double found = 0;
        const Picture extremes = ReadPicture(statistics);
        // Statistics come in blocks of 80 floats, read here as 20 pixels: ten with minima, then
        // ten with maxima. The maximum over the second halves gathers the blocks whatever the
        // number of threads.
        for (size_t i = 0; i < extremes.pixels.size(); ++i)
            if (i % 20 >= 10) found = std::max(found, extremes.pixels[i][2]); // slot 0, read in the final order
        EXPECT_NEAR(found, brightest, 1e-6);
    }
}

// Colour models

uint32_t FamilyOf(uint32_t model) { return " 12345123452312121"[model] - '0'; }

/// Chroma for every pixel, from that of the even pixels of every row, or of every even row.
Picture WithFullChroma(const Picture& picture, bool evenRowsOnly) {
    return Picture::Of(picture.width, picture.height, [&](uint32_t x, uint32_t y) {
        const auto around = [](uint32_t i, uint32_t size) {
            // Gives the even neighbours on both sides: 3 gives 2 and 4, while 4 gives 4 twice. An
            // odd position at the end has nothing after it, so it takes the one before it twice.
            return std::array{i & ~1u, i + 1 < size ? (i + 1) & ~1u : i & ~1u};
        };
        Pixel pixel = {picture.At(x, y)[0], 0, 0, picture.At(x, y)[3]};
        // Two rows by two columns, each weighing a quarter. A position that occurs twice counts
        // double, so an even pixel in an even row keeps its own chroma exactly.
        for (const uint32_t row : evenRowsOnly ? around(y, picture.height) : std::array{y, y})
            for (const uint32_t column : around(x, picture.width))
                for (const int c : {1, 2}) pixel[c] += picture.At(column, row)[c] / 4;
        return pixel;
    });
}

// Families are 1 for RGB, 2 for HLS, 3 for YCbCr with full chroma, 4 and 5 for chroma at even
// pixels of every row or of even rows. Chroma is filled in before the matrix, which needs it at
// every pixel. Callers must not ask to leave family 2, since there is no way back from HLS.
Picture InFamily(Picture picture, uint32_t from, uint32_t to) {
    if (from == to) return picture;
    if (from >= 4) picture = WithFullChroma(picture, from == 5);
    return picture.Mapped([=](Pixel p) {
        // The matrix is needed only when exactly one side is YCbCr. For HLS the result then passes
        // through RGB, so YCbCr to HLS takes both steps.
        if ((from >= 3) != (to >= 3)) p = Times(from >= 3 ? kInverse : kForward, p);
        return to == 2 ? ToHLS(p) : p;
    });
}

/// Channel i becomes the one that digit i names; 4 is opaque.
Picture Picked(const Picture& picture, const std::string& channels) {
    return picture.Mapped([&](Pixel p) {
        // Channels beyond the string stay 0, so "02" gives hue and saturation followed by two
        // zeros.
        Pixel picked{};
        for (size_t i = 0; i < channels.size(); ++i) picked[i] = channels[i] == '4' ? 1 : p[channels[i] - '0'];
        return picked;
    });
}

/// Nothing where there is no such change.
std::optional<Picture> OfInterleaved(const Picture& picture, uint32_t from, uint32_t to) {
    // The single grey channel is green for RGB, lightness for HLS and luma for YCbCr.
    const std::string grey = from <= 2 ? "1" : "0";
    if (to == 13 || to >= 15) return Picked(picture, to == 17 ? "3" : grey + "3");
    // HLS can only change to models that hold parts of HLS, because no conversion leads out of it.
    if (from == 2 && FamilyOf(to) != 2) return std::nullopt;
    return Picked(InFamily(picture, from, FamilyOf(to)), to == 11 ? "02" : to == 12 ? "12" : to == 14 ? "13" : "0123");
}

std::optional<Picture> OfPlanes(const Picture& picture, uint32_t from, uint32_t to) {
    const uint32_t a = FamilyOf(from), b = FamilyOf(to);
    // Models from 6 on carry no alpha, so a result that needs it becomes opaque.
    const std::string alpha = from <= 5 ? "3" : "4";
    // On planes fewer changes exist than on interleaved samples: within a family, from RGB to HLS
    // or to full chroma YCbCr, and from the latter to RGB. Thinned chroma is not filled in here.
    if (from <= 10 && to <= 10 && (a == b || (a == 1 && b <= 3) || (a == 3 && b == 1)))
        return Picked(InFamily(picture, a, b), "012" + alpha);
    // The grey plane is the first one, which for RGB means red, unlike the green used for
    // interleaved samples. Between HLS models it is lightness, the second plane.
    if (from <= 10 && to >= 13 && to <= 16) return Picked(picture, (a == 2 && b == 2 ? "1" : "0") + alpha);
    if (from == 15 && to == 1) return Picked(picture, "0004");
    // Here the expected picture is the old one, untouched by any matrix.
    if ((from >= 15 && to >= 15) || (from >= 11 && from <= 14 && (to == 13 || to == 14))) return picture;
    return std::nullopt;
}

void ExpectModelChange(const Fast::SFormat& format, uint32_t to) {
    const uint32_t from = format.nColorModel;
    SCOPED_TRACE(testing::Message() << from << " to " << to << ", planar " << format.bPlanar << ", precision "
                                    << format.nPrecision << ", width " << format.nWidth);
    const Fast::Ptr buffer = WithMatrices(format);
    const Picture before = Values(*buffer);
    // A change to the same model must succeed without effect, so it does not go through the
    // tables, which would refuse some of these.
    const auto expected = from == to ? before : (format.bPlanar ? OfPlanes : OfInterleaved)(before, from, to);
    ASSERT_EQ(buffer->bSetColorModel(to), expected.has_value());
    EXPECT_EQ(buffer->GetFormat(),
              expected ? FormatOf(format.nWidth, format.nPrecision, to, format.bPlanar, format.nChannelOrder) : format);
    // Exactly the planes of the resulting format may exist, so planes left over from the old model
    // must be gone, and after a refusal the old ones must still be there.
    for (uint32_t p = 0; p < 4; ++p)
        EXPECT_EQ(buffer->poGetPlane(p) != nullptr, p < buffer->GetFormat().nGetPlaneCount());
    // Near grey, hue and saturation magnify the rounding of the matrix before them.
    EXPECT_TRUE(ShowsValues(*buffer, expected.value_or(before), FamilyOf(to) == 2 ? 2e-3 : 1e-6));
}

TEST(FastColorModel, EveryChangeEqualsItsModelOrIsRefused) {
    for (uint32_t from = 1; from <= 17; ++from)
        for (uint32_t to = 1; to <= 17; ++to)
            for (const bool planar : {false, true}) {
                // The widths 129, 18 and 1 end on an even pixel, on an odd one without a right
                // neighbour, and on the only pixel, the cases that chroma filling has to tell
                // apart.
                ExpectModelChange(FormatOf(129, kFloat, from, planar, 20), to);
                ExpectModelChange(FormatOf(18, k8Bit, from, planar, 4), to);
                ExpectModelChange(FormatOf(1, k10Bit, from, planar, 10), to);
            }
}

TEST(FastColorModel, TheSelectedChannelStaysAndFloatsAreKeptWhenAsked) {
    for (const bool planar : {false, true}) {
        const Fast::Ptr buffer = WithMatrices(FormatOf(17, k8Bit, 1, planar)), hls = buffer->poClone(Fast::kCloneCopy);
        const Picture before = Values(*buffer);
        // The selected blue channel replaces the usual grey. Picking a channel computes nothing,
        // so the samples stay at 8 bits although floats may be kept, whereas HLS below is computed
        // and stays in floats.
        ASSERT_TRUE(buffer->bSelectChannel(GxChannel::kBlue) && buffer->bSetColorModel(15, true));
        EXPECT_EQ(buffer->GetFormat().nPrecision, k8Bit);
        EXPECT_TRUE(ShowsValues(*buffer, Picked(before, "2")));
        ASSERT_TRUE(hls->bSetColorModel(7, true));
        EXPECT_EQ(hls->GetFormat().nPrecision, kFloat);
        EXPECT_TRUE(ShowsValues(*hls, before.Mapped(ToHLS), 1e-4));
    }
}

TEST(FastColorModel, ColourBarsGetTheirPublishedCodes) {
    const Pixel rgb[] = {{255, 255, 255}, {255, 255, 0}, {0, 255, 255}, {0, 255, 0},
                         {255, 0, 255},   {255, 0, 0},   {0, 0, 255},   {}};
    // White follows from the first matrix row: 255 * 0.858824 + 16 = 235. Blue of yellow gives 255
    // * -0.439216 + 128 = 16, the lowest chroma code.
    const Pixel bars[] = {{235, 128, 128}, {219, 16, 138}, {188, 154, 16}, {173, 42, 26},
                          {78, 214, 230},  {63, 102, 240}, {32, 240, 118}, {16, 128, 128}};
    const Fast::Ptr buffer = WithMatrices(FormatOf(8, k8Bit, 1, false));
    WritePicture(*buffer, Picture::Of(8, 4, [&](uint32_t x, uint32_t) { return rgb[x]; }));
    ASSERT_TRUE(buffer->bConvertFormat(k8Bit, GxColorModel::kYCbCr, 25, true));
    EXPECT_TRUE(Shows(*buffer, Picture::Of(8, 4, [&](uint32_t x, uint32_t) { return bars[x]; })));
}

TEST(FastColorModel, WholeFormatsChangeInPlaceAndIntoATarget) {
    const struct {
        Fast::SFormat from, to;
        // Tolerance from 0 to 1, on top of the rounding in ShowsValues. An entry of 0.5 / 255
        // therefore allows one whole 8 bit code.
        double error = 1e-6;
    } cases[] = {{FormatOf(17, k8Bit, 6, true, 4), FormatOf(17, kFloat, 1, false, 4)},
                 {FormatOf(17, k10Bit, 6, true, 4), FormatOf(17, kFloat, 1, false, 10)},
                 {FormatOf(17, k8Bit, 4, false, 20), FormatOf(17, k16Bit, 1, false, 6)},
                 {FormatOf(18, kHalf, 5, false, 22), FormatOf(18, k8Bit, 1, false, 10)},
                 {FormatOf(129, k16Bit, 3, false), FormatOf(129, k8Bit, 6, true, 6), 0.5 / 255},
                 {FormatOf(129, k8Bit, 1, false), FormatOf(129, kFloat, 2, false, 4), 1e-4},
                 {FormatOf(1, kFloat, 1, true), FormatOf(1, kHalf, 3, false, 4)},
                 {FormatOf(17, kFloat, 1, false), FormatOf(17, k10Bit, 1, true, 6)}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Fast::Ptr buffer = WithMatrices(c.from);
        const Picture expected =
            Picked(InFamily(Values(*buffer), FamilyOf(c.from.nColorModel), FamilyOf(c.to.nColorModel)),
                   c.from.nColorModel > 5 ? "0124" : "0123");
        Fast target(c.to);
        // Converting into a target works only from interleaved samples. It comes first because the
        // conversion in place below replaces the buffer's own picture.
        ASSERT_EQ(buffer->bConvertInto(target, false, false), !c.from.bPlanar);
        EXPECT_TRUE(c.from.bPlanar || ShowsValues(target, expected, c.error));
        ASSERT_TRUE(buffer->bConvertFormat(c.to.nPrecision, c.to.nColorModel, c.to.nChannelOrder, c.to.bPlanar));
        EXPECT_EQ(buffer->GetFormat(), c.to);
        EXPECT_TRUE(ShowsValues(*buffer, expected, c.error));
    }
    // Model 6 exists only as planes, so asking for it interleaved fails. The next line asks for a
    // model with alpha in order 25, which is refused too.
    EXPECT_FALSE(MakeBuffer(3, 3, k8Bit)->bConvertFormat(k8Bit, 6, 25, false));
    EXPECT_FALSE(MakeBuffer(3, 3, k8Bit)->bConvertFormat(k8Bit, 1, 25, true));
}

TEST(FastColorModel, ATargetOfTheSameFormatSharesThePlanesWhereItCan) {
    const Fast::Ptr source = MakeBuffer(17, 3, k8Bit);
    const Picture picture = ReadPicture(*source);
    for (int bits = 0; bits < 16; ++bits) {
        const bool bottomUp = bits & 1, mirrored = bits & 2, unshare = bits & 4, allowFlagChange = bits & 8;
        Fast target(17, 3, false, k8Bit, 1, 1, bottomUp, mirrored);
        ASSERT_TRUE(source->bConvertInto(target, unshare, allowFlagChange));
        // Samples have to be moved for a mirrored target, or for a bottom-up one whose flag may
        // not be changed. Otherwise the target can take over the source's plane, and a bottom-up
        // target becomes top-down instead.
        const bool moves = mirrored || (bottomUp && !allowFlagChange);
        EXPECT_EQ(target.poGetPlane(0) == source->poGetPlane(0), !moves && !unshare) << bits;
        EXPECT_EQ(target.GetFormat().bBottomUp, bottomUp && moves) << bits;
        EXPECT_EQ(target.GetFormat().bMirrored, mirrored);
        EXPECT_TRUE(Shows(target, picture));
        EXPECT_TRUE(Shows(*source, picture));
    }
    Fast wider(18, 3, false, k8Bit, 1, 1), turned(17, 3, false, kFloat, 1, 1, true);
    // A differing width is refused, and so is a change of precision into a bottom-up target.
    EXPECT_FALSE(source->bConvertInto(wider, false, true));
    EXPECT_FALSE(source->bConvertInto(turned, false, true));
}

TEST(FastColorModel, WithoutMemoryThePictureStays) {
    // Every round allows one more allocation, so the change fails at each point where it needs
    // memory until it finally succeeds. Going from model 5 to 7 takes chroma filling, the matrix
    // and HLS, which offers several such points.
    for (int allowed = 0;; ++allowed) {
        const Fast::Ptr buffer = WithMatrices(FormatOf(17, k8Bit, 5, false));
        const Picture before = ReadPicture(*buffer);
        // The buffer and its reference picture are made before memory becomes scarce, so that the
        // failures fall on the change of model.
        const ScarceMemory memory(allowed);
        if (buffer->bSetColorModel(7)) break;
        ASSERT_EQ(buffer->GetFormat().nColorModel, 5u);
        ASSERT_TRUE(Shows(*buffer, before));
    }
}

} // namespace
} // namespace FastColorTest

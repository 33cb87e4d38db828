// Precision, order and planes: the steps in every variant, and the operations on buffers.

#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"

#include "pixel_kernels/CopyKernels.h"
#include "pixel_kernels/OrderKernels.h"
#include "pixel_kernels/PlaneKernels.h"
#include "pixel_kernels/PrecisionKernels.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <cmath>
#include <cstring>
#include <random>

namespace FastConversionTest {
namespace {

using namespace test_support;
using namespace GxPrecision;
using Rows = std::vector<Bytes>;

// Operations that only move components depend on their size and not on their meaning, so one
// precision each of 1, 2 and 4 bytes is enough for them.
constexpr uint32_t kOneOfEachSize[] = {k8Bit, k10Bit, kFloat};

// Whatever is neither k8Bit nor kFloat counts as 2 bytes: the halves and all integer codes wider
// than 8 bits.
size_t SizeOf(uint32_t precision) { return precision == k8Bit ? 1 : precision == kFloat ? 4 : 2; }

// A refused recipe gives a null kernel here, so a builder that refuses shows up as a wrong choice
// in the comparison and is not dereferenced.
GxStepKernel KernelOf(const Fast::RecipePtr& recipe) { return recipe ? recipe->pfnKernel : nullptr; }

// The ASSERT leaves only this function, which keeps a null recipe from being dereferenced below;
// the calling test goes on.
void ExpectRecipeEquals(const Fast::RecipePtr& recipe, StepShape shape, const StepModel& model) {
    ASSERT_TRUE(recipe);
    // The ratio of elements read to elements written must be that of the shape. Multiplying
    // crosswise avoids a division: with shape {4, 1}, a recipe of 4 in and 1 out gives 4 * 1 == 1
    // * 4.
    EXPECT_EQ(recipe->nInElements * shape.out, recipe->nOutElements * shape.in);
    ExpectStepEquals(recipe->pfnKernel, recipe->pParams, shape, model);
}

// The row must be a multiple of 16 bytes, since whole units are counted and a remainder would be
// dropped. The recipe itself tells how many units come out, and that sizes the destination. The
// pair of precisions must have a recipe, as it is used unchecked.
Bytes Convert(const Bytes& row, uint32_t from, uint32_t to, const float* scale = nullptr) {
    const Fast::RecipePtr recipe = Fast::ptMakeDepthConvertRecipe(from, to, scale);
    const size_t units = row.size() / 16;
    return RunStep(recipe->pfnKernel, recipe->pParams, {{row}, units, recipe->nOutputCount(units) * 16}, 3)[0];
}

/// Every code and every half; of floats the special ones, the halves, the middles between them, and random ones.
/// Their number leaves a rest behind the widest vector.
Bytes AllSamples(uint32_t precision) {
    std::vector<double> samples;
    if (precision == kFloat) {
        // 65520 lies midway between 65504, the greatest finite half, and 65536, so it probes the
        // upper end. 1e-40 is a denormal even as a float, and 3e38 is close to the greatest float.
        samples = {-0.0, -0.5, 1.5, 1e6, -1e6, 65520, 1e-40, 3e38, INFINITY, -INFINITY, NAN};
        // The middle between two neighbouring halves is a tie for rounding. The loop ends one
        // short of 0x7BFF because it also reads bits + 1, and the next pattern would be infinity.
        // Each third middle is negative.
        for (int bits = 0; bits < 0x7BFF; ++bits)
            samples.push_back((bits % 3 ? 1 : -1) * (HalfValue(bits) + HalfValue(bits + 1)) / 2);
        // The generator keeps its default seed, so each run sees the same numbers. They start at
        // 2^-14, the smallest normal half, and end just above 1.
        std::mt19937 random;
        for (int i = 0; i < 8000; ++i) samples.push_back(random() * 0x1p-32 + 0x1p-14);
    } else {
        // For halves the loop runs over all 65536 bit patterns, so infinities, NaNs and denormals
        // are included. The samples then are patterns and not values, which is why they are
        // written as k16Bit below.
        for (int code = 0; code <= (precision == kHalf ? 0xFFFF : FullScale(precision)); ++code)
            samples.push_back(code);
    }
    // The count always becomes a multiple of 32 plus 16, and at least 17 samples of value 1 are
    // added. The 256 codes of 8 bits become (8 + 1) * 32 + 16 = 304 samples, which are 19 units of
    // 16 bytes.
    samples.resize((samples.size() / 32 + 1) * 32 + 16, 1);
    Bytes row(samples.size() * SizeOf(precision));
    for (size_t i = 0; i < samples.size(); ++i)
        WriteComponent(row.data(), i, precision == kHalf ? k16Bit : precision, samples[i]);
    return row;
}

/// The tables round ties up and have no denormals.
double TableHalf(double code, uint32_t precision) {
    // The factor 1 + 2^-40 lifts a value that lies exactly between two halves just above the
    // middle, so it goes to the upper one. Zero stays zero. Results under 2^-14, about 0.000061,
    // are denormal halves and count as 0, so a code worth 1/65535, about 0.000015, becomes 0.
    const double value = ConvertSample(code, precision, kFloat), half = HalfValue(HalfBits(value * (1 + 0x1p-40)));
    return half < 0x1p-14 ? 0 : half;
}

// Builds the expected row one sample at a time with the scalar formulas, independent of vector
// widths. The flag `tables` matters only for integers that become halves.
Bytes ModelRow(const Bytes& row, uint32_t from, uint32_t to, bool tables) {
    const size_t count = row.size() / SizeOf(from);
    Bytes made(count * SizeOf(to));
    for (size_t i = 0; i < count; ++i) {
        const double sample = ReadComponent(row.data(), i, from);
        double result = ConvertSample(sample, from, to);
        // Floats are exempt, because their way to halves follows the formula at every feature
        // level.
        if (tables && to == kHalf && from != kFloat) result = TableHalf(sample, from);
        WriteComponent(made.data(), i, to, result);
    }
    return made;
}

testing::AssertionResult SameSamples(const Bytes& made, const Bytes& expected, uint32_t precision) {
    const size_t size = SizeOf(precision);
    if (made == expected) return testing::AssertionSuccess();
    for (size_t i = 0; i < expected.size() / size; ++i) {
        if (std::memcmp(&made[i * size], &expected[i * size], size) == 0) continue;
        const double is = ReadComponent(made.data(), i, precision),
                     should = ReadComponent(expected.data(), i, precision);
        // Two NaNs may differ in their bits and still match. A NaN on one side only is a failure.
        if (!std::isnan(is) || !std::isnan(should))
            return testing::AssertionFailure() << "sample " << i << " is " << is << ", not " << should;
    }
    return testing::AssertionSuccess();
}

TEST(PrecisionSteps, EveryCodeAndHalfConvertsByTheFormulas) {
    for (uint32_t from = k8Bit; from <= k9Bit; ++from) {
        const Bytes row = AllSamples(from);
        for (uint32_t to = k8Bit; to <= k9Bit; ++to) {
            SCOPED_TRACE(testing::Message() << "from " << from << " to " << to);
            // Up to kHalf there is nothing to do between equal precisions, and the builder returns
            // no recipe. The precisions above kHalf do get a recipe to themselves, so those pairs
            // go on to the comparison.
            if (from == to && from <= kHalf) {
                EXPECT_FALSE(Fast::ptMakeDepthConvertRecipe(from, to));
                continue;
            }
            const Bytes direct = ModelRow(row, from, to, false);
            // Both expected rows are made once, outside the loop over feature levels, because they
            // do not depend on the level. Only for kHalf can they differ.
            const Bytes byTable = to == kHalf ? ModelRow(row, from, to, true) : direct;
            ForEachFeatureLevel([&] {
                // Without F16C the integers reach halves through the tables, with their own
                // rounding, so the level decides which row is right.
                const bool tables = !bGxIsEnabled(GxInstructionSet::F16C);
                EXPECT_TRUE(SameSamples(Convert(row, from, to), tables ? byTable : direct, to));
                // An empty row means zero units: the kernel is still called and must write
                // nothing.
                EXPECT_EQ(Convert({}, from, to), Bytes());
            });
        }
    }
}

TEST(PrecisionSteps, PublishedValues) {
    using Words = std::vector<uint16_t>;
    ForEachFeatureLevel([] {
        // Takes the address of row[2 * count], so the row must be longer than that. Eight floats
        // become 16 bytes of words, of which at most seven can be asked for.
        const auto first = [](const Bytes& row, size_t count) {
            return ValuesOf<uint16_t>({&row[0], &row[2 * count]});
        };
        Bytes bytes = {255, 254, 128, 1};
        bytes.resize(16);
        // The lowest bit of the code fills the new bits below it: 254 is even and becomes 254 *
        // 256 = 65024, while 1 becomes 256 + 255 = 511. With 10 bits, 254 becomes 254 * 4 = 1016.
        EXPECT_EQ(first(Convert(bytes, k8Bit, k16Bit), 4), (Words{65535, 65024, 32768, 511}));
        EXPECT_EQ(first(Convert(bytes, k8Bit, k10Bit), 2), (Words{1023, 1016}));
        const Bytes floats = BytesOf<float>({1, 65520, 0x1p-24, 1 + 0x1p-11, NAN, -0.0, 0.5, 0});
        // 65520 stops at the greatest finite half and does not become infinity. The tie 1 + 2^-11
        // goes down to 0x3C00, NaN becomes the lowest finite half 0xFBFF, and -0.0 keeps its sign.
        EXPECT_EQ(first(Convert(floats, kFloat, kHalf), 6), (Words{0x3C00, 0x7BFF, 1, 0x3C00, 0xFBFF, 0x8000}));
        // Values above 1 are cut to full scale and NaN gives 0. For 0.5 the product 32767.5 is
        // rounded up to 32768.
        EXPECT_EQ(first(Convert(floats, kFloat, k16Bit), 7), (Words{65535, 65535, 0, 65535, 0, 0, 32768}));
        // Each word is 0xFFFF, far above the 511 that 9 bits can hold, and must saturate at 255
        // instead of wrapping around.
        EXPECT_EQ(Convert(Bytes(32 * 5, 0xFF), k9Bit, k8Bit), Bytes(16 * 5, 255)) << "codes that are too large";

        // The four factors belong to the four slots of a pixel. Bytes of 0xFF are full scale for 8
        // and for 16 bits, so each sample is 1 times its factor. The factors are powers of two,
        // which allows an exact comparison.
        const float scale[] = {2, 1, 0.25, 0.5};
        for (const uint32_t from : {k8Bit, k16Bit}) {
            const auto scaled = ValuesOf<float>(Convert(Bytes(48, 0xFF), from, kFloat, scale));
            for (size_t i = 0; i < scaled.size(); ++i) EXPECT_EQ(scaled[i], scale[i % 4]);
        }
    });
    EXPECT_EQ(Fast::pnCreateIntToHalfTable(k10Bit)[1023], 0x3C00);
    // The table goes on behind the full scale of 10 bits, and the entries there are 0, not 1.0 as
    // for code 1023.
    EXPECT_EQ(Fast::pnCreateIntToHalfTable(k10Bit)[1024], 0);
    // kFloat is no integer precision, so even the entry of 1.0, pattern 0x3C00, stays 0.
    EXPECT_EQ(Fast::pnCreateHalfToIntTable(kFloat)[0x3C00], 0);
    EXPECT_FALSE(Fast::ptMakeDepthConvertRecipe(0, k8Bit));
    EXPECT_FALSE(Fast::ptMakeDepthConvertRecipe(k8Bit, 12));
}

TEST(Builders, TakeVariantsThatTheProcessorRuns) {
    // One precision, k12Bit, stands for the integer codes between 8 and 16 bits. From there to 10
    // bits the codes are narrowed and to 16 bits they are widened, and each direction has its own
    // family.
    const struct {
        uint32_t from, to;
        const StepFamily& family;
    } kConversions[] = {
        {k8Bit, kFloat, ConvertU8ToF32},  {k8Bit, kHalf, ConvertU8ToF16},    {k8Bit, k12Bit, ConvertU8ToU16N},
        {kFloat, k8Bit, ConvertF32ToU8},  {kFloat, kHalf, ConvertF32ToF16},  {kFloat, k12Bit, ConvertF32ToU16N},
        {k12Bit, k8Bit, ConvertU16NToU8}, {k12Bit, kHalf, ConvertU16NToF16}, {k12Bit, kFloat, ConvertU16NToF32},
        {k12Bit, k10Bit, NarrowU16N},     {k12Bit, k16Bit, WidenU16N},       {kHalf, k8Bit, ConvertF16ToU8},
        {kHalf, kFloat, ConvertF16ToF32}, {kHalf, k12Bit, ConvertF16ToU16N}};
    for (const auto& c : kConversions)
        EXPECT_TRUE(TakesWhatRuns([&] { return KernelOf(Fast::ptMakeDepthConvertRecipe(c.from, c.to)); }, c.family));

    // It must be static: the lambdas below turn into plain function pointers, so they may not
    // capture, and a static object can be named without a capture.
    static const Fast::Unit kUnit{};
    const struct {
        Fast::RecipePtr (*build)();
        // The second family is the one passed as fallback. Where both are the same, as for
        // GxCopyKernel, the builder has no other family to turn to.
        const StepFamily &family, &fallback;
    } kOthers[] = {
        {[] { return Fast::ptMakeCopyOrFillRecipe(true, true, 0); }, GxCopyKernel, GxCopyKernel},
        {[] { return Fast::ptMakeCopyOrFillRecipe(true, true, 5); }, GxCopyTailKernel, GxCopyKernel},
        {[] { return Fast::ptMakeCopyOrFillRecipe(true, false, 0); }, GxCopyTailKernel, GxCopyKernel},
        {Fast::ptMakeFixedRecipe, GxDuplicateKernel, GxCopyKernel},
        {[] { return Fast::ptMakeMaskRecipe(kUnit, &kUnit); }, GxMaskKernel, GxFillKernel},
        {[] { return Fast::ptMakeDepthRecipe(5); }, ShuffleBytes, SwapBytes64},
        {[] { return Fast::ptMakeSwizzleRecipe2(4, kHalf); }, ShuffleBytes, SwizzleU16ByOffset},
        {[] { return Fast::ptMakeSwizzleRecipe2(4, kFloat); }, ShuffleBytes, SwizzleF32ByOrder},
        {[] { return Fast::ptMakeSwizzleRecipe(k8Bit, 1); }, GxExtractChannelKernel8, GxCopyKernel},
        {[] { return Fast::ptMakeSwizzleRecipe(kFloat, 1); }, GxExtractChannelKernel32, GxCopyKernel},
        {[] { return Fast::ptMakeShiftRecipe(kFloat, false); }, GxInterleaveKernel32, GxCopyKernel},
        {[] { return Fast::ptMakeLayoutDepthRecipe(k8Bit, 3); }, DeinterleaveTo3Planes, DeinterleaveU8To3Planes},
        {[] { return Fast::ptMakeLayoutDepthRecipe(kFloat, 1); }, DeinterleaveTo4Planes, DeinterleaveF32To4Planes}};
    for (const auto& c : kOthers) EXPECT_TRUE(TakesWhatRuns([&] { return KernelOf(c.build()); }, c.family, c.fallback));

    const auto fill = [] { return KernelOf(Fast::ptMakeMaskRecipe(kUnit)); };
    bool& hint = GetEngineCpuInfo().bAmdPiledriver;
    // The hint belongs to the engine's shared processor information, so the detected value is kept
    // here and put back at the end. The checks between are EXPECTs, which do not return, so the
    // last line is reached even when they fail.
    const bool detected = std::exchange(hint, true);
    // The space behind AVX matters: without it the name would also match AVX2.
    EXPECT_THAT(Choices(fill, GxFillKernel), testing::Not(testing::HasSubstr("AVX ")));
    hint = false;
    EXPECT_THAT(Choices(fill, GxFillKernel), testing::HasSubstr("AVX "));
    hint = detected;
}

/// `count` components of `size` bytes, of which number i is number `from(i)` of the row.
Bytes Gather(const Bytes& row, size_t size, size_t count, const std::function<size_t(size_t)>& from) {
    Bytes made(count * size);
    for (size_t i = 0; i < count; ++i) std::memcpy(&made[i * size], &row[from(i) * size], size);
    return made;
}

TEST(OrderSteps, SwapBytesAndPermuteSlots) {
    ForEachFeatureLevel([] {
        // The first number is the argument of the builder, the second the bytes in each swapped
        // group. Argument 5 stands for groups of 8 bytes.
        for (const auto& swap : {std::pair{2u, 2u}, {4u, 4u}, {5u, 8u}}) {
            const size_t size = swap.second;
            ExpectRecipeEquals(Fast::ptMakeDepthRecipe(swap.first), {1, 1}, [=](const Rows& rows) {
                // Mirrors the bytes within each group: for size 4, byte 5 comes from 4 + 4 - 1 - 1
                // = 6.
                return Rows{Gather(rows[0], 1, rows[0].size(),
                                   [=](size_t i) { return i / size * size + size - 1 - i % size; })};
            });
        }
    });
    // These two levels reach both ways of reordering, the byte shuffle, which needs SSSE3, and the
    // kernels that do without it.
    for (const char* features : {"", "SSSE3"}) {
        const ScopedFeatures only(features);
        for (const uint32_t precision : kOneOfEachSize) {
            const size_t size = SizeOf(precision);
            // Four channels have 4! = 24 orders. Code 1 needs no move and is refused just like 25,
            // so the loop starts at 2.
            for (uint32_t code = 2; code <= 24; ++code)
                ExpectRecipeEquals(Fast::ptMakeSwizzleRecipe2(code, precision), {1, 1}, [=](const Rows& rows) {
                    // Each pixel is permuted within its own four slots: sample 6 comes from 4 +
                    // ChannelInSlot(code, 2).
                    return Rows{Gather(rows[0], size, rows[0].size() / size,
                                       [=](size_t i) { return i / 4 * 4 + ChannelInSlot(code, i % 4); })};
                });
            EXPECT_FALSE(Fast::ptMakeSwizzleRecipe2(1, precision));
            EXPECT_FALSE(Fast::ptMakeSwizzleRecipe2(25, precision));
        }
    }
    EXPECT_FALSE(Fast::ptMakeDepthRecipe(8));
}

TEST(OrderSteps, ShuffleWritesZeroForATopBit) {
    const Bytes places = {2, 3, 0, 1, 8, 9, 4, 5, 10, 11, 128, 128, 128, 255, 12, 15};
    ExpectVariantsEqual(ShuffleBytes, places.data(), {1, 1}, [&](const Rows& rows) {
        Bytes made(rows[0].size());
        // Places count within each unit of 16 bytes, so byte 16 of the result comes from byte 16 +
        // 2 = 18. Places with the top bit set are skipped, and those bytes keep the zero that
        // `made` starts with.
        for (size_t i = 0; i < made.size(); ++i)
            if (places[i % 16] < 16) made[i] = rows[0][i / 16 * 16 + places[i % 16]];
        return Rows{made};
    });
}

// Picks one slot of each pixel of four components: slot 1 takes the components 1, 5, 9 and so on.
Bytes SlotOf(const Bytes& pixels, size_t size, size_t slot) {
    return Gather(pixels, size, pixels.size() / size / 4, [=](size_t i) { return 4 * i + slot; });
}

TEST(PlaneSteps, SplitExtractAndInterleave) {
    ForEachFeatureLevel([] {
        for (const uint32_t precision : kOneOfEachSize) {
            const size_t size = SizeOf(precision);
            // The source always has four slots per pixel. With 2 or 3 planes the remaining slots
            // are dropped.
            for (const uint32_t planes : {2, 3, 4})
                ExpectRecipeEquals(Fast::ptMakeLayoutDepthRecipe(precision, planes), {4, 1, 1, planes},
                                   [=](const Rows& rows) {
                                       Rows split;
                                       while (split.size() < planes)
                                           split.push_back(SlotOf(rows[0], size, split.size()));
                                       return split;
                                   });
            for (const uint32_t slot : {0, 1, 2, 3})
                ExpectRecipeEquals(Fast::ptMakeSwizzleRecipe(precision, slot), {4, 1},
                                   [=](const Rows& rows) { return Rows{SlotOf(rows[0], size, slot)}; });

            for (const bool fixed : {false, true}) {
                const size_t bytes = 7 * 16;
                // With `fixed` the fourth plane is a single unit of 16 bytes, which the kernel
                // must use again for each of the 7 units without moving on. The modulo in the
                // comparison below repeats it the same way: byte 20 is expected to be byte 4.
                const Rows planes = {RandomBytes(bytes, 1), RandomBytes(bytes, 2), RandomBytes(bytes, 3),
                                     RandomBytes(fixed ? 16 : bytes, 4)};
                const Fast::RecipePtr recipe = Fast::ptMakeShiftRecipe(precision, fixed);
                const Bytes pixels = RunStep(recipe->pfnKernel, recipe->pParams, {planes, 7, 4 * bytes})[0];
                for (size_t p = 0; p < 4; ++p)
                    EXPECT_EQ(SlotOf(pixels, size, p),
                              Gather(planes[p], 1, bytes, [&](size_t i) { return i % planes[p].size(); }));
            }
        }
    });
}

TEST(FastConversions, PrecisionChangesOfAnyPicture) {
    for (const uint32_t width : kAwkwardWidths)
        for (const bool planar : {false, true})
            for (const uint32_t from : {k8Bit, kFloat, kHalf, k16Bit, k10Bit})
                for (const uint32_t to : {k8Bit, kFloat, kHalf, k16Bit, k10Bit}) {
                    SCOPED_TRACE(testing::Message() << width << " wide, " << planar << ", " << from << " to " << to);
                    const Fast::Ptr buffer = MakeBuffer({width, 3, planar, from, GxColorModel::kRGBA, 10, true});
                    // The picture must be read before the conversion, since that may overwrite the
                    // planes in place.
                    const Picture before = ReadPicture(*buffer);
                    const Fast::Ptr sharer = buffer->poClone(Fast::kCloneShare);
                    ASSERT_TRUE(buffer->bConvertPrecision(to));
                    EXPECT_EQ(buffer->GetFormat().nPrecision, to);
                    EXPECT_TRUE(Shows(*buffer, before.Converted(from, to)));
                    // Precisions of the same size are converted in the shared plane itself, so
                    // both buffers keep pointing to it. A change of size gives the buffer a new
                    // plane and leaves the old one to the sharer.
                    EXPECT_EQ(buffer->poGetPlane(0) == sharer->poGetPlane(0), SizeOf(from) == SizeOf(to));
                }
}

TEST(FastConversions, OrderAndLayoutKeepThePicture) {
    for (const uint32_t width : kAwkwardWidths)
        for (const uint32_t precision : kOneOfEachSize) {
            // The one buffer is carried through all orders, so each round starts from the order
            // that the last one left.
            const Fast::Ptr buffer = MakeBuffer(width, 3, precision, 4);
            const Picture picture = ReadPicture(*buffer);
            for (uint32_t order = 1; order <= 24; ++order) {
                SCOPED_TRACE(testing::Message() << width << " wide, precision " << precision << ", order " << order);
                ASSERT_TRUE(buffer->bSetChannelOrder(order));
                EXPECT_TRUE(Shows(*buffer, picture));
                ASSERT_TRUE(buffer->bSetPlanar(true));
                // As 7 and 24 have no common factor, this formula meets each of the 24 orders
                // once: 1 gives 8, and 24 gives 1. It never yields `order` itself, so the order
                // really changes while the buffer is planar.
                ASSERT_TRUE(buffer->bSetChannelOrder(order * 7 % 24 + 1));
                EXPECT_TRUE(Shows(*buffer, picture));
                ASSERT_TRUE(buffer->bSetPlanar(false));
                EXPECT_TRUE(Shows(*buffer, picture));
                EXPECT_EQ(buffer->GetFormat(), (Fast::SFormat{width, 3, false, precision, 1, order * 7 % 24 + 1}));
            }
        }
}

TEST(FastConversions, ThreePlanesGainOpaqueAlpha) {
    for (const uint32_t precision : {k8Bit, kFloat, kHalf, k10Bit}) {
        const Fast::Ptr buffer = MakeBuffer({17, 2, true, precision, GxColorModel::kYCbCr, 28});
        // Three planes carry no alpha. The expected picture is taken before the change, with alpha
        // at the full scale of the precision.
        const Picture opaque = ReadPicture(*buffer).Mapped([=](Picture::Pixel pixel) {
            pixel[3] = FullScale(precision);
            return pixel;
        });
        ASSERT_TRUE(buffer->bSetPlanar(false));
        // Both the colour model and the order change along with the layout, because the pixels now
        // have four slots.
        EXPECT_EQ(buffer->GetFormat(), (Fast::SFormat{17, 2, false, precision, GxColorModel::kYCbCrA, 4}));
        EXPECT_TRUE(Shows(*buffer, opaque));
    }
}

TEST(FastConversions, PlanesAreThoseOfLibswscale) {
    constexpr int kWidth = 129, kHeight = 4;
    const Fast::Ptr ours = MakeBuffer(kWidth, kHeight, k8Bit, GxChannelOrder::kARGB);
    const Fast::Ptr theirs = MakeBuffer({kWidth, kHeight, true, k8Bit, GxColorModel::kRGBA, 1}, 2);
    const auto planes = theirs->GetRows(0);
    // AV_PIX_FMT_GBRP wants its planes in the order green, blue, red, whereas the buffer holds
    // red, green, blue. Handing over the rows in this order puts each channel where ours will be.
    // The format has no alpha.
    uint8_t* const gbra[] = {planes[1], planes[2], planes[0], planes[3]};
    const int from = ours->GetFormat().nGetLineStride(), to = theirs->GetFormat().nGetLineStride();
    const int fromStrides[4] = {from}, toStrides[] = {to, to, to, to};
    // Source and target have the same size, so nothing is scaled and the call only splits the
    // channels.
    SwsContext* context = sws_getContext(kWidth, kHeight, AV_PIX_FMT_ARGB, kWidth, kHeight, AV_PIX_FMT_GBRP, SWS_POINT,
                                         nullptr, nullptr, nullptr);
    sws_scale(context, ours->GetRows(0).data(), fromStrides, 0, kHeight, gbra, toStrides);
    sws_freeContext(context);

    ASSERT_TRUE(ours->bSetPlanar(true));
    // Alpha is left out because the library writes three planes. Only kWidth bytes of each row
    // count, not the rest of the stride.
    for (uint32_t p = 0; p < 3; ++p)
        for (uint32_t y = 0; y < kHeight; ++y)
            EXPECT_EQ(std::memcmp(ours->pGetRow(p, y), theirs->pGetRow(p, y), kWidth), 0);
}

TEST(FastConversions, WhatIsRefusedChangesNothing) {
    const Fast::Ptr pixels = MakeBuffer(17, 2, k8Bit), pair = MakeBuffer({17, 2, true, k8Bit, GxColorModel::kHS, 31});
    const Fast::SFormat format = pixels->GetFormat();
    const Picture picture = ReadPicture(*pixels);
    EXPECT_FALSE(pixels->bConvertPrecision(0));
    EXPECT_FALSE(pixels->bConvertPrecision(12));
    EXPECT_FALSE(pixels->bSetChannelOrder(25));
    EXPECT_FALSE(pair->bSetChannelOrder(25));
    EXPECT_FALSE(pair->bSetPlanar(false));
    {
        // Both changes need new planes, so running out of memory must leave the old ones and the
        // format as they were. The scope ends before the picture is read again.
        const ScarceMemory memory(2);
        EXPECT_FALSE(pixels->bSetPlanar(true));
        EXPECT_FALSE(pixels->bConvertPrecision(kFloat));
    }
    EXPECT_EQ(pixels->GetFormat(), format);
    EXPECT_TRUE(Shows(*pixels, picture));

    // This buffer has a format but has been given no planes, and each change must be refused.
    Fast bare(format);
    EXPECT_FALSE(bare.bConvertPrecision(kFloat));
    EXPECT_FALSE(bare.bSetPlanar(true));
    EXPECT_FALSE(bare.bSetChannelOrder(6));
}

} // namespace
} // namespace FastConversionTest

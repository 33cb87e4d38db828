// Pixels from and to the caller's memory, against a packer that works bit by bit and against ffmpeg.

#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"

#include "pixel_kernels/LayoutKernels.h"
#include "pixel_kernels/OrderKernels.h"
#include "pixel_kernels/UnpackKernels.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cmath>

namespace FastImportExportTest {
namespace {

using namespace test_support;
using namespace GxPrecision;
using Pixel = Picture::Pixel;
using Import = Fast::SImportRecord;
using Export = Fast::SExportRecord;

/// The bit of a row that is bit `b` of sample `i`. Bit 0 is the lowest of the first byte.
using Packing = std::function<size_t(size_t i, size_t b)>;

// The place a sample takes up may be wider than the bits in use: with Little(16) and 10 bits,
// sample 1 starts at bit 16, and the six bits above its code are never asked for.
Packing Little(size_t bits) {
    return [=](size_t i, size_t b) { return i * bits + b; };
}
// Bits are counted from the highest of each byte, and the exclusive or with 7 turns that into
// numbering from the lowest without leaving the byte. For 10-bit samples, bit 9 of sample 0 is 0 ^
// 7 = 7, the top of byte 0, and its bit 0 is 9 ^ 7 = 14, bit 6 of byte 1.
Packing Big(size_t bits) {
    return [=](size_t i, size_t b) { return (i * bits + bits - 1 - b) ^ 7; };
}
// Each 32-bit little-endian word holds three samples, and `places` gives the lowest bit of each.
// With {22, 12, 2}, sample 4 starts at bit 32 + 12 = 44, and bits 0 and 1 of a word belong to no
// sample.
Packing InWords(std::array<size_t, 3> places) {
    return [=](size_t i, size_t b) { return i / 3 * 32 + places[i % 3] + b; };
}
/// Three streams of 36 bits, highest first, each through the nine low bits of four 10-bit places.
size_t InSlots(size_t i, size_t b) {
    // Nine 12-bit samples are 108 bits, which fill twelve places of nine bits before the next
    // 128-bit block starts. `bit` counts through them, `bit / 9` picks the piece, and the table
    // swaps the places of each pair. Sample 0, bit 11: piece 0, place 1, so 10 + 8 = bit 18 of the
    // block. Its bit 0: piece 1, place 0, so 8 - 2 = bit 6.
    constexpr size_t kPlaces[] = {1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10};
    const size_t bit = i % 9 * 12 + 11 - b, place = kPlaces[bit / 9];
    return i / 9 * 128 + place / 3 * 32 + place % 3 * 10 + 8 - bit % 9;
}

// Codes 0 to 4095 fall into eight pieces of 512, and from piece 2 on the slope doubles with each
// piece. Code 1024 is piece 2 with slope 2: 2 * 512 + 0 - 256 = 768. Code 4095 is piece 7 with
// slope 64: 64 * 1023 + 31 - 256 = 65247. Codes up to 256 give 0.
double Expanded(double code) {
    const int piece = int(code) >> 9, rest = int(code) & 511, slope = piece < 2 ? 1 : 1 << (piece - 1);
    return piece ? slope * (512 + rest) + std::max(slope / 2 - 1, 0) - 256 : std::max(rest - 256, 0);
}

// An entry drives both sides of a test: the record and the buffer are made from it, and so is the
// expected picture. Codes listed together must show the same pixels.
struct Layout {
    std::vector<uint32_t> codes;
    uint32_t model, precision;
    // The length of a stored sample, while `precision` is that of the buffer and of opaque alpha.
    // The two part ways for codes 37 and 38, whose 12 bits are expanded to 16.
    size_t bits;
    Packing packing;
    /// For so many samples, the pixels that they make: a digit is a sample, A opaque, and - zero.
    size_t samples;
    // The list repeats along the row, and each full pass moves on by `samples`. A character's
    // place in its string is the channel that it fills; channels without a character stay zero.
    std::vector<std::string> pixels;
    double bytesPerPixel;
    // Row lengths go up to a multiple of this many bytes. Four 10-bit samples fill five bytes, so
    // even a single pixel of code 13 takes five.
    size_t group = 1;
};

// In a pair, the even pixel shows samples 0, 1 and 3, and the odd one shows only sample 2. Chroma
// is not spread to the odd pixel, whose channels 1 and 2 are zero.
const std::vector<std::string> kOne = {"0"}, kPair = {"013A", "2--A"};
const Packing kHigh = InWords({22, 12, 2}), kLow = InWords({0, 10, 20});
// Codes 15 to 18 all hold eight samples for four pixels, but the first two show samples 0 to 3 and
// the others 4 to 7. The first pixel of code 17 therefore ends in byte 7 of the row, although one
// pixel accounts for only five bytes.
const Layout kLayouts[] = {{{0, 3}, 1, k8Bit, 8, Little(8), 4, {"0123"}, 4},
                           {{1}, 15, k10Bit, 10, Little(16), 1, kOne, 2},
                           {{2}, 1, k8Bit, 8, Little(8), 3, {"012A"}, 3},
                           {{2}, 1, k16Bit, 16, Little(16), 3, {"012A"}, 6},
                           {{2}, 1, k12Bit, 12, Little(16), 3, {"012A"}, 6},
                           {{4}, 4, k8Bit, 8, Little(8), 4, kPair, 2},
                           {{4}, 4, k12Bit, 12, Little(16), 4, kPair, 4},
                           {{6}, 9, k8Bit, 8, Little(8), 1, {"0", "-"}, 0.5},
                           {{8}, 15, k16Bit, 16, Little(16), 1, kOne, 2},
                           {{9}, 15, k12Bit, 12, InSlots, 1, kOne, 16 / 9.0, 16},
                           {{10}, 15, k12Bit, 12, Little(12), 1, kOne, 1.5, 3},
                           {{11}, 15, k12Bit, 12, Big(12), 1, kOne, 1.5, 3},
                           {{12}, 15, k14Bit, 14, Big(14), 1, kOne, 1.75, 7},
                           {{13}, 15, k10Bit, 10, Little(10), 1, kOne, 1.25, 5},
                           {{14}, 15, k10Bit, 10, Big(10), 1, kOne, 1.25, 5},
                           {{15, 16}, 15, k10Bit, 10, Big(10), 8, {"0", "1", "2", "3"}, 2.5, 5},
                           {{17, 18}, 15, k10Bit, 10, Big(10), 8, {"4", "5", "6", "7"}, 2.5, 5},
                           {{19}, 1, k10Bit, 10, Big(10), 8, {"3014", "7256"}, 5},
                           {{20}, 1, k10Bit, 10, Big(10), 8, {"301A", "725A"}, 5},
                           {{21}, 3, k10Bit, 10, Big(10), 8, {"3014", "7256"}, 5},
                           {{22}, 3, k10Bit, 10, Big(10), 8, {"301A", "725A"}, 5},
                           {{23, 24}, 4, k10Bit, 10, Big(10), 8, kPair, 5},
                           {{25}, 4, k10Bit, 10, Big(10), 8, {"457A", "6--A"}, 5},
                           {{26}, 4, k10Bit, 10, Big(10), 4, kPair, 2.5, 5},
                           {{27}, 4, k10Bit, 10, kLow, 4, kPair, 16 / 6.0, 8},
                           {{28}, 4, k10Bit, 10, kHigh, 4, kPair, 16 / 6.0, 8},
                           {{29}, 4, k10Bit, 10, kHigh, 6, {"1032", "4--5"}, 4},
                           {{30}, 3, k10Bit, 10, kHigh, 3, {"012A"}, 4},
                           {{31}, 1, k10Bit, 10, kHigh, 3, {"012A"}, 4},
                           {{32}, 1, k10Bit, 10, kHigh, 4, {"0123"}, 16 / 3.0, 4},
                           {{33}, 1, k10Bit, 10, kLow, 4, {"0123"}, 16 / 3.0, 4},
                           {{34}, 15, k10Bit, 10, kLow, 1, kOne, 4 / 3.0, 4},
                           {{35}, 15, k10Bit, 10, kHigh, 1, kOne, 4 / 3.0, 4},
                           {{36}, 15, k10Bit, 10, InWords({2, 12, 22}), 1, kOne, 4 / 3.0, 4},
                           {{37}, 15, k16Bit, 12, Big(12), 1, kOne, 1.5, 3},
                           {{38}, 15, k16Bit, 12, InSlots, 1, kOne, 16 / 9.0, 16}};

/// The bit of a row that is bit `b` of a sample of pixel `x`.
size_t BitOf(const Layout& layout, uint32_t x, char sample, size_t b) {
    // `sample` must be a digit, which callers check first, because A and - have no place in
    // memory. Pixel 3 of a pair layout, digit 2, is sample 3 / 2 * 4 + 2 = 6.
    return layout.packing(x / layout.pixels.size() * layout.samples + sample - '0', b);
}

/// Without what lies behind the last pixel, unless that needs a sample there.
size_t RowBytes(const Layout& layout, uint32_t width) {
    const auto bytesOf = [&](double pixels) {
        // The tiny deduction keeps inexact factors such as 16 / 9.0 from lifting an exact multiple
        // to the next group.
        return size_t(std::ceil(pixels * layout.bytesPerPixel / layout.group - 1e-9) * layout.group);
    };
    // `needed` reaches up to the last byte with a bit of a shown sample. If the bytes due to the
    // width fall short of it, the row is sized for whole sets of pixels. Code 4 with 8 bits and
    // width 3: 3 * 2 = 6 bytes, but pixel 2 shows sample 7, so the row gets the 8 bytes of four
    // pixels.
    size_t needed = 0;
    for (uint32_t x = 0; x < width; ++x)
        for (const char sample : layout.pixels[x % layout.pixels.size()])
            for (size_t b = 0; std::isdigit(sample) && b < layout.bits; ++b)
                needed = std::max(needed, BitOf(layout, x, sample, b) / 8 + 1);
    const double groups = std::ceil(double(width) / layout.pixels.size());
    return needed <= bytesOf(width) ? bytesOf(width) : bytesOf(groups * layout.pixels.size());
}

/// What a row of the layout shows.
Pixel PixelOf(const Layout& layout, const uint8_t* row, uint32_t x) {
    Pixel pixel{};
    const std::string& channels = layout.pixels[x % layout.pixels.size()];
    for (size_t c = 0; c < channels.size(); ++c) {
        if (channels[c] == 'A') pixel[c] = FullScale(layout.precision);
        // Gathering single bits makes the expected value independent of word reads and of the byte
        // order of the host.
        for (size_t b = 0; std::isdigit(channels[c]) && b < layout.bits; ++b) {
            const size_t bit = BitOf(layout, x, channels[c], b);
            pixel[c] += (row[bit / 8] >> bit % 8 & 1) << b;
        }
    }
    return pixel;
}

// Models from 6 on are stored as planes, the others interleaved. The order is fitted to the
// channel count, so a four-channel order can be passed for smaller models too.
Fast::Ptr BufferOf(uint32_t width, uint32_t height, uint32_t precision, uint32_t model, uint32_t order = 1) {
    return MakeBuffer(
        {width, height, model >= 6, precision, model, Fast::nAdaptChannelOrder(order, Fast::nGetChannelCount(model))},
        9);
}

Import ImportOf(uint32_t layout, const void* data, size_t stride, uint32_t precision = 0, uint32_t order = 0) {
    return {.nLayout = layout,
            .nPrecision = precision,
            .nChannelOrder = order,
            .pvData = data,
            .nStride = uint32_t(stride)};
}

void ExpectImportOf(const Layout& layout, uint32_t code, uint32_t width) {
    SCOPED_TRACE(testing::Message() << "layout " << code << ", precision " << layout.precision << ", width " << width);
    constexpr uint16_t kBlack = 20000;
    // Three spare bytes put the second row at an odd distance from the first. The memory stops at
    // the last byte which that row needs, so reading on would leave the block.
    const size_t bytes = RowBytes(layout, width), stride = bytes + 3;
    const GuardedBytes memory(RandomBytes(stride + bytes, code + width));
    // The odd byte is the upper half of a little-endian word: for 10 bits it moves down by 6 and
    // keeps two bits, for 12 bits it moves by 4 and keeps four.
    for (size_t y = 0; code <= 4 && layout.bits % 8 && y < 2; ++y) // the bits above a code are zero
        for (size_t at = 1; at < bytes; at += 2) memory.data()[y * stride + at] >>= 16 - layout.bits;

    // The buffer has order 10 and the record order 1, so channels must be rearranged as well as
    // unpacked. With order 1 the samples fill the channels in the sequence that the layout's
    // strings give.
    const Fast::Ptr buffer = BufferOf(width, 2, layout.precision, layout.model, 10);
    const Picture before = ReadPicture(*buffer);
    Import record = ImportOf(code, memory.data(), stride, 0, 1);
    // Given to each layout, though the expectation subtracts it for code 8 alone; the others must
    // ignore it.
    record.nUnpackOption = kBlack;
    record.nTargetChannel = code == 6 ? GxChannel::kCr : 0;
    // The row is longer here than its width accounts for, as with three pixels of a pair layout. A
    // stride one byte too short must be refused without touching a pixel, and the right stride is
    // put back for the real import.
    if (bytes > std::ceil(width * layout.bytesPerPixel / layout.group - 1e-9) * layout.group) {
        record.nStride = bytes - 1;
        EXPECT_FALSE(buffer->bImport(record));
        EXPECT_TRUE(Shows(*buffer, before));
        record.nStride = stride;
    }
    ASSERT_TRUE(buffer->bImport(record));
    ASSERT_TRUE(Shows(*buffer, Picture::Of(width, 2, [&](uint32_t x, uint32_t y) {
        Pixel pixel = PixelOf(layout, memory.data() + y * stride, x);
        // Code 6 brings one channel, here channel 2: samples at even pixels and zero at odd ones.
        // The other two channels keep what they held.
        if (code == 6) return Pixel{before.At(x, y)[0], before.At(x, y)[1], pixel[0]};
        // The difference stops at zero: 25000 becomes 5000, and 19999 becomes 0.
        if (code == 8) pixel[0] = std::max(pixel[0] - kBlack, 0.0);
        if (code >= 37) pixel[0] = Expanded(pixel[0]);
        return pixel;
    })));
}

// The widths make rows end at different points of a block: 17 leaves one pixel over after pairs
// and after fours, 202 leaves none after pairs but two after fours.
TEST(FastImport, EveryLayoutIsReadBitForBitAndNoFurther) {
    ForEachFeatureLevel([] {
        for (const Layout& layout : kLayouts)
            for (const uint32_t code : layout.codes)
                for (const uint32_t width : {1, 2, 3, 17, 202}) ExpectImportOf(layout, code, width);
    });
}

TEST(FastImport, TheCompandingCurveEndsAtItsLargestCode) {
    ForEachVariant(ExpandCompanded12, [](GxStepKernel kernel) {
        // Source and target are the same array, so the kernel must also work in place, and one
        // step covers all eight values. Anything above 4095 has to give the result of 4095.
        std::vector<uint16_t> codes = {0, 511, 512, 1024, 4095, 4096, 32768, 65535};
        kernel(codes.data(), codes.data(), 1, nullptr);
        EXPECT_EQ(codes, (std::vector<uint16_t>{0, 255, 256, 768, 65247, 65247, 65247, 65247}));
    });
}

TEST(FastImport, TakesVariantsThatTheProcessorRuns) {
    // The recipe is built inside the inner lambda, so the kernel is chosen at the moment
    // TakesWhatRuns asks for it. The result is used without a test for null, so only combinations
    // that have a recipe may be passed.
    const auto takesWhatRuns = [](auto build, uint32_t code, uint32_t argument, const auto&... families) {
        return TakesWhatRuns([=] { return build(code, argument)->pfnKernel; }, families...);
    };
    const auto unpack = Fast::ptMakeLayoutRecipe16;
    const auto arrange = Fast::ptMakeLayoutRecipe32, expand = Fast::ptMakeLayoutRecipeDepth,
               pack = Fast::ptMakeLayoutConvertRecipe;
    EXPECT_TRUE(takesWhatRuns(unpack, 8, 0, SubtractOffsetU16));
    EXPECT_TRUE(takesWhatRuns(unpack, 11, 0, Unpack12BE));
    EXPECT_TRUE(takesWhatRuns(unpack, 12, 0, Unpack14BE));
    EXPECT_TRUE(takesWhatRuns(unpack, 36, 0, Unpack3x10Low2));
    EXPECT_TRUE(takesWhatRuns(unpack, 38, 0, ExpandCompanded12));
    EXPECT_TRUE(takesWhatRuns(arrange, 2, 2, ExpandRGBToRGBA, ExpandRGB16ToRGBA));
    EXPECT_TRUE(takesWhatRuns(arrange, 2, 4, ExpandRGBF32ToRGBA));
    EXPECT_TRUE(takesWhatRuns(arrange, 19, 2, ShuffleBytes, ReorderWords));
    EXPECT_TRUE(takesWhatRuns(arrange, 20, 2, ReorderWordsSetFourth, ReorderWords));
    EXPECT_TRUE(takesWhatRuns(expand, 4, k8Bit, Expand422, Expand422U8));
    EXPECT_TRUE(takesWhatRuns(pack, 1, kHalf, GxPackLayoutKernel16));
    EXPECT_TRUE(takesWhatRuns(pack, 4, k10Bit, GxPackLayoutKernelSamples10));
    // A combination that a maker does not offer must come back as null: `arrange` takes code 2
    // with 2 and 4 but not with 3, and `expand` takes code 4 with k8Bit but not with kFloat.
    for (const Fast::RecipePtr& refused : {unpack(7, 0), unpack(39, 0), arrange(2, 3), arrange(26, 2),
                                           expand(4, kFloat), expand(30, k10Bit), pack(0, k8Bit), pack(2, k8Bit)})
        EXPECT_FALSE(refused);
}

TEST(FastImport, YCCKBecomesRGB) {
    const GuardedBytes memory(RandomBytes(4 * 17));
    ForEachFeatureLevel([&] {
        const Fast::Ptr buffer = BufferOf(17, 1, kFloat, 1, 10);
        ASSERT_TRUE(buffer->bImport(ImportOf(5, memory.data(), 0)));
        EXPECT_TRUE(Shows(
            *buffer,
            Picture::Of(
                17, 1,
                [&](uint32_t x, uint32_t) {
                    const uint8_t* p = memory.data() + 4 * x;
                    // 65025 is 255 * 255 and brings both luma and the fourth byte to the range of
                    // 0 to 1. Bytes {0, 128, 128, 255} give y = 255, no chroma and k = 1 / 255,
                    // hence white. The chroma terms have the opposite signs of plain YCbCr because
                    // the colour as a whole is inverted, and nothing is clamped.
                    const double y = 255 - p[0], cb = p[1] - 128, cr = p[2] - 128, k = p[3] / 65025.0;
                    return Pixel{(y - 1.402 * cr) * k, (y + 0.34414 * cb + 0.71414 * cr) * k, (y - 1.772 * cb) * k, 1};
                }),
            1e-6));
    });
}

TEST(FastImport, ChromaOf420GoesToTheEvenPixelsOfTheEvenRows) {
    const GuardedBytes memory(Bytes{1, 2, 3, 4});
    for (const bool bottomUp : {false, true})
        for (const uint32_t height : {3, 4}) {
            const Fast::Ptr buffer = BufferOf(3, height, k8Bit, 10);
            Picture expected = ReadPicture(*buffer);
            // Top down, row 0 receives 1 and 2 and row 2 receives 3 and 4; bottom up, they trade
            // places. The flip counts chroma rows, and heights 3 and 4 both have two of them, so
            // both expect the same values.
            for (uint32_t y = 0; y < height; ++y)
                for (uint32_t x = 0; x < 3; ++x)
                    expected.At(x, y)[1] = x % 2 || y % 2 ? 0 : 1 + x / 2 + (bottomUp ? 2 - y : y);
            Import record = ImportOf(7, memory.data(), 2);
            record.nTargetChannel = GxChannel::kCb;
            record.bBottomUp = bottomUp;
            ASSERT_TRUE(buffer->bImport(record));
            EXPECT_TRUE(Shows(*buffer, expected));
        }
}

TEST(FastImport, TheOptionsOfARecordWork) {
    // Three rows of four samples, eight bytes each. The first is 0x0100 so that swapping its bytes
    // gives 1, while 2 becomes 512.
    const std::vector<uint16_t> samples = {0x0100, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    const void* const reversed[] = {&samples[8], &samples[4], &samples[0]};
    std::vector<uint16_t> doubling(1 << 16);
    // There is an entry for each 16-bit value. Sample 256 is looked up as 512, and because the
    // entries count as 15 bits, going to 16 bits doubles it again to 1024.
    for (size_t i = 0; i < doubling.size(); ++i) doubling[i] = 2 * i;
    // A swap unit of 8 reverses the four samples as well as their bytes. Range mode 1 picks the
    // factor by the parity of the column, mode 2 by column and row, so afRanges[3] = 4 turns the 6
    // in row 1 into 24. Half width puts two samples of a row on the even columns and zero on the
    // odd ones. A first row of 1 still reads source row 1, and bottom-up turns within the chosen
    // rows: 1 and 2 take source rows 2 and 1.
    const struct {
        std::function<void(Import&)> change;
        std::vector<double> expected; ///< -1: as it was
    } cases[] = {
        {[](Import& r) { r.bByteSwapped = true, r.nLastRow = 0; }, {1, 512, 768, 1024, -1, -1, -1, -1, -1, -1, -1, -1}},
        {[](Import& r) { r.bByteSwapped = true, r.nSwapUnit = 8, r.nLastRow = 0; },
         {1024, 768, 512, 1, -1, -1, -1, -1, -1, -1, -1, -1}},
        {[&](Import& r) { r.pvTable = doubling.data(), r.nTablePrecision = k15Bit; },
         {1024, 8, 12, 16, 20, 24, 28, 32, 36, 40, 44, 48}},
        {[](Import& r) { r.nRangeMode = 1, r.afRanges[1] = 3; }, {256, 6, 3, 12, 5, 18, 7, 24, 9, 30, 11, 36}},
        {[](Import& r) { r.nRangeMode = 2, r.afRanges[0] = 2, r.afRanges[3] = 4; },
         {512, 2, 6, 4, 5, 24, 7, 32, 18, 10, 22, 12}},
        {[](Import& r) { r.bHalfWidth = true; }, {256, 0, 2, 0, 5, 0, 6, 0, 9, 0, 10, 0}},
        {[&](Import& r) { r.ppvRows = reversed, r.pvData = nullptr; }, {9, 10, 11, 12, 5, 6, 7, 8, 256, 2, 3, 4}},
        {[](Import& r) { r.nFirstRow = r.nLastRow = 1; }, {-1, -1, -1, -1, 5, 6, 7, 8, -1, -1, -1, -1}},
        {[](Import& r) { r.nFirstRow = 1, r.bBottomUp = true; }, {-1, -1, -1, -1, 9, 10, 11, 12, 5, 6, 7, 8}}};
    for (const auto& c : cases) {
        const Fast::Ptr buffer = BufferOf(4, 3, k16Bit, 15);
        Picture expected = ReadPicture(*buffer);
        for (size_t i = 0; i < c.expected.size(); ++i)
            if (c.expected[i] >= 0) expected.pixels[i][0] = c.expected[i];
        Import record = ImportOf(1, samples.data(), 8);
        c.change(record);
        ASSERT_TRUE(buffer->bImport(record)) << &c - cases;
        EXPECT_TRUE(Shows(*buffer, expected)) << &c - cases;
    }
}

TEST(FastImport, AlphaThatTheSourceLacksIsOpaqueWhateverElseHappens) {
    for (const uint32_t precision : {k8Bit, kFloat, kHalf, k10Bit})
        for (const uint32_t rangeMode : {0u, precision == kFloat ? 0u : 1u}) {
            // Room for three floats, the largest case. Slot 0 is zero and the others are full;
            // order 30 has blue first, so red and green are expected at 1. The factor of 0.5 may
            // halve green but must not reach the alpha that the import adds.
            uint8_t bgr[12];
            for (int c = 0; c < 3; ++c) WriteComponent(bgr, c, precision, c ? FullScale(precision) : 0);
            Import record = ImportOf(2, bgr, 0, precision, 30);
            record.nRangeMode = rangeMode;
            record.afRanges[1] = 0.5;
            const Fast::Ptr buffer = BufferOf(1, 1, kFloat, 1, 10);
            ASSERT_TRUE(buffer->bImport(record));
            EXPECT_TRUE(Shows(*buffer, {1, 1, {{1, rangeMode ? 0.5 : 1, 0, 1}}}, 1e-6)) << precision;
        }
}

TEST(FastImport, TheSourceMayLieInThePlane) {
    // Source pixels of 3 bytes start at byte 54, target pixels of 4 bytes at byte 0, and they meet
    // at pixel 54, where both are at 216. Writing forwards trails the reading up to there, but
    // then overtakes it and destroys source pixels not yet read; going backwards does so in the
    // first part. Neither direction works alone, yet the result must equal an import from a copy.
    const Fast::Ptr buffer = BufferOf(129, 2, k8Bit, 1);
    const size_t stride = buffer->GetFormat().nGetLineStride();
    const Bytes copy(buffer->pGetRow(0, 0), buffer->pGetRow(0, 2));
    const Fast::Ptr expected = BufferOf(129, 2, k8Bit, 1);
    ASSERT_TRUE(expected->bImport(ImportOf(2, copy.data() + 54, stride)));
    ASSERT_TRUE(buffer->bImport(ImportOf(2, buffer->pGetRow(0, 0) + 54, stride)));
    EXPECT_TRUE(Shows(*buffer, ReadPicture(*expected)));
}

TEST(FastImport, ARefusedRecordWritesNothing) {
    // This is room for 65536 entries of 16 bits, so the records that use it as a table have one of
    // full length.
    const Bytes memory = RandomBytes(1 << 17);
    const void* const rows[] = {memory.data(), memory.data()};
    // The buffer is 3 by 2 pixels with 8 bits. A first row of 2 thus lies below the picture,
    // layouts 13 and 30 belong to other models, and layout 7 suits model 10 but not 9.
    const struct {
        uint32_t model;
        Import record;
    } cases[] = {{1, {.nLayout = 39}},
                 {1, {.nLayout = 13}},
                 {1, {.nLayout = 1}},
                 {1, {.nLayout = 30}},
                 {1, {.nLayout = 3, .nPrecision = 12}},
                 {1, {.nLayout = 31, .nPrecision = kFloat}},
                 {1, {.nLayout = 3, .nChannelOrder = 34}},
                 {1, {.nLayout = 3, .nTargetChannel = GxChannel::kRed}},
                 {1, {.nLayout = 3, .nFirstRow = 2}},
                 {1, {.nLayout = 3, .bByteSwapped = true, .nSwapUnit = 3}},
                 {1, {.nLayout = 3, .pvTable = rows[0], .nTablePrecision = k16Bit}},
                 {1, {.nLayout = 31, .pvTable = rows[0], .nTablePrecision = kFloat}},
                 {1, {.nLayout = 3, .nPrecision = kFloat, .nRangeMode = 1}},
                 {1, {.nLayout = 5, .nRangeMode = 1}},
                 {4, {.nLayout = 4, .nPrecision = kFloat}},
                 {6, {.nLayout = 1}},
                 {9, {.nLayout = 6, .nTargetChannel = GxChannel::kLuma}},
                 {9, {.nLayout = 7, .nTargetChannel = GxChannel::kCb}},
                 {10, {.nLayout = 7, .nTargetChannel = GxChannel::kCb, .nRangeMode = 1}},
                 {15, {.nLayout = 0}},
                 {15, {.nLayout = 1, .bHalfWidth = true}},
                 {15, {.nLayout = 16, .nRangeMode = 1, .ppvRows = rows}}};
    for (const auto& c : cases) {
        const Fast::Ptr buffer = BufferOf(3, 2, k8Bit, c.model);
        const Picture before = ReadPicture(*buffer);
        Import record = c.record;
        // Pixel data is there in each case, so a missing pointer cannot be what causes the
        // refusal.
        record.pvData = memory.data();
        EXPECT_FALSE(buffer->bImport(record)) << &c - cases;
        EXPECT_TRUE(Shows(*buffer, before)) << &c - cases;
    }
}

TEST(FastExport, EveryPackingWritesItsRowsAndNothingElse) {
    // `slots` counts the samples of a pixel. For packing 0, `precision` is the buffer's: the
    // record asks for k8Bit, and the 12-bit samples must still go out as they are.
    const struct {
        uint32_t packing, precision;
        size_t slots;
    } cases[] = {{0, k12Bit, 4}, {1, k8Bit, 3},  {1, kHalf, 3}, {1, kFloat, 3},
                 {2, kFloat, 4}, {3, k10Bit, 3}, {4, k10Bit, 4}};
    ForEachFeatureLevel([&] {
        for (const auto& c : cases)
            for (const uint32_t width : kAwkwardWidths) {
                SCOPED_TRACE(testing::Message() << c.packing << " " << c.precision << " " << width);
                // Halves and floats do not depend on the processor when they are only moved.
                const uint32_t stored = c.precision == kHalf || c.precision == kFloat ? c.precision : k12Bit;
                const Fast::Ptr buffer = MakeBuffer(width, 4, stored, 4);
                const Picture picture = ReadPicture(*buffer).Converted(stored, c.precision);
                // At width 17 the record asks for swapped bytes and for bottom-up rows together.
                // Packings 3 and 4 put three samples into a 32-bit word, so 17 pixels of four
                // slots are 68 samples, 23 words and 92 bytes.
                const bool words = c.packing >= 3, turned = width == 17;
                const size_t unit = words ? 4 : Fast::nGetBytesPerComponent(c.precision), samples = width * c.slots;
                const size_t bytes = unit * (words ? (samples + 2) / 3 : samples), stride = bytes + 5;

                // Picture rows 1 and 2 go out. Top down they land in memory rows 0 and 1. Bottom
                // up, row 1 lands in memory row 3 and row 2 in memory row 2, and the memory before
                // them stays unwritten, as do the five bytes between rows.
                Bytes expected((turned ? 3 : 1) * stride + bytes, GuardedBytes::kUnwritten);
                for (uint32_t k = 0; k < 2; ++k) {
                    uint8_t* row = &expected[(turned ? 3 - k : k) * stride];
                    // Bits of a word that no sample fills, the two lowest and those after the last
                    // sample, must be written as zero and not left alone.
                    std::fill_n(row, bytes, 0);
                    for (size_t i = 0; i < samples; ++i) {
                        const double sample = picture.At(i / c.slots, 1 + k)[ChannelInSlot(10, i % c.slots)];
                        if (!words) WriteComponent(row, i, c.precision, sample);
                        for (size_t b = 0; words && b < 10; ++b)
                            row[kHigh(i, b) / 8] |= (int(sample) >> b & 1) << kHigh(i, b) % 8;
                    }
                    // Swapping comes last because it turns whole units: one component, or one word
                    // for packings 3 and 4.
                    for (size_t at = 0; turned && at < bytes; at += unit) std::reverse(row + at, row + at + unit);
                }
                const GuardedBytes memory(expected.size());
                ASSERT_TRUE(buffer->bExport({c.packing, c.packing ? c.precision : k8Bit, turned, memory.data(),
                                             uint32_t(stride), turned, 0, 10, 1, 2}));
                ASSERT_EQ(memory.Content(), expected);
            }
    });
}

TEST(FastExport, OnePlaneGoesOutAsOneComponentAndOtherRecordsAreRefused) {
    const GuardedBytes memory(2 * 17);
    const Export plain = {.nPacking = 2, .nPrecision = k8Bit, .pvData = memory.data(), .nStride = 17};
    // The pointer to a member lets a record differ from the accepted one in a single field, which
    // ties the refusal to that field.
    const auto with = [&](uint32_t Export::*field, uint32_t value) {
        Export record = plain;
        record.*field = value;
        return record;
    };
    const Fast::Ptr plane = BufferOf(17, 2, k16Bit, 15);
    EXPECT_FALSE(BufferOf(17, 2, k16Bit, 6)->bExport(plain));
    // One pixel of four 16-bit channels takes 8 bytes and fits the stride of 17, so the stride is
    // not what is refused.
    EXPECT_FALSE(BufferOf(1, 2, k16Bit, 1)->bExport(with(&Export::nPacking, 5)));
    EXPECT_FALSE(BufferOf(1, 2, k16Bit, 1)->bExport(with(&Export::nPrecision, 12)));
    EXPECT_FALSE(plane->bExport(with(&Export::nPacking, 1)));
    EXPECT_FALSE(plane->bExport(with(&Export::nFirstRow, 2)));
    EXPECT_FALSE(plane->bExport(with(&Export::nStride, 16)));
    // This has to stand before the export that succeeds, which fills the same memory.
    EXPECT_EQ(memory.Content(), Bytes(2 * 17, GuardedBytes::kUnwritten));

    ASSERT_TRUE(plane->bExport(plain));
    const Picture picture = ReadPicture(*plane);
    // The stride equals the width, so bytes and pixels share an index. Going to 8 bits drops the
    // low byte without rounding: 0x12FF leaves as 0x12.
    for (size_t i = 0; i < memory.size(); ++i) EXPECT_EQ(memory.data()[i], int(picture.pixels[i][0]) >> 8);
}

// ffmpeg

constexpr int kWidth = 48, kHeight = 2;

using Frame = std::unique_ptr<AVFrame, decltype([](AVFrame* frame) { av_frame_free(&frame); })>;

/// Planes of the picture's channels, in that order; with `halfChroma`, of the even pixels only.
Frame FrameOf(const Picture& picture, uint32_t precision, AVPixelFormat format, const std::string& channels,
              bool halfChroma) {
    Frame frame(av_frame_alloc());
    // av_frame_get_buffer sizes the planes from the format, width and height, so these come first.
    frame->format = format;
    frame->width = kWidth;
    frame->height = kHeight;
    av_frame_get_buffer(frame.get(), 0);
    // Each digit is the channel for the next plane: "120" serves ffmpeg's planar RGB, whose planes
    // are green, blue and red. Halving begins with plane 1, where pixel `x` is stored at `x / 2`;
    // no rows are dropped.
    for (size_t p = 0; p < channels.size(); ++p)
        for (int y = 0, step = p && halfChroma ? 2 : 1; y < kHeight; ++y)
            for (int x = 0; x < kWidth; x += step)
                WriteComponent(frame->data[p] + y * frame->linesize[p], x / step, precision,
                               picture.At(x, y)[channels[p] - '0']);
    return frame;
}

Bytes Scaled(const AVFrame& frame, AVPixelFormat format, int stride) {
    // The 64 bytes are spare room behind the last row for swscale's writes, and are cut off again
    // before returning.
    Bytes bytes(stride * kHeight + 64);
    SwsContext* context = sws_getContext(kWidth, kHeight, AVPixelFormat(frame.format), kWidth, kHeight, format,
                                         SWS_POINT, nullptr, nullptr, nullptr);
    uint8_t* const planes[4] = {bytes.data()};
    const int strides[4] = {stride};
    sws_scale(context, frame.data, frame.linesize, 0, kHeight, planes, strides);
    sws_freeContext(context);
    bytes.resize(stride * kHeight);
    return bytes;
}

Bytes Encoded(const AVFrame& frame, const char* encoder) {
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_encoder_by_name(encoder));
    context->width = kWidth;
    context->height = kHeight;
    context->pix_fmt = AVPixelFormat(frame.format);
    context->time_base = {1, 25};
    AVPacket* packet = av_packet_alloc();
    // Each call needs the success of the one before it. One frame goes in and its packet is
    // fetched at once, so only encoders without delay can be used.
    EXPECT_TRUE(avcodec_open2(context, nullptr, nullptr) == 0 && avcodec_send_frame(context, &frame) == 0 &&
                avcodec_receive_packet(context, packet) == 0)
        << encoder;
    const Bytes bytes(packet->data, packet->data + packet->size);
    av_packet_free(&packet);
    avcodec_free_context(&context);
    return bytes;
}

TEST(FastImport, PicturesThatFfmpegPackedComeInAndGoOutAlike) {
    // Marks a case that is imported but not exported again.
    constexpr uint32_t kNone = 9;
    const struct {
        AVPixelFormat planes, packed;
        const char* encoder;
        uint32_t precision, layout, order, packing, stride;
        bool swapped = false;
    } cases[] = {{AV_PIX_FMT_GBRP, AV_PIX_FMT_RGB24, nullptr, k8Bit, 2, 1, 1, 3 * kWidth},
                 {AV_PIX_FMT_GBRAP, AV_PIX_FMT_ARGB, nullptr, k8Bit, 3, 10, 0, 4 * kWidth},
                 {AV_PIX_FMT_GBRP16LE, AV_PIX_FMT_RGB48BE, nullptr, k16Bit, 2, 1, 1, 6 * kWidth, true},
                 {AV_PIX_FMT_GBRAP16LE, AV_PIX_FMT_RGBA64LE, nullptr, k16Bit, 3, 1, 2, 8 * kWidth},
                 {AV_PIX_FMT_YUV422P, AV_PIX_FMT_YUYV422, nullptr, k8Bit, 4, 0, kNone, 2 * kWidth},
                 {AV_PIX_FMT_GBRP10LE, AV_PIX_FMT_NONE, "r10k", k10Bit, 31, 1, 3, 4 * kWidth, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.layout);
        const bool subsampled = c.layout == 4;
        const Fast::Ptr buffer = BufferOf(kWidth, kHeight, c.precision, subsampled ? 4 : 1, 4);
        Picture picture = ReadPicture(*MakeBuffer(kWidth, kHeight, c.precision));
        // The picture is reduced to what the packed format can carry. `i % 2` is the parity of the
        // column because the width is even.
        for (size_t i = 0; i < picture.pixels.size(); ++i) {
            if (c.layout != 3) picture.pixels[i][3] = FullScale(c.precision);
            if (subsampled && i % 2) picture.pixels[i][1] = picture.pixels[i][2] = 0;
        }
        const Frame frame = FrameOf(picture, c.precision, c.planes,
                                    subsampled      ? "012"
                                    : c.layout == 3 ? "1203"
                                                    : "120",
                                    subsampled);
        const Bytes packed = c.encoder ? Encoded(*frame, c.encoder) : Scaled(*frame, c.packed, c.stride);

        Import record = ImportOf(c.layout, packed.data(), c.stride, 0, c.order);
        record.bByteSwapped = c.swapped;
        ASSERT_TRUE(buffer->bImport(record));
        EXPECT_TRUE(Shows(*buffer, picture));
        if (c.packing == kNone) continue;
        const GuardedBytes memory(packed.size());
        // With the order and swapping of the import, the export has to give back ffmpeg's own
        // bytes.
        ASSERT_TRUE(buffer->bExport({c.packing, 0, c.swapped, memory.data(), c.stride, false, 0, c.order}));
        EXPECT_EQ(memory.Content(), packed);
    }
}

TEST(FastImport, StreamsThatFfmpegEncodedUnpackToTheirSamples) {
    const Picture picture = ReadPicture(*MakeBuffer(kWidth, kHeight, k10Bit)).Mapped([](Pixel p) {
        // Digital video reserves the lowest and highest four 10-bit codes, and the v210 encoder
        // clamps to 4 and 1019; samples inside that range pass unchanged.
        for (double& sample : p) sample = std::clamp(sample, 4.0, 1019.0);
        return p;
    });
    // Both hold Cb, Y, Cr, Y.
    const Picture stream = Picture::Of(2 * kWidth, kHeight, [&](uint32_t i, uint32_t y) {
        // Odd entries are luma of pixel `i / 2`, even ones chroma of the even pixel `i / 4 * 2`.
        // Entry 5 is luma of pixel 2, and entry 6 is its Cr.
        return Pixel{i % 2 ? picture.At(i / 2, y)[0] : picture.At(i / 4 * 2, y)[1 + i % 4 / 2]};
    });
    for (const auto& [encoder, layout] : {std::pair{"v210", 34}, {"bitpacked", 14}}) {
        const Bytes packed = Encoded(*FrameOf(picture, k10Bit, AV_PIX_FMT_YUV422P10LE, "012", true), encoder);
        const Fast::Ptr buffer = BufferOf(2 * kWidth, kHeight, k10Bit, 15);
        // The packet sets the stride: 96 samples a row are 32 words or 128 bytes in v210, and 120
        // bytes when packed without gaps.
        ASSERT_TRUE(buffer->bImport(ImportOf(layout, packed.data(), packed.size() / kHeight)));
        EXPECT_TRUE(Shows(*buffer, stream)) << encoder;
    }
}

} // namespace
} // namespace FastImportExportTest

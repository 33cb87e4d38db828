/*
 * Checks picture conversion, copying, alpha changes, mirroring and blending against a slow model
 * of the pixel formats. The model reads samples one at a time into integer codes in the order R,
 * G, B, A, so that AllCodes can compare buffers of unlike layouts. Noise supplies the pictures,
 * RoadBetween predicts which arithmetic a pair of formats gets, and IsRight holds the results to
 * the exactness of that road. Codes of a source have to be read before a conversion that may
 * overwrite it. Several tests keep a second holder of the same pixels to show that a change does
 * not leak into it.
 */
#include "frame_buffers/GxFrameBufferConverter.h"

#include "../support/KernelTesting.h"
#include "frame_buffers/ConverterKernels.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <random>
#include <thread>

namespace ConvertersTest {
using namespace GxFormat;
using namespace test_support;
using namespace Tinctora;

namespace {

using Format = SGxFrameBufferFormat;
using Buffer = CGxComplexFrameBuffer;
using Codes = std::vector<uint32_t>;

// Bits of a colour sample, indexed by nPrecision, so the entries must follow the order of the
// precision constants and cover each value below kPrecisionCount. The two-bit alpha of k10Plus2Bit
// is left to PlaceOf.
constexpr int kBits[] = {8, 10, 10, 16, 16, 32, 32};

// The channel count lies above the low byte of the type, which is why 0x500 claims five channels
// in a test below.
int Channels(const Format& format) { return format.nType >> 8; }
bool IsInteger(const Format& format) { return format.nPrecision != kHalf && format.nPrecision != kFloat; }

/// Where a component lies in its row.
struct Place {
    // Counts bytes from the start of the row to the unit that holds the sample.
    size_t offset;
    // `bytes` is the size of that unit, and `shift` counts from its lowest bit once the byte order
    // has been resolved.
    int bytes, shift, bits;
};

/// `channel` counts R, G, B, A.
Place PlaceOf(const Format& format, size_t x, int channel) {
    const int channels = Channels(format), bits = kBits[format.nPrecision];
    // In BGR order red and blue trade slots, 2 - 0 = 2 and 2 - 2 = 0, while alpha keeps slot 3. A
    // single grey channel has no partner and must stay in slot 0.
    const int slot = format.nChannelOrder == kOrderBGR && channels > 1 && channel < 3 ? 2 - channel : channel;
    const size_t sample = x * channels + slot;
    // A pixel fills one word: slots 0, 1 and 2 start at bits 22, 12 and 2, and alpha takes the two
    // lowest bits.
    if (format.nPrecision == k10Plus2Bit)
        return slot == 3 ? Place{4 * x, 4, 0, 2} : Place{4 * x, 4, 22 - 10 * slot, 10};
    // Samples run on across pixels, three to a word. In RGBA order, green of pixel 1 is sample 5,
    // so it lies in the word at byte 4 with a shift of 22 - 2 * 10 = 2.
    if (format.nPrecision == k10Bit) return {sample / 3 * 4, 4, int(22 - sample % 3 * 10), 10};
    return {sample * bits / 8, bits / 8, 0, bits};
}

uint32_t CodeAt(const Buffer& buffer, size_t x, size_t y, int channel) {
    const Place place = PlaceOf(buffer.GetFormat(), x, channel);
    const uint8_t* bytes = buffer.ppGetRows()[y] + place.offset;
    uint64_t unit = 0;
    // Gathers the unit from its most significant byte down, whichever end of memory that is, so
    // the result does not depend on the byte order of the machine that runs the test.
    for (int i = 0; i < place.bytes; ++i)
        unit = unit << 8 | bytes[buffer.GetFormat().bBigEndian ? i : place.bytes - 1 - i];
    // The mask is built in 64 bits because a sample may have 32, too wide a shift for a 32-bit
    // one.
    return unit >> place.shift & ((1ull << place.bits) - 1);
}

// The channel matters for k10Plus2Bit, where alpha has a full scale of 3 and the colours have
// 1023.
double FullScale(const Format& format, int channel) { return double((1ull << PlaceOf(format, 0, channel).bits) - 1); }

double ValueOf(const Format& format, uint32_t code, int channel) {
    if (format.nPrecision == kFloat) return std::bit_cast<float>(code);
    if (format.nPrecision != kHalf) return code / FullScale(format, channel);
    // Decodes a half by hand. 0x3C00 has exponent 15 and fraction 0, which gives 1024 * 2^15 *
    // 2^-25 = 1. With exponent 0 the implied leading bit is absent and the fraction counts double,
    // in steps of 2^-24. Exponent 31 gets no treatment as infinity or NaN, so callers must stay
    // with finite halves.
    const int exponent = code >> 10 & 31, fraction = code & 1023;
    return (code >> 15 ? -1 : 1) * (exponent ? 1024 + fraction : 2 * fraction) * double(1u << exponent) * 0x1p-25;
}

// Sample i of the result belongs to pixel i / channels and channel i % channels, counted row by
// row. The tests below rely on this to find their way back to a position.
Codes AllCodes(const Buffer& buffer) {
    Codes codes;
    for (uint32_t y = 0; y < buffer.nGetHeight(); ++y)
        for (uint32_t x = 0; x < buffer.nGetWidth(); ++x)
            for (int c = 0; c < Channels(buffer.GetFormat()); ++c) codes.push_back(CodeAt(buffer, x, y, c));
    return codes;
}

/// Integers get any code; halves and floats lie between -0.25 and 1.25.
std::unique_ptr<Buffer> Noise(uint32_t width, uint32_t height, const Format& format, uint32_t seed = 1) {
    auto buffer = Buffer::poCreate(width, height, format);
    const Bytes bytes = RandomBytes(buffer->nGetImageSize(), seed);
    // Random bits are valid codes for integers, but in halves and floats they could be NaN or
    // infinite, so the loop below overwrites those pixels.
    std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t*>(buffer->pvGetWritableData()));
    std::minstd_rand random(seed);
    // The range runs from 0 - 0.25 to 15000 / 10000 - 0.25 = 1.25, so that integer targets have to
    // clamp at both ends.
    const auto any = [&] { return random() % 15001 / 10000.0f - 0.25f; };
    for (uint32_t i = 0; !IsInteger(format) && i < width * height; ++i)
        buffer->SetPixelFloat(i % width, i / width, std::array{any(), any(), any(), any()}.data());
    return buffer;
}

// `bytes` must be no longer than the image of a single pixel in `format`, since they are copied to
// its start in memory order.
std::unique_ptr<Buffer> OnePixel(const Format& format, const Bytes& bytes) {
    auto buffer = Buffer::poCreate(1, 1, format);
    std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t*>(buffer->pvGetWritableData()));
    return buffer;
}

std::string History(const CGxFrameBuffer& buffer) {
    CGxString text;
    buffer.oPipelinePath.GetDescription(text);
    return text.pcGetText();
}

std::string Describe(const Format& f) {
    return std::to_string(Channels(f)) + " x precision " + std::to_string(f.nPrecision) +
           (f.nChannelOrder ? " RGB" : " BGR") + (f.bBigEndian ? " big-endian" : "");
}

// Bit 0 of `i` picks the channel order and bit 1 the byte order. All four layouts are kept even
// where two describe the same pixels, as for grey in 8 bits, because a converter may still choose
// different paths for them.
std::vector<Format> AllFormats() {
    std::vector<Format> formats;
    for (const uint32_t type : {kIntensity, kRGB, kRGBA})
        for (uint32_t precision = 0; precision < kPrecisionCount; ++precision)
            for (int i = 0; i < 4; ++i) formats.emplace_back(type, precision, i & 1, i & 2);
    return formats;
}

// The kinds of arithmetic, told apart by what they do to a sample: Codes keeps it, HighBits drops
// its low bits, Table and Rounded go to the nearest code, and Floats may truncate.
enum class Road { Codes, HighBits, Table, Rounded, Floats };

// Rounds the width up to whole groups of four pixels, 17 to 20, because the line must have space
// for the last group too. A low bit set in either the address or the stride survives the OR, so
// one test proves both to be multiples of 16.
bool HasRoomForGroups(const Buffer& buffer) {
    const uint32_t stride = buffer.nGetLineStride(), pixels = (buffer.nGetWidth() + 3) / 4 * 4;
    return (reinterpret_cast<uintptr_t>(buffer.pvGetData()) | stride) % 16 == 0 &&
           stride >= buffer.GetFormat().nGetRowBytes(pixels);
}

// The order of the tests matters, as each assumes that the earlier ones did not apply. Buffers are
// taken instead of formats because the address and stride of the actual memory decide the last
// case, so the target must exist already.
Road RoadBetween(const Buffer& source, const Buffer& target) {
    const Format &s = source.GetFormat(), &t = target.GetFormat();
    const int from = kBits[s.nPrecision], to = kBits[t.nPrecision];
    const bool exchanged = s.nChannelOrder != t.nChannelOrder, colour = Channels(s) > 1;
    // A difference in byte order alone still counts as Codes, because CodeAt undoes it. For grey
    // the channel order is ignored.
    if (s.nPrecision == t.nPrecision) return s.nType == t.nType && !(exchanged && colour) ? Road::Codes : Road::Rounded;
    if (to == 8 && s.nPrecision == k16Bit && !s.bBigEndian && Channels(t) != 3) return Road::HighBits;
    if (to == 8 && from == 10 && (Channels(s) == 3 || (s.nPrecision == k10Plus2Bit && Channels(t) == 3)))
        return Road::HighBits;
    // The sum is 20 only between the two ten-bit formats, as equal precisions have returned above.
    if (colour && from < 32 && !(from == 16 && s.bBigEndian) && t.nPrecision != k10Plus2Bit && from + to != 20)
        return Road::Table;

    // Only at 8 bits does it show whether the optimized converter ran.
    const bool isOptimized = s.nPrecision == kFloat && Channels(s) == 4 && !s.bBigEndian && to == 8 &&
                             HasRoomForGroups(source) && HasRoomForGroups(target);
    return isOptimized ? Road::Rounded : Road::Floats;
}

// `code` has no meaning where the source lacks the channel; such an alpha is expected to be
// opaque.
bool IsRight(Road road, const Format& s, const Format& t, int channel, uint32_t code, uint32_t result) {
    const bool isMissing = channel >= Channels(s);
    if (road == Road::Codes) return result == code;
    // Ten bits lose two, so 1023 becomes 255. RoadBetween does not send the two-bit alpha this
    // way, so the shift meets full samples only.
    if (road == Road::HighBits) return result == (isMissing ? 255 : code >> (kBits[s.nPrecision] - 8));

    double value = isMissing ? 1 : ValueOf(s, code, channel);
    // The partial alphas 1/3 and 2/3 both come out of a table as 512 / 1023, so in 8 bits both
    // turn into 128, which is 127.6 rounded.
    if (road == Road::Table && s.nPrecision == k10Plus2Bit && channel == 3 && value > 0 && value < 1)
        value = 512 / 1023.0;
    // Floating targets keep values outside 0 to 1, so the clamp is for integers alone.
    if (IsInteger(t)) value = std::clamp(value, 0.0, 1.0);
    // The weights of the luma add up to a little less than 1.
    if (Channels(t) == 1 && (t.nPrecision != kFloat || t.bBigEndian)) value *= 0.9999;

    // A half has 11 significant bits, so rounding may cost 2^-11, or 4.88e-4, of the value. The
    // absolute 3e-8 covers half a step of the smallest halves, 2^-25, where a relative bound would
    // shrink to nothing.
    if (!IsInteger(t))
        return std::abs(ValueOf(t, result, channel) - value) <=
               std::abs(value) * (t.nPrecision == kHalf ? 4.9e-4 : 3e-7) + 3e-8;
    const double scale = FullScale(t, channel);
    // Truncation moves the middle of the accepted range down by half a code: 0.5 * 255 = 127.5
    // allows 127 give or take 0.5, so 127 passes and 128 does not. The limit of 255 includes the
    // two-bit alpha, whose scale is 3.
    const bool truncates = road == Road::Floats && scale <= 255 && Channels(t) > 1;
    // The relative part counts at 32 bits, where it allows about 1288 codes for work in floats but
    // only 1.3 for a table. At 8 bits it is far below one code.
    return std::abs(result - (value * scale - (truncates ? 0.5 : 0))) <=
           0.5 + scale * (road == Road::Table ? 3e-10 : 3e-7);
}

// Of `source` only the format is used; its samples come in `codes`, so they can be read before the
// pixels change. A failure returns from this function alone, which is why callers ask
// HasFailure().
void ExpectConverted(const Buffer& source, const Codes& codes, const Buffer& target, Road road) {
    const Format &s = source.GetFormat(), &t = target.GetFormat();
    const Codes results = AllCodes(target);
    // Compares numbers of pixels, since the two sides may differ in channels.
    ASSERT_EQ(results.size() / Channels(t), codes.size() / Channels(s));
    for (size_t i = 0; i < results.size(); ++i) {
        const int channel = i % Channels(t);
        // From RGBA to RGB, result 4 is channel 1 of pixel 1 and is compared with codes[1 * 4 +
        // 1].
        const uint32_t code = channel < Channels(s) ? codes[i / Channels(t) * Channels(s) + channel] : 0;
        if (!IsRight(road, s, t, channel, code, results[i]))
            FAIL() << Describe(s) << " to " << Describe(t) << ", sample " << i << ": " << code << " became "
                   << results[i];
    }
}

struct Shape {
    uint32_t width, height;
    bool sourceTopFirst, targetTopFirst;
    // Zero leaves the length of a line to the format; another value is imposed on source and
    // target alike.
    uint32_t stride;
    // Makes the picture larger by two rows and two columns and converts a part inside it.
    bool cropped;
};

class EveryPair : public testing::TestWithParam<Shape> {};

// Converts one source twice for each pair of formats, into a new picture and in place in a buffer
// copied from the source. Both ways must refuse to go between grey and colour, and the picture
// that was cropped must keep its pixels through all of it.
TEST_P(EveryPair, EqualsASlowConverterAsACopyAndInPlace) {
    const Shape shape = GetParam();
    for (Format from : AllFormats()) {
        from.bTopToBottom = shape.sourceTopFirst;
        from.nLineStride = shape.stride;
        // Sample streams are cropped from column 0, so both of their spare columns lie on the
        // right.
        const int32_t margin = shape.cropped, left = from.bIsSampleStream() ? 0 : margin;
        const auto whole = Noise(shape.width + 2 * margin, shape.height + 2 * margin, from);
        const Codes wholeCodes = AllCodes(*whole);
        Buffer source(*whole);
        ASSERT_TRUE(source.bCrop({left, margin, left + int32_t(shape.width), margin + int32_t(shape.height)}));
        const Codes codes = AllCodes(source);

        for (Format to : AllFormats()) {
            to.bTopToBottom = shape.targetTopFirst;
            to.nLineStride = shape.stride;
            const bool isPossible = (from.nType == kIntensity) == (to.nType == kIntensity);
            const auto copy = source.poCreateConvertedCopy(to);
            Buffer changed(source);
            ASSERT_EQ(copy != nullptr, isPossible);
            ASSERT_EQ(changed.bConvertInPlace(to), isPossible);
            if (!isPossible) continue;

            const bool isDirect =
                RoadBetween(source, *copy) == Road::Codes || (from.nPrecision == k8Bit && to.nPrecision == k8Bit);
            ASSERT_EQ(CGxFallbackFrameBufferConverter().bHasDirectPath(from, to), isDirect);
            ASSERT_TRUE(Format::bFormatsMatch(copy->GetFormat(), to) && Format::bFormatsMatch(changed.GetFormat(), to));
            ExpectConverted(source, codes, *copy, RoadBetween(source, *copy));
            // The road is worked out anew, because the memory of `changed` may have another
            // alignment or stride than that of `copy`.
            ExpectConverted(source, codes, changed, RoadBetween(source, changed));
            if (HasFailure()) return;
        }
        ASSERT_EQ(AllCodes(*whole), wholeCodes) << "the other holder's pixels changed";
    }
}

// Widths such as 1, 17 and 129 end in an incomplete group of pixels. The stride of 2176 has space
// for 129 pixels of the widest format, 129 * 16 = 2064 bytes.
INSTANTIATE_TEST_SUITE_P(Converters, EveryPair,
                         testing::Values(Shape{1, 3, true, true, 0, false}, Shape{17, 3, false, false, 0, true},
                                         Shape{17, 3, true, false, 0, false},
                                         // One stride for all: pixels also grow in place.
                                         Shape{129, 2, false, false, 2176, false},
                                         // More than one piece.
                                         Shape{388, 1, true, true, 0, false}));

/// A picture like `whole` in memory that is not the engine's.
Buffer PictureIn(Bytes& memory, const Buffer& whole) {
    // The picture works on the bytes of the vector itself, so `memory` must outlive it and must
    // not be resized meanwhile.
    const auto borrowed = CGxRef<CGxSharedBuffer>::Adopt(new CGxSharedBuffer(memory.data(), memory.size(), 0));
    return Buffer(borrowed.poGet(), whole.nGetWidth(), whole.nGetHeight(), whole.GetFormat(), 0);
}

// Converts a crop of borrowed memory in place, then reads the whole memory in its old format.
// Samples outside the crop must be as before; those inside may now be in another format and are
// left out of this comparison.
TEST(Converters, ChangeNothingAroundAPartOfTheCallersMemory) {
    for (const Format& from : AllFormats()) {
        const auto whole = Noise(21, 4, from);
        const auto* const start = static_cast<const uint8_t*>(whole->pvGetData());
        const int32_t left = from.bIsSampleStream() ? 0 : 2;
        const CGxRect part = {left, 1, left + 16, 3};
        const auto expectOnlyPartChanged = [&](Bytes& memory) {
            const Codes before = AllCodes(*whole), after = AllCodes(PictureIn(memory, *whole));
            for (size_t i = 0; i < before.size(); ++i) {
                // A crop counts rows from the bottom, where this picture's memory starts.
                const int32_t x = i / Channels(from) % 21, y = 3 - i / Channels(from) / 21;
                const bool isInside = x >= part.left && x < part.right && y >= part.top && y < part.bottom;
                ASSERT_TRUE(isInside || after[i] == before[i]) << Describe(from) << ", " << x << ", " << y;
            }
        };
        const auto crop = [&](Buffer& buffer) { ASSERT_TRUE(buffer.bCrop(part)); };

        for (Format to : AllFormats()) {
            if ((from.nType == kIntensity) != (to.nType == kIntensity)) continue;
            for (const uint32_t stride : {0u, whole->nGetLineStride()}) {
                to.nLineStride = stride;
                // `same` is a twin that stays unconverted, because the source samples are still
                // needed after `memory` has been overwritten.
                Bytes memory(start, start + whole->nGetImageSize()), same = memory;
                Buffer changed = PictureIn(memory, *whole), source = PictureIn(same, *whole);
                crop(changed);
                crop(source);
                ASSERT_TRUE(changed.bConvertInPlace(to));
                ExpectConverted(source, AllCodes(source), changed, RoadBetween(source, changed));
                expectOnlyPartChanged(memory);
                if (HasFailure()) return;
            }
        }
        Bytes memory(start, start + whole->nGetImageSize());
        Buffer stripped = PictureIn(memory, *whole);
        crop(stripped);
        stripped.StripAlpha();
        expectOnlyPartChanged(memory);
        if (HasFailure()) return;
    }
}

// Pins exact codes where the tolerances of IsRight would accept a neighbour, and for infinities
// and NaN, which Noise does not make.
TEST(Converters, SpecialValuesTakeTheirRoads) {
    struct Case {
        Format from, to;
        Bytes pixels;
        Codes expected;
    };
    const Format floats(kRGBA, kFloat, kOrderRGB), bytes(kRGBA, k8Bit, kOrderRGB);
    const Bytes floatPixel = BytesOf<float>({0.5f, 1.5f, -0.25f, NAN});
    // The half of 255 is 127.5: the first pair of float formats truncates it to 127, while the
    // second, whose 64 and 16 have room for four pixels, rounds it to 128. Likewise 200 in 16 bits
    // loses its low byte and becomes 0, but with the odd 5 in the target's format it is scaled,
    // 200 / 257 = 0.78, and becomes 1.
    const Case cases[] = {
        {{kRGBA, kHalf, kOrderRGB}, bytes, BytesOf<uint16_t>({0x3C00, 0xFC00, 0xBC00, 0x7E00}), {255, 255, 0, 255}},
        {floats, bytes, floatPixel, {127, 255, 0, 0}},
        {{kRGBA, kFloat, kOrderRGB, false, false, 0, 64},
         {kRGBA, k8Bit, kOrderRGB, false, false, 0, 16},
         floatPixel,
         {128, 255, 0, 0}},
        {{kRGB, k16Bit, kOrderRGB}, bytes, BytesOf<uint16_t>({200, 65279, 65280}), {0, 254, 255, 255}},
        {{kRGB, k16Bit, kOrderRGB},
         {kRGBA, k8Bit, kOrderRGB, false, false, 0, 5},
         BytesOf<uint16_t>({200, 65279, 65280}),
         {1, 254, 254, 255}},
        {bytes, {kRGB, k32Bit, kOrderRGB}, {0, 255, 255, 0}, {0, 4294967294, 4294967294}},
    };
    for (const Case& c : cases)
        EXPECT_EQ(AllCodes(*OnePixel(c.from, c.pixels)->poCreateConvertedCopy(c.to)), c.expected);
}

// Lines start with 100 * 4 = 400 bytes. Ten-bit RGB packs three samples into a word and needs 400
// again, so it stays, whereas 16-bit RGB needs 600 and moves. The last format needs no more space
// than before and moves all the same.
TEST(Converters, InPlaceKeepsTheMemoryUnlessLinesGrowOrShrinkMuch) {
    const std::pair<Format, bool> cases[] = {{{kRGB, k10Bit, kOrderBGR}, true},
                                             {{kRGB, k8Bit, kOrderRGB, false, false, 0, 308}, true},
                                             {{kRGB, k8Bit, kOrderRGB}, false},
                                             {{kRGB, k16Bit, kOrderRGB}, false},
                                             {{kRGBA, k8Bit, kOrderRGB, false, true}, false}};
    for (const auto& [format, stays] : cases) {
        const auto picture = Noise(100, 5, {kRGBA, k8Bit, kOrderRGB});
        // Converted apart first, since the conversion in place replaces the samples of `picture`.
        const Codes expected = AllCodes(*picture->poCreateConvertedCopy(format));
        const void* const memory = picture->pvGetData();
        picture->oRenderSize.nWidth = 7;
        ASSERT_TRUE(picture->bConvertInPlace(format));
        EXPECT_EQ(picture->pvGetData() == memory, stays);
        EXPECT_EQ(AllCodes(*picture), expected);
        EXPECT_EQ(picture->oRenderSize.nWidth, 7u);
        EXPECT_NE(History(*picture).find(stays ? "In-place conversion" : "(in-place failed)"), std::string::npos);
    }
}

TEST(Converters, RefuseWhatTheyCannotRead) {
    const auto picture = Noise(4, 2, {kRGBA, k8Bit, kOrderRGB});
    EXPECT_FALSE(picture->poCreateConvertedCopy({0x500, k8Bit, kOrderRGB}));
    // kPrecisionCount is one past the last valid precision.
    EXPECT_FALSE(picture->bConvertInPlace({kRGBA, kPrecisionCount, kOrderRGB, false, false, 0, 16}));
    EXPECT_FALSE(CGxDefaultChannelConverter().bConvert(*picture, *Noise(4, 2, {kRGB, k10Plus2Bit, kOrderRGB})));
}

// The variant that pfnChoose() returns serves as the reference, so this proves agreement among
// variants; whether their output is right is a matter for the tests of whole conversions.
TEST(Converters, EveryVariantOfTheirKernelsGivesTheSameBytes) {
    const auto expectSame = [](const auto& family, size_t fromBytes, size_t toBytes, auto call) {
        // Covers no units, a single one, a few, and 67 = 4 * 16 + 3, which leaves a rest after
        // full groups.
        for (const size_t count : {0, 1, 7, 67}) {
            const auto run = [&](auto kernel) {
                const GuardedBytes from(RandomBytes(count * fromBytes)), to(count * toBytes);
                call(kernel, reinterpret_cast<uint16_t*>(to.data()), reinterpret_cast<uint16_t*>(from.data()), count);
                return to.Content();
            };
            ForEachVariant(family, [&](auto kernel) { EXPECT_EQ(run(kernel), run(family.pfnChoose())); });
        }
    };
    const auto plainly = [](auto kernel, auto to, auto from, size_t n) { kernel(to, from, n); };
    const auto flagged = [](auto kernel, auto to, auto from, size_t n) { kernel(to, from, n, true); };
    expectSame(GxWordsToCodesKernel, 4, 8, flagged);
    expectSame(GxWordsToPixelsKernel, 4, 4, flagged);
    // A unit is six bytes, three 16-bit codes, which go into one 4-byte word. This kernel counts
    // codes, hence 3 * n.
    expectSame(GxCodesToWordsKernel, 6, 4, [](auto kernel, auto to, auto from, size_t n) { kernel(to, from, 3 * n); });
    expectSame(GxRoundTo8BitsKernel, 4, 1, plainly);
    expectSame(GxRoundTo10BitsKernel, 4, 2, plainly);
}

TEST(ConvertersThreads, BuildTheirTablesAtOnce) {
    const auto picture = Noise(9, 3, {kRGBA, k16Bit, kOrderRGB});
    std::unique_ptr<Buffer> copies[4];
    {
        // The threads join where this block ends, so the copies are complete before they are
        // checked. Each thread writes a slot of its own.
        std::vector<std::jthread> threads;
        for (auto& copy : copies)
            threads.emplace_back([&] { copy = picture->poCreateConvertedCopy({kRGB, kHalf, kOrderBGR}); });
    }
    for (const auto& copy : copies) ExpectConverted(*picture, AllCodes(*picture), *copy, Road::Table);
}

TEST(CopyTo, SharesOwnedPixelsAndFillsTheCallersMemory) {
    const Format format(kRGB, k8Bit, kOrderRGB, false, true);
    const auto picture = Noise(5, 3, format);
    picture->oColorInfo.bCameraLog = true;

    const auto sharing = Noise(5, 3, format, 2);
    ASSERT_TRUE(picture->bCopyTo(sharing.get()));
    EXPECT_EQ(sharing->pvGetData(), picture->pvGetData());
    EXPECT_TRUE(sharing->oColorInfo.bCameraLog);

    // Three lines of 15 bytes at a stride of 16, the last without its padding. Byte 15 is
    // therefore the padding of the first line and must stay unwritten.
    const GuardedBytes memory(2 * 16 + 15);
    // The second order forces the samples to be rearranged, yet the expected codes are the same,
    // because AllCodes reads R, G, B from either layout.
    for (const uint32_t order : {kOrderRGB, kOrderBGR}) {
        Buffer callers(CGxRef<CGxSharedBuffer>::Adopt(new CGxSharedBuffer(memory.data(), memory.size(), 0)).poGet(), 5,
                       3, {kRGB, k8Bit, order, false, true}, 0);
        ASSERT_TRUE(picture->bCopyTo(&callers));
        EXPECT_EQ(callers.pvGetData(), memory.data());
        EXPECT_EQ(AllCodes(callers), AllCodes(*picture));
        EXPECT_EQ(memory.data()[15], GuardedBytes::kUnwritten);
    }
}

// All these buffers start as holders of the same pixels, and the two crops are halves of one
// image, so writing to a target without giving it pixels of its own would show in `whole`.
TEST(CopyTo, LeavesOtherHoldersOfTheTargetAlone) {
    const auto whole = Noise(4, 4, {kRGBA, k16Bit, kOrderRGB});
    const Codes before = AllCodes(*whole);
    Buffer upper(*whole), lower(*whole), converted(*whole);
    upper.bCrop({0, 0, 4, 2});
    lower.bCrop({0, 2, 4, 4});
    ASSERT_TRUE(upper.bCopyTo(&lower));
    EXPECT_EQ(AllCodes(lower), AllCodes(upper));
    ASSERT_TRUE(Noise(4, 4, {kRGB, kFloat, kOrderBGR})->bCopyTo(&converted));
    EXPECT_EQ(AllCodes(*whole), before);
}

TEST(CopyTo, GivesEmptyTargetsItsSizeAndRefusesOthers) {
    const auto picture = Noise(5, 3, {kRGB, k16Bit, kOrderRGB});
    Buffer empty;
    CGxSimpleFrameBuffer emptySimple;
    const auto simple = CGxSimpleFrameBuffer::poCreate(5, 3, 3, true);
    for (CGxFrameBuffer* target : std::initializer_list<CGxFrameBuffer*>{&empty, &emptySimple, simple.get()}) {
        ASSERT_TRUE(picture->bCopyTo(target));
        auto* const canvas = poGxCast<CGxSimpleFrameBuffer>(target);
        // Road::Table also fits a copy that kept its 16 bits, since equal codes leave an error of
        // zero.
        ExpectConverted(*picture, AllCodes(*picture), canvas ? Buffer(*canvas) : Buffer(empty), Road::Table);
    }

    // The first target differs in height, the second in being grey; a refusal must leave their
    // pixels alone.
    for (const auto& target : {Noise(5, 4, picture->GetFormat()), Noise(5, 3, {kIntensity, k16Bit, kOrderRGB})}) {
        const Codes before = AllCodes(*target);
        EXPECT_FALSE(picture->bCopyTo(target.get()));
        EXPECT_EQ(AllCodes(*target), before);
    }
    EXPECT_FALSE(picture->bCopyTo(nullptr));
}

TEST(WholePictures, LoseAndGainAlphaAndAreMirrored) {
    // An alpha of 0.25 in each precision, truncated: 255 / 4 = 63.75 gives 63 and 65535 / 4 gives
    // 16383, while 0x3400 is the half 0.25. The zero is the entry of k10Plus2Bit, which the
    // condition below passes over.
    constexpr uint32_t kQuarter[] = {63, 255, 0, 16383, 0x3400};
    for (const Format& format : AllFormats()) {
        for (const uint32_t width : {3, 401}) {
            SCOPED_TRACE(Describe(format) + ", width " + std::to_string(width));
            const auto original = Noise(width, 3, format);
            const Codes before = AllCodes(*original);
            const size_t channels = Channels(format);
            Buffer stripped(*original), widened(*original), mirrored(*original);
            Codes colours, withAlpha, reversed;
            for (size_t i = 0; i < before.size(); ++i) {
                const size_t pixel = i / channels, x = pixel % width;
                // In k10Plus2Bit alpha shares the word of its pixel and is expected to survive
                // StripAlpha.
                if (i % channels < 3 || format.nPrecision == k10Plus2Bit) colours.push_back(before[i]);
                withAlpha.push_back(before[i]);
                if (channels == 3 && i % 3 == 2 && format.nPrecision <= kHalf && format.nPrecision != k10Plus2Bit)
                    withAlpha.push_back(kQuarter[format.nPrecision]);
                // Here pixel - x is the first pixel of the row. In a width of 3, pixel 3 takes its
                // samples from 3 + 3 - 1 - 0 = 5.
                reversed.push_back(before[(pixel - x + width - 1 - x) * channels + i % channels]);
            }

            stripped.StripAlpha();
            EXPECT_EQ(AllCodes(stripped), colours);
            // True also for pictures that had four channels already. Grey pictures, and RGB in
            // formats that gain no alpha, yield false and stay as they were.
            EXPECT_EQ(widened.bAddAlpha(0.25f), withAlpha.size() == 4 * 3 * width);
            EXPECT_EQ(AllCodes(widened), withAlpha);
            EXPECT_EQ(mirrored.bMirrorHorizontally(), !format.bIsSampleStream());
            EXPECT_EQ(AllCodes(mirrored), format.bIsSampleStream() ? before : reversed);
            ASSERT_EQ(AllCodes(*original), before);
        }
    }
}

// `at` is the place in `below` where the first pixel of `above` goes. To blend a picture over
// itself, `blended` is passed as source and target at once, while the expected values are read
// from `below`.
void ExpectBlended(const Buffer& below, const Buffer& above, GxPoint at, const CGxRect& clip, float opacity) {
    const Format &t = below.GetFormat(), &s = above.GetFormat();
    Buffer blended(below);
    blended.BlendFrom(&above == &below ? blended : above, at, &clip, opacity, 0);
    for (int64_t i = 0; i < below.nGetWidth() * below.nGetHeight() * Channels(t); ++i) {
        const int64_t c = i % Channels(t), x = i / Channels(t) % below.nGetWidth(),
                      y = i / Channels(t) / below.nGetWidth();
        // These need 64 bits: with a position of INT32_MIN, column 0 gives 2147483648, which does
        // not fit in 32.
        const int64_t sx = x - at[0], sy = y - at[1];
        const uint32_t old = CodeAt(below, x, y, c), result = CodeAt(blended, x, y, c);
        if (x < clip.left || x >= clip.right || y < clip.top || y >= clip.bottom || sx < 0 || sy < 0 ||
            sx >= above.nGetWidth() || sy >= above.nGetHeight()) {
            ASSERT_EQ(result, old) << x << ", " << y;
            continue;
        }
        // Opacity alone weighs the samples. The alpha of the source is blended like a colour, and
        // one that is missing counts as 1.
        const double over = c < Channels(s) ? ValueOf(s, CodeAt(above, sx, sy, c), c) : 1, under = ValueOf(t, old, c);
        // Between 8-bit formats the weight is a whole number of 256ths: 0.3 becomes 76. Going from
        // 100 to 200 adds 29, as 100 * 76 / 256 = 29.7, but from 200 to 100 takes away 30, because
        // floor rounds down.
        if (s.nPrecision == k8Bit && t.nPrecision == k8Bit)
            ASSERT_EQ(result, old + std::floor((std::round(over * 255) - old) * int(opacity * 256) / 256));
        else
            ASSERT_NEAR(ValueOf(t, result, c), under + (over - under) * opacity, IsInteger(t) ? 1e-3 : 1e-6);
    }
}

TEST(WholePictures, BlendInsideTheirClip) {
    const Format rgb(kRGB, k8Bit, kOrderRGB), rgba(kRGBA, k8Bit, kOrderRGB), stream(kRGBA, k10Bit, kOrderBGR);
    const std::pair<Format, Format> pairs[] = {
        {rgba, rgba}, {rgb, rgba}, {rgba, rgb}, {stream, stream}, {{kRGBA, kFloat, kOrderBGR, false, true}, rgb}};
    constexpr CGxRect kEverything{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
    // The upper picture is 5 by 4 on one of 9 by 6. It hangs over a corner, meets a clip that
    // reaches past the edge, falls outside its clip, or lies so far off that its position plus its
    // size would overflow 32 bits.
    const std::pair<GxPoint, CGxRect> places[] = {{{-2, -1}, kEverything},
                                                  {{4, 3}, {5, -9, 8, 5}},
                                                  {{7, 4}, kEverything},
                                                  {{0, 0}, {20, 0, 30, 5}},
                                                  {{INT32_MAX, INT32_MAX}, kEverything},
                                                  {{INT32_MIN, 0}, kEverything}};
    for (const auto& [target, source] : pairs) {
        SCOPED_TRACE(Describe(source) + " over " + Describe(target));
        const auto below = Noise(9, 6, target), above = Noise(5, 4, source, 2);
        for (const auto& [at, clip] : places)
            for (const float opacity : {0.3f, 1.0f}) ExpectBlended(*below, *above, at, clip, opacity);
        ExpectBlended(*below, *below, {1, 1}, kEverything, 0.5f);

        Buffer skipped(*below);
        // With 1 as the last argument, where ExpectBlended passes 0, nothing may be drawn.
        skipped.BlendFrom(*above, {0, 0}, nullptr, 1, 1);
        EXPECT_EQ(AllCodes(skipped), AllCodes(*below));
    }
}

} // namespace
} // namespace ConvertersTest

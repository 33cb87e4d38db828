/*
 * Tests the frame buffer whose copies share pixel memory, and the pixel format that describes this
 * memory. Pictures are filled with bytes that count up, so an expected value such as 16 tells
 * which pixel it came from; FirstBytes and History then reduce a buffer to its pixels and to the
 * steps recorded on it. Later tests lay a buffer over the bytes of a RowModel, which works out
 * samples bit by bit, and compare float reads and writes with it. The last test drives the sample
 * kernels directly, over all 16-bit codes.
 */
#include "frame_buffers/GxComplexFrameBuffer.h"

#include "../support/KernelTesting.h"
#include "frame_buffers/FloatSampleKernels.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "services/GxAlignedAlloc.h"
#include "services/GxHalf.h"
#include "services/GxValue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <thread>

namespace GxComplexFrameBufferTest {
using namespace GxFormat;
using test_support::Bytes;
using Tinctora::CGxComplexFrameBuffer;
using Tinctora::CGxSharedBuffer;

namespace {

using Memory = Tinctora::CGxRef<CGxSharedBuffer>;

constexpr SGxFrameBufferFormat kRGBA8(kRGBA, k8Bit, kOrderRGB, false, true);

// The shared buffer points into the caller's bytes and does not copy them, so they must outlive
// whatever is built on it.
Memory Over(Bytes& bytes) { return Memory::Adopt(new CGxSharedBuffer(bytes.data(), bytes.size(), 0)); }

Bytes Counting(size_t count) {
    Bytes bytes(count);
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

/// RGBA of 8 bits, top row first, whose bytes count up.
std::unique_ptr<CGxComplexFrameBuffer> CountingPicture(uint32_t width, uint32_t height) {
    // Pixel n starts with byte 4 * n: in a picture 3 pixels wide, x = 1, y = 1 is pixel 4 and
    // begins with 16.
    auto picture = CGxComplexFrameBuffer::poCreate(width, height, kRGBA8);
    std::memcpy(picture->pvGetWritableData(), Counting(4 * width * height).data(), 4 * width * height);
    return picture;
}

/// The first byte of every pixel, from the top.
Bytes FirstBytes(const CGxFrameBuffer& picture) {
    Bytes bytes;
    for (uint32_t y = 0; y < picture.nGetHeight(); ++y)
        for (uint32_t x = 0; x < picture.nGetWidth(); ++x)
            bytes.push_back(picture.ppGetRows()[y][x * picture.nGetBytesPerPixel()]);
    return bytes;
}

/// Without the steps that tell a format.
std::string History(const CGxFrameBuffer& buffer) {
    std::string history;
    for (const CGxPipelineStep* step : buffer.oPipelinePath) {
        CGxString text;
        step->AppendDescription(text);
        history += step->bIsA<Tinctora::CGxFrameBufferFormatStep>() ? "F" : text.pcGetText();
        history += '|';
    }
    return history;
}

TEST(FrameBufferFormat, KnowsItsSizes) {
    // Lines are padded to 4 bytes, so 5 RGB pixels of 8 bits take 16 bytes, not 15. Samples of 10
    // bits go three to a 32-bit word: 4 RGBA pixels are 16 samples in 6 words, or 24 bytes, and
    // the size of one such pixel is given as 0. The working stride rounds up to 64 bytes, 300 to
    // 320, but is 0 for the packed and the 32-bit integer formats.
    const struct {
        uint32_t type, precision, width, bytesPerPixel, lineSize, workingStride;
    } kCases[] = {{kRGB, k8Bit, 5, 3, 16, 64},          {kRGB, k8Bit, 100, 3, 300, 320},
                  {kRGBA, k10Bit, 4, 0, 24, 0},         {kRGB, k10Bit, 4, 4, 16, 0},
                  {kIntensity, k10Bit, 4, 0, 8, 0},     {kRGBA, k10Plus2Bit, 3, 4, 12, 0},
                  {kIntensity, k16Bit, 33, 2, 68, 128}, {kRGB, kHalf, 1, 6, 8, 64},
                  {kRGB, k32Bit, 2, 12, 24, 0},         {kRGBA, kFloat, 100, 16, 1600, 1664}};
    for (const auto& c : kCases) {
        SGxFrameBufferFormat format(c.type, c.precision, kOrderRGB);
        EXPECT_EQ(format.nGetBytesPerPixel(), c.bytesPerPixel);
        EXPECT_EQ(format.nGetLineSize(c.width), c.lineSize);
        format.SetLineStrideForWidth(c.width);
        EXPECT_EQ(format.nLineStride, c.workingStride);
        EXPECT_EQ(format.nGetLineSize(c.width), std::max(c.lineSize, c.workingStride));
    }
}

TEST(FrameBufferFormat, MatchesWhatLiesAlike) {
    // Byte order is ignored for 8 bits and channel order for intensities, where they change
    // nothing, and the buffer size of 999 does not count either. Row direction and line stride do
    // count, even if all else is equal.
    const struct {
        SGxFrameBufferFormat a, b;
        bool match;
    } kCases[] = {{{kRGB, k8Bit, 1, true}, {kRGB, k8Bit, 1, false, false, 999}, true},
                  {{kRGB, k16Bit, 1, true}, {kRGB, k16Bit, 1}, false},
                  {{kIntensity, kHalf, 0}, {kIntensity, kHalf, 1}, true},
                  {{kRGB, kHalf, 0}, {kRGB, kHalf, 1}, false},
                  {{kRGB, kHalf, 1}, {kRGB, k16Bit, 1}, false},
                  {{kRGB, k8Bit, 1}, {kRGBA, k8Bit, 1}, false},
                  {{kRGB, k8Bit, 1, false, true}, {kRGB, k8Bit, 1}, false},
                  {{kRGB, k8Bit, 1, false, false, 0, 64}, {kRGB, k8Bit, 1}, false}};
    for (const auto& c : kCases) EXPECT_EQ(SGxFrameBufferFormat::bFormatsMatch(c.a, c.b), c.match) << &c - kCases;
}

TEST(FrameBufferFormat, NamesItsOpenGLTexture) {
    // An expected first value of 0 stands for a refusal, after which the three outputs must still
    // be 0. Without the first ability RGBA floats still get a texture; without the second, half
    // RGB gets none while intensities do.
    const struct {
        SGxFrameBufferFormat format;
        SGxGLAbilities abilities;
        std::array<uint32_t, 3> expected;
    } kCases[] = {{{kRGBA, kFloat, kOrderRGB}, {true, true}, {0x8814, 0x1908, 0x1406}},
                  {{kRGBA, kFloat, kOrderBGR}, {false, true}, {0x8058, 0x80E1, 0x1406}},
                  {{kRGB, kHalf, kOrderBGR}, {true, true}, {0x881B, 0x80E0, 0x140B}},
                  {{kRGB, k8Bit, kOrderRGB}, {true, true}, {0x8051, 0x1907, 0x1401}},
                  {{kIntensity, k16Bit, kOrderNone}, {true, false}, {0x881D, 0x1909, 0x1403}},
                  {{kIntensity, k32Bit, kOrderBGR}, {true, false}, {0x8817, 0x1909, 0x1405}},
                  {{kRGB, kHalf, kOrderRGB}, {true, false}, {}},
                  {{kRGB, k10Bit, kOrderRGB}, {true, true}, {}},
                  {{kRGB, k16Bit, kOrderRGB, true}, {true, true}, {}},
                  {{0x200, k8Bit, kOrderRGB}, {true, true}, {}}};
    for (const auto& c : kCases) {
        std::array<uint32_t, 3> got = {};
        EXPECT_EQ(bGxGetGLTextureFormat(c.format, c.abilities, &got[0], &got[1], &got[2]), c.expected[0] != 0);
        EXPECT_EQ(got, c.expected) << &c - kCases;
    }
}

TEST(ComplexFrameBuffer, CopiesSharePixelsUntilOneWrites) {
    const float white[] = {1, 1, 1, 1};
    // Each writer sets the first byte of pixel 0 to 255. SetPixelFloat takes x before y, but
    // WritePixelsFloat takes the row first, then the first pixel and the count.
    const std::function<void(CGxComplexFrameBuffer&)> kWriters[] = {
        [](auto& b) { *static_cast<uint8_t*>(b.pvGetWritableData()) = 255; },
        [](auto& b) { *b.ppGetWritableRows()[0] = 255; },
        [&](auto& b) { b.SetPixelFloat(0, 0, white); },
        [&](auto& b) { b.WritePixelsFloat(0, 0, 1, white); },
    };
    const auto first = CountingPicture(2, 2);
    for (const auto& write : kWriters) {
        CGxComplexFrameBuffer copy(*first);
        EXPECT_EQ(copy.pvGetData(), first->pvGetData());
        // The first write gives the copy its own memory. The second must find it unshared, or the
        // history would tell of another copy.
        write(copy);
        write(copy);
        EXPECT_EQ(FirstBytes(copy), (Bytes{255, 4, 8, 12}));
        EXPECT_EQ(History(copy), "Constructed empty|Allocated new buffer|Size: 2 x 2|F|"
                                 "Constructed as a copy (see pipeline above)|Buffer was made unique (copied)|");
    }

    const auto clone = first->poClone();
    EXPECT_TRUE(clone->bHasClassId(CGxComplexFrameBuffer::nClassId()) && clone->bIsA<CGxFrameBuffer>());
    EXPECT_EQ(clone->pvGetData(), first->pvGetData());
    // The size stays the same, yet the clone must not go on using the shared memory, or the 9s
    // would land in the pixels of first.
    ASSERT_TRUE(clone->bAllocate(2, 2, 4, true, 0, nullptr));
    std::memset(clone->pvGetWritableData(), 9, 16);
    EXPECT_EQ(FirstBytes(*first), (Bytes{0, 4, 8, 12}));

    // The last argument lets the write go through to shared memory without copying it, so the
    // temporary buffer turns the last pixel of first from 12 into 255.
    CGxComplexFrameBuffer(*first, kRGBA8).WritePixelsFloat(1, 1, 1, white, true);
    EXPECT_EQ(FirstBytes(*first), (Bytes{0, 4, 8, 255}));
}

TEST(ComplexFrameBuffer, ACopyInAnotherFormatIsConvertedOrEmpty) {
    const auto first = CountingPicture(2, 1);
    // The first pixel holds 0, 1, 2 as red, green and blue, so it starts with 2 in the new order.
    // Intensities are not converted to, which leaves the copy without data.
    EXPECT_EQ(FirstBytes(CGxComplexFrameBuffer(*first, {kRGB, k8Bit, kOrderBGR})), (Bytes{2, 6}));
    EXPECT_EQ(CGxComplexFrameBuffer(*first, {kIntensity, k8Bit, kOrderNone}).pvGetData(), nullptr);
}

TEST(ComplexFrameBuffer, WithoutMemoryForACopySharedPixelsAreNotWritten) {
    const auto first = CountingPicture(2, 1);
    CGxComplexFrameBuffer copy(*first);
    Bytes bytes(8);
    // This buffer lies over the caller's memory, so a clone has to copy the pixels at once instead
    // of sharing them until a write.
    const CGxComplexFrameBuffer callers(Over(bytes).poGet(), 2, 1, kRGBA8, 0);
    const float white[] = {1, 1, 1, 1};

    // The hooks stay in force until they are set back below; otherwise later tests would get no
    // pixel memory.
    GxSetAllocationHooks([](auto) -> void* { return nullptr; }, std::free);
    EXPECT_EQ(copy.pvGetWritableData(), nullptr);
    EXPECT_EQ(copy.ppGetWritableRows(), nullptr);
    copy.SetPixelFloat(0, 0, white);
    copy.WritePixelsFloat(0, 1, 1, white);
    EXPECT_FALSE(callers.poClone());
    EXPECT_FALSE(CGxSimpleFrameBuffer::poCreate(1, 1, 4, false));
    GxSetAllocationHooks(nullptr, nullptr);

    EXPECT_EQ(FirstBytes(*first), (Bytes{0, 4}));
    EXPECT_EQ(copy.pvGetData(), first->pvGetData());
}

TEST(ComplexFrameBufferThreads, HoldersOnSeveralThreadsWriteTheirOwnPixels) {
    auto first = CountingPicture(8, 8);
    const Bytes before = FirstBytes(*first);
    std::vector<std::thread> threads;
    for (uint8_t i = 0; i < 6; ++i) {
        // The clone is made on the main thread while threads started earlier may already be
        // writing, so sharing and parting can overlap. The reference to before stays valid because
        // the threads are joined first.
        threads.emplace_back([&before, i, copy = first->poClone()] {
            copy->ppGetWritableRows()[0][4 * i] = 255;
            Bytes expected = before;
            expected[i] = 255;
            EXPECT_EQ(FirstBytes(*copy), expected);
        });
    }
    first.reset();
    for (std::thread& thread : threads) thread.join();
}

TEST(ComplexFrameBuffer, APictureThatCannotBeLeavesItEmpty) {
    const SGxFrameBufferFormat floats(kRGBA, kFloat, kOrderRGB);
    // 0x10000001 pixels of 16 bytes are 2^32 + 16 bytes, which 32 bits would cut down to 16, the
    // size of a tiny picture.
    for (const auto& [width, height] : {std::pair(0u, 4u), {4u, 0u}, {0x10000001u, 1u}}) {
        const auto buffer = CountingPicture(2, 2);
        const std::string history = History(*buffer);
        EXPECT_FALSE(buffer->bAllocate(width, height, floats));
        EXPECT_EQ(buffer->nGetWidth() + buffer->nGetHeight() + buffer->nGetBufferSize(), 0u);
        EXPECT_EQ(buffer->pvGetWritableData(), nullptr);
        EXPECT_FALSE(buffer->bCrop({0, 0, 1, 1}));
        EXPECT_EQ(History(*buffer), history);
        EXPECT_FALSE(CGxComplexFrameBuffer::poCreate(width, height, floats));
    }
}

TEST(ComplexFrameBuffer, APartOfAPictureEndsWithItsLastPixel) {
    Bytes bytes = Counting(4 * 3 * 3);
    SGxFrameBufferFormat format = kRGBA8;
    // With a stride of 12, offset 16 is the pixel at x = 1, y = 1. The rows start at 16 and 28,
    // and the last pixel ends at 36, just where the bytes end. Two full strides would need 40, so
    // the last row may count only up to its last pixel, or the history would speak of resizing.
    format.nLineStride = 12;
    const Memory memory = Over(bytes);
    const CGxComplexFrameBuffer corner(memory.poGet(), 2, 2, format, 16);
    EXPECT_EQ(corner.pvGetData(), &bytes[16]);
    EXPECT_EQ(History(corner), "Constructed from a shared buffer|Size: 2 x 2|F|");

    // The caller's memory may go, so a copy never shares it.
    const CGxComplexFrameBuffer copy(corner);
    bytes[16] = 99;
    EXPECT_EQ(FirstBytes(copy), (Bytes{16, 20, 28, 32}));
}

TEST(ComplexFrameBuffer, MemoryThatIsTooSmallStaysWithItsHolders) {
    const auto first = CountingPicture(2, 2);
    const void* data = first->pvGetData();
    const CGxComplexFrameBuffer narrower(*first, {kRGB, k8Bit, kOrderRGB, false, true}, Tinctora::CGxInPlace{});
    EXPECT_EQ(narrower.pvGetData(), data);
    EXPECT_EQ(History(narrower), History(*first) + "Constructed in-place (see pipeline above)|F|");

    // These pixels need 32 bytes. The new memory takes over the 16 old bytes and is zero after
    // them, so the pixels start with old bytes 0 and 8, then with zeros.
    const CGxComplexFrameBuffer wider(*first, {kRGBA, k16Bit, kOrderRGB, false, true}, Tinctora::CGxInPlace{});
    EXPECT_EQ(FirstBytes(wider), (Bytes{0, 8, 0, 0}));
    EXPECT_EQ(History(wider), History(*first) + "Constructed in-place with resizing (see pipeline above)|F|");

    const CGxComplexFrameBuffer higher(first->poGetSharedBuffer(), 2, 2, kRGBA8, 4);
    EXPECT_EQ(FirstBytes(higher), (Bytes{4, 8, 12, 0}));
    EXPECT_EQ(History(higher), "Constructed from a shared buffer with resizing|Size: 2 x 2|F|");
    EXPECT_EQ(first->pvGetData(), data);
    EXPECT_EQ(first->nGetBufferSize(), 16u);
}

TEST(ComplexFrameBuffer, CropsByMemoryRows) {
    // The edges are left, top, right and bottom. Swapped edges are put in order and far ones
    // clamped: {7, -9, 9, -3} misses the picture and yields its nearest pixel, x = 2, y = 0, while
    // a rectangle without width yields an empty picture. Rows count as they lie in memory, so the
    // flipped picture keeps memory rows 0 and 1 and shows row 1 first.
    const struct {
        CGxRect rect;
        bool flip;
        Bytes expected;
    } kCases[] = {{{1, 1, 3, 3}, false, {16, 20, 28, 32}},
                  {{3, 2, 1, 0}, true, {16, 20, 4, 8}},
                  {{INT32_MIN, 2, INT32_MAX, 99}, false, {24, 28, 32}},
                  {{7, -9, 9, -3}, false, {8}},
                  {{1, 1, 1, 2}, false, {}}};
    for (const auto& c : kCases) {
        const auto picture = CountingPicture(3, 3);
        if (c.flip) picture->FlipVertically();
        // The clone keeps the memory shared, so that MakeUnique below really has to copy the
        // cropped rows.
        const auto other = picture->poClone();
        EXPECT_TRUE(picture->bCrop(c.rect));
        EXPECT_EQ(FirstBytes(*picture), c.expected);
        EXPECT_TRUE(picture->MakeUnique());
        EXPECT_EQ(FirstBytes(*picture), c.expected);
    }

    // Six RGBA pixels are 24 samples in 8 words, 32 bytes a row. Pixel 1 starts with sample 4, in
    // the middle of a word, so a crop from there is refused; a crop from row 1 moves the offset by
    // 32.
    const auto stream = CGxComplexFrameBuffer::poCreate(6, 2, {kRGBA, k10Bit, kOrderRGB});
    EXPECT_FALSE(stream->bCrop({1, 0, 4, 2}));
    EXPECT_EQ(stream->nGetWidth(), 6u);
    EXPECT_TRUE(stream->bCrop({0, 1, 4, 2}));
    EXPECT_EQ(stream->nGetDataOffset(), 32u);
}

TEST(ComplexFrameBuffer, TheWrapperWorksOnTheRowsOfASimpleBuffer) {
    for (const bool bottomUp : {false, true}) {
        const auto simple = CGxSimpleFrameBuffer::poCreate(9, 5, 3, bottomUp);
        simple->SetChannelOrder(kOrderBGR);
        simple->bCrop({4, 2, 9, 5});
        CGxComplexFrameBuffer wrapper(*simple);
        // Working out the rows anew must give the same pointers, in both row directions and
        // although the lines are longer than the cropped width.
        wrapper.UpdateRowPointers();
        EXPECT_TRUE(std::equal(simple->ppGetRows(), simple->ppGetRows() + 3, wrapper.ppGetWritableRows()));

        const float red[] = {1, 0, 0, 1};
        wrapper.SetPixelFloat(4, 2, red);
        EXPECT_EQ(Bytes(simple->ppGetRows()[2] + 12, simple->ppGetRows()[2] + 15), (Bytes{0, 0, 255}));
        EXPECT_EQ(History(wrapper), "Constructed as a SimpleFB wrapper|Size: 5 x 3|F|");
    }
}

TEST(ComplexFrameBuffer, SwapExchangesEverything) {
    const auto full = CountingPicture(2, 1);
    full->SetColorSpaceID({{7}});
    full->oProperties.AddValue(std::make_unique<CGxValue>("Key", "value"));
    full->oColorInfo.bCameraLog = true;
    const uint32_t id = full->nGetObjectId();

    CGxComplexFrameBuffer other;
    other.Swap(*full);
    EXPECT_EQ(FirstBytes(other), (Bytes{0, 4}));
    EXPECT_EQ(other.nGetObjectId(), id);
    EXPECT_TRUE(other.GetColorSpaceID() == VmSDKGuid{{7}} && other.oColorInfo.bCameraLog);
    EXPECT_EQ(other.oProperties.nGetCount(), 1u);
    EXPECT_EQ(full->oProperties.nGetCount(), 0u);
    EXPECT_EQ(full->pvGetData(), nullptr);
    EXPECT_EQ(History(*full), "Constructed empty|");
}

TEST(ComplexFrameBuffer, AligningKeepsThePicture) {
    Memory memory = Memory::Adopt(new CGxSharedBuffer(5000));
    // The 3 bytes here and the picture's own offset of 4 put the first pixel 7 bytes into the
    // allocation. Aligning removes the 3 and moves the pixels along, while the 4 stays.
    memory->SetDataOffset(3);
    std::memcpy(memory->pGetData(), Counting(20).data(), 20);
    CGxComplexFrameBuffer picture(memory.poGet(), 2, 2, kRGBA8, 4);
    memory = nullptr;
    picture.AlignDataTo16();
    EXPECT_EQ(picture.pvGetData(), picture.poGetSharedBuffer()->pGetAllocation() + 4);
    EXPECT_EQ(FirstBytes(picture), (Bytes{4, 8, 12, 16}));

    picture.SetDataOffset(0);
    picture.SetDataAlignment(4096);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(picture.ppGetRows()[0]) % 4096, 0u);
}

double HalfValue(uint32_t bits) {
    // A half has a sign bit, 5 bits of exponent and 10 of fraction. 0x3800 has exponent 14 and
    // fraction 0, so it is 1024 * 2^-11 = 0.5. Exponent 0 lacks the implied 1024, and 31 means
    // infinity or NaN.
    const int exponent = bits >> 10 & 31, fraction = bits & 1023;
    const double magnitude = exponent == 31  ? (fraction ? NAN : INFINITY)
                             : exponent == 0 ? std::ldexp(fraction, -24)
                                             : std::ldexp(1024 + fraction, exponent - 25);
    return bits & 0x8000 ? -magnitude : magnitude;
}

/// A row of any format, bit by bit.
struct RowModel {
    SGxFrameBufferFormat format;
    Bytes bytes;

    struct Field {
        size_t unit, unitBytes, shift, bits;
    };
    uint32_t Channels() const { return format.nType >> 8; }
    // Translates between a channel's place in memory and its place in an RGBA float pixel.
    // Swapping 0 and 2 is its own inverse, so this serves both directions.
    uint32_t ColorOf(uint32_t channel) const {
        return channel < 3 && Channels() > 1 && format.nChannelOrder != kOrderRGB ? 2 - channel : channel;
    }
    Field Locate(size_t x, size_t channel) const {
        const size_t sample = x * Channels() + channel;
        // Samples fill a word from the top, at shifts 22, 12 and 2, wherever a pixel begins: in
        // RGBA, channel 0 of pixel 1 is sample 4, in word 1 at shift 12.
        if (format.nPrecision == k10Bit) return {sample / 3, 4, 22 - sample % 3 * 10, 10};
        if (format.nPrecision == k10Plus2Bit)
            return channel == 3 ? Field{x, 4, 0, 2} : Field{x, 4, 22 - channel * 10, 10};
        const size_t size = format.nPrecision == k8Bit ? 1 : format.nPrecision <= kHalf ? 2 : 4;
        return {sample, size, 0, 8 * size};
    }
    uint32_t Code(size_t x, size_t channel) const {
        const Field field = Locate(x, channel);
        uint32_t code = 0;
        for (size_t i = 0; i < field.bits; ++i) {
            // Big endian reverses the bytes of a unit but not the bits in them: bit 22 of a 4-byte
            // unit is bit 6 of byte 2, or of byte 1 if big endian.
            const size_t bit = field.shift + i, byte = format.bBigEndian ? field.unitBytes - 1 - bit / 8 : bit / 8;
            code |= uint32_t(bytes.at(field.unit * field.unitBytes + byte) >> bit % 8 & 1) << i;
        }
        return code;
    }
    // The code that stands for 1.0: 255 for 8 bits, 3 for the 2-bit alpha, but 2^32 for 32-bit
    // integers, one more than their largest code.
    double FullScale(size_t channel) const {
        return std::exp2(Locate(0, channel).bits) - (format.nPrecision != k32Bit);
    }
    float Value(size_t x, size_t channel) const {
        const uint32_t code = Code(x, channel);
        if (format.nPrecision == kFloat) return std::bit_cast<float>(code);
        return format.nPrecision == kHalf ? HalfValue(code) : code / FullScale(channel);
    }
    /// What writing a run makes of a pixel.
    uint32_t CodeFor(const float* rgba, size_t channel) const {
        const bool isInteger = format.nPrecision != kHalf && format.nPrecision != kFloat;
        const auto in = [&](int i) { return isInteger ? std::clamp(rgba[i], 0.0f, 1.0f) : rgba[i]; };
        // Single channels take a weighted sum of the colours, except little-endian floats, where a
        // run stores the first value of the pixel as it is.
        const bool takesLuma = Channels() == 1 && (format.nPrecision != kFloat || format.bBigEndian);
        const float value = takesLuma ? 0.2989f * in(0) + 0.5866f * in(1) + 0.1144f * in(2) : in(ColorOf(channel));
        if (format.nPrecision == kFloat) return std::bit_cast<uint32_t>(value);
        if (format.nPrecision == kHalf) return GxFloatToHalf(std::bit_cast<uint32_t>(value));
        if (format.nPrecision == k32Bit) return std::min(value * 0x1p32 + 0.5, 0x1p32 - 1);
        // With several channels, codes of up to 255 are cut off and larger ones rounded: 0.5
        // becomes 127 in 8 bits but 512 in 10.
        const bool truncates = FullScale(channel) <= 255 && Channels() > 1;
        return value * float(FullScale(channel)) + (truncates ? 0 : 0.5f);
    }
};

/// Runs longer than the pieces in which they are worked on, in memory that ends with the last pixel.
constexpr uint32_t kWidth = 301;

// The low bit of the variant picks the byte order and the high bit the channel order. The buffer
// lies over the model's own bytes, so whatever it writes shows in the model at once.
void ForEveryFormat(const std::function<void(RowModel&, CGxComplexFrameBuffer&)>& check) {
    std::mt19937 random(1);
    for (uint32_t type : {kIntensity, kRGB, kRGBA}) {
        for (uint32_t precision = 0; precision < kPrecisionCount; ++precision) {
            for (uint32_t variant = 0; variant < 4; ++variant) {
                RowModel model{{type, precision, variant / 2, variant % 2 == 1}, {}};
                const RowModel::Field last = model.Locate(kWidth - 1, model.Channels() - 1);
                model.bytes.resize((last.unit + 1) * last.unitBytes);
                for (uint8_t& byte : model.bytes) byte = random();
                CGxComplexFrameBuffer buffer(Over(model.bytes).poGet(), kWidth, 1, model.format, 0);
                SCOPED_TRACE(testing::Message() << std::hex << type << " " << precision << " " << variant);
                check(model, buffer);
            }
        }
    }
}

// Random bytes also form NaNs, which do not compare equal even to themselves.
bool Same(float a, float b) { return a == b || (std::isnan(a) && std::isnan(b)); }

TEST(ComplexFrameBuffer, ReadsEveryFormatAsFloats) {
    ForEveryFormat([](const RowModel& model, const CGxComplexFrameBuffer& buffer) {
        std::vector<float> run(4 * (kWidth - 1));
        buffer.ReadPixelsFloat(0, 1, kWidth - 1, run.data());
        for (uint32_t x = 1; x < kWidth; ++x) {
            float single[4];
            buffer.GetPixelFloat(x, 0, single);
            for (uint32_t c = 0; c < 4; ++c) {
                const float expected =
                    c == 3 && model.Channels() < 4 ? 1 : model.Value(x, model.Channels() == 1 ? 0 : c);
                ASSERT_PRED2(Same, run[4 * (x - 1) + model.ColorOf(c)], expected) << x;
                ASSERT_PRED2(Same, single[model.ColorOf(c)], expected) << x;
            }
        }

        const uint32_t precision = model.format.nPrecision;
        const bool hasIntensities =
            model.Channels() == 1 &&
            (precision == k8Bit || (!model.format.bBigEndian && (precision == kHalf || precision == kFloat)));
        // Where there are no intensities to read, the -7 must be left alone.
        float intensities[2] = {-7, -7};
        buffer.ReadIntensityRowFloat(0, kWidth - 2, 2, intensities);
        EXPECT_PRED2(Same, intensities[1], hasIntensities ? model.Value(kWidth - 1, 0) : -7);
    });
}

TEST(ComplexFrameBuffer, WritesFloatsInEveryFormatAndNoOtherPixel) {
    std::vector<float> run = {1, 0.5f, 0, 1};
    std::mt19937 random(2);
    while (run.size() < 4 * (kWidth - 3)) run.push_back(std::uniform_real_distribution<float>(-0.2f, 1.2f)(random));

    ForEveryFormat([&](const RowModel& model, CGxComplexFrameBuffer& buffer) {
        const RowModel before = model;
        // Writes pixels 1 to 298. Pixels 0, 299 and 300 must keep their codes, even where packed
        // samples share a word with written ones.
        buffer.WritePixelsFloat(0, 1, kWidth - 3, run.data());
        for (uint32_t x = 0; x < kWidth; ++x)
            for (uint32_t c = 0; c < model.Channels(); ++c)
                ASSERT_EQ(model.Code(x, c),
                          x >= 1 && x < kWidth - 2 ? model.CodeFor(&run[4 * (x - 1)], c) : before.Code(x, c))
                    << x;
    });
}

TEST(ComplexFrameBuffer, SinglePixelsHaveTheirKnownCodes) {
    // Integer formats clamp the colours to 1, 0.5 and 0 and store the NaN as 0, while halves keep
    // 2 and -1. In 10 bits the codes 1023 and 512 at shifts 22 and 12 make 0xFFE00000; 512 reads
    // back as 127.6 and is cut to 127.
    const float pixel[] = {2, 0.5f, -1, NAN};
    const struct {
        SGxFrameBufferFormat format;
        Bytes stored, asBytes;
    } kCases[] = {
        {{kRGBA, k8Bit, kOrderBGR}, {0, 127, 255, 0}, {255, 127, 0, 0}},
        {{kRGB, k10Bit, kOrderRGB, true}, {0xFF, 0xE0, 0, 0}, {255, 127, 0, 255}},
        {{kRGB, k16Bit, kOrderRGB, true}, {0xFF, 0xFF, 0x80, 0, 0, 0}, {255, 127, 0, 255}},
        {{kRGB, kHalf, kOrderRGB}, {0, 0x40, 0, 0x38, 0, 0xBC}, {255, 127, 0, 255}},
        {{kRGB, k32Bit, kOrderRGB}, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0x80, 0, 0, 0, 0}, {255, 127, 0, 255}},
        {{kIntensity, k8Bit, kOrderNone}, {151}, {151, 151, 151, 255}},
        {{0x200, k8Bit, kOrderRGB}, {0, 0}, {0, 0, 0, 0}},
    };
    for (const auto& c : kCases) {
        Bytes stored(c.stored.size()), got(4);
        CGxComplexFrameBuffer buffer(Over(stored).poGet(), 1, 1, c.format, 0);
        buffer.SetPixelFloat(0, 0, pixel);
        EXPECT_EQ(stored, c.stored);
        EXPECT_TRUE(buffer.bGetPixel(0, 0, &got[0], &got[1], &got[2], &got[3]));
        EXPECT_EQ(got, c.asBytes);
    }

    // A single pixel written to floats is weighted but not clamped: 0.2989 * 2 + 0.5866 * 0.5 -
    // 0.1144 = 0.7767.
    const auto grey = CGxComplexFrameBuffer::poCreate(1, 1, {kIntensity, kFloat, kOrderNone});
    grey->SetPixelFloat(0, 0, pixel);
    EXPECT_FLOAT_EQ(*static_cast<const float*>(grey->pvGetData()), 0.7767f);
}

TEST(ComplexFrameBuffer, EveryCodeSurvivesTheWayThroughFloatsInEveryVariant) {
    std::vector<uint16_t> codes(65536), back(65536);
    std::iota(codes.begin(), codes.end(), 0);
    // Twice the number of codes, because the same memory read as bytes holds 131072 samples.
    std::vector<float> floats(2 * codes.size());
    const auto* fromFloats = GxFloatsToSamplesKernel.begin();
    for (const auto& toFloats : GxSamplesToFloatsKernel) {
        // The two lists must hold their variants in the same order. Stepping on before the skip
        // below keeps reader and writer paired.
        const auto& write = *fromFloats++;
        if (!test_support::CanRun(toFloats.pcName, toFloats.eSet, toFloats.eAlsoNeeds)) continue;
        for (GxSampleKind kind : {GxSampleKind::Truncated8, GxSampleKind::Rounded8, GxSampleKind::Integer16}) {
            const size_t count = kind == GxSampleKind::Integer16 ? codes.size() : floats.size();
            toFloats(floats.data(), codes.data(), count, kind);
            write(back.data(), floats.data(), count, kind);
            // For truncated bytes this holds only if code / 255 * 255 does not fall below the
            // code.
            EXPECT_EQ(back, codes) << toFloats.pcName;
        }

        toFloats(floats.data(), codes.data(), codes.size(), GxSampleKind::Half);
        for (uint16_t code : codes) ASSERT_PRED2(Same, floats[code], HalfValue(code)) << toFloats.pcName;
        // Halfway to the next half, where rounding shows.
        for (uint16_t code : codes) floats[code] = std::bit_cast<float>(std::bit_cast<uint32_t>(floats[code]) | 0x1000);
        // A float has 13 more fraction bits than a half, and 0x1000 is the highest of them.
        // GxFloatToHalf decides how such ties must round.
        write(back.data(), floats.data(), codes.size(), GxSampleKind::Half);
        for (uint16_t code : codes) ASSERT_EQ(back[code], GxFloatToHalf(std::bit_cast<uint32_t>(floats[code]))) << code;
    }
}

} // namespace
} // namespace GxComplexFrameBufferTest

/*
 * Checks how a Fast buffer exchanges pixels with the complex and simple frame buffers. Where the
 * layouts agree, both sides must use the same memory, which the tests prove by comparing row
 * addresses. Where they differ, the hand-over is converted, refused or replaced by an import that
 * copies. Seen reads the other buffer through its own accessors, so the comparison does not rest
 * on how Fast interprets the memory.
 */
#include "../support/FastPictures.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"

namespace FastHandOverTest {
namespace {

using namespace test_support;
using namespace GxPrecision;
using Complex = Tinctora::CGxComplexFrameBuffer;

/// As the other buffer's own accessors see it, in samples of that precision.
Picture Seen(const Complex& buffer, uint32_t precision) {
    // The accessor returns floats where 1 is full scale, so they are multiplied up to sample
    // values: 0.2 becomes 51 for 8 bits.
    return Picture::Of(buffer.nGetWidth(), buffer.nGetHeight(), [&](uint32_t x, uint32_t y) {
        float rgba[4];
        buffer.GetPixelFloat(x, y, rgba);
        const double scale = FullScale(precision);
        return Picture::Pixel{rgba[0] * scale, rgba[1] * scale, rgba[2] * scale, rgba[3] * scale};
    });
}

// Covers the float arithmetic in Seen and is far below one integer code, so a sample that is off
// by one still fails.
constexpr double kRounding = 0.01;

TEST(FastHandOver, ComplexBuffersShareThePlaneBothWays) {
    for (const uint32_t precision : {k8Bit, kFloat, kHalf, k16Bit})
        for (const uint32_t order : {1, 6, 33})
            for (const bool bottomUp : {false, true}) {
                SCOPED_TRACE(testing::Message() << precision << " " << order << " " << bottomUp);
                const bool raw = order == 33;
                // Order 33 is used for raw samples, which lie in a single plane; the other two
                // orders are packed pixels.
                const Fast::SFormat format = {17, 3, raw, precision, raw ? GxColorModel::kRaw : 1, order, bottomUp};
                const Fast::Ptr fast = MakeBuffer(format);
                fast->bSetBayerPattern(GxBayerPattern::kGRBG);

                const auto complex = fast->poCreateComplexFrameBuffer();
                ASSERT_TRUE(complex);
                // Equal addresses show that nothing was copied.
                EXPECT_EQ(complex->pvGetData(), fast->pGetRow(0, 0));
                EXPECT_TRUE(Shows(*fast, Seen(*complex, precision), kRounding));
                EXPECT_EQ(complex->oColorInfo.bBayer, raw);
                EXPECT_FALSE(complex->oColorInfo.bHasMatrix);

                // The way back must restore the whole format, including the row direction, and
                // still point at the first buffer's memory.
                const Fast back(*complex);
                EXPECT_EQ(back.GetFormat(), format);
                EXPECT_EQ(back.pGetRow(0, 0), fast->pGetRow(0, 0));
                EXPECT_EQ(back.nGetBayerPattern(), fast->nGetBayerPattern());
            }
}

TEST(FastHandOver, TheMatrixToRGBTravels) {
    const Fast::Ptr fast = MakeBuffer({16, 2, false, k8Bit, GxColorModel::kYCbCrA, 1});
    CGx3x4Matrix toRGB;
    // 1.75 is exact in binary, so it can be compared without a tolerance.
    toRGB.m[2][1] = 1.75;
    fast->SetMatrix(toRGB, true);
    const auto complex = fast->poCreateComplexFrameBuffer();
    EXPECT_EQ(complex->oColorInfo.fMatrix[2][1], 1.75);
    const Fast back(*complex);
    EXPECT_EQ(back.GetFormat().nColorModel, GxColorModel::kYCbCrA);
    EXPECT_EQ(back.GetMatrix(true), toRGB);

    // A matrix of another variant cannot be taken over, and the wrapping buffer then stays empty.
    complex->oColorInfo.nMatrixVariant = 1;
    EXPECT_EQ(Fast(*complex).eGetState(), Fast::EState::kEmpty);
}

TEST(FastHandOver, WhatLiesDifferentlyIsConvertedOrRefused) {
    const Fast::Ptr argb = MakeBuffer(17, 3, k16Bit, 10);
    const Picture picture = ReadPicture(*argb);
    // This channel order needs a conversion, which the argument false forbids.
    EXPECT_FALSE(argb->poCreateComplexFrameBuffer(false));
    // Even while steps are only recorded, the hand-over has to deliver finished pixels and leave
    // the source showing its old picture.
    argb->SetDeferred(true);
    const auto converted = argb->poCreateComplexFrameBuffer(true);
    EXPECT_TRUE(Shows(*argb, picture));
    EXPECT_TRUE(Shows(*argb, Seen(*converted, k16Bit), kRounding));

    // Conversion does not help with ten bits or with order 25. Simple buffers are stricter still
    // and refuse sixteen bits and order 10.
    EXPECT_FALSE(MakeBuffer(17, 3, k10Bit)->poCreateComplexFrameBuffer(true));
    EXPECT_FALSE(MakeBuffer({17, 3, true, k8Bit, GxColorModel::kRGB, 25})->poCreateComplexFrameBuffer(true));
    EXPECT_FALSE(MakeBuffer({17, 3, false, k8Bit, 1, 1, false, true})->poCreateComplexFrameBuffer(false));
    EXPECT_FALSE(MakeBuffer(17, 3, k16Bit)->poCreateSimpleFrameBuffer());
    EXPECT_FALSE(MakeBuffer(17, 3, k8Bit, 10)->poCreateSimpleFrameBuffer());

    using namespace GxFormat;
    // The state is read while the temporary buffer still exists, within the same expression.
    const auto wrap = [](const SGxFrameBufferFormat& format) {
        return Fast(*Complex::poCreate(17, 3, format)).eGetState();
    };
    // A wrapped buffer is either shared (kAllocated), known by its format only (kInitialised) or
    // refused (kEmpty). Sharing needs padded rows here: 17 pixels of 4 bytes take 68 of the 128.
    EXPECT_EQ(wrap({kRGBA, GxFormat::k8Bit, kOrderRGB, true, true, 0, 128}), Fast::EState::kAllocated);
    EXPECT_EQ(wrap({kRGBA, GxFormat::k8Bit, kOrderRGB}), Fast::EState::kInitialised) << "rows without padding";
    EXPECT_EQ(wrap({kRGBA, GxFormat::k16Bit, kOrderRGB, true, true, 0, 192}), Fast::EState::kEmpty);
    EXPECT_EQ(wrap({kRGB, GxFormat::k8Bit, kOrderRGB, false, true, 0, 128}), Fast::EState::kEmpty);
    EXPECT_EQ(wrap({kRGBA, k32Bit, kOrderRGB, false, true, 0, 384}), Fast::EState::kEmpty);
}

TEST(FastHandOver, SimpleBuffersShareRowsWithoutPadding) {
    for (const uint32_t width : {16, 17})
        for (const uint32_t order : {1, 6})
            for (const bool bottomUp : {false, true}) {
                const Fast::Ptr fast = MakeBuffer({width, 3, false, k8Bit, GxColorModel::kRGBA, order, bottomUp});
                const auto simple = fast->poCreateSimpleFrameBuffer();
                ASSERT_TRUE(simple);
                // Sixteen pixels fill 64 bytes without padding and are shared; 17 take 68 bytes,
                // which Fast pads, so the simple buffer gets a copy.
                EXPECT_EQ(simple->pvGetData() == fast->pGetRow(0, 0), width == 16);
                EXPECT_TRUE(Shows(*fast, Seen(Complex(*simple), k8Bit), kRounding));

                const Fast back(*simple);
                EXPECT_EQ(back.GetFormat(), fast->GetFormat());
                // From unpadded rows of 17 pixels only the format is taken over, so there is no
                // row to point at.
                EXPECT_EQ(back.pGetRow(0, 0), width == 16 ? fast->pGetRow(0, 0) : nullptr);
            }
}

TEST(FastHandOver, WhatCannotBeSharedIsImported) {
    namespace f = GxFormat;
    for (const uint32_t type : {f::kIntensity, f::kRGB, f::kRGBA})
        for (const uint32_t precision : {f::k8Bit, f::k10Bit, f::k10Plus2Bit, f::k16Bit, f::kHalf, f::kFloat})
            for (const bool turned : {false, true}) {
                SCOPED_TRACE(testing::Message() << type << " " << precision << " " << turned);
                const auto complex =
                    Complex::poCreate(17, 3, {type, precision, turned ? f::kOrderBGR : f::kOrderRGB, turned, !turned});
                for (uint32_t i = 0; i < 17 * 3; ++i) {
                    // With i up to 50 the values stay between 0 and 1, and as fractions of powers
                    // of two they are exact floats. The four channels follow different courses, so
                    // swapped ones are noticed.
                    const float rgba[] = {i / 64.0f, 1 - i / 128.0f, i % 4 / 4.0f, i % 3 / 4.0f};
                    complex->SetPixelFloat(i % 17, i / 17, rgba);
                }
                Fast fast;
                // The import chooses its own precision, so the expected picture is scaled to that.
                // One step of ten bits spans 64 steps of sixteen, hence the wider tolerance there.
                ASSERT_TRUE(fast.bCopyFromFrameBuffer(*complex));
                // Ten bits widen to sixteen by repeating the lowest.
                EXPECT_TRUE(Shows(fast, Seen(*complex, fast.GetFormat().nPrecision),
                                  complex->GetFormat().nGetBitsPerComponent() == 10 ? 64 : kRounding));
                EXPECT_FALSE(fast.bCopyFromFrameBuffer(*complex)) << "it is no longer empty";
            }
    Fast fast;
    // A refused import must leave the buffer empty, so that it can still be used for another.
    EXPECT_FALSE(fast.bCopyFromFrameBuffer(*Complex::poCreate(17, 3, {f::kRGBA, f::k32Bit, f::kOrderRGB})));
    EXPECT_EQ(fast.eGetState(), Fast::EState::kEmpty);
}

} // namespace
} // namespace FastHandOverTest

/*
 * Checks the in-place conversion of frames from Rec. 709 to HLG, the comparison of colour space
 * identifiers and the conversion of float rows to linear light. MakeFrame paints the same small
 * gradient each time it gets the same format, so a second call can stand for the unconverted
 * picture. Converted pixels are held against ToHLG, a separate model in double precision that is
 * fed with values read back from the source frame.
 */
#include "Quorbit/ColorSpaces.h"
#include "cpu_transform/GxColorSpaceConversion.h"
#include "frame_buffers/GxComplexFrameBuffer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace ColorSpaceConversionTest {
namespace {

using namespace GxFormat;
using namespace Tinctora;

constexpr VmSDKGuid k709 = QB::kRec709SDKColorSpaceID, kHLG = QB::kRec2100HLGSDKColorSpaceID, kUnknown{{1, 2, 3}};
constexpr uint32_t kWidth = 5, kHeight = 3;

std::unique_ptr<CGxComplexFrameBuffer> MakeFrame(const SGxFrameBufferFormat& format) {
    auto frame = CGxComplexFrameBuffer::poCreate(kWidth, kHeight, format, &k709);
    // Clears bytes that SetPixelFloat may not reach, such as row padding, because the failure test
    // compares whole images with memcmp.
    std::memset(frame->pvGetWritableData(), 0, frame->nGetImageSize());
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; ++x) {
            const float rgba[4] = {1 - 0.2f * x, 0.3f * y, 0.25f, 0.13f * (x + y)};
            frame->SetPixelFloat(x, y, rgba);
        }
    return frame;
}

/// BT.2087 and BT.2100, with white at the signal 0.75.
double ToHLG(const float rgb[3], int channel) {
    constexpr double kMatrix[3][3] = {
        {0.627404, 0.329283, 0.043313}, {0.069097, 0.919540, 0.011362}, {0.016391, 0.088013, 0.895595}};
    double light = 0;
    // The factor is the linear light of the HLG signal 0.75: (exp((0.75 - 0.55991073) /
    // 0.17883277) + 0.28466892) / 12 is about 0.26496.
    for (int c = 0; c < 3; ++c) light += 0.2649626 * kMatrix[channel][c] * std::pow(rgb[c], 2.4);
    // The two branches meet at light 1/12, where both give 0.5.
    return light < 1 / 12.0 ? std::sqrt(3 * light) : 0.17883277 * std::log(12 * light - 0.28466892) + 0.55991073;
}

TEST(ColorSpaceConversion, EveryLayoutGetsTheSameColorsAndASharingFrameKeepsItsOwn) {
    // Eight bits allow half a step of 1/255 and a little slack for the arithmetic.
    const std::pair<uint32_t, double> precisions[] = {{k8Bit, 0.501 / 255}, {k16Bit, 1e-5}, {kFloat, 2e-6}};
    for (const auto& [precision, tolerance] : precisions)
        for (const uint32_t order : {kOrderBGR, kOrderRGB})
            for (const bool bigEndian : {false, true}) {
                SCOPED_TRACE(testing::Message() << precision << ' ' << order << ' ' << bigEndian);
                // Inverting bigEndian for the next flag shows both values of each flag without
                // another loop.
                const auto source = MakeFrame({kRGBA, precision, order, bigEndian, !bigEndian, 0, 96});
                CGxComplexFrameBuffer frame(*source);
                ASSERT_EQ(GxConvertFrameColorSpace(frame, k709, kHLG, {}), 0);
                EXPECT_EQ(frame.GetColorSpaceID(), kHLG);

                for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
                    float before[4], after[4];
                    // Read after the conversion, so this also fails if converting the copy changed
                    // the source. The model gets the stored value, so rounding on the way into the
                    // source does not use up the tolerance.
                    source->GetPixelFloat(i % kWidth, i / kWidth, before);
                    frame.GetPixelFloat(i % kWidth, i / kWidth, after);
                    for (int c = 0; c < 3; ++c) ASSERT_NEAR(after[c], ToHLG(before, c), tolerance);
                    ASSERT_EQ(after[3], before[3]);
                }
            }
}

TEST(ColorSpaceConversion, AFailureLeavesPixelsAndIdentifier) {
    // The first three rows fail for their layout. The last two have a precision and order that
    // convert in the test above, and fail for their unknown target.
    const struct {
        SGxFrameBufferFormat format;
        VmSDKGuid to;
    } cases[] = {{{kRGBA, kHalf, kOrderBGR}, kHLG},
                 {{kRGB, k8Bit, kOrderBGR}, kHLG},
                 {{kIntensity, kFloat, kOrderBGR}, kHLG},
                 {{kRGBA, kFloat, kOrderBGR}, kUnknown},
                 {{kRGBA, k16Bit, kOrderRGB}, kUnknown}};
    for (const auto& row : cases) {
        const auto frame = MakeFrame(row.format);
        const int result = GxConvertFrameColorSpace(*frame, k709, row.to, {});
        EXPECT_LT(result, 0);
        // 0xA00F000C marks a refused layout; an unknown identifier has to give some other negative
        // code.
        EXPECT_EQ(uint32_t(result) == 0xA00F000C, row.to == kHLG);
        EXPECT_EQ(frame->GetColorSpaceID(), k709);
        EXPECT_EQ(std::memcmp(frame->pvGetData(), MakeFrame(row.format)->pvGetData(), frame->nGetImageSize()), 0);
    }
}

TEST(ColorSpaceConversion, OnlyOtherCurvesOrPrimariesDiffer) {
    EXPECT_FALSE(bGxColorSpacesDiffer({}, k709));
    // Both have the Rec. 2100 primaries, so the curve alone must tell them apart.
    EXPECT_TRUE(bGxColorSpacesDiffer(kHLG, QB::kRec2100PQSDKColorSpaceID));
    EXPECT_TRUE(bGxColorSpacesDiffer(k709, kUnknown));
}

TEST(ColorSpaceConversion, ARowBecomesLinearWithWhiteAtOne) {
    // The second pixel is a guard: a null holder and one with an empty colour space must not copy
    // its ones into the row, and the HLG call converts a single pixel. Alpha 0.5 passes unchanged.
    const float source[8] = {0.75f, 0, 0.75f, 0.5f, 1, 1, 1, 1};
    float row[8] = {};
    const zelmediatypes::color::ColorSpace none;
    const SGxColorSpaceHolder empty{&none}, hlg{&QB::ColorSpaces::OR2100HLG};
    GxConvertRowToLinear(source, row, 2, nullptr);
    GxConvertRowToLinear(source, row, 2, &empty);
    GxConvertRowToLinear(source, row, 1, &hlg);
    const float expected[8] = {1, 0, 1, 0.5f};
    for (int i = 0; i < 8; ++i) EXPECT_NEAR(row[i], expected[i], 1e-6);
}

} // namespace
} // namespace ColorSpaceConversionTest

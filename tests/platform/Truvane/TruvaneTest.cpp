/*
 * Checks TRV::ConvertFrame on frames of one or two pixels: against known values, by converting
 * there and back, with integer formats and with input it must refuse. Convert wraps the call for a
 * single float pixel and is the path for the first two tests, while the later ones call
 * ConvertFrame directly because they look at row sizes, padding and return values. The last test
 * covers the RGB to YUV matrices.
 */
#include "Truvane/ConvertFrame.h"
#include "Truvane/EffectColor.h"

#include <gtest/gtest.h>

#include <array>

namespace TruvaneTest {
namespace {

using namespace QB::ColorSpaces;
using zelmediatypes::color::ColorManagementSettings;
using zelmediatypes::color::ColorSpace;
using RGB = std::array<float, 3>;

ColorSpace Linear(const ColorSpace& space) { return TRV::ZELColorSpaceToEquivalentLinearColorSpace(space); }

// Puts the colour into BGRA order, converts it in place and puts it back into RGB order. The alpha
// of -1.25 lies outside 0 to 1, so any clipping or colour conversion of alpha would show.
RGB Convert(RGB color, const ColorSpace& from, const ColorSpace& to, int white = 203) {
    ColorManagementSettings settings;
    settings.SetGraphicsWhiteLuminance(white);
    float bgra[4] = {color[2], color[1], color[0], -1.25f};
    EXPECT_EQ(TRV::ConvertFrame(bgra, bgra, 1, 1, from, TRV::kBGRAFloat, 16, to, TRV::kBGRAFloat, 16, settings), 0);
    EXPECT_EQ(bgra[3], -1.25f);
    return {bgra[2], bgra[1], bgra[0]};
}

RGB Grey(float value) { return {value, value, value}; }

TEST(Truvane, ConversionsEqualThePublishedValues) {
    // Rows without a last number use a graphics white of 203. With white at 1000, the PQ peak of
    // 10000 cd/m2 becomes 10. An HLG signal of 0.5 is 0.5 * 0.5 / 3, a twelfth of the peak, and is
    // divided by 0.26496, the linear value of signal 0.75 where white lies.
    const struct {
        const char* name;
        ColorSpace from, to;
        RGB in, out;
        int white = 203;
    } cases[] = {
        {"white in PQ", OR709, OR2100PQ, Grey(1), Grey(0.5807f)},
        {"100 cd/m2", OR709, OR2100PQ, Grey(1), Grey(0.5081f), 100},
        {"the peak of PQ is not clipped", OR2100PQ, Linear(OR2100PQ), Grey(1), Grey(10), 1000},
        {"white in HLG", OR709, OR2100HLG, Grey(1), Grey(0.75f)},
        {"the peak of HLG", OR709, OR2100HLG, Grey(1), Grey(1.0001f), 1000},
        {"a twelfth of the HLG peak", OR2100HLG, Linear(OR709), Grey(0.5f), Grey(1 / (12 * 0.26496f))},
        {"mid grey in ACEScct", Linear(OR709), ORACEScct, Grey(0.18f), Grey(0.4136f)},
        {"black in ACEScct", OR709, ORACEScct, Grey(0), Grey(0.0729f)},
        {"the power keeps the sign", OR709, Linear(OR709), {0.5f, -0.5f, 2}, {0.18946f, -0.18946f, 5.27803f}},
        {"BT.2087, red", Linear(OR709), Linear(OR2100PQ), {1, 0, 0}, {0.6274f, 0.0691f, 0.0164f}},
        {"BT.2087, green", Linear(OR709), Linear(OR2100PQ), {0, 1, 0}, {0.3293f, 0.9195f, 0.0880f}},
        {"ACES AP1, red", Linear(OR709), Linear(ORACEScct), {1, 0, 0}, {0.6131f, 0.0702f, 0.0206f}},
        {"ACES AP1, blue", Linear(OR709), Linear(ORACEScct), {0, 0, 1}, {0.0474f, 0.0135f, 0.8698f}},
    };
    for (const auto& row : cases) {
        const RGB out = Convert(row.in, row.from, row.to, row.white);
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(out[c], row.out[c], 1e-4) << row.name;
    }
}

TEST(Truvane, ThereAndBackGivesTheColor) {
    const ColorSpace spaces[] = {OR709, OR2100PQ, OR2100HLG, ORACEScct, Linear(OR709), Linear(ORACEScct)};
    for (const ColorSpace& from : spaces)
        for (const ColorSpace& to : spaces)
            for (const RGB& color : {RGB{0.3f, 0.5f, 0.4f}, RGB{0.7f, -0.3f, 0.4f}, RGB{0.8f, 0.75f, 0.6f}}) {
                // For equal spaces the tolerance is 0, so that conversion must return exactly the
                // input. The colour with a negative green checks that signs survive both ways.
                const RGB back = Convert(Convert(color, from, to), to, from);
                for (int c = 0; c < 3; ++c)
                    EXPECT_NEAR(back[c], color[c], from == to ? 0 : 1e-4) << from.transfer << " to " << to.transfer;
            }
}

TEST(Truvane, IntegersAreRoundedAndClippedAndPaddingStays) {
    const uint8_t source[] = {255, 255, 255, 51, 9, 9, 0, 0, 0, 255};
    std::array<uint16_t, 9> words;
    words.fill(7);
    // Source rows are 6 bytes, a pixel and two of padding; target rows are 10 bytes, four words
    // and one of padding that must stay 7. White becomes 0.75 * 32767 = 24575.25, stored as 24575,
    // and alpha 51 becomes 51 / 255 * 32767 = 6553.4, stored as 6553.
    ASSERT_EQ(TRV::ConvertFrame(source, words.data(), 1, 2, OR709, TRV::kBGRA8, 6, OR2100HLG, TRV::kBGRA16, 10, {}), 0);
    EXPECT_EQ(words, (std::array<uint16_t, 9>{24575, 24575, 24575, 6553, 7, 0, 0, 0, 32767}));

    // Full BT.2020 green has negative red and blue in BT.709, which clip to 0, and a green above
    // 1, which clips to 255.
    std::array<uint8_t, 4> green{0, 255, 0, 3};
    TRV::ConvertFrame(green.data(), green.data(), 1, 1, OR2100PQ, TRV::kBGRA8, 4, OR709, TRV::kBGRA8, 4, {});
    EXPECT_EQ(green, (std::array<uint8_t, 4>{0, 255, 0, 3}));
}

TEST(Truvane, WhatIsUnknownChangesNothing) {
    const struct {
        ColorSpace space;
        zelmediatypes::PixelFormat format;
    } cases[] = {
        {{}, TRV::kBGRA8}, {{5, 1, 1}, TRV::kBGRA8}, {{1, 13, 1}, TRV::kBGRA8}, {OR2100PQ, TRV::kAnyPixelFormat}};
    // Each case is tried as source and as target. Both calls work in place, so a write before the
    // refusal would alter the pixel.
    for (const auto& row : cases) {
        uint32_t pixel = 0x40506070;
        EXPECT_LT(TRV::ConvertFrame(&pixel, &pixel, 1, 1, row.space, row.format, 4, OR709, TRV::kBGRA8, 4, {}), 0);
        EXPECT_LT(TRV::ConvertFrame(&pixel, &pixel, 1, 1, OR709, TRV::kBGRA8, 4, row.space, row.format, 4, {}), 0);
        EXPECT_EQ(pixel, 0x40506070u);
    }
}

// With false the matrix is that of BT.709 even for a BT.2100 space: 1.5748 is 2 * (1 - 0.2126).
// With true it follows the space: 0.2627 is the red weight of BT.2020, and 1.8814 is 2 * (1 -
// 0.0593).
TEST(Truvane, TheYUVMatricesAreThoseOfTheRenderingSpace) {
    const TRV::RGBYUVConversionMatrices plain = TRV::GetRGBYUVConversionMatrices(OR2100PQ, false);
    EXPECT_NEAR(plain.mRGBToYUV[1][0], -0.114572, 1e-6);
    EXPECT_NEAR(plain.mRGBToYUV[2][1], -0.454153, 1e-6);
    EXPECT_NEAR(plain.mYUVToRGB[0][2], 1.5748, 1e-6);

    const TRV::RGBYUVConversionMatrices aware = TRV::GetRGBYUVConversionMatrices(OR2100PQ, true);
    EXPECT_NEAR(aware.mRGBToYUV[0][0], 0.2627, 1e-6);
    EXPECT_NEAR(aware.mYUVToRGB[2][1], 1.8814, 1e-6);
}

} // namespace
} // namespace TruvaneTest

/*
 * Converts single pixels with the colour space classes and compares them with published levels.
 * The RGB test goes through Convert, which gives all classes one function signature, so that a
 * table can name the class for each case. Pixels are four floats in the order blue, green, red,
 * alpha.
 */
#include "Sorvane/ColorSpaces.h"

#include <gtest/gtest.h>

#include <cmath>

namespace ColorSpacesTest {
namespace {

struct Case {
    const char* what;
    void (*convert)(float* pixel, const float* matrix);
    float white;       // nits that become 1
    float signal[3];   // red, green, blue
    float expected[3]; // red, green, blue
};

template <class Space>
void Convert(float* pixel, const float* matrix) {
    // Source and target are the same pixel, so the conversion must also work in place.
    Space().ConvertPixelsToRec709(pixel, pixel, 1, false, matrix);
}

// This power curve applies from 0.018 upwards; below that BT.709 is linear with slope 4.5, which
// is why the table writes 4.5f * 0.0164f for the smallest share.
float Encode709(float light) { return 1.099f * std::pow(light, 0.45f) - 0.099f; }

TEST(ColorSpaces, MeetPublishedLevels) {
    // About 0.706. It is the expected signal where 1000 nits meet a white of 2000.
    const float half = Encode709(0.5f);
    // PQ: 58 % is 203 nits, 75 % nearly 1000 (ITU-R BT.2408); HLG reference white is 75 %, 203 nits.
    // Red of BT.709 is 0.6274, 0.0691, 0.0164 in the primaries of BT.2020 (ITU-R BT.2087).
    const Case kCases[] = {
        {"PQ white", Convert<SV::PQColorSpace>, 203, {0.5807f, 0.5807f, 0.5807f}, {1, 1, 1}},
        {"PQ half", Convert<SV::PQColorSpace>, 2000, {0.7518f, 0.7518f, 0.7518f}, {half, half, half}},
        {"HLG white", Convert<SV::HLGColorSpace>, 203, {0.75f, 0.75f, 0.75f}, {1, 1, 1}},
        {"BT.2020 red",
         Convert<SV::Rec2020ColorSpace>,
         100,
         {Encode709(0.6274f), Encode709(0.0691f), 4.5f * 0.0164f},
         {1, 0, 0}},
        {"BT.709 stays", Convert<SV::Rec709ColorSpace>, 100, {0.2f, 0.7f, 0}, {0.2f, 0.7f, 0}},
        {"beyond white", Convert<SV::PQColorSpace>, 100, {1.5f, 1, 1}, {1, 1, 1}},
    };
    for (const Case& test : kCases) {
        const float scale = 1 / test.white;
        // Scales light so that the case's white becomes 1, without mixing the channels.
        const float matrix[9] = {scale, 0, 0, 0, scale, 0, 0, 0, scale};
        float pixel[4] = {test.signal[2], test.signal[1], test.signal[0], 0.25f};
        test.convert(pixel, matrix);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(pixel[2 - i], test.expected[i], 0.005f) << test.what << i;
        // Alpha has to pass through unchanged.
        EXPECT_EQ(pixel[3], 0.25f);
    }
}

TEST(ColorSpaces, TakeLumaAndChromaApart) {
    // Full red in BT.2020: luma 0.2627, Cr 0.5.
    float pixel[4] = {0.5f, -0.2627f / 1.8814f, 0.2627f, 1};
    // The pixel goes in as Cr, Cb, Y, alpha and comes out as blue, green, red, alpha. Cb is (blue
    // - luma) / 1.8814, here -0.1396.
    SV::Rec2020ColorSpace().ConvertPixelsFromYUVtoRGB(pixel, pixel, 1);
    constexpr float kRed[] = {0, 0, 1, 1};
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(pixel[i], kRed[i], 1e-4f);
}

} // namespace
} // namespace ColorSpacesTest

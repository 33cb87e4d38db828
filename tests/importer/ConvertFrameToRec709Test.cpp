/*
 * Converts small HDR pictures to Rec. 709 in place and compares the result with curves computed
 * here from the published formulas. The first test sends one grey through several pixel formats,
 * with floats before and after, so that the format matters just to the conversion under test. The
 * second uses a saturated red, which shows errors of the colour matrix that grey would hide. Both
 * rely on SV_Convert to bring the result into a layout they can read.
 */
#include "ConvertFrameToRec709.h"

#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "host/QPix.h"

#include <gtest/gtest.h>

#include <cmath>

namespace ConvertFrameToRec709Test {
using Pakrill::HDRConversion;

namespace {

// The loops below run over the components as one block and ignore rowBytes, so a row must have no
// padding: 12 pixels take 48 bytes at 4 bytes each and 192 as floats.
constexpr int kWidth = 12, kHeight = 3;

// The parameter is an array of exactly five characters, a code of four and its terminator; a
// literal of another length does not compile.
host::QPixReference MakePicture(const char (&format)[5]) {
    return host::QPixReference(
        host::NewQPix(host::AllocatePicture(QB::SDKToBEPixelFormat(MakePixelFormatName(format)), kWidth, kHeight)));
}

// A straight line near black and a power above it. Half the light, 0.5, gives 1.099 x 0.732 -
// 0.099, about 0.705, the value that the tests expect.
double Encode709(double light) { return light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099; }

/// SMPTE ST 2084, from nits.
double EncodePQ(double nits) {
    const double power = std::pow(nits / 10000, 2610.0 / 16384);
    // For 150 nits the power term is about 0.512 and the signal about 0.55.
    return std::pow((3424.0 / 4096 + 2413.0 / 128 * power) / (1 + 2392.0 / 128 * power), 2523.0 / 32);
}

/// ITU-R BT.2100 HLG, from nits of grey on a display of 1000.
double EncodeHLG(double nits) {
    // Undoes the display's gamma of 1.2, which leads from the light on the display back to that of
    // the scene.
    const double scene = std::pow(nits / 1000, 1 / 1.2);
    constexpr double a = 0.17883277, b = 1 - 4 * a;
    // Chosen so that the two branches meet: at a scene light of 1/12 the root gives 0.5, and the
    // logarithm gives a x ln(4a) + c, which is 0.5 too.
    const double c = 0.5 - a * std::log(4 * a);
    return scene <= 1.0 / 12 ? std::sqrt(3 * scene) : a * std::log(12 * scene - b) + c;
}

} // namespace

TEST(ConvertFrameToRec709, GreyOfAnyFormatMeetsThePublishedCurves) {
    struct Case {
        HDRConversion from;
        double signal; ///< that means half the white
    };
    // Half the white is 150 nits of 300 for PQ, 101.5 of 203 for HLG, and 0.5 of 1 for Rec. 2020.
    // Hence one expected value serves all three.
    const Case kCases[] = {{HDRConversion::pq, EncodePQ(150)},
                           {HDRConversion::hlg, EncodeHLG(101.5)},
                           {HDRConversion::rec2020, Encode709(0.5)}};
    struct Format {
        char name[5];
        // Zero marks the float format, which has no codes and gets a fixed tolerance.
        int32_t codes; ///< from black to white
    };
    // Video range has fewer codes than the bits allow: 940 - 64 = 876 with 10 bits and 235 - 16 =
    // 219 with 8.
    constexpr Format kFormats[] = {{"BGra", 0}, {"bgra", 255}, {"v211", 876}, {"p010", 876}, {"uyv7", 219}};
    for (const Case& test : kCases) {
        for (const Format& format : kFormats) {
            SCOPED_TRACE(std::string(format.name) + " from " + std::to_string(static_cast<int>(test.from)));
            // The grey goes in and comes out as floats; only the conversion under test sees the format.
            const auto floats = MakePicture("BGra"), picture = MakePicture(format.name);
            const host::Picture &source = host::GetPicture(floats.get()), &target = host::GetPicture(picture.get());
            for (int i = 0; i < kWidth * kHeight * 4; ++i)
                reinterpret_cast<float*>(source.pixels.get())[i] = i % 4 == 3 ? 1 : static_cast<float>(test.signal);
            const auto convert = [](const host::Picture& from, const host::Picture& to) {
                return SV_Convert(from.pixels.get(), from.rowBytes, SV_ZELPixelFormatToSVPixelFormat(from.pixelFormat),
                                  to.pixels.get(), to.rowBytes, SV_ZELPixelFormatToSVPixelFormat(to.pixelFormat),
                                  kWidth, kHeight, 4);
            };
            // Source to target, conversion in place, then target back to source: the floats that
            // held the input are overwritten with the result.
            ASSERT_EQ(convert(source, target), 0);
            Pakrill::ConvertFrameToRec709(picture.get(), test.from);
            ASSERT_EQ(convert(target, source), 0);
            // A code of the source is worth up to two after the curves.
            const double tolerance = format.codes ? 2.5 / format.codes : 0.002;
            for (int i = 0; i < kWidth * kHeight * 4; ++i) {
                // Each fourth component is alpha, which must come back as 1.
                const double expected = i % 4 == 3 ? 1 : Encode709(0.5);
                ASSERT_NEAR(reinterpret_cast<const float*>(source.pixels.get())[i], expected, tolerance) << i;
            }
        }
    }
}

TEST(ConvertFrameToRec709, ColoursKeepTheirHueInEveryFormat) {
    // Red of BT.709 in the primaries of BT.2020 (ITU-R BT.2087), at half the white, as PQ.
    const double red[] = {EncodePQ(150 * 0.6274), EncodePQ(150 * 0.0691), EncodePQ(150 * 0.0164)};
    const auto rgb = MakePicture("bgra"), ycbcr = MakePicture("VUYA");
    // Luma is weighted from the encoded signals, not from light, with the BT.2020 coefficients.
    const double luma = 0.2627 * red[0] + 0.6780 * red[1] + 0.0593 * red[2];
    const uint8_t bgra[] = {static_cast<uint8_t>(std::lround(255 * red[2])),
                            static_cast<uint8_t>(std::lround(255 * red[1])),
                            static_cast<uint8_t>(std::lround(255 * red[0])), 255};
    // In the order V, U, Y, alpha. The divisors follow from the luma weights: 1.4746 = 2 x (1 -
    // 0.2627) for red and 1.8814 = 2 x (1 - 0.0593) for blue.
    const uint8_t vuya[] = {static_cast<uint8_t>(std::lround(128 + 224 * (red[0] - luma) / 1.4746)),
                            static_cast<uint8_t>(std::lround(128 + 224 * (red[2] - luma) / 1.8814)),
                            static_cast<uint8_t>(std::lround(16 + 219 * luma)), 255};
    for (const auto& [picture, pixel] : {std::pair(&rgb, bgra), {&ycbcr, vuya}}) {
        const host::Picture& frame = host::GetPicture(picture->get());
        for (int i = 0; i < kWidth * kHeight * 4; ++i) frame.pixels.get()[i] = pixel[i % 4];
        Pakrill::ConvertFrameToRec709(picture->get(), HDRConversion::pq);
        uint8_t result[kWidth * kHeight * 4];
        ASSERT_EQ(SV_Convert(frame.pixels.get(), frame.rowBytes, SV_ZELPixelFormatToSVPixelFormat(frame.pixelFormat),
                             result, 4 * kWidth,
                             SV_ZELPixelFormatToSVPixelFormat(QB::SDKToBEPixelFormat(MakePixelFormatName("bgra"))),
                             kWidth, kHeight, 4),
                  0);
        // Byte 2 is red, expected at 255 x 0.705, about 180. The first pixel stands for all, since
        // they were filled alike.
        EXPECT_NEAR(result[2], 255 * Encode709(0.5), 4);
        // A code more or less near black is worth many after the curve of Rec. 709.
        EXPECT_LT(result[0], 35);
        EXPECT_LT(result[1], 35);
    }
}
} // namespace ConvertFrameToRec709Test

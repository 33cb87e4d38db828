/*
 * Checks how mosaics of raw samples are developed into colour pictures, through both the fast
 * buffer and CGxComplexFrameBuffer. The tests build a known picture, reduce it to a mosaic,
 * develop it and measure how far the result is from the original. Around that they check which
 * method a display size selects, the white balance gains, the grey fallback and the Alexa log
 * encoding. Metadata goes in as text properties, and the pipeline description tells which steps
 * ran.
 */
#include "frame_buffers/RawDevelopment.h"
#include "../support/FastPictures.h"
#include "frame_buffers/GxAlexaLogCParams.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxRenderQuality.h"
#include "services/GxGlobalSettings.h"
#include "services/GxValue.h"

#include <cmath>

namespace RawDevelopmentTest {
using namespace test_support;
using Tinctora::CGxComplexFrameBuffer;
using Pixel = Picture::Pixel;

namespace {

constexpr uint32_t kWidth = 40, kHeight = 24;
/// The edges repeat samples of other colours, which tints so many pixels.
constexpr uint32_t kBorder = 5;

using Properties = std::initializer_list<std::pair<const char*, const char*>>;

void Add(CGxPropertyList& list, Properties properties) {
    for (const auto& [name, text] : properties) list.AddValue(std::make_unique<CGxValue>(name, CGxString(text)));
}

Picture Flat(Pixel colour, uint32_t width = kWidth, uint32_t height = kHeight) {
    return Picture::Of(width, height, [=](uint32_t, uint32_t) { return colour; });
}

// Writes the picture in the wanted precision, then reduces it to the samples of the pattern. A
// mosaic that fails is only recorded with EXPECT_TRUE, because ASSERT_TRUE cannot be used in a
// function that returns a value.
Fast::Ptr MosaicOf(const Picture& picture, uint32_t pattern, uint32_t precision = GxPrecision::kFloat) {
    auto raw = MakeBuffer({picture.width, picture.height, true, precision, GxColorModel::kRGB, GxChannelOrder::kRGB});
    WritePicture(*raw, picture.Converted(GxPrecision::kFloat, precision));
    EXPECT_TRUE(raw->bMosaic(pattern, false, false));
    return raw;
}

// Reads through GetPixelFloat, so results of different precision can be compared as floats.
Picture PictureOf(const CGxComplexFrameBuffer& image) {
    return Picture::Of(image.nGetWidth(), image.nGetHeight(), [&](uint32_t x, uint32_t y) {
        float rgba[4];
        image.GetPixelFloat(x, y, rgba);
        return Pixel{rgba[0], rgba[1], rgba[2], rgba[3]};
    });
}

/// The root of the mean square, away from the border.
double Distance(const Picture& a, const Picture& b) {
    // Pictures of different sizes are infinitely far apart, which fails the checks for a small
    // distance.
    if (a.width != b.width || a.height != b.height) return INFINITY;
    double sum = 0, count = 0;
    // Both sides must be longer than 10 pixels, or no pixel is left to average. Half of a 41 by 25
    // frame is 20 by 12 and still leaves 10 by 2. Alpha is not compared.
    for (uint32_t y = kBorder; y < a.height - kBorder; ++y)
        for (uint32_t x = kBorder; x < a.width - kBorder; ++x)
            for (size_t c = 0; c < 3; ++c, ++count) sum += std::pow(a.At(x, y)[c] - b.At(x, y)[c], 2);
    return std::sqrt(sum / count);
}

SGxRenderQuality Seen(const char* size, uint32_t quality = SGxRenderQuality::kNormal) {
    return {0, 0, size, quality, false};
}

std::string History(const CGxComplexFrameBuffer& image) {
    CGxString text;
    image.oPipelinePath.GetDescription(text);
    return text.pcGetText();
}

TEST(RawDevelopment, AFlatColourComesBackThroughBothClasses) {
    // Green has no entry and keeps its value. The red gain of 9 belongs to the other set, which is
    // not chosen here, so it must have no effect.
    CGxPropertyList gains;
    Add(gains, {{"Internal.Format.BayerWB.Red", "2"},
                {"Internal.Format.BayerWB.Blue", "1.6666667"},
                {"Internal.Clip.BayerWB.Red", "9"}});
    constexpr struct {
        uint32_t width, height, vertical, horizontal, precision;
        bool balanced;
    } kFrames[] = {{40, 24, 0, 0, GxPrecision::kFloat, false},
                   {40, 24, 3, 0, GxPrecision::k16Bit, true},
                   {40, 24, 0, 3, GxPrecision::kFloat, true},
                   {40, 24, 3, 3, GxPrecision::k16Bit, false},
                   {41, 25, 3, 3, GxPrecision::kFloat, true}};
    for (uint32_t pattern = 1; pattern <= 4; ++pattern) {
        for (const auto& f : kFrames) {
            for (const auto& quality :
                 {Seen("W25% H25%"), Seen("W60% H60%"), Seen(""), Seen("", SGxRenderQuality::kDraft)}) {
                SCOPED_TRACE(testing::Message() << "pattern " << pattern << ", frame " << &f - kFrames << ", "
                                                << quality.oResample.Format().pcGetText());
                // The draft has 8 bits, which hold these exactly.
                const Pixel expected = f.balanced ? Pixel{0.8, 0.6, 1 / 3.0} : Pixel{0.4, 0.6, 0.2};
                // Only balanced frames pass the gains, which turn 0.4 into 0.4 * 2 = 0.8 and 0.2
                // into 0.2 * 1.6666667 = 1/3. In 8 bits the values are whole numbers, such as 0.4
                // * 255 = 102 and 255 / 3 = 85.
                const CGxPropertyList* metadata = f.balanced ? &gains : nullptr;
                const auto raw = MosaicOf(Flat({0.4, 0.6, 0.2}, f.width, f.height), pattern, f.precision);
                // Mirroring moves the samples, so developing must take the mirrored arrangement
                // into account to get the colours right.
                ASSERT_TRUE(raw->bMirror(f.vertical, f.horizontal));

                // Works on a copy, because the raw buffer itself is developed in place further
                // down.
                const auto complex = raw->poClone(Fast::kCloneCopy)->poCreateComplexFrameBuffer(true);
                ASSERT_TRUE(complex->bDeBayerInPlace(&quality.oResample, metadata));
                EXPECT_LT(Distance(PictureOf(*complex), Flat(expected, f.width, f.height)), 1e-4);
                EXPECT_FALSE(complex->oColorInfo.bBayer);

                // The odd-sized frame also covers development at half size, where 41 by 25 becomes
                // 20 by 12. Odd pattern numbers ask for planar output.
                const bool half = f.width % 2, planar = pattern % 2;
                ASSERT_TRUE(raw->bDeBayer(&quality, metadata, planar, half, false));
                EXPECT_EQ(raw->GetFormat().bPlanar, planar);
                const Picture developed = ReadPicture(*raw).Converted(raw->GetFormat().nPrecision, GxPrecision::kFloat);
                EXPECT_LT(Distance(developed, Flat(expected, f.width >> half, f.height >> half)), 1e-4);
            }
        }
    }
}

TEST(RawDevelopment, TheBetterMethodsComeCloserToAPictureWithEdges) {
    const Picture picture = Picture::Of(kWidth, kHeight, [](uint32_t x, uint32_t y) {
        // Blocks of 7 by 5 pixels alternate between light and dark, giving the edges on which the
        // methods differ.
        const double light = (x / 7 + y / 5) % 2 ? 0.8 : 0.2;
        return Pixel{light, light * 0.9, light * 0.7};
    });
    const auto raw = MosaicOf(picture, GxBayerPattern::kGRBG)->poCreateComplexFrameBuffer();
    // Develops the same raw image anew for each size and checks by the step in its history that
    // the intended method ran, so the errors compared below belong to the methods they are named
    // for.
    const auto error = [&](const char* size, const char* step) {
        const SGxRenderQuality quality = Seen(size);
        const auto developed = raw->poDeBayer(&quality.oResample, nullptr);
        EXPECT_NE(History(*developed).find(step), std::string::npos) << History(*developed);
        return Distance(PictureOf(*developed), picture);
    };
    const double low = error("W25% H25%", "CPU deBayer (LQ)");
    EXPECT_LT(error("W60% H60%", "CPU deBayer (SQ)"), 0.7 * low);
    // A height of 70% is enough to select the best method even though the width is only 25%.
    EXPECT_LT(error("W25% H70%", "CPU deBayer (HQ)"), 0.7 * low);
}

TEST(RawDevelopment, ArtifactsAreRemovedOnlyWhereTheyWouldShow) {
    const Picture noise = ReadPicture(*MakeBuffer(kWidth, kHeight, GxPrecision::kFloat));
    // Builds a new mosaic for each call, since bDeBayer replaces the samples with the developed
    // picture.
    const auto develop = [&](const char* size, bool noRemoval) {
        const auto raw = MosaicOf(noise, GxBayerPattern::kRGGB);
        const SGxRenderQuality quality = Seen(size);
        EXPECT_TRUE(raw->bDeBayer(*size ? &quality : nullptr, nullptr, false, false, noRemoval));
        return ReadPicture(*raw);
    };
    const Picture kept = develop("", true), removed = develop("", false);
    // The two pictures must differ first, or the exact matches that follow would prove nothing. At
    // 95% the result equals the one with removal and at 85% the one without, so the switch lies
    // between these sizes.
    EXPECT_GT(Distance(kept, removed), 0);
    EXPECT_EQ(Distance(develop("W95% H95%", false), removed), 0);
    EXPECT_EQ(Distance(develop("W85% H85%", false), kept), 0);
}

TEST(RawDevelopment, TheGainsFollowTheSitesOfThePatternAndTheChosenSet) {
    CGxPropertyList metadata;
    Add(metadata, {{"Internal.UseClipBayerWB", "1"}, {"Internal.Format.BayerWB.Red", "2"}});
    // The setting chooses the Clip set, which is still empty. The red gain in the Format set must
    // not be used in its place, so there is no result.
    EXPECT_FALSE(GxGetWhiteBalance(GxBayerPattern::kRGGB, &metadata));
    Add(metadata, {{"Internal.Clip.BayerWB.Green1", "3"}, {"Internal.Clip.BayerWB.Green2", "4"}});
    for (uint32_t pattern = 1; pattern <= 4; ++pattern) {
        // The four components follow the sites of the 2 by 2 pattern row by row. Where the first
        // site is green, the greens lie at x and w; otherwise they lie at y and z. Green1 is the
        // one in the upper row.
        const bool startsWithGreen = pattern == GxBayerPattern::kGBRG || pattern == GxBayerPattern::kGRBG;
        const CGxScriptParser gains = GxGetWhiteBalance(pattern, &metadata).value();
        EXPECT_EQ(gains.fGetVariable(startsWithGreen ? "gain4.x" : "gain4.y", 0), 3);
        EXPECT_EQ(gains.fGetVariable(startsWithGreen ? "gain4.w" : "gain4.z", 0), 4);
    }
}

TEST(RawDevelopment, WithoutAPatternOrSwitchedOffTheSamplesShowAsGrey) {
    const auto raw = MosaicOf(Flat({0.5, 0.25, 0.75}), GxBayerPattern::kRGGB);
    // The expected picture repeats each sample in three channels with alpha 1. It has to be read
    // before the buffer is developed below.
    const Picture grey = ReadPicture(*raw).Mapped([](Pixel p) { return Pixel{p[0], p[0], p[0], 1}; });

    CGxStorage* settings = Tinctora::CGxGlobalSettings::poGetInstance()->poGetUserSettings();
    // Algorithm 0 switches the development off. The settings belong to a shared instance, so 3 is
    // set again afterwards; otherwise tests that run later in the same process would get grey
    // pictures too.
    settings->SetInt("Application.OpenGLBlitter.DeBayerAlgorithm", 0);
    EXPECT_EQ(Distance(PictureOf(*raw->poCreateComplexFrameBuffer()->poDeBayer(nullptr, nullptr)), grey), 0);
    settings->SetInt("Application.OpenGLBlitter.DeBayerAlgorithm", 3);

    raw->bSetBayerPattern(GxBayerPattern::kNone);
    // Without a pattern the first call still succeeds and gives grey. The buffer then no longer
    // holds raw samples, so a second call is refused, as is developing a complex image made from
    // it.
    ASSERT_TRUE(raw->bDeBayer(nullptr, nullptr, false, false, false));
    EXPECT_TRUE(Shows(*raw, grey));
    EXPECT_FALSE(raw->bDeBayer(nullptr, nullptr, false, false, false));
    EXPECT_FALSE(raw->poCreateComplexFrameBuffer()->poDeBayer(nullptr, nullptr));
}

TEST(RawDevelopment, MidGreyGetsThePublishedLogCCodeAtEveryExposureIndex) {
    for (const char* index : {"160", "400", "800", "1600", "3200"}) {
        // The signal for mid grey falls as the index rises: 4 / 160 = 0.025 and 4 / 3200 =
        // 0.00125. The code must come out as 0.391 each time.
        const double signal = 4 / std::atof(index);
        const auto frame = MakeBuffer(kWidth, kHeight, GxPrecision::kFloat);
        WritePicture(*frame, Flat({signal, signal, signal, signal}));
        const auto image = frame->poCreateComplexFrameBuffer();
        // With custom settings switched on, the Asset index has to win over the Src index of 50.
        Add(image->oProperties,
            {{"Asset.Alexa.UseCustomSettings", "1"}, {"Asset.Alexa.ISO", index}, {"Src.Alexa.ISO", "50"}});
        image->oColorInfo.bCameraLog = true;
        // The second call must succeed without encoding again, or the code would move away from
        // 0.391.
        ASSERT_TRUE(image->bApplyAlexaLogC(false, true) && image->bApplyAlexaLogC(false, true));
        // The fourth channel is checked as well, since the second argument true asks for it to be
        // encoded too. Pixel copies the values out of the temporary picture for the loop.
        for (const double code : Pixel(PictureOf(*image).At(9, 9))) EXPECT_NEAR(code, 0.391, 5e-4) << index;

        // The samples are 20 times the signal, for example 20 * 0.005 = 0.1 at index 800, and the
        // PreGain of 20 must be divided out again before encoding. This time the index comes from
        // the Src property.
        const auto raw = MosaicOf(Flat({20 * signal, 20 * signal, 20 * signal}), GxBayerPattern::kBGGR)
                             ->poCreateComplexFrameBuffer();
        Add(raw->oProperties, {{"Src.Alexa.ISO", index}, {"Src.Alexa.CCT", "5600"}, {"Src.Alexa.PreGain", "20"}});
        raw->oColorInfo.bCameraLog = true;
        const auto developed = raw->poDeBayer(nullptr, nullptr);
        EXPECT_LT(Distance(PictureOf(*developed), Flat({0.391, 0.391, 0.391})), 5e-4) << index;
        // Developing includes the log step and clears the flag that asked for it.
        EXPECT_FALSE(developed->oColorInfo.bCameraLog);
        EXPECT_NE(History(*developed).find("Alexa LinearToLog"), std::string::npos);
    }
}

TEST(RawDevelopment, TheLogStepMixesTheChannelsForTheColourTemperature) {
    SGxAlexaLogCParams params;
    params.GetCCTMatrix(3200);
    // Encodes a single pixel under the same colour temperature as the matrix above. With rgba
    // false the channels are mixed before encoding; with true they are encoded as they are.
    const auto encoded = [](Pixel colour, bool rgba) {
        const auto frame = MakeBuffer(1, 1, GxPrecision::kFloat);
        WritePicture(*frame, Flat(colour, 1, 1));
        const auto image = frame->poCreateComplexFrameBuffer();
        Add(image->oProperties, {{"Src.Alexa.CCT", "3200"}});
        image->oColorInfo.bCameraLog = true;
        EXPECT_TRUE(image->bApplyAlexaLogC(false, rgba));
        return Pixel(PictureOf(*image).At(0, 0));
    };
    const Pixel sensor = {0.2, 0.1, 0.15, 1};
    Pixel wide{};
    // Multiplies the matrix by the sensor colour, with i / 3 as row and i % 3 as column. The sums
    // need the zeros that wide starts with. Encoding this result without mixing must match the
    // sensor colour encoded with it; the fourth channel stays 0 and is not compared.
    for (int i = 0; i < 9; ++i) wide[i / 3] += params.wgMatrix[i / 3][i % 3] * sensor[i % 3];
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(encoded(sensor, false)[c], encoded(wide, true)[c], 1e-5);
}

} // namespace
} // namespace RawDevelopmentTest

/*
 * Tests what frame buffers carry besides their pixels, and the helpers around them. Metadata and
 * pipeline paths are copied between buffers and read back as text, TGA files are written to a
 * temporary folder and loaded, and render qualities go from text to an object and back. The other
 * tests compare colour matrices, LogC parameters and pixel format codes with worked-out or
 * tabulated values. Several tests reuse one object for a row of cases, so the order of the cases
 * matters there.
 */
#include "frame_buffers/GxAlexaLogCParams.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxHostPixelFormat.h"
#include "frame_buffers/GxRenderQuality.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "services/GxGlobalSettings.h"
#include "services/GxValue.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <fstream>
#include <sstream>

namespace GxFrameBufferTest {
using namespace GxFormat;
using Tinctora::CGxComplexFrameBuffer;

namespace {

std::string Describe(const CGxPipelinePath& path) {
    // The text is not empty at first, so a description that is appended instead of replacing it
    // would show.
    CGxString text = "left over";
    path.GetDescription(text);
    return text.pcGetText();
}

TEST(FrameBuffer, MetadataTravelsAndColourInformationOnlyWhenAsked) {
    CGxSimpleFrameBuffer source;
    source.oColorInfo.bBayer = true;
    source.oRenderSize = {{1, 2}, 3, 4};
    source.oAspectRatioCorrection = {2, 3, true};
    source.oProperties.AddValue(std::make_unique<CGxValue>("Shared", "theirs"));
    source.oPipelinePath.AppendText("A");
    source.SetChannelOrder(kOrderBGR);

    CGxSimpleFrameBuffer target;
    target.oProperties.AddValue(std::make_unique<CGxValue>("Shared", "ours"));
    target.oProperties.AddValue(std::make_unique<CGxValue>("Own", "stays"));
    target.oPipelinePath.AppendText("C");
    // Of the properties, one with the same name is replaced and the target's own one stays. The
    // channel order describes the target's pixels and is therefore not taken over, and without the
    // flag neither is the colour information.
    target.CopyMetadataFrom(source, false);
    EXPECT_FALSE(target.oColorInfo.bBayer);
    EXPECT_EQ(target.oRenderSize.nHeight, 4u);
    EXPECT_EQ(target.oAspectRatioCorrection.dY, 3);
    EXPECT_TRUE(target.oProperties.sGetString("Shared") == "theirs");
    EXPECT_TRUE(target.oProperties.sGetString("Own") == "stays");
    EXPECT_EQ(target.nGetChannelOrder(), kOrderRGB);

    target.CopyMetadataFrom(source, true);
    // Copying a buffer onto itself must neither lose nor double its path.
    target.CopyMetadataFrom(target, true);
    EXPECT_TRUE(target.oColorInfo.bBayer);
    EXPECT_EQ(Describe(target.oPipelinePath), "A\n");
}

TEST(FrameBuffer, ReadsItsAspectRatioCorrection) {
    // A side counts as 1 if it is missing, is followed by letters or is too large, as 16 and 20
    // are; spaces and tabs do no harm. Text without a colon gives an active 1:1, and empty text
    // switches off the correction left by the cases before.
    const struct {
        const char* text;
        SGxAspectRatioCorrection expected;
    } kCases[] = {{"4:3", {4, 3, true}},      {"2:20", {2, 1, true}}, {" 16 : 9\t", {1, 9, true}}, {":3", {1, 1, true}},
                  {"0.1:2x", {0.1, 1, true}}, {"2", {1, 1, true}},    {"", {1, 1, false}}};
    CGxSimpleFrameBuffer buffer;
    for (const auto& [text, expected] : kCases) {
        buffer.oProperties.AddValue(std::make_unique<CGxValue>("Internal.AspectRatioCorrection", text));
        buffer.UpdateAspectRatioCorrection();
        const SGxAspectRatioCorrection& got = buffer.oAspectRatioCorrection;
        EXPECT_EQ(std::tie(got.dX, got.dY, got.bActive), std::tie(expected.dX, expected.dY, expected.bActive)) << text;
    }
}

TEST(FrameBuffer, TheMatrixFromTheSettingsUndoesTheirYCbCr) {
    const float* k = Tinctora::CGxGlobalSettings::poGetInstance()->pfGetYUVCoefficients();
    // The usual way to YCbCr, worked out by hand. For pure blue, blue minus luma is 1 - k[2],
    // which the division turns into 0.5; adding 0.5 makes it 1. The fourth column of the matrix
    // has to take these offsets out again.
    const double rgb[] = {0.9, 0.2, 0.6}, y = k[0] * rgb[0] + k[1] * rgb[1] + k[2] * rgb[2];
    const double cb = (rgb[2] - y) / (2 - 2 * k[2]) + 0.5, cr = (rgb[0] - y) / (2 - 2 * k[0]) + 0.5;

    CGxSimpleFrameBuffer buffer;
    buffer.SetYUVMatrixFromSettings();
    EXPECT_TRUE(buffer.oColorInfo.bHasMatrix);
    for (int i = 0; i < 3; ++i) {
        const float* row = buffer.oColorInfo.fMatrix[i];
        EXPECT_NEAR(row[0] * y + row[1] * cb + row[2] * cr + row[3], rgb[i], 1e-3);
    }
}

TEST(PipelinePath, TellsFormatsInWords) {
    // Byte order is left out for 8 bits, channel order for intensities, and size and stride where
    // they are 0. The size of 5000000000 does not fit into 32 bits.
    const std::pair<SGxFrameBufferFormat, std::string> kCases[] = {
        {{kRGB, k8Bit, kOrderBGR, true}, "RGB, Precision = 8 bits, Channel order =  BGR(A), Bottom to top"},
        {{kIntensity, kHalf, kOrderNone, true, true}, "Intensity, Precision = 16 bit float, Big Endian, Top to bottom"},
        {{kRGBA, k10Plus2Bit, kOrderRGB, false, true, 5000000000, 64},
         "RGBA, Precision = 10+2 bits, Channel order =  RGB(A), Little Endian, Top to bottom, "
         "Buffer size = 5000000000, Line stride = 64"},
        {{0x200, 0xFFFFFFFF, kOrderNone}, "Invalid, Precision = Invalid, Channel order =  None (error), Bottom to top"},
    };
    for (const auto& [format, text] : kCases) {
        CGxPipelinePath path;
        path.AppendFormat(format);
        EXPECT_EQ(Describe(path), "Format: Type = " + text + "\n");
    }
}

TEST(PipelinePath, InsertedStepsComeFirstInTheirOrder) {
    CGxPipelinePath path, other;
    std::string inserted;
    for (unsigned i = 0; i < 300; ++i) {
        other.AppendText(CGxString(i));
        inserted += std::to_string(i) + "\n";
    }
    path.AppendText("own");
    path.InsertStepsFrom(other);
    EXPECT_EQ(Describe(path), inserted + "own\n");
    EXPECT_EQ(Describe(other), inserted);
}

TEST(PipelinePath, OfABufferInLongUseStopsGrowing) {
    CGxSimpleFrameBuffer frame, working;
    // Each round hands the path to the working buffer and back with one more step, so without a
    // limit it would reach 2000 steps.
    for (int render = 0; render < 2000; ++render) {
        working.CopyMetadataFrom(frame, true);
        working.oPipelinePath.AppendText("Rendered");
        frame.CopyMetadataFrom(working, true);
    }
    EXPECT_LT(frame.oPipelinePath.nGetCount(), 1000u);
}

class Tga : public testing::Test {
protected:
    static std::string ReadFile(const std::string& path) {
        std::ostringstream bytes;
        bytes << std::ifstream(path, std::ios::binary).rdbuf();
        return bytes.str();
    }
    bool Load(CGxFrameBuffer& buffer, const std::string& bytes) {
        // The temporary stream closes at the end of this statement, so the file is complete before
        // it is loaded.
        std::ofstream(mPath, std::ios::binary) << bytes;
        return buffer.bLoadTGA(mPath.c_str());
    }
    // Takes only the pixels of each row, as lines may be padded: 17 pixels of 3 bytes are 51
    // bytes, not a multiple of 4.
    static std::string Pixels(const CGxFrameBuffer& buffer) {
        std::string pixels;
        for (uint32_t y = 0; y < buffer.nGetHeight(); ++y)
            pixels.append(reinterpret_cast<const char*>(buffer.ppGetRows()[y]),
                          buffer.nGetWidth() * buffer.nGetBytesPerPixel());
        return pixels;
    }
    /// One column of two 24-bit pixels, the bottom one first.
    static std::string SmallFile() { return std::string("\0\0\2\0\0\0\0\0\0\0\0\0\1\0\2\0\30\0", 18) + "botTOP"; }

    // Must be declared before mPath, which is initialised from it.
    test_support::TemporaryFolder mFolder;
    const std::string mPath = mFolder / "picture.tga";
};

TEST_F(Tga, FfmpegsFilesReadAsFfmpegReadsThem) {
    for (const std::string format : {"bgr24", "bgra"}) {
        const std::string raw = mFolder / "raw";
        // Run-length coding is switched off because the loader refuses such files. The second call
        // decodes the same file to raw pixels, which serve as the reference.
        const std::string command = "ffmpeg -v error -y -f lavfi -i testsrc=17x9 -frames 1 -rle 0 -pix_fmt " + format +
                                    " " + mPath + " && ffmpeg -v error -y -i " + mPath + " -f rawvideo " + raw;
        ASSERT_EQ(std::system(command.c_str()), 0);

        CGxSimpleFrameBuffer simple;
        CGxComplexFrameBuffer complex;
        for (CGxFrameBuffer* buffer : std::initializer_list<CGxFrameBuffer*>{&simple, &complex}) {
            ASSERT_TRUE(buffer->bLoadTGA(mPath.c_str()));
            EXPECT_EQ(buffer->nGetWidth(), 17u);
            EXPECT_EQ(buffer->nGetChannelOrder(), kOrderBGR);
            EXPECT_EQ(Pixels(*buffer), ReadFile(raw)) << format;
        }
    }
}

TEST_F(Tga, SkipsIdAndColourMapAndTurnsBottomUpFiles) {
    std::string file = SmallFile().insert(18, "id!"
                                              "MAPS");
    // The header now announces an id of 3 bytes and a colour map of 2 entries with 15 bits. An
    // entry takes 2 bytes, so the map is the 4 bytes of MAPS, and the pixels start 7 bytes later
    // than before.
    file[0] = 3, file[1] = 1, file[5] = 2, file[7] = 15;
    CGxSimpleFrameBuffer buffer;
    ASSERT_TRUE(Load(buffer, file));
    EXPECT_EQ(Pixels(buffer), "TOPbot");
}

TEST_F(Tga, OtherFilesLeaveTheBufferAsItWas) {
    const auto with = [](size_t at, char value) { return SmallFile().replace(at, 1, 1, value); };
    // Each file departs from SmallFile in one respect. Byte 2 is the image type, 12 to 15 are
    // width and height, 16 is the depth, and bit 4 of byte 17 means right to left. With 65535 x
    // 65535 pixels of 3 bytes the header promises about 12 GB, though only 6 bytes follow.
    const std::pair<const char*, std::string> kCases[] = {{"run lengths", with(2, 10)},
                                                          {"16 bits", with(16, 16)},
                                                          {"right to left", with(17, 16)},
                                                          {"no width", with(12, 0)},
                                                          {"an id that is not there", with(0, 1)},
                                                          {"half a header", SmallFile().substr(0, 9)},
                                                          {"a short row", SmallFile().substr(0, 23)},
                                                          {"12 GB promised", SmallFile().replace(12, 4, 4, '\xFF')}};
    CGxSimpleFrameBuffer buffer;
    EXPECT_FALSE(buffer.bLoadTGA(mPath.c_str()));
    ASSERT_TRUE(Load(buffer, SmallFile()));
    // The good picture loaded above has to survive every refusal, so the loader must not touch it
    // before a file has proved complete.
    for (const auto& [name, file] : kCases) {
        EXPECT_FALSE(Load(buffer, file)) << name;
        EXPECT_EQ(Pixels(buffer), "TOPbot") << name;
    }
}

TEST(RenderQuality, ReadsAndWritesItsText) {
    // The level comes first and cannot be left out; 4 is refused and the sign of -2 dropped. Case
    // and spaces do not matter, unknown words vanish, and a size of 100% is not written back.
    const std::pair<const char*, const char*> kCases[] = {
        {"0", "0"},
        {"2,max16f,better,dirty", "2,max16f,better,dirty"},
        {" 1 , 32F , Draft ", "1,32f,draft"},
        {"-2", "2"},
        {"3,unknown,BEST", "3,best"},
        {"0,trans[100% 100%],dirty", "0,trans,dirty"},
        {"4", nullptr},
        {"best", nullptr},
        {"", nullptr},
    };
    for (const auto& [given, written] : kCases) {
        CGxString text = given;
        const auto quality = SGxRenderQuality::poParse(text);
        ASSERT_EQ(quality != nullptr, written != nullptr) << given;
        if (!quality) continue;
        quality->Format(text);
        EXPECT_STREQ(text.pcGetText(), written);
    }
}

TEST(RenderQuality, ItsSizeFollowsTheLevelAndSurvivesTheText) {
    SGxRenderQuality quality(3, SGxRenderQuality::k8Bit, "640 480", SGxRenderQuality::kBest, false);
    EXPECT_EQ(quality.oResample.height.value, 480);
    // Each level halves the size, so level 3 gives 100 / 8 = 12.5 percent, which replaces the 640
    // x 480 given in pixels.
    quality.ApplyScaleLevel();
    CGxString text;
    quality.Format(text);
    const auto read = SGxRenderQuality::poParse(text);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->nFormat, SGxRenderQuality::k8Bit);
    EXPECT_TRUE(read->oResample == (CGxResampleSpecification{{12.5, true}, {12.5, true}}));

    SGxRenderQuality tooSmall(4, 0, "640 480", 1, false);
    tooSmall.ApplyScaleLevel();
    EXPECT_FALSE(tooSmall.oResample.width.bIsSet());
}

TEST(RenderQuality, ChoosesTheWorkingPrecision) {
    // Columns are the answers to requests 1, 2, 3, 4 and 10. With max16f a request for 2 is
    // answered with 3. Level 1 and a size of 50% each leave the other answers alone, but together
    // they bring all of them down to 1.
    const struct {
        const char* quality;
        std::array<uint32_t, 5> forRequests1To4And10;
    } kCases[] = {{"0", {1, 2, 3, 4, 4}},
                  {"0,trans,draft", {1, 2, 3, 1, 1}},
                  {"0,8", {1, 1, 1, 1, 1}},
                  {"0,32f", {2, 2, 2, 2, 2}},
                  {"1,max16f", {1, 3, 3, 4, 4}},
                  {"0,max16f[50% 50%]", {1, 3, 3, 4, 4}},
                  {"1,max16f[50% 50%]", {1, 1, 1, 1, 1}}};
    for (const auto& [name, expected] : kCases) {
        CGxString text = name;
        const auto quality = SGxRenderQuality::poParse(text);
        std::array<uint32_t, 5> got = {1, 2, 3, 4, 10};
        for (uint32_t& precision : got) precision = quality->nGetFastPrecision(precision);
        EXPECT_EQ(got, expected) << name;
    }
}

TEST(AlexaLogC, TheCurveHasThePublishedValues) {
    // The slope of the logarithm and its offset in the camera maker's tables for LogC3.
    const struct {
        double exposureIndex, gain, offset;
    } kPublished[] = {
        {160, 0.269036, 0.381991}, {400, 0.256598, 0.383999}, {800, 0.247190, 0.385537}, {1600, 0.237781, 0.387093}};
    SGxAlexaLogCParams params;
    for (const auto& [exposureIndex, gain, offset] : kPublished) {
        params.SetExposureIndex(exposureIndex);
        EXPECT_NEAR(params.encodingGain, gain, 1e-6);
        EXPECT_NEAR(params.encodingOffset, offset, 1e-6);
        EXPECT_EQ(params.maxValueGT1, exposureIndex == 1600);
    }
    // Relies on the loop having ended with 1600, the one exposure index here whose largest value
    // exceeds 1.
    EXPECT_NEAR(params.maxValue, 1.005419478, 1e-8);

    params.SetExposureIndex(400);
    const std::pair<double, double> kAt400[] = {
        {params.graySignalRcp, 100},       {params.linSlope, 3.908650337},        {params.linOffset, -1.388536991},
        {params.blackOffset, 0.064900607}, {params.negMaxValueM08, -0.096832179}, {params.maxValueM08Rcp, 10.3271455},
        {params.dSqr, 4.26599734}};
    for (const auto& [got, expected] : kAt400) EXPECT_NEAR(got, expected, 1e-6);

    params.GetCCTMatrix(3200);
    // The call before has changed the matrix, so the checks show that Reset restores it as well as
    // clearing the curve.
    params.Reset();
    EXPECT_EQ(params.dSqr, 0);
    EXPECT_NEAR(params.wgMatrix[0][1], -0.184001, 1e-6);
}

TEST(AlexaLogC, EveryColourTemperatureKeepsGreyAndLessRedLightNeedsMoreRedGain) {
    const uint32_t kLastOfBand[] = {2050, 2150, 2300, 2500, 2750, 3050, 3350,  3700,      4100,
                                    4500, 4900, 5350, 6050, 7000, 8250, 10000, UINT32_MAX};
    uint32_t band = 0, first = 0;
    double lastRed = 0, lastBlue = 100;
    for (uint32_t last : kLastOfBand) {
        EXPECT_EQ(nGetCCTBand(first), band);
        EXPECT_EQ(nGetCCTBand(last), band);
        SGxAlexaLogCParams params;
        params.GetCCTMatrix(last);
        // Rows that add up to 1 turn equal red, green and blue into the same grey.
        for (const double* row : params.wgMatrix) EXPECT_NEAR(row[0] + row[1] + row[2], 1, 1e-9);
        double red, blue;
        GetCCTGains(last, &red, &blue);
        EXPECT_TRUE(red > lastRed && blue < lastBlue) << last;
        // After the last band, last + 1 wraps to 0, which is not used any more.
        ++band, first = last + 1, lastRed = red, lastBlue = blue;
    }
}

TEST(HostPixelFormat, CapitalsTellThePrecision) {
    // No capital gives precision 1, one gives 5 and two give 2, while four are refused. An a
    // announces alpha and an x a channel to ignore.
    const std::pair<const char*, std::string> kCases[] = {
        {"bgra", "1 6 alpha"},  {"Bgrx", "5 6"},  {"BGra", "2 6 alpha"}, {"xrgb", "1 10"},
        {"Argb", "5 10 alpha"}, {"XRgb", "2 10"}, {"BGRA", "none"},      {"vuya", "none"}};
    for (const auto& [characters, expected] : kCases) {
        // The first character goes into the lowest byte.
        const uint32_t fourCC = characters[0] | characters[1] << 8 | characters[2] << 16 | characters[3] << 24;
        uint32_t precision = 0, order = 0;
        bool hasAlpha = false;
        const bool known = bGxMapHostPixelFormat(fourCC, precision, order, hasAlpha);
        EXPECT_EQ(known ? std::to_string(precision) + " " + std::to_string(order) + (hasAlpha ? " alpha" : "") : "none",
                  expected);
    }
}

} // namespace
} // namespace GxFrameBufferTest

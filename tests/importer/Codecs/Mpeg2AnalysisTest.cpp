/*
 * Checks how MPEG-2 clips are described, for XDCAM, IMX and intra-only 4:2:2. The tests vary the
 * label, the picture descriptor and the company name, and look at the subtype, pixel format, size
 * and bit rate that Describe finds. Where label, descriptor and stream disagree or one is silent,
 * they fix which one wins.
 */
#include "importer/Codecs/FakeClip.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

namespace Mpeg2AnalysisTest {
using namespace Zarquin;
using namespace test_support;
using MSDK::Pro::Types::Rational;
using mxf_testing::Set;

namespace {

constexpr const char* kXdcam35 = "06.0e.2b.34.04.01.01.03.04.01.02.02.01.03.03.00";
constexpr const char* kXdcam50 = "06.0e.2b.34.04.01.01.03.04.01.02.02.01.04.03.00";
constexpr const char* kImx = "06.0e.2b.34.04.01.01.01.04.01.02.02.01.02.01.01";

} // namespace

TEST(Mpeg2Analysis, KnowsTheFormatsOfXdcamCameras) {
    // The subtype follows from label, height, rate, scan and bit rate together. The first two rows
    // differ only in the scan, xdv2 against xdv8; the 25 fps rows differ only in the bit rate, and
    // 18 Mbit/s gets the general MPEG code.
    const struct {
        const char* coding;
        uint32_t height;
        Rational editRate;
        bool fields;
        int64_t bitRate;
        uint32_t subtype;
    } cases[] = {
        {kXdcam35, 1080, {30000, 1001}, true, 35000000, "xdv2"_codec},
        {kXdcam35, 1080, {30000, 1001}, false, 35000000, "xdv8"_codec},
        {kXdcam35, 1080, {25, 1}, true, 35000000, "xdv3"_codec},
        {kXdcam35, 1080, {25, 1}, true, 18000000, "MPEG"_codec},
        {kXdcam35, 720, {60000, 1001}, false, 35000000, "xdv9"_codec},
        {kXdcam50, 720, {60000, 1001}, false, 50000000, "xd59"_codec},
        {kXdcam50, 1080, {24000, 1001}, false, 50000000, "xd5b"_codec},
    };
    for (const auto& c : cases) {
        const auto found = Describe(MakeClip(Coding(
            c.coding,
            [&](Set& s) {
                s.Put("SampleRate", c.editRate).Put("BitRate", c.bitRate).Put("FrameLayout", c.fields);
                // With separate fields the metadata store the lines of one field, so 1080 becomes
                // 540. The flag itself serves as FrameLayout: 1 for fields, 0 for full frames.
                s.Put("StoredHeight", c.fields ? c.height / 2 : c.height);
            },
            u"Sony", "MPEG2VideoDescriptor")));
        ASSERT_TRUE(found);
        EXPECT_EQ(uint32_t{found->mVideoInfo.subtypeCode}, c.subtype);
    }
}

TEST(Mpeg2Analysis, TellsChromaOfFieldsFromThatOfFrames) {
    // Fields give yvi7 and frames yv17. A missing layout counts as fields, and a CodedContentType
    // of 2 makes them fields although the layout still says frames.
    const struct {
        const char* name;
        std::function<void(Set&)> picture;
        VmPixelFormat format;
    } cases[] = {
        {"frames", [](Set&) {}, "yv17"_format},
        {"fields", [](Set& s) { s.Put("FrameLayout", 1).Put("StoredHeight", 540); }, "yvi7"_format},
        {"no layout", [](Set& s) { s.Remove("FrameLayout"); }, "yvi7"_format},
        {"the stream's own word", [](Set& s) { s.Put("CodedContentType", 2); }, "yvi7"_format},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto found = Describe(MakeClip(Coding(kXdcam35, c.picture, u"Sony", "MPEG2VideoDescriptor")));
        ASSERT_TRUE(found);
        EXPECT_EQ(found->mPixelFormat, c.format);
    }
}

TEST(Mpeg2Analysis, BelievesTheSubsamplingOfMainConceptFiles) {
    // The label stands for 4:2:0, but for files of this writer the descriptor's 4:2:2 decides the
    // format. The text still names the label's coding and adds a line about the mismatch.
    const auto found = Describe(MakeClip(Coding(kXdcam35, {}, u"MainConcept GmbH")));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->mPixelFormat, "yuy3"_format);
    EXPECT_EQ(found->mChromaSubsampling, "4:2:2");
    EXPECT_EQ(found->mAnalysisText, u"MPEG-2 420 MPHL\nChroma subsampling mismatch detected\n");
}

TEST(ImxAnalysis, ReadsTheBitRateFromTheStreamWhenTheMetadataLackIt) {
    const auto tape = OpenFfmpegClip(Clip("imx50.mxf"));
    const auto picture = [](Set& s) { s.Put("StoredWidth", 720).Put("StoredHeight", 304).Put("FrameLayout", 1); };
    // Made-up metadata without a bit rate are joined with a real first frame, so the 50 Mbit/s can
    // only come from the stream.
    const auto found = Describe(MakeClip(Coding(kImx, picture), tape->firstFrame));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->mBitRate, 50000000u);
    // With neither a rate in the metadata nor a frame to read it from, the clip is refused.
    EXPECT_FALSE(Describe(MakeClip(Coding(kImx, picture), {})));
}

TEST(ImxAnalysis, ShowsTheWholeLineWithoutTheBlanking) {
    // Stored lines are those of one field and include blanking: 2 * 256 = 512 lines shrink to 486,
    // and 2 * 304 = 608 to 576.
    for (const auto& [storedLines, height] : {std::pair(256, 486), {304, 576}}) {
        const auto cleanAperture = [lines = storedLines](Set& s) {
            s.Put("FrameLayout", 1).Put("StoredWidth", 720).Put("StoredHeight", lines);
            // A smaller display size that must not win: the width stays 720 and the height does
            // not become 480.
            s.Put("DisplayWidth", 704).Put("DisplayHeight", 240);
        };
        const auto found = Describe(MakeClip(Coding(kImx, cleanAperture, u"Sony", "MPEG2VideoDescriptor")));
        ASSERT_TRUE(found);
        EXPECT_EQ(int32_t{found->mVideoInfo.width}, 720);
        EXPECT_EQ(int32_t{found->mVideoInfo.height}, height);
    }
}

TEST(Mpeg2Analysis, TakesIntraFramesOf422Alone) {
    const auto describe = [](int verticalSubsampling) {
        const auto picture = [&](Set& s) {
            s.Put("BitRate", 100000000).Put("VerticalSubsampling", verticalSubsampling);
        };
        return Describe(MakeClip(
            Coding("06.0e.2b.34.04.01.01.03.04.01.02.02.01.04.02.00", picture, u"Test", "MPEG2VideoDescriptor")));
    };
    const auto found = describe(1);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->mCodec, "mp2i"_codec);
    EXPECT_EQ(found->mPixelFormat, "yuy3"_format);
    EXPECT_EQ(found->mAnalysisText, u"MPEG-2 High Level Intra-Frame\nBitrate: 100 Mbps\n");
    const auto other = describe(2);
    // Another codec may take the 4:2:0 clip; it just must not be described as mp2i.
    EXPECT_TRUE(!other || other->mCodec != "mp2i"_codec);
}
} // namespace Mpeg2AnalysisTest

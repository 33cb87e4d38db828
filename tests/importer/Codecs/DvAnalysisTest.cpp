/*
 * Checks how DV clips are recognised from their label, stored size, edit rate and the recording
 * pack in the first frame. FrameWithPack plants that pack in a frame of zeros, MakeClip joins the
 * frame to the header metadata, and Describe has to combine the two. The later tests use frames
 * without a pack, so label and metadata alone decide there.
 */
#include "Codecs/CodecFamilies.h"
#include "importer/Codecs/FakeClip.h"

#include <gtest/gtest.h>

namespace DvAnalysisTest {
using namespace Zarquin;
using namespace test_support;
using mxf_testing::Set;

namespace {

/// A frame of zeros with one recording pack in the second sequence of its auxiliary data.
std::vector<uint8_t> FrameWithPack(size_t size, std::array<uint8_t, 3> pack) {
    std::vector<uint8_t> frame(size);
    // The 12000 skips the first sequence, and the whole offset comes to 12328. Five bytes are
    // written without a bounds check, so size must be at least 12333; the smallest frame used here
    // has 120000.
    uint8_t* p = frame.data() + 12000 + 240 + 80 + 3 + 5;
    // The sum covers the three data bytes but not the leading 0x64, and only its low byte is kept.
    // For C0, 24 and 02 the sum is E6, and E6 ^ 55 gives B3.
    const auto checksum = static_cast<uint8_t>((pack[0] + pack[1] + pack[2]) ^ 0x55);
    const uint8_t bytes[] = {0x64, pack[0], pack[1], pack[2], checksum};
    std::copy(std::begin(bytes), std::end(bytes), p);
    return frame;
}

} // namespace

TEST(DvAnalysis, ReadsWhatTheCameraNotedInTheFirstFrame) {
    using MSDK::Pro::Types::Rational;
    // The two 24-frame cases differ only in the first pack byte, C0 or 80, which moves the phase
    // from 9 to 2. For 720p the pack's rate is set against the edit rate: 25 at 50 edit units a
    // second means two units to a frame, while 50 means one.
    const struct {
        const char* name;
        const char* labelEnd;
        Rational editRate;
        size_t frameSize;
        std::array<uint8_t, 3> pack;
        uint32_t pulldownPhase; ///< 0: none
        int fieldType;
        bool hasFieldPairs;
        // Pairing halves the duration and rounds down, so 7 becomes 3. The -1 of an unfinished
        // recording must pass through unhalved. Cases that leave both values out expect 7 to stay
        // 7.
        int64_t duration = 7, expectedDuration = 7;
    } cases[] = {
        {"alternate pulldown", "01.01.00", {30000, 1001}, 120000, {0xC0, 0x24, 2}, 9, 2, false},
        {"standard pulldown", "01.01.00", {30000, 1001}, 120000, {0x80, 0x24, 2}, 2, 2, false},
        {"progressive", "02.05.00", {30000, 1001}, 480000, {0x80, 0x30, 0}, 0, 0, false},
        {"720p25 in pairs of edit units", "02.08.00", {50, 1}, 288000, {0x80, 0x25, 0}, 0, 1, true, 7, 3},
        {"the same while it is recorded", "02.08.00", {50, 1}, 288000, {0x80, 0x25, 0}, 0, 1, true, -1, -1},
        {"720p50", "02.08.00", {50, 1}, 288000, {0x80, 0x50, 0}, 0, 1, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string label = std::string("06.0e.2b.34.04.01.01.01.04.01.02.02.02.") + c.labelEnd;
        auto options = Coding(label.c_str());
        // The lambda refers to c, which works because MakeClip uses the options within the same
        // turn of the loop.
        options.adjust = [&](mxf_testing::Metadata& metadata) {
            metadata["CDCIEssenceDescriptor"].Put("SampleRate", c.editRate).Put("FrameLayout", 1);
            metadata.PutEverywhere("Duration", c.duration);
        };
        const auto clip = MakeClip(options, FrameWithPack(c.frameSize, c.pack));
        clip->editUnitByteCount = static_cast<uint32_t>(c.frameSize) + 512;
        const auto found = Describe(clip);
        ASSERT_TRUE(found);
        EXPECT_EQ(uint32_t{found->mVideoInfo.hasPulldown}, c.pulldownPhase != 0);
        EXPECT_EQ(uint32_t{found->mVideoInfo.pulldownPhase}, c.pulldownPhase);
        EXPECT_EQ(found->mVideoInfo.fieldType, c.fieldType);
        // Turns frames back into edit units: 7 frames are 14 units when they come in pairs.
        EXPECT_EQ(found->ScaleFrameCount(7), c.hasFieldPairs ? 14u : 7u);
        EXPECT_EQ(found->mDuration, c.expectedDuration);
        EXPECT_EQ(found->mEditRate.numerator(), c.hasFieldPairs ? 25 : c.editRate.numerator());
    }
}

TEST(DvAnalysis, TakesAContainerLabelInThePlaceOfTheCodingLabel) {
    const auto found =
        Describe(MakeClip(Coding("06.0e.2b.34.04.01.01.01.0d.01.03.01.02.02.41.01"), std::vector<uint8_t>(144000)));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->mPixelFormat, "dvp2"_format);
    EXPECT_EQ(found->mAnalysisText, u"DV 25\n");
    EXPECT_EQ(int32_t{found->mVideoInfo.height}, 576);
}

TEST(DvAnalysis, Knows1080i50ByItsStoredWidthWhateverTheLabelSays) {
    const struct {
        const char* name;
        MSDK::Pro::Types::Rational editRate;
        VmPixelFormat pixelFormat;
    } cases[] = {{"25 frames a second", {25, 1}, "dvp1"_format}, {"any other rate", {30000, 1001}, "dvn1"_format}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // This is the label of the progressive case above. The stored width of 1440 must overrule
        // it, and the edit rate only chooses between dvp1 and dvn1.
        const auto found = Describe(MakeClip(Coding("06.0e.2b.34.04.01.01.01.04.01.02.02.02.02.05.00",
                                                    [&](Set& picture) {
                                                        picture.Put("StoredWidth", 1440).Put("SampleRate", c.editRate);
                                                        picture.Put("DisplayWidth", 1920).Put("DisplayHeight", 1080);
                                                    }),
                                             std::vector<uint8_t>(576000)));
        ASSERT_TRUE(found);
        EXPECT_EQ(found->mPixelFormat, c.pixelFormat);
        EXPECT_EQ(found->mEditRate, c.editRate);
    }
}
} // namespace DvAnalysisTest

/*
 * Checks what the analysis concludes from a ProRes stream together with its metadata, and which
 * pixel format is then proposed to the host. Real clips are described directly, or their first
 * frame is put behind a made-up descriptor so that the two disagree. The last test leaves clips
 * aside: ChoosePixelFormats fills a set, and SelectClipFrameDescriptor uses it to rewrite the
 * host's record.
 */
#include "Codecs/ProResPixelFormats.h"

#include "importer/Codecs/FakeClip.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

namespace ProResAnalysisTest {
using namespace Zarquin;
using namespace test_support;
using MSDK::Pro::Types::Rational;
using mxf_testing::Set;

namespace {

constexpr const char* kProRes422HQ = "06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.04.00";

} // namespace

// The vectors are compared in order, so the sequence of the formats matters too. Half and quarter
// size, 960 x 540 and 480 x 270, are expected in one format, and the undecoded stream comes last,
// where the tests below look for it with back().
TEST(ProResAnalysis, OffersReducedSizesAndTheStreamItself) {
    const auto found = Describe(OpenFfmpegClip(Clip("prores.mxf")));
    const std::vector<DecodeFormat> expected = {
        {1920, 1080, "v211"_format}, {1920, 1080, "uyv7"_format}, {960, 540, "uyv7"_format},
        {480, 270, "uyv7"_format},   {1920, 1080, "UYv7"_format}, {1920, 1080, "@pch"_format},
    };
    EXPECT_EQ(found->mDecodeFormats, expected);
}

TEST(ProResAnalysis, BelievesTheStreamWhereItContradictsTheLabel) {
    const auto frame = OpenFfmpegClip(Clip("prores4444.mxf"))->firstFrame;
    const auto picture = [](Set& s) { s.Put("StoredWidth", 1280).Put("StoredHeight", 720); };
    // A 4444 stream under a 422 HQ label: the codec follows the stream, while the text names the
    // label and what was detected.
    const auto found = Describe(MakeClip(Coding(kProRes422HQ, picture), frame));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->mCodec, "ap4h"_codec);
    EXPECT_EQ(found->mAnalysisText, u"Apple ProRes 422 HQ (detected 444)\nProgressive");
    EXPECT_NE(found->mDecodeFormats.back().pixelFormat, "@p4h"_format) << "must not be copied without decoding";
}

TEST(ProResAnalysis, AlphaOfTheStreamCountsWhereTheMetadataAgree) {
    constexpr size_t kAlphaType = 25;
    auto frame = OpenFfmpegClip(Clip("prores4444.mxf"))->firstFrame;
    // The stream declares alpha in all the cases, so the differing results come from company and
    // depth alone.
    frame[kAlphaType] |= 2;
    // A depth in the metadata decides: 16 confirms the alpha and 0 denies it. Where the depth is
    // missing, the company decides whether the stream is believed.
    const struct {
        const char16_t* company;
        int alphaDepth; ///< -1: not in the metadata
        bool hasAlpha;
    } cases[] = {
        {u"Test", -1, false}, {u"Test", 16, true}, {u"Quivra Systems", -1, true}, {u"Quivra Systems", 0, false}};
    for (const auto& c : cases) {
        const auto picture = [&](Set& s) {
            // A depth of 0 is written, since it says something other than a missing one.
            if (c.alphaDepth >= 0) s.Put("AlphaSampleDepth", c.alphaDepth);
        };
        const auto found =
            Describe(MakeClip(Coding("06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.05.00", picture, c.company), frame));
        ASSERT_TRUE(found);
        EXPECT_EQ(found->mVideoInfo.alpha == 1, c.hasAlpha) << c.alphaDepth;
        // The undecoded stream may be offered just when its alpha is reported; otherwise a copy
        // would carry alpha that the clip is said not to have.
        EXPECT_EQ(found->mDecodeFormats.back().pixelFormat == "@p4h"_format, c.hasAlpha) << "copied only as it is";
    }
}

// Company, version and frame are the same in both passes, so the rate alone decides: 30000/1001
// yields no description, 25/1 does.
TEST(ProResAnalysis, RefusesFilesWithSlicesThatNobodyCanRead) {
    const auto frame = OpenFfmpegClip(Clip("prores.mxf"))->firstFrame;
    const Rational rates[] = {{30000, 1001}, {25, 1}};
    for (const Rational& rate : rates) {
        auto options = Coding(
            kProRes422HQ, [&](Set& s) { s.Put("SampleRate", rate); }, u"Apple Inc.");
        options.version = u"1.0.0 (29546.4.52)";
        EXPECT_EQ(Describe(MakeClip(options, frame)) != nullptr, rate.denominator() == 1);
    }
}

// The set's formats replace the proposed one at full size: the 8-bit one at quality 4, the 10-bit
// one for a draft in mode 1. In the other cases the proposal stays, and the call still returns 0.
TEST(ProResPixelFormats, ProposesAFormatThatTheDecoderDeliversAtTheSize) {
    ProResPixelFormatSet set;
    std::vector<VmPixelFormat> formats;
    ProResPixelFormatHelper::ChoosePixelFormats(set, "apch"_codec, true, false, false, formats);
    const VmPixelFormat eightBit = set.mEightBitFormat;
    const struct {
        const char* name;
        VmPixelFormat proposed;
        int32_t width, quality;
        uint32_t mode;
        VmPixelFormat expected;
    } cases[] = {
        {"full size, good quality", "bgra"_format, 1920, 4, 0, eightBit},
        {"full size, draft", "bgra"_format, 1920, 1, 1, set.mTenBitFormat},
        {"half size, which no format of the set has", "bgra"_format, 960, 1, 1, "bgra"_format},
        {"the host wants more than 8 bits", "Bgra"_format, 1920, 4, 0, "Bgra"_format},
        {"draft, but not in mode 1", "bgra"_format, 1920, 2, 0, "bgra"_format},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Zeroed, so that fields which the test does not set have a known value.
        host::ClipFrameDescriptorRecord record{};
        record.answerFormat = c.proposed;
        record.answerWidth = c.width;
        record.quality = c.quality;
        record.mode = c.mode;
        EXPECT_EQ(ProResPixelFormatHelper::SelectClipFrameDescriptor(set, record, 1920, 1080), 0);
        // The answer is written over the proposal in the same field.
        EXPECT_EQ(uint32_t{record.answerFormat}, c.expected);
    }
}
} // namespace ProResAnalysisTest

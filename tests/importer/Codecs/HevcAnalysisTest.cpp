/*
 * Describes made-up HEVC clips and checks the pixel format, analysis text and decoder parameters,
 * then the choice of hardware decoding. A clip gets its metadata from a coding label and a changed
 * picture descriptor, and Describe picks the codec. The hardware test also sets entries in a debug
 * database that the whole process shares, so it has to remove them again.
 */
#include "importer/Codecs/FakeClip.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

namespace HevcAnalysisTest {
using namespace Zarquin;
using namespace test_support;
using mxf_testing::Set;

TEST(HevcAnalysis, ChoosesPixelFormatsForDepthChromaAndRange) {
    constexpr const char* kLongGop = "06.0e.2b.34.04.01.01.0d.04.01.02.02.01.41.10.01";
    constexpr const char* kLongGop422 = "06.0e.2b.34.04.01.01.0d.04.01.02.02.01.42.20.01";
    constexpr const char* kIntra = "06.0e.2b.34.04.01.01.0d.04.01.02.02.01.45.20.01";
    // Log material changes the format, as from Yv17 to Yv1F at 4:2:0 and 8 bits, but among these
    // rows the gamma line appears in the text for Intra alone.
    const struct {
        const char* coding;
        int depth, verticalSubsampling;
        bool isLog;
        VmPixelFormat format;
        const char16_t* analysis;
    } cases[] = {
        {kLongGop, 8, 2, false, "Yv17"_format, u"HEVC Long-GOP\n4:2:0 8 bit\n"},
        {kLongGop, 8, 2, true, "Yv1F"_format, u"HEVC Long-GOP\n4:2:0 8 bit\n"},
        {kLongGop, 10, 2, false, "p010"_format, u"HEVC Long-GOP\n4:2:0 10 bit\n"},
        {kLongGop422, 10, 1, true, "y21f"_format, u"HEVC Long-GOP\n4:2:2 10 bit\n"},
        {kIntra, 10, 1, true, "y21f"_format, u"HEVC Intra\n4:2:2 10 bit\nGamma: S-Gamut3/S-Log3\n"},
        {kIntra, 10, 2, false, "p010"_format, u"HEVC Intra\n4:2:0 10 bit\n"},
    };
    for (const auto& c : cases) {
        const auto clip = MakeClip(Coding(c.coding, [&](Set& s) {
            s.Put("ComponentDepth", c.depth).Put("VerticalSubsampling", c.verticalSubsampling);
        }));
        if (c.isLog) clip->dataPacket = SonyAcquisitionMetadata({{kCaptureGammaTag, kSLog3Label}});
        const auto found = Describe(clip);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->mPixelFormat, c.format);
        EXPECT_EQ(found->mAnalysisText, c.analysis);
        // Starts as false, so a parameter that was not set counts as no expansion to full range.
        bool toFullRange = false;
        found->mDecoderParameters.GetValue("DecoderParameter_DecodeToFullRange", toFullRange);
        EXPECT_EQ(toFullRange, c.isLog);
    }
}

TEST(HevcAnalysis, OffersHardwareDecodingOnlyWhereAllAgree) {
    auto& switches = zelcore::debug::DebugDatabase::Instance();
    constexpr const char* kKeys[] = {"HL::kPrefsEnableh264Acceleration", "Pakrill::EnableHWDecodeForAVCandHEVCinMXF",
                                     "Pakrill::IsIntelHWDecodeEnabled"};
    // Behind the start code, 0x42 is the header of an HEVC SPS: (0x42 >> 1) & 63 = 33. This gives
    // the decoder setup data something to hold.
    const auto clip =
        MakeClip(Coding("06.0e.2b.34.04.01.01.0d.04.01.02.02.01.42.20.01", [](Set& s) { s.Put("ComponentDepth", 10); }),
                 {0, 0, 0, 1, 0x42, 1, 2, 3, 4, 5, 6, 7, 8});
    // Each round checks before it sets the next switch, so hardware decoding must stay off with
    // none, one and two of the three set.
    for (const char* key : kKeys) {
        const auto found = Describe(clip);
        EXPECT_FALSE(found->mUseHardwareDecode);
        EXPECT_EQ(found->mHardwareVendor, EssenceDescriptor::kNoHardwareDecoder);
        switches.SetEntry(key, "true");
    }
    const auto found = Describe(clip);
    // Removed right after the description and before the checks, so that the switches do not reach
    // other tests.
    for (const char* key : kKeys) switches.RemoveEntry(key);
    EXPECT_TRUE(found->mUseHardwareDecode);
    EXPECT_TRUE(found->mDecoderSetupData) << "the parameter sets";
}
} // namespace HevcAnalysisTest

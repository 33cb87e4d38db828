/*
 * Checks what the analysis of AVC clips puts into an EssenceDescriptor: the class text, pixel
 * format, code range, decoder parameters and frame index. The tests build a FakeClip from a coding
 * label, changes to the header metadata and often a made-up access unit, pass it to Describe and
 * read the descriptor that comes back. Several then alter the same clip and describe it again, so
 * a different answer can be put down to that one change.
 */
#include "importer/Codecs/FakeClip.h"
#include "importer/Codecs/PackedSps.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace AvcAnalysisTest {
using namespace Zarquin;
using namespace test_support;
using mxf_testing::Set;

namespace {

constexpr const char* kClass50 = "06.0e.2b.34.04.01.01.0a.04.01.02.02.01.32.21.08";
constexpr const char* kClass200 = "06.0e.2b.34.04.01.01.0d.04.01.02.02.01.32.32.03";
constexpr const char* kUnconstrained = "06.0e.2b.34.04.01.01.0a.04.01.02.02.01.32.30.01";
constexpr const char* kLongGop = "06.0e.2b.34.04.01.01.0d.04.01.02.02.01.31.40.01";
constexpr const char* kOpAtomPattern = "06.0e.2b.34.04.01.01.02.0d.01.02.01.10.00.00.00";

const PackedSps kFullRange10Bit = {.lumaDepth = 10, .chromaDepth = 10, .fullRange = true};

bool Offers(const EssenceDescriptor& descriptor, VmPixelFormat format) {
    return std::ranges::any_of(descriptor.mDecodeFormats, [&](const auto& f) { return f.pixelFormat == format; });
}

// Turns GetValue's success flag into an optional, so a key that yields no value differs from one
// that holds zero or false. T has to be given by the caller, as it appears only in the return
// type.
template <class T>
std::optional<T> Parameter(const EssenceDescriptor& descriptor, const char* key) {
    T value{};
    return descriptor.mDecoderParameters.GetValue(key, value) ? std::optional(value) : std::nullopt;
}

} // namespace

TEST(AvcAnalysis, KnowsTheClassesOfAvcIntra) {
    const auto class50 = Describe(MakeClip(Coding(kClass50)));
    ASSERT_TRUE(class50);
    EXPECT_EQ(class50->mAnalysisText, u"AVCI 50\n");
    EXPECT_EQ(int32_t{class50->mVideoInfo.width}, 960);
    EXPECT_EQ(uint32_t{class50->mVideoInfo.subtypeCode}, "ai5p"_codec);
    EXPECT_EQ(Parameter<int32_t>(*class50, "DecoderParameter_MainConceptSPSTableIndex"), 4);

    // The label is laid over a stored size of 1920 by 2160, yet the record must give a height of
    // 1080.
    const auto class200 =
        Describe(MakeClip(Coding(kClass200, [](Set& s) { s.Put("StoredWidth", 1920).Put("StoredHeight", 2160); })));
    ASSERT_TRUE(class200);
    EXPECT_EQ(class200->mAnalysisText, u"AVCI 200\n");
    EXPECT_EQ(int32_t{class200->mVideoInfo.height}, 1080);
    EXPECT_EQ(Parameter<int32_t>(*class200, "DecoderParameter_MainConceptSPSTableIndex"), 27);
}

TEST(AvcAnalysis, SettlesRangeBetweenStreamMetadataAndLogCurve) {
    const auto clip = MakeClip(Coding(kUnconstrained, {}, u"Sony"), AvcAccessUnit(kFullRange10Bit, false, 8));
    const auto plain = Describe(clip);
    EXPECT_TRUE(plain->GetInterpretAsLegalRange());
    EXPECT_EQ(Parameter<bool>(*plain, "DecodeParameter_InterpretClipAsLegalRange"), true);
    EXPECT_EQ(plain->mPixelFormat, "v211"_format);
    EXPECT_TRUE(Offers(*plain, "@AVC"_format));
    EXPECT_TRUE(plain->mStreamFlags & EssenceDescriptor::kAvcIntra);
    EXPECT_EQ(plain->mAnalysisText, u"AVC Unconstrained\nBitstream Format: Sony\n");

    // Only the data track changes here. The S-Log3 label outweighs the legal-range reading of the
    // same stream: the format goes from v211 to v21f and @AVC is no longer offered.
    clip->dataPacket = SonyAcquisitionMetadata({{kCaptureGammaTag, kSLog3Label}});
    const auto log = Describe(clip);
    EXPECT_FALSE(log->GetInterpretAsLegalRange());
    EXPECT_EQ(log->mPixelFormat, "v21f"_format);
    EXPECT_FALSE(Offers(*log, "@AVC"_format));
    EXPECT_TRUE(log->mAnalysisText.ends_with(u"Gamma: S-Gamut3/S-Log3\n"));
    // This tests the optional and not the bool inside it: GetValue must yield nothing for the key.
    // A stored false would fail the check.
    EXPECT_FALSE(Parameter<bool>(*log, "DecoderParameter_DecodeToFullRange"));

    // Some writers count the codes, where others name the last one.
    for (const uint32_t range : {1023, 1024}) {
        // No data packet is set, so the full range must come from the wrapper's ColorRange
        // together with the stream.
        const auto options = Coding(kUnconstrained, [&](Set& s) { s.Put("ColorRange", range); });
        const auto full = Describe(MakeClip(options, AvcAccessUnit(kFullRange10Bit, false, 8)));
        EXPECT_FALSE(full->GetInterpretAsLegalRange()) << range;
        EXPECT_EQ(full->mPixelFormat, "v21f"_format) << range;
    }
}

TEST(AvcAnalysis, NeedsTheFrameSizeOfAvidFiles) {
    constexpr MSDK::Pro::Types::UniversalLabel kFrameSizeItem{"a0.24.00.60.94.eb.75.cb.ce.2a.ca.50.51.ab.11.d3"};
    auto options = Coding(kClass200, {}, u"Avid Technology");
    options.file.operationalPattern = MSDK::Pro::Types::UniversalLabel(kOpAtomPattern);
    // Without the frame size item the Avid file gets no descriptor at all, which is why the item
    // is added before the next Describe.
    EXPECT_FALSE(Describe(MakeClip(options)));

    // Coding was given no picture function and left adjust unset, so this assignment replaces
    // nothing.
    options.adjust = [&](mxf_testing::Metadata& metadata) {
        metadata["CDCIEssenceDescriptor"].PutItem(kFrameSizeItem, mxf_testing::Number(4096, 4));
        metadata.PutEverywhere("ContainerDuration", 25);
        metadata.PutEverywhere("Duration", 25);
    };
    // The element holds 40960 bytes, which is 10 whole frames of 4096. That count must win over
    // the 25 in both duration properties.
    const auto clip = MakeClip(options, std::vector<uint8_t>(10 * 4096));
    const auto found = Describe(clip);
    ASSERT_TRUE(found);
    ASSERT_TRUE(found->mRawFrameIndex);
    EXPECT_EQ(found->mRawFrameIndex->GetFrameCount(), 10);
    EXPECT_EQ(found->mDuration, 10);
    uint64_t size = 0, position = 0;
    uint32_t flags = 0;
    // Frames count from 0, so 9 is the last of the ten, at byte 36864, and 10 is refused.
    EXPECT_TRUE(found->mRawFrameIndex->GetFrame(9, size, position, flags));
    EXPECT_EQ(position, 9u * 4096);
    EXPECT_FALSE(found->mRawFrameIndex->GetFrame(10, size, position, flags));

    // An element that holds one frame and a little more: the frames lie an edit unit apart.
    clip->firstFrame.resize(5000);
    EXPECT_FALSE(Describe(clip)->mRawFrameIndex);
    // 5000 bytes are not a whole number of 4096-byte frames, so the index needs the edit unit size
    // as its step. The frame count then comes from the metadata: 25 frames, the last at 24 * 5120
    // = 122880.
    clip->editUnitByteCount = 5120;
    const auto apart = Describe(clip);
    ASSERT_TRUE(apart->mRawFrameIndex);
    EXPECT_EQ(apart->mDuration, 25);
    EXPECT_TRUE(apart->mRawFrameIndex->GetFrame(24, size, position, flags));
    EXPECT_EQ(position, 24u * 5120);
}

TEST(AvcAnalysis, DescribesLongGops) {
    const auto yuv420 = [](Set& s) { s.Put("VerticalSubsampling", 2); };
    const auto uhd = [](Set& s) { s.Put("VerticalSubsampling", 2).Put("StoredWidth", 3840).Put("StoredHeight", 2160); };
    // The bit rate is held in steps of 64 bits per second: 50000000 / 64 = 781250. With 50 ticks a
    // second and two ticks to a frame, this is 25 frames a second, for which class 50 is expected.
    const PackedSps sps = {.fullRange = true, .timing = {{1, 50}}, .hrdBitRateValue = 50000000 / 64};
    const auto clip = MakeClip(Coding(kLongGop, yuv420, u"Sony"), AvcAccessUnit(sps, true, 1));
    const auto found = Describe(clip);
    EXPECT_EQ(found->mPixelFormat, "nv12"_format);
    EXPECT_TRUE(Offers(*found, "@AVG"_format));
    EXPECT_EQ(found->mAvcBitrateClass, 50u);
    EXPECT_TRUE(found->mAnalysisText.ends_with(u"Bitstream Format: Sony\nClass 50\n"));
    ASSERT_TRUE(found->mDecoderSetupData);

    clip->dataPacket = SonyAcquisitionMetadata({{kCaptureGammaTag, kSLog3Label}});
    const auto log = Describe(clip);
    EXPECT_EQ(log->mPixelFormat, "nv10"_format);
    EXPECT_FALSE(Offers(*log, "@AVG"_format));

    // The stream is the same as above, but at 3840 by 2160 the class must stay 0.
    const auto large = Describe(MakeClip(Coding(kLongGop, uhd), AvcAccessUnit(sps, true, 1)));
    EXPECT_TRUE(large->mIsUHD);
    EXPECT_EQ(large->mAvcBitrateClass, 0u);
    EXPECT_EQ(uint32_t{large->mVideoInfo.bitsPerComponent}, 8u);
}
} // namespace AvcAnalysisTest

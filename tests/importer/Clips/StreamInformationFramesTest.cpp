/*
 * Checks the two frames that carry data about a clip instead of a picture: one with a text about
 * the whole stream, one with a few figures of the first file. TwoFiles sets up a container with
 * the same clip as two segments and gives it an essence descriptor with known values, and
 * ReadStreamInfo unpacks the text for comparison. The list of pictures in that text depends on the
 * index tables, which a test has to initialize first.
 */
#include "Clips/StreamInformationFrames.h"

#include "Clips/ParentMediaContainer.h"
#include "Codecs/CodecFamilies.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "importer/Index/LongGOP.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <cstring>

namespace StreamInformationFramesTest {
using namespace Zarquin;
using zelcore::serialization::Variant;

namespace {

constexpr uint32_t kBodySID = 1;

/// The clip twice, as a camera that split a recording would have it.
struct TwoFiles {
    explicit TwoFiles(const std::string& clip, int64_t duration) {
        // The frames are made by the host's suites, so the provider has to be registered before
        // one is requested.
        Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
        const std::u16string path = HSX::FromSystemPath(test_support::Clip(clip));
        // Both segments name the same file; only their starts differ, 0 and the length of the
        // clip.
        for (const int64_t start : {int64_t{0}, duration})
            container.mSegments.push_back(std::make_shared<MediaSegment>(path, start, duration));
        EXPECT_TRUE(container.Initialize(path));
        essence->mBitRate = 50000000;
        essence->mTrackOrigin = 0x100000005;
        essence->mDecodeFormats = {{0, 0, "v210"_format}, {0, 0, "@NFO"_format}};
        // Set after Initialize, so that these values are the ones reported and not those found in
        // the file.
        container.mEssenceDescriptor.Set(essence);
    }

    // The frame starts with 8 bytes that give the length of the text in bytes, followed by the
    // text in UTF-16, two bytes to a unit. The size answered has to cover exactly these two parts.
    Variant ReadStreamInfo() const {
        QPixHandle frame = nullptr;
        uint64_t size = 0, textSize = 0;
        EXPECT_EQ(container.MakeStreamInfoFrame(frame, size), host::kNoError);
        const host::QPixReference owner(frame);
        const auto* bytes = host::GetPicture(frame).pixels.get();
        std::memcpy(&textSize, bytes, sizeof(textSize));
        EXPECT_EQ(size, sizeof(textSize) + textSize);
        std::u16string text(textSize / 2, 0);
        std::memcpy(text.data(), bytes + sizeof(textSize), textSize);
        return Variant::parse(zelcore::string::UTF16ToUTF8String(text));
    }

    ParentMediaContainer container;
    const std::shared_ptr<EssenceDescriptor> essence = std::make_shared<MPEG2_422EssenceDescriptor>();
};

} // namespace

TEST(StreamInformationFrames, EveryPictureTellsWhereDecodingStarts) {
    const LongGOP pictures = LongGOP::Read(test_support::Clip("mpeg2-open.mxf"));
    const int64_t count = std::ssize(pictures.stored);
    TwoFiles clip("mpeg2-open.mxf", count);
    EXPECT_EQ(clip.ReadStreamInfo().at("mStorageFrames"), Variant::array()) << "no index yet";

    uint64_t size = 0;
    for (const auto& segment : clip.container.mSegments)
        segment->GetVideoFileDescriptor()->InitializeIndexTable(kBodySID, false);
    for (const auto& picture : pictures.stored) size += picture.bytes.size();
    Variant expected = Variant::array();
    // Each entry pairs the place of a picture in storage, counted through both files, with the
    // distance back to its key frame. A picture stored at 4 whose key frame is at 0 gives 4 and
    // -4, and in the second file count + 4 and -4.
    for (const int64_t start : {int64_t{0}, count})
        for (int64_t i = 0; i < count; ++i)
            expected.push_back({start + pictures.GetStored(i), pictures.GetKeyFrame(i) - pictures.GetStored(i)});

    const Variant info = clip.ReadStreamInfo();
    EXPECT_EQ(info.at("mStorageFrames"), expected);
    EXPECT_EQ(info.at("mPixelFormat"), 0x58494D40);
    EXPECT_EQ(info.at("mBitrate"), 50000000);
    EXPECT_EQ(info.at("mIFrameOnly"), false);
    // Of the origin 0x100000005 only the lower 32 bits are reported.
    EXPECT_EQ(info.at("mOrigin"), 5);
    // The size was summed for one file and the clip has it twice; the estimate may be off by a
    // twentieth of that.
    EXPECT_NEAR(info.at("mEstimatedStreamSize").get<double>(), 2.0 * size, 0.1 * size);

    clip.essence->mDecodeFormats.push_back({0, 0, "@AVC"_format});
    // The number consists of the characters of @AVC, the first in the lowest byte.
    EXPECT_EQ(clip.ReadStreamInfo().at("mPixelFormat"), 0x43564140);
}

TEST(StreamInformationFrames, AClaimOfMorePicturesThanADayHasIsNotBelieved) {
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    const test_support::TemporaryFolder folder;
    mxf_testing::OP1aWriter file(folder / "clip.mxf", {}, {.index = mxf_testing::IndexPlace::none});
    file.Append(std::vector<mxf_testing::AccessUnit>(1, mxf_testing::Bytes(1000)));
    // With a fixed size for each edit unit the index needs no entries, so a few bytes can claim
    // any duration. Here it is 10,000,000 pictures, though the file holds one; a day at 60
    // pictures per second has 5,184,000.
    file.File().StartPartition({.kind = mxf_testing::PartitionKind::footer, .indexSID = 129});
    file.File().WriteIndex({.duration = 10'000'000, .editUnitByteCount = 1000});
    file.File().Finish();

    const std::u16string path = HSX::FromSystemPath(folder / "clip.mxf");
    ParentMediaContainer container;
    container.mSegments.push_back(std::make_shared<MediaSegment>(path, 0, 1));
    ASSERT_TRUE(container.Initialize(path));
    const auto video = container.mSegments.front()->GetVideoFileDescriptor();
    video->InitializeIndexTable(kBodySID, false);
    // Makes sure that the claim has reached the index table; otherwise a short text below would
    // prove nothing.
    ASSERT_EQ(video->GetIndexTable()->GetDuration(), 10'000'000);
    QPixHandle frame = nullptr;
    uint64_t size = 0;
    EXPECT_EQ(container.MakeStreamInfoFrame(frame, size), host::kNoError);
    const host::QPixReference owner(frame);
    // A list with an entry for each claimed picture would take many millions of bytes.
    EXPECT_LT(size, 1000u);
}

TEST(StreamInformationFrames, TheFirstFileTellsItsFigures) {
    TwoFiles clip("dnxhd.mxf", 25);
    VideoFormatInfo format;
    format.mWidth = 1920;
    format.mHeight = 1080;
    format.mMaxEditUnitSize = 700000;
    format.mAvcBitstreamType = 1;
    format.mAvcBitrateClass = 100;
    // Only the first segment gets these figures, so they can reach the frame from nowhere else.
    clip.container.mSegments.front()->GetVideoFileDescriptor()->SetVideoFormatInfo(format);

    QPixHandle frame = nullptr;
    uint64_t size = 0;
    ASSERT_EQ(clip.container.MakeFileInfoFrame(frame, size), host::kNoError);
    const host::QPixReference owner(frame);
    // The frame consists of six 64-bit numbers in this order, without padding, and can be compared
    // byte by byte.
    const uint64_t expected[] = {0, 700000, 1, 100, 1920, 1080};
    ASSERT_EQ(size, sizeof(expected));
    EXPECT_EQ(std::memcmp(host::GetPicture(frame).pixels.get(), expected, size), 0);
    // A container without segments has no first file to ask and reports failure.
    EXPECT_EQ(ParentMediaContainer().MakeFileInfoFrame(frame, size), host::kOperationFailed);
}
} // namespace StreamInformationFramesTest

/*
 * Checks the answers of EssenceDescriptorSupport in two situations: a clip without a file, and a
 * clip whose first segment holds an opened video file. MakeClip builds the second kind, and
 * ExpectNoFile gathers the fixed answers for the first, so that one list serves several states of
 * the clip. The support object is made from the clip once and asked again after the clip has
 * changed, so it has to look at the clip's present state with each call.
 */
#include "Module/EssenceDescriptorSupport.h"

#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "mxf/Klv.h"
#include "support/FfmpegStream.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

namespace EssenceDescriptorSupportTest {
using namespace Zarquin;

namespace {

// Returns a clip with one segment whose video file is already open. EXPECT_TRUE reports a failed
// opening here, because gtest's ASSERT macros cannot be used in a function that returns a value.
std::shared_ptr<ParentMediaContainer> MakeClip(const std::string& path) {
    auto clip = std::make_shared<ParentMediaContainer>();
    clip->mSegments.push_back(std::make_shared<MediaSegment>());
    // A reference to the segment's own member, so that the assignment below puts the file into the
    // clip.
    auto& file = clip->mSegments.front()->mVideoFile;
    file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), 0);
    EXPECT_TRUE(file->OpenFile(true));
    return clip;
}

/// Each answer is the one for a clip without a file.
void ExpectNoFile(IEssenceDescriptorSupport& support) {
    // Everything starts at 7 or true, so that a value the call left alone can be told from one it
    // set to zero. In the arrays only the first element is 7, which is why only element 0 is
    // looked at later.
    uint64_t size = 7, offset = 7;
    uint8_t byte = 7;
    std::shared_ptr<ArriRawPictureEssenceDescriptor> arri;
    std::string set;
    bool pq = true;
    float primaries[6] = {7}, whitePoint[2] = {7};
    uint32_t code = 7;
    EXPECT_FALSE(support.GetFrameInfo(0, size, offset));
    EXPECT_EQ(size + offset, 0u);
    EXPECT_FALSE(support.RawMediaRead(&byte, 1, 0));
    EXPECT_EQ(support.ReadDataTrackPacket(0), nullptr);
    EXPECT_FALSE(support.IsGrowing());
    EXPECT_EQ(support.GetFilePath(), u"");
    // Without a file the setter has nowhere to keep the 7, so the getter still answers 0.
    support.SetEditUnitByteCount(7);
    EXPECT_EQ(support.GetEditUnitByteCount(), 0u);
    EXPECT_FALSE(support.GetArriPartitionObject(arri));
    EXPECT_FALSE(support.ReadSonyRawMetadataSet(set));
    EXPECT_FALSE(support.LocateGlobalHDRData());
    EXPECT_FALSE(support.GetHDRMasteringData(pq, primaries, whitePoint));
    EXPECT_TRUE(pq && primaries[0] == 7 && whitePoint[0] == 7) << "untouched";
    EXPECT_FALSE(support.IsHLG());
    EXPECT_FALSE(support.CreateArriMxfClipReader());
    EXPECT_EQ(support.GetArriRawSourceSettings(), 2u);
    EXPECT_FALSE(support.ResetArriRawSettingsFromFile());
    EXPECT_FALSE(support.LocateSonyRawColorMetadata(code));
    EXPECT_EQ(code, 7u);
    EXPECT_FALSE(support.SetStoredOption(7));
    EXPECT_FALSE(support.HasDolbyMetadata(nullptr));
}

} // namespace

TEST(EssenceDescriptorSupport, WithoutAFileEveryAnswerIsFixed) {
    auto clip = std::make_shared<ParentMediaContainer>();
    EssenceDescriptorSupport support(clip);
    ExpectNoFile(support);
    clip->mSegments.push_back(std::make_shared<MediaSegment>());
    ExpectNoFile(support);
    // The test gives up its reference to the clip while the support object lives on; the answers
    // must stay those of a clip without a file.
    clip.reset();
    ExpectNoFile(support);
}

TEST(EssenceDescriptorSupport, AnswersComeFromTheVideoFile) {
    const std::string path = test_support::Clip("avci100.mxf");
    const auto clip = MakeClip(path);
    EssenceDescriptorSupport support(clip);
    const auto packets = test_support::ReadFfmpegStream(path, SIZE_MAX).packets;
    uint64_t size = 0, offset = 0;
    // Size and offset of the tenth picture lead to its bytes in the file, which must equal the
    // tenth packet that FFmpeg reads, since both count from 0.
    ASSERT_TRUE(support.GetFrameInfo(9, size, offset));
    std::vector<uint8_t> frame(size);
    EXPECT_TRUE(support.RawMediaRead(frame.data(), size, offset));
    EXPECT_EQ(frame, packets[9]);
    // Size and offset still hold the values of picture 9, so the zeros show that a failed call
    // clears them.
    EXPECT_FALSE(support.GetFrameInfo(1000, size, offset));
    EXPECT_EQ(size + offset, 0u);

    EXPECT_EQ(support.GetFilePath(), HSX::FromSystemPath(path));
    // Strictly greater, because an edit unit counts more bytes than those of its picture alone.
    EXPECT_GT(support.GetEditUnitByteCount(), frame.size());
    support.SetEditUnitByteCount(7);
    EXPECT_EQ(support.GetEditUnitByteCount(), 7u);
    std::shared_ptr<ArriRawPictureEssenceDescriptor> arri;
    // With a file the call succeeds even when there is no such descriptor, so the result alone
    // does not promise a pointer.
    EXPECT_TRUE(support.GetArriPartitionObject(arri));
    EXPECT_EQ(arri, nullptr);
    EXPECT_TRUE(support.SetStoredOption(7));
    EXPECT_EQ(support.ReadDataTrackPacket(0), nullptr);
    EXPECT_FALSE(support.IsGrowing());
    EXPECT_FALSE(support.IsHLG());
    bool pq = true;
    float primaries[6] = {7}, whitePoint[2] = {7};
    EXPECT_FALSE(support.GetHDRMasteringData(pq, primaries, whitePoint));
    // Unlike the case without a file, the flag is cleared here, while the arrays are left as they
    // were.
    EXPECT_TRUE(!pq && primaries[0] == 7 && whitePoint[0] == 7);
    EXPECT_FALSE(support.LocateGlobalHDRData());
    std::string set;
    EXPECT_FALSE(support.ReadSonyRawMetadataSet(set));
    uint32_t code = 7;
    EXPECT_FALSE(support.LocateSonyRawColorMetadata(code));
    EXPECT_FALSE(support.CreateArriMxfClipReader());
    EXPECT_FALSE(support.HasDolbyMetadata(clip->mSegments.front()->mVideoFile->GetPartitionMetadata()));
}
} // namespace EssenceDescriptorSupportTest

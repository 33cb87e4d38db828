/*
 * Follows MXF files that are opened while they are still being written. An OP1aWriter writes part
 * of a file, a MediaFileDescriptor opens it, and the test watches how its answers change once the
 * writer has finished. IsGrowing only reports the end; the new metadata arrive with
 * CheckGrowingFileCompletion, and not before a further interval has passed. Other tests cover the
 * deadline for reads and the essence files that a server's locators name. The fixture's interval
 * lies in a database shared by the process, so it is removed after each test.
 */
#include "FileModel/CustomReader.h"
#include "FileModel/GrowingFileMonitor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

#include <thread>

namespace MediaFileGrowingTest {
using namespace Zarquin;
using namespace mxf_testing;

namespace {

class MediaFileGrowing : public testing::Test {
protected:
    void SetUp() override {
        RegisterSuiteProvider(host::GetBasicSuite());
        zelcore::debug::DebugDatabase::Instance().SetEntry("host.GrowingFileInterval", "1");
    }
    void TearDown() override { zelcore::debug::DebugDatabase::Instance().RemoveEntry("host.GrowingFileInterval"); }

    // A little longer than the interval of 1 set in SetUp, so that the next question falls into a
    // new interval.
    static void WaitForNextCheck() { std::this_thread::sleep_for(std::chrono::milliseconds(1020)); }

    std::shared_ptr<MediaFileDescriptor> MakeFile() const {
        return std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(mPath), 0);
    }

    // Has to be declared before mPath, which is made from it: members are initialised in the order
    // of their declaration.
    const test_support::TemporaryFolder mFolder;
    const std::string mPath = mFolder / "growing.mxf";
};

// Gives -1 while the length of the recording is not known yet.
int64_t GetTrackDuration(MediaFileDescriptor& file) { return file.GetPictureTrack()->sequence()->duration()->value(); }

} // namespace

TEST_F(MediaFileGrowing, AFileThatIsFinishedIsReadAfresh) {
    const std::vector<AccessUnit> pictures(50, Bytes(20000));
    // With 10 pictures to a partition, the first 25 fill bodies of 10, 10 and 5, which with the
    // header makes the 4 partitions expected below. All 50 need five bodies, and with header and
    // footer that makes 7.
    OP1aWriter writer(mPath, {}, {.editUnitsPerPartition = 10});
    writer.Append(std::span(pictures).first(25));

    const auto file = MakeFile();
    const auto other = MakeFile();
    ASSERT_TRUE(file->OpenFile(false));
    ASSERT_TRUE(other->OpenFile(false));
    EXPECT_TRUE(file->IsGrowing());
    EXPECT_FALSE(file->HasFooter());
    EXPECT_EQ(GetTrackDuration(*file), -1);
    // The second round shows that monitoring may begin again without adding to the pack or making
    // the file look finished.
    for (int i = 0; i < 2; ++i) {
        file->BeginGrowingFileMonitoring();
        EXPECT_EQ(file->GetReader()->rip()->size(), 4u) << "header and three bodies";
        EXPECT_TRUE(file->IsGrowing()) << "the pack is ours, not the file's";
    }

    writer.Append(std::span(pictures).subspan(25));
    writer.Finish();
    // The end is not reported at once. Two questions, each after a wait, are still answered with
    // yes, and only the third says that the file no longer grows.
    WaitForNextCheck();
    EXPECT_TRUE(file->IsGrowing());
    WaitForNextCheck();
    EXPECT_TRUE(file->IsGrowing()) << "a writer may pause";
    EXPECT_FALSE(file->IsGrowing());
    // Asked too early, completion changes nothing and the duration stays -1. It takes another
    // interval before the same call brings the 50 pictures.
    file->CheckGrowingFileCompletion();
    EXPECT_EQ(GetTrackDuration(*file), -1) << "not yet believed";
    WaitForNextCheck();
    EXPECT_FALSE(other->IsGrowing());

    file->CheckGrowingFileCompletion();
    EXPECT_TRUE(file->IsOpen());
    EXPECT_TRUE(file->HasFooter());
    EXPECT_EQ(GetTrackDuration(*file), 50);
    EXPECT_EQ(file->GetReader()->rip()->size(), 7u) << "the file's own pack";

    // The same preface object after two more calls shows that the metadata were not read again.
    const auto preface = file->GetPreface();
    other->CheckGrowingFileCompletion();
    file->CheckGrowingFileCompletion();
    EXPECT_EQ(file->GetPreface(), preface) << "completion is told once";
}

TEST_F(MediaFileGrowing, OnlyFilesWithoutFooterAreWatched) {
    const auto file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(test_support::Clip("dnxhd.mxf")), 0);
    ASSERT_TRUE(file->OpenFile(false));
    EXPECT_FALSE(file->IsGrowing());
    file->BeginGrowingFileMonitoring();
    EXPECT_TRUE(file->GetReader()->rip());

    OP1aWriter writer(mPath);
    writer.Append(std::vector<AccessUnit>(3, Bytes(1000)));
    const auto growing = MakeFile();
    ASSERT_TRUE(growing->OpenFile(false));
    EXPECT_TRUE(growing->IsGrowing());
    // The file itself is as unfinished as before; the reset alone ends the growing state.
    growing->ResetMediaFileStatus();
    EXPECT_FALSE(growing->IsGrowing());
}

TEST_F(MediaFileGrowing, AReadThatTakesTooLongIsGivenUp) {
    constexpr const char* kTimeout = "Zarquin.FailSafeTimeoutInSeconds";
    MediaFileDescriptor file(HSX::FromSystemPath(test_support::Clip("dnxhd.mxf")), 0);
    ASSERT_TRUE(file.OpenFile(false));
    const auto countFailures = [&] {
        int failures = 0;
        uint64_t size = 0, offset = 0;
        // Taken modulo 25, the frame numbers stay within 0 to 24, so a failure comes from the
        // deadline and not from a frame past the end.
        for (int i = 0; i < 200; ++i) failures += file.GetFrameInfo(i % 25, size, offset) != 0;
        return failures;
    };
    // A negative timeout puts the deadline into the past as soon as it is armed, so the test need
    // not wait for it.
    zelcore::debug::DebugDatabase::Instance().SetEntry(kTimeout, "-5");
    file.ArmFailSafeTimeout();
    // One failure in 200 reads means that the read which meets the deadline also disarms it.
    EXPECT_EQ(countFailures(), 1) << "the read that finds the deadline passed";
    file.ArmFailSafeTimeout();
    file.ClearFailSafeTimeout();
    EXPECT_EQ(countFailures(), 0);
    zelcore::debug::DebugDatabase::Instance().RemoveEntry(kTimeout);
}

TEST_F(MediaFileGrowing, ServersKeepTheEssenceBesideTheFile) {
    struct Case {
        const char16_t *company, *product;
        bool isServer;
    };
    // Upper and lower case do not matter, and the company may have more words after its name. The
    // product may not: "K2 Summit" is no server although the company fits exactly.
    const Case cases[] = {{u"GRASS VALLEY group", u"k2", true}, {u"Grass Valley", u"K2 Summit", false}};
    int number = 0;
    for (const Case& test : cases) {
        const std::string path = mFolder / (std::to_string(number++) + ".mxf");
        const auto addLocators = [](Metadata& metadata) {
            std::vector<const Set*> locators;
            // Two of the four are expected back. Those with ".." are left out, and the one with a
            // leading slash is taken from the folder of the MXF file, not from the root.
            for (const char16_t* url : {u"media/video.mov", u"../secret", u"media/../../secret", u"/media/two.mov"})
                locators.push_back(&metadata.Add("NetworkLocator").Put("URLString", url));
            metadata["CDCIEssenceDescriptor"].Put("Locators", locators);
            // A package that two containers name has its files once all the same.
            const auto package = MSDK::Pro::Types::UMID32::generate();
            metadata["SourcePackage"].Put("PackageUID", package);
            metadata["EssenceContainerData"].Put("LinkedPackageUID", package);
            metadata["ContentStorage"].Append("EssenceContainerData",
                                              metadata.Add("EssenceContainerData").Put("LinkedPackageUID", package));
        };
        OP1aWriter writer(path, {}, {.company = test.company, .product = test.product, .adjust = addLocators});
        writer.Append(std::vector<AccessUnit>(3, Bytes(1000)));

        // Makes the member with the paths public for the comparison.
        class File : public MediaFileDescriptor {
        public:
            using MediaFileDescriptor::MediaFileDescriptor;
            using MediaFileDescriptor::mExternalEssencePaths;
        };
        File file(HSX::FromSystemPath(path), 0);
        // The second round shows that opening again does not list the paths twice.
        for (int round = 0; round < 2; ++round) {
            ASSERT_TRUE(file.OpenFile(false));
            const std::u16string folder = HSX::FromSystemPath(mFolder.Path().string());
            const std::vector<std::u16string> expected = {folder + u"/media/video.mov", folder + u"/media/two.mov"};
            EXPECT_EQ(file.mExternalEssencePaths, test.isServer ? expected : std::vector<std::u16string>());
            file.CloseFile();
        }
    }
}
} // namespace MediaFileGrowingTest

/*
 * Checks how a clip made of several files finds the file for a picture or a sound sample, and
 * which files it keeps open meanwhile. ThreeFiles fills the segments by hand; Initialize then
 * keeps them, while an empty container gets a single segment for the path it is given. Asking for
 * a position also has an effect: it makes the segment found the one in use, and the others give up
 * their handles. The last test looks at a single segment and the numbering of its files.
 */
#include "Clips/ParentMediaContainer.h"

#include "Codecs/CodecFamilies.h"
#include "FileModel/CustomReader.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "support/OpenHandles.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

namespace ParentMediaContainerTest {
using namespace Zarquin;
using test_support::CountOpenHandles;

namespace {

/// Three files as one clip, their lengths as a camera's list would tell them.
struct ThreeFiles {
    // The starts come out as 0, 100 and 150 and also name the files, so the clip is 350 long. The
    // lengths are only claimed: each file is a copy of the same small clip.
    ThreeFiles() {
        int64_t start = 0;
        for (const int64_t duration : {100, 50, 200}) {
            paths.push_back(folder / (std::to_string(start) + ".mxf"));
            std::filesystem::copy(test_support::Clip("tiny.mxf"), paths.back());
            container.mSegments.push_back(
                std::make_shared<MediaSegment>(HSX::FromSystemPath(paths.back()), start, duration));
            start += duration;
        }
    }
    // Handles are counted for each path, in the order of the segments, so that a test can compare
    // the state before and after a call.
    std::vector<size_t> CountHandles() const {
        std::vector<size_t> counts;
        for (const std::string& path : paths) counts.push_back(CountOpenHandles(path));
        return counts;
    }

    // The folder is declared first and so destroyed last, after the container that has files open
    // in it.
    test_support::TemporaryFolder folder;
    std::vector<std::string> paths;
    ParentMediaContainer container;
};

// Replaces the sound information of the file as a whole; everything but the number of samples
// falls back to its default.
void SetSoundLength(MediaFileDescriptor& file, int64_t samples) {
    TrackAudioInfo info;
    info.mDurationInSamples = samples;
    file.SetTrackAudioInfo(info);
}

} // namespace

TEST(ParentMediaContainer, AFileOfItsOwnIsOneSegment) {
    const std::string path = test_support::Clip("dnxhd.mxf");
    ParentMediaContainer container;
    // The second round opens the same container again after CloseFiles and must not add a second
    // segment.
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(container.Initialize(HSX::FromSystemPath(path)));
        ASSERT_EQ(container.mSegments.size(), 1u);
        const auto segment = container.mSegments.front();
        EXPECT_TRUE(segment->GetVideoFileDescriptor()->IsOpen());
        // With one segment there is nothing to choose, so even positions outside the clip lead to
        // it, and the sample number stays as it was.
        for (const int64_t position : {-1, 0, 1000000}) {
            int64_t sample = position;
            EXPECT_EQ(container.GetSegmentForPosition(position), segment);
            EXPECT_EQ(container.GetSegmentForAudioPosition(sample), segment);
            EXPECT_EQ(sample, position);
        }
        container.CloseFiles();
        EXPECT_FALSE(segment->GetVideoFileDescriptor()->IsOpen());
    }

    const test_support::TemporaryFolder folder;
    // The unnamed stream creates a file without content and closes it at once.
    std::ofstream(folder / "empty.mxf");
    EXPECT_FALSE(ParentMediaContainer().Initialize(HSX::FromSystemPath(folder / "empty.mxf")));
}

TEST(ParentMediaContainer, PositionsLeadToTheirSegment) {
    ThreeFiles clip;
    auto& segments = clip.container.mSegments;
    ASSERT_TRUE(clip.container.Initialize(segments.front()->mPath));
    EXPECT_EQ(clip.container.mDuration, 350);

    const auto inFrames = std::make_shared<DVEssenceDescriptor>();
    const auto inFields = std::make_shared<DVEssenceDescriptor>();
    inFields->mDVFieldPairs = true;
    struct Case {
        int64_t position;
        size_t segment, segmentOfField;
    };
    // With field pairs a position counts double: 50 becomes 100 and falls into the second file,
    // 100 becomes 200 and falls into the third, and 349 becomes 698, past the end. A position
    // outside the clip, here -1 or 350, leads to the first segment.
    constexpr Case kCases[] = {{-1, 0, 0}, {49, 0, 0}, {50, 0, 1}, {100, 1, 2}, {150, 2, 2}, {349, 2, 0}, {350, 0, 0}};
    for (const auto& [position, segment, segmentOfField] : kCases) {
        SCOPED_TRACE(position);
        clip.container.mEssenceDescriptor.Set(inFrames);
        EXPECT_EQ(clip.container.GetSegmentForPosition(position), segments[segment]);
        clip.container.mEssenceDescriptor.Set(inFields);
        EXPECT_EQ(clip.container.GetSegmentForPosition(position), segments[segmentOfField]);
    }
}

TEST(ParentMediaContainer, OnlyTheSegmentInUseKeepsItsFiles) {
    ThreeFiles clip;
    auto& container = clip.container;
    ASSERT_TRUE(container.Initialize(container.mSegments.front()->mPath));
    const auto opened = clip.CountHandles();
    // Although the first segment is the answer for such a position, it does not become the one in
    // use, so no handle is released.
    container.GetSegmentForPosition(350); // in none of them
    EXPECT_EQ(clip.CountHandles(), opened);

    // 120 lies in the second file, which starts at 100 and ends before 150.
    container.GetSegmentForPosition(120);
    const auto released = clip.CountHandles();
    EXPECT_LT(released[0], opened[0]);
    EXPECT_EQ(released[1], opened[1]);
    EXPECT_LT(released[2], opened[2]);

    container.CloseFiles();
    EXPECT_LT(clip.CountHandles()[1], opened[1]);
    // For a clip of several files, the descriptors still count as open after their handles are
    // gone, unlike the single file in the first test.
    for (const auto& segment : container.mSegments) EXPECT_TRUE(segment->GetVideoFileDescriptor()->IsOpen());
}

TEST(ParentMediaContainer, SamplesLeadToTheSegmentOfTheirSoundFile) {
    ThreeFiles clip;
    auto& segments = clip.container.mSegments;
    segments.insert(segments.begin() + 1, std::make_shared<MediaSegment>()); // without files: has no samples
    // The container is not initialized here, so the segment has to open its file itself before
    // there is a descriptor to take a length.
    segments[0]->OpenFiles(segments[0]->mPath);
    SetSoundLength(*segments[0]->GetVideoFileDescriptor(), 48000);
    for (const auto& [index, samples] : {std::pair(2, 96000), std::pair(3, 48000)}) {
        const auto sound = std::make_shared<MediaFileDescriptor>(u"sound.mxf", 0);
        SetSoundLength(*sound, samples);
        segments[index]->AddAudioFile(sound);
    }
    // The lengths are 48000, none, 96000 and 48000. Sample 100000 is therefore 52000 into segment
    // 2, and 144000 is the very start of segment 3. At 192000 the sound is over: the first segment
    // is answered and the number is left unchanged.
    const std::tuple<int64_t, int, int64_t> cases[] = {
        {0, 0, 0}, {100000, 2, 52000}, {144000, 3, 0}, {192000, 0, 192000}, {-1, 0, -1}};
    // Taken by value, because GetSegmentForAudioPosition replaces the position by the one within
    // the segment.
    for (auto [position, segment, inSegment] : cases) {
        SCOPED_TRACE(position);
        EXPECT_EQ(clip.container.GetSegmentForAudioPosition(position), segments[segment]);
        EXPECT_EQ(position, inSegment);
    }
}

TEST(ParentMediaContainerThreads, AClipIsDescribedAgainWhileItIsRead) {
    ThreeFiles clip;
    auto& container = clip.container;
    ASSERT_TRUE(container.Initialize(container.mSegments.front()->mPath));
    std::vector<std::jthread> readers;
    for (int thread = 0; thread < 3; ++thread)
        readers.emplace_back([&, thread] {
            for (int64_t i = 0; i < 30; ++i) {
                // The readers start at 0, 100 and 200 and move on by 17, so they often want
                // different files and take the handles from one another.
                const auto file =
                    container.GetSegmentForPosition((100 * thread + 17 * i) % 350)->GetVideoFileDescriptor();
                // The file's mutex is held while its reader is used, so that no other thread can
                // close the handle in between.
                const zelcore::threads::ScopedLock lock(*file->mMutex);
                EXPECT_TRUE(file->GetReader()->footerPartition()) << "its handle comes back";
            }
        });
    // Meanwhile this thread changes what the readers' lookup depends on: the essence descriptor
    // and the list of sound files of each segment in turn.
    for (int round = 0; round < 20; ++round) {
        container.mEssenceDescriptor.Set(std::make_shared<DVEssenceDescriptor>());
        container.mSegments[round % 3]->AddAudioFile(std::make_shared<MediaFileDescriptor>(u"sound.mxf", 0));
    }
}

TEST(MediaSegment, NamesItsFiles) {
    MediaSegment segment;
    EXPECT_EQ(segment.GetFileCount(), 0);
    segment.OpenFiles(u"picture.mxf");
    EXPECT_EQ(segment.GetFileDescriptor(0), segment.GetVideoFileDescriptor());
    EXPECT_EQ(segment.GetFileDescriptor(1), nullptr);

    const auto sound = std::make_shared<MediaFileDescriptor>(u"sound.mxf", 0);
    segment.AddAudioFile(nullptr);
    segment.AddAudioFile(sound);
    // Once sound files are added, the numbers count these instead of the picture file. The null
    // entry keeps its place as number 0, but adds no path to the list below.
    EXPECT_EQ(segment.GetFileDescriptor(0), nullptr);
    EXPECT_EQ(segment.GetFileDescriptor(1), sound);
    EXPECT_EQ(segment.GetFileDescriptor(-1), nullptr);
    EXPECT_EQ(segment.GetFileCount(), 2);
    std::vector<std::u16string> paths;
    segment.GetFilePaths(paths);
    EXPECT_EQ(paths, (std::vector<std::u16string>{u"picture.mxf", u"sound.mxf"}));
}
} // namespace ParentMediaContainerTest

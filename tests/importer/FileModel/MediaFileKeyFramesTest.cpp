/*
 * Compares LocateNearestIFrame in both directions with the picture types that ffprobe reports for
 * the same clip. The search answers false until the file is open and its index table has been
 * initialised.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "HSX/File.h"
#include "support/Ffprobe.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace MediaFileKeyFramesTest {
using namespace Zarquin;

TEST(MediaFileKeyFrames, TheNearestIsTheOneThatFfprobeMarks) {
    // The file is the second piece of a clip.
    constexpr int64_t kStart = 100;
    const std::string path = test_support::Clip("mpeg2-closed.mxf");
    const auto probed = test_support::Ffprobe(path, "-select_streams v:0 -show_entries frame=pict_type");
    std::vector<int64_t> keyFrames;
    int64_t count = 0;
    for (const auto& frame : probed["frames"]) {
        // Frames are numbered within the whole clip, so the first one of this file is 100.
        if (frame["pict_type"] == "I") keyFrames.push_back(kStart + count);
        ++count;
    }

    MediaFileDescriptor file(HSX::FromSystemPath(path), kStart);
    int64_t found = 0;
    EXPECT_FALSE(file.LocateNearestIFrame(kStart, found, true)) << "no index yet";
    ASSERT_TRUE(file.OpenFile(false));
    file.InitializeIndexTable(1, false);
    for (int64_t frame = kStart; frame < kStart + count; ++frame) {
        // The first key frame at or after this one. Backwards it is the last at or before, so a
        // key frame finds itself both ways. With key frames at 100 and 115, frame 105 would give
        // 115 forwards and 100 backwards.
        const auto next = std::ranges::lower_bound(keyFrames, frame);
        EXPECT_EQ(file.LocateNearestIFrame(frame, found, true), next != keyFrames.end()) << frame;
        if (next != keyFrames.end()) {
            EXPECT_EQ(found, *next) << frame;
        }
        EXPECT_TRUE(file.LocateNearestIFrame(frame, found, false)) << frame;
        EXPECT_EQ(found, *std::prev(std::ranges::upper_bound(keyFrames, frame))) << frame;
    }
    EXPECT_FALSE(file.LocateNearestIFrame(kStart + count, found, false));
}
} // namespace MediaFileKeyFramesTest

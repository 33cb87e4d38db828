/*
 * Checks that one media file descriptor can be used by several threads at once. Three threads read
 * frames and compare them with the packets that Ffmpeg gives, while a fourth changes the format
 * information and a fifth closes and reopens the file. The shared count of readers ends the two
 * disturbing loops.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "HSX/File.h"
#include "mxf/StructuralMetadata.h"
#include "support/FfmpegStream.h"
#include "support/TestClips.h"
#include "zelcore/Guid.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace MediaFileThreadsTest {
using namespace Zarquin;

TEST(MediaFileThreads, FramesAreReadWhileTheFileIsDescribedAndClosed) {
    const std::string path = test_support::Clip("dnxhr-hq.mxf");
    const auto packets = test_support::ReadFfmpegStream(path, SIZE_MAX).packets;
    const auto file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), 0);
    ASSERT_TRUE(file->OpenFile(false));

    // Has to equal the number of reading threads started below: the other two loops run until it
    // reaches 0.
    std::atomic<int> readers = 3;
    const auto read = [&](size_t first) {
        for (size_t i = 0; i < 2 * packets.size(); ++i) {
            const size_t frame = (first + i) % packets.size();
            uint64_t size = 0, offset = 0;
            // The file may be closed at any time: a read opens it again.
            EXPECT_EQ(file->GetFrameInfo(frame, size, offset), 0);
            std::vector<uint8_t> bytes(size);
            EXPECT_EQ(file->RawMediaRead(bytes.data(), size, offset), 0);
            EXPECT_EQ(bytes, packets[frame]);
        }
        --readers;
    };
    // Declared last, so that the threads are joined before the counter and the lambda they refer
    // to are destroyed.
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < 3; ++i) threads.emplace_back(read, 5 * i);
    threads.emplace_back([&] {
        while (readers > 0) {
            // Works on a copy, which then goes back as a whole.
            VideoFormatInfo format = *file->mVideoFormat.Get();
            format.mClipName += u"x";
            file->SetVideoFormatInfo(format);
            EXPECT_TRUE(file->GetPictureTrack()->editRate());
            EXPECT_FALSE(file->IsGrowing());
            file->GetFileGUID();
        }
    });
    threads.emplace_back([&] {
        while (readers > 0) {
            file->ReleaseFileHandles();
            file->CloseFile();
            file->OpenFile(true);
            std::this_thread::yield();
        }
    });
}
} // namespace MediaFileThreadsTest

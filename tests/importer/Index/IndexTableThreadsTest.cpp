/*
 * Builds a clip of long GOPs, opens one index table on it and lets four threads query that table
 * while the main thread keeps refreshing it. Each thread reads packets through a reader of its
 * own, so the table is what they contend for; the model they compare with is only read.
 */
#include "FileModel/CustomReader.h"
#include "HSX/File.h"
#include "Index/IndexTable.h"
#include "LongGOP.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <thread>

namespace IndexTableThreadsTest {
using namespace mxf_testing;

TEST(IndexTableThreads, ReadersShareATableThatIsStillBeingRead) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    std::string gops;
    for (int i = 0; i < 20; ++i) gops += "BBIBBPBBP";
    const auto pictures = MakePictures(gops);
    const LongGOP clip(pictures);
    WriteOP1a(path, pictures, {}, {.editUnitsPerPartition = 10});

    Zarquin::IndexTable table(HSX::FromSystemPath(path), nullptr, 1, 0, false, true);
    table.Refresh();
    // Declared after the table and the model, so it is destroyed first and the jthreads join
    // before what they hold by reference goes away.
    std::vector<std::jthread> threads;
    for (int start = 0; start < 4; ++start)
        threads.emplace_back([&, start] {
            const auto reader = std::make_shared<Zarquin::CustomReader>(
                std::make_shared<MSDK::Pro::DataIO::File::FileDataSource>(path), nullptr);
            for (int64_t i = 0; i < std::ssize(pictures); ++i) {
                // The thread with start 3 begins at picture 123 of 180 and wraps to 0 after 179.
                const int64_t display = (i + start * 41) % std::ssize(pictures), stored = clip.GetStored(display);
                uint8_t flags = 0;
                uint32_t distance = 0;
                EXPECT_EQ(table.GetKeyFrameForPosition(display, false, false), clip.GetKeyFrame(display));
                EXPECT_EQ(table.GetDisplayPosition(stored), display);
                EXPECT_EQ(table.GetVideoPacket(reader, stored, flags, distance)->length(),
                          clip.stored[stored].bytes.size());
            }
        });
    for (int i = 0; i < 20; ++i) {
        table.Refresh();
        EXPECT_EQ(table.GetDuration(), std::ssize(pictures));
    }
}
} // namespace IndexTableThreadsTest

/*
 * Looks for pictures in an MXF file without an index while the time limit has always run out
 * already, and checks how many retries that costs. Frames near the start need none, one further in
 * needs exactly one, and the last frame is still not found after three.
 */
#include "Module/GuardedFrameInfo.h"

#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "zelcore/DebugDatabase.h"

#include <gtest/gtest.h>

namespace GuardedFrameInfoTest {
TEST(GuardedFrameInfo, AReadThatTakesTooLongIsTriedAgain) {
    // Without an index the pictures are counted. The time is always over, but is looked at only now and then, so that
    // each try gets a little further.
    const test_support::TemporaryFolder folder;
    const std::vector<mxf_testing::AccessUnit> pictures(300, mxf_testing::Bytes(100));
    mxf_testing::WriteOP1a(folder / "clip.mxf", pictures, {}, {.index = mxf_testing::IndexPlace::none});
    zelcore::debug::DebugDatabase::Instance().SetEntry("Zarquin.FailSafeTimeoutInSeconds", "-1");
    uint64_t size = 7, offset = 7;
    const auto countRetries = [&](int64_t frame) {
        Zarquin::MediaFileDescriptor file(HSX::FromSystemPath(folder / "clip.mxf"), 0);
        EXPECT_TRUE(file.OpenFile(true));
        int32_t retries = 0;
        const bool isFound = Zarquin::GetMOGFrameInfoGuarded(file, frame, size, offset, retries);
        EXPECT_EQ(size, isFound ? 100u : 0u);
        // The sign tells the outcome: 1 means found after one retry, -3 means given up after
        // three.
        return isFound ? retries : -retries;
    };
    int32_t retries = countRetries(0);
    EXPECT_EQ(retries, 0);
    // Stops at the first frame that needs a retry, so the test does not depend on how often the
    // clock is looked at.
    for (int64_t frame = 10; retries == 0 && frame < 100; frame += 10) retries = countRetries(frame);
    EXPECT_EQ(retries, 1) << "found by the second try";
    EXPECT_EQ(countRetries(299), -3);
    EXPECT_EQ(size + offset, 0u);
    zelcore::debug::DebugDatabase::Instance().RemoveEntry("Zarquin.FailSafeTimeoutInSeconds");
    EXPECT_EQ(countRetries(300), 0) << "a frame that is not there is no reason to wait";
}
} // namespace GuardedFrameInfoTest

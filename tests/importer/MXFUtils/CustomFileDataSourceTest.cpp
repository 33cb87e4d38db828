/*
 * Drives a file source through closing, running past the end, a missing file and an expired
 * deadline. Each test has its own temporary folder with a file in which the value of a byte equals
 * its offset, so one byte read shows where the source really stands. The source is given a path,
 * hence a test can move the file away while the source is closed.
 */
#include "CustomFileDataSource.h"

#include "HSX/File.h"
#include "mxf/Exceptions.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>
#include <numeric>

namespace CustomFileDataSourceTest {
using MSDK::Pro::Exceptions::IOError;
using MXFUtils::CustomFileDataSource;

namespace {

class CustomFileDataSourceTest : public testing::Test {
protected:
    static constexpr uint32_t kBufferSize = 65536;
    // Below 256, or byte values would repeat and no longer tell their offset.
    static constexpr size_t kFileSize = 200;

    /// A file in which each byte tells its place.
    std::u16string MakeFile() {
        std::string bytes(kFileSize, '\0');
        std::iota(bytes.begin(), bytes.end(), '\0');
        // The stream is a temporary, so the file is flushed and closed before its name is
        // returned.
        std::ofstream(mFolder / "file", std::ios::binary) << bytes;
        return HSX::FromSystemPath(mFolder / "file");
    }

    test_support::TemporaryFolder mFolder;
};

} // namespace

TEST_F(CustomFileDataSourceTest, GoesOnWhereItWasClosed) {
    CustomFileDataSource source(MakeFile(), kBufferSize);
    uint8_t bytes[100] = {};
    source.seek(50);
    source.Close();
    EXPECT_EQ(source.absoluteOffset(), 0u);
    EXPECT_EQ(source.GetFileSize(), 0u);
    EXPECT_TRUE(source.endOfStream());

    // The read takes the file up again at 50, which leaves 200 - 51 = 149 bytes; skipping 109
    // leads to 160, where 40 remain.
    EXPECT_EQ(source.read(bytes, 1), 1u);
    EXPECT_EQ(bytes[0], 50);
    EXPECT_EQ(source.remaining(), kFileSize - 51);

    EXPECT_EQ(source.skip(0), 0u);
    EXPECT_EQ(source.skip(109), 109u);
    EXPECT_EQ(source.read(bytes, sizeof(bytes)), 40u) << "the file ends there";
    EXPECT_EQ(bytes[0], 160);

    source.skip(1000);
    EXPECT_EQ(source.remaining(), 0u) << "behind the end";
    source.seek(UINT64_MAX - 5);
    EXPECT_EQ(source.read(bytes, 1), 0u) << "a place that a damaged file names";
}

TEST_F(CustomFileDataSourceTest, TriesAgainWhenTheFileComesBack) {
    EXPECT_THROW(CustomFileDataSource(HSX::FromSystemPath(mFolder / "missing"), kBufferSize), IOError);

    CustomFileDataSource source(MakeFile(), kBufferSize);
    source.seek(7);
    // Closed first, since on POSIX systems an open handle would go on working after the rename.
    source.Close();
    std::filesystem::rename(mFolder / "file", mFolder / "away");
    uint8_t byte = 0;
    EXPECT_THROW(source.read(&byte, 1), IOError);
    EXPECT_THROW(source.read(&byte, 1), IOError);
    std::filesystem::rename(mFolder / "away", mFolder / "file");
    EXPECT_EQ(source.read(&byte, 1), 1u);
    EXPECT_EQ(byte, 7);
}

TEST_F(CustomFileDataSourceTest, DeadlineEndsEndlessReading) {
    CustomFileDataSource source(MakeFile(), kBufferSize);
    const auto readsUntilFailure = [&] {
        uint8_t byte = 0;
        for (int reads = 1; reads <= 300; ++reads) {
            // Back to the start each time, or the 200 bytes would run out before 300 reads.
            source.seek(0);
            try {
                source.read(&byte, 1);
            } catch (const IOError& error) {
                EXPECT_STREQ(error.what(), "File parsing operation exceeded failsafe timeout");
                return reads;
            }
        }
        return 0;
    };
    source.SetFailSafeDeadline(std::time(nullptr) - 10);
    // The first 101 reads pass although the deadline is already over; the 102nd throws, and after
    // that the deadline no longer counts.
    EXPECT_EQ(readsUntilFailure(), 102);
    EXPECT_EQ(readsUntilFailure(), 0) << "it strikes once";
    source.SetFailSafeDeadline(std::time(nullptr) + 1000);
    EXPECT_EQ(readsUntilFailure(), 0);
}
} // namespace CustomFileDataSourceTest

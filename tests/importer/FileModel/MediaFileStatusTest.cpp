#include "FileModel/MediaFileStatus.h"

#include "HSX/File.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <future>

namespace MediaFileStatusTest {
namespace {

constexpr size_t kSize = 3 << 20;

void Write(const std::string& path, char content) { std::ofstream(path) << std::string(kSize, content); }

TEST(MediaFileStatusThreads, OthersMayAskWhileTheFooterIsLookedFor) {
    const test_support::TemporaryFolder folder;
    Write(folder / "clip.mxf", 'a');
    const auto status = std::make_shared<MediaFileStatus>(HSX::FromSystemPath(folder / "clip.mxf"));
    status->FindFooter([] { return false; });
    status->SignalCompletion();
    std::future<bool> other;
    EXPECT_TRUE(status->CheckCompletion([&] {
        // As a thread that has the file, for which this function waits.
        other = std::async(std::launch::async, [&] { return status->IsAboutFile(); });
        EXPECT_EQ(other.wait_for(std::chrono::seconds(5)), std::future_status::ready);
        return true;
    }));
    EXPECT_TRUE(other.get());
    EXPECT_FALSE(status->CheckCompletion([] { return true; })) << "told once";
}

} // namespace
} // namespace MediaFileStatusTest

#include "FileModel/MediaFileStatus.h"

#include "HSX/File.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <future>

namespace MediaFileStatusTest {
namespace {

namespace fs = std::filesystem;

constexpr size_t kSize = 3 << 20;

void Write(const std::string& path, char content) { std::ofstream(path) << std::string(kSize, content); }

TEST(MediaFileStatus, OnlyTheContentMakesAnotherFile) {
    struct Case {
        const char* what;
        std::function<void(const std::string&)> change;
        bool isSameFile;
    };
    const Case kCases[] = {
        {"nothing", [](const std::string&) {}, true},
        {"other rights", [](const std::string& path) { fs::permissions(path, fs::perms::owner_all); }, true},
        {"a backup with links", [](const std::string& path) { fs::create_hard_link(path, path + ".backup"); }, true},
        {"written anew in its place, with the old size and time",
         [](const std::string& path) {
             const auto time = fs::last_write_time(path);
             Write(path, 'b');
             fs::last_write_time(path, time);
         },
         false},
        {"a copy under its name",
         [](const std::string& path) {
             fs::copy_file(path, path + ".copy");
             fs::rename(path + ".copy", path);
         },
         false},
    };
    for (const bool isFinished : {true, false})
        for (const Case& test : kCases) {
            SCOPED_TRACE(test.what);
            const test_support::TemporaryFolder folder;
            Write(folder / "clip.mxf", 'a');
            const auto status = std::make_shared<MediaFileStatus>(HSX::FromSystemPath(folder / "clip.mxf"));
            status->FindFooter([&] { return isFinished; });
            test.change(folder / "clip.mxf");
            for (int i = 0; i < 2; ++i) EXPECT_EQ(status->IsAboutFile(), test.isSameFile);
        }
}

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

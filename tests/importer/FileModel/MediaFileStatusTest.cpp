/*
 * Checks how MediaFileStatus decides whether a path still leads to the file it was made for. The
 * tests make a status, call FindFooter with a function that says whether there is a footer, change
 * the file and then ask IsAboutFile. A recording that goes on stays the same file, while new
 * content or another file under the name does not. The last test asks from a second thread while
 * completion is being checked.
 */
#include "FileModel/MediaFileStatus.h"

#include "HSX/File.h"
#include "HSX/ReadWatch.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FailingReads.h"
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

// Empties an existing file and fills it again in its place. The stream closes at the end of the
// statement, so the content is written out before the next step looks at the file.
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
             // Size and time are the same afterwards, so neither of them can give the change away.
             const auto time = fs::last_write_time(path);
             Write(path, 'b');
             fs::last_write_time(path, time);
         },
         false},
        {"a copy under its name",
         [](const std::string& path) {
             // The bytes are equal here, but after the rename the name belongs to another file.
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
            // Asked twice, because the first answer must not alter the next.
            for (int i = 0; i < 2; ++i) EXPECT_EQ(status->IsAboutFile(), test.isSameFile);
        }
}

/// Pictures of any bytes, `alike` of them the same in all recordings.
std::vector<mxf_testing::AccessUnit> MakePictures(size_t size, int alike, uint8_t recording) {
    std::vector<mxf_testing::AccessUnit> pictures;
    // With 200 alike, picture 200 is filled with 201 in recording 1 and with 202 in recording 2,
    // so the two differ only from there on. Values above 255 wrap around.
    for (int i = 0; i < 300; ++i) pictures.emplace_back(mxf_testing::Bytes(size, i < alike ? 0 : recording + i));
    return pictures;
}

/// With new identifiers, as by a writer that makes the head of a partition a second time.
void RewriteIndexSegments(const std::string& path) {
    constexpr std::string_view kSegment("\x06\x0E\x2B\x34\x02\x53\x01\x01\x0D\x01\x02\x01\x01\x10", 14);
    // The identifier comes behind the 16 bytes of the key, 4 of the length, and 4 for the tag and
    // size of the first property.
    constexpr size_t kIdentifier = 16 + 4 + 4;
    std::string bytes(std::istreambuf_iterator<char>(std::ifstream(path, std::ios::binary).rdbuf()), {});
    for (size_t at = 0; (at = bytes.find(kSegment, at)) != bytes.npos; ++at) bytes[at + kIdentifier] ^= 1;
    // Opened for reading and writing, the file is not emptied. It stays the same file with the
    // same length, and only the identifiers change.
    std::fstream(path, std::ios::binary | std::ios::in | std::ios::out) << bytes;
}

TEST(MediaFileStatus, ARecordingMayEndAndAnotherMayTakeItsName) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    for (const size_t size : {150, 400, 777, 1000, 2222}) // partitions begin in, before and behind every sample
        for (const bool isReplaced : {false, true}) {
            SCOPED_TRACE(testing::Message() << size << ' ' << isReplaced);
            const mxf_testing::ClipOptions options{.editUnitsPerPartition = 5};
            mxf_testing::OP1aWriter writer(path, {}, options);
            writer.Append(MakePictures(size, 200, 1));
            const auto status = std::make_shared<MediaFileStatus>(HSX::FromSystemPath(path));
            status->FindFooter([] { return false; });
            if (isReplaced) {
                // The other recording begins with the same 200 pictures, so a look at the start of
                // the file is not enough to tell them apart.
                mxf_testing::WriteOP1a(path, MakePictures(size, 200, 2), {}, options);
            } else {
                // The same recording goes on with 300 more pictures and gets its footer. New
                // identifiers in its index segments must not make it another file.
                writer.Append(MakePictures(size, 0, 7));
                writer.Finish();
                RewriteIndexSegments(path);
            }
            EXPECT_EQ(status->IsAboutFile(), !isReplaced);
        }
}

TEST(MediaFileStatus, WhereAPageCannotBeReadTheRestOfTheFileTells) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    // Taken less one, these places lie in the middle of the file, at three quarters and at its
    // very last byte.
    for (const size_t place : {kSize / 2, kSize / 4 * 3, kSize})
        for (const bool isReplaced : {false, true}) {
            SCOPED_TRACE(testing::Message() << place << ' ' << isReplaced);
            Write(path, 'a');
            const auto status = std::make_shared<MediaFileStatus>(HSX::FromSystemPath(path));
            // Watches for failed reads during the whole round. The page that cannot be read must
            // not show up here as a failure of the file.
            const HSX::ReadWatch reads;
            const auto page = std::make_optional<test_support::UnreadablePage>(path, place - 1);
            status->FindFooter([] { return false; });
            const auto append = [&] { std::ofstream(path, std::ios::app) << "more"; };
            append();
            EXPECT_TRUE(status->IsAboutFile());
            // After the next append this file too is longer than it was when the footer was looked
            // for, so growth alone does not prove that it is the same.
            if (isReplaced) Write(path, 'b');
            append();
            EXPECT_EQ(status->IsAboutFile(), !isReplaced);
            EXPECT_FALSE(reads.HasSeenFailure());
        }
}

TEST(MediaFileStatusThreads, OthersMayAskWhileTheFooterIsLookedFor) {
    const test_support::TemporaryFolder folder;
    Write(folder / "clip.mxf", 'a');
    const auto status = std::make_shared<MediaFileStatus>(HSX::FromSystemPath(folder / "clip.mxf"));
    status->FindFooter([] { return false; });
    // Completion has to be signalled first, or CheckCompletion would have nothing to check.
    status->SignalCompletion();
    std::future<bool> other;
    EXPECT_TRUE(status->CheckCompletion([&] {
        // As a thread that has the file, for which this function waits.
        other = std::async(std::launch::async, [&] { return status->IsAboutFile(); });
        // If CheckCompletion kept the other thread out while it runs this function, the wait would
        // end after five seconds with a failed check instead of hanging.
        EXPECT_EQ(other.wait_for(std::chrono::seconds(5)), std::future_status::ready);
        return true;
    }));
    EXPECT_TRUE(other.get());
    EXPECT_FALSE(status->CheckCompletion([] { return true; })) << "told once";
}

} // namespace
} // namespace MediaFileStatusTest

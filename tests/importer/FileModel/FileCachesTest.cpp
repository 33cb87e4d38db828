/*
 * Follows one cache entry through changes of its file. Insert() keeps a stamp of the file beside
 * the value, Find() returns the value only while the file still has that stamp, and FindAnyTime()
 * ignores the stamp.
 */
#include "FileModel/FileCaches.h"

#include "HSX/File.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace FileCachesTest {
TEST(FileCaches, AnEntryLastsAsLongAsTheFileIsUnchanged) {
    test_support::TemporaryFolder folder;
    const std::string file = folder / "clip.mxf";
    const std::u16string path = HSX::FromSystemPath(file);
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // before its first stamp is taken.
    std::ofstream(file) << "a";

    LookupTableMap<std::shared_ptr<int>> table;
    const auto insert = [&](const std::u16string& file, int value) {
        table.Insert(file, HSX::FileStamp::Read(file), std::make_shared<int>(value));
    };
    EXPECT_EQ(table.Find(path), nullptr);
    insert(path, 1);
    // A second insertion replaces the first.
    insert(path, 2);
    EXPECT_EQ(*table.Find(path), 2);
    EXPECT_EQ(table.Find(HSX::FromSystemPath(folder / "CLIP.MXF")), nullptr);

    const auto time = std::filesystem::last_write_time(file);
    std::filesystem::last_write_time(file, time + std::chrono::seconds(1));
    EXPECT_EQ(table.Find(path), nullptr);
    EXPECT_EQ(*table.FindAnyTime(path), 2) << "for a file that is still being written";
    // Putting the old modification time back does not revive the entry, so more than that time
    // decides.
    std::filesystem::last_write_time(file, time);
    EXPECT_EQ(table.Find(path), nullptr) << "copies keep the time of what they are copied from";

    table.Erase(path);
    EXPECT_EQ(table.FindAnyTime(path), nullptr);

    // What is not there is the same as long as it is not there.
    const std::u16string missing = HSX::FromSystemPath(folder / "missing");
    insert(missing, 3);
    EXPECT_EQ(*table.Find(missing), 3);
}
} // namespace FileCachesTest

#include "FileModel/FileCaches.h"

#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>

TEST(FileCaches, AnEntryLastsAsLongAsTheFileIsUnchanged) {
    test_support::TemporaryFolder folder;
    const std::string file = folder / "clip.mxf";
    const std::u16string path = HSX::FromSystemPath(file);
    std::ofstream(file) << "a";

    LookupTableMap<std::shared_ptr<int>> table;
    EXPECT_EQ(table.Find(path), nullptr);
    table.Insert(path, std::make_shared<int>(1));
    table.Insert(path, std::make_shared<int>(2));
    EXPECT_EQ(*table.Find(path), 2);
    EXPECT_EQ(table.Find(HSX::FromSystemPath(folder / "CLIP.MXF")), nullptr);

    const auto time = std::filesystem::last_write_time(file);
    std::filesystem::last_write_time(file, time + std::chrono::seconds(1));
    EXPECT_EQ(table.Find(path), nullptr);
    EXPECT_EQ(*table.FindAnyTime(path), 2) << "for a file that is still being written";
    std::filesystem::last_write_time(file, time);
    EXPECT_EQ(*table.Find(path), 2);

    table.Erase(path);
    EXPECT_EQ(table.FindAnyTime(path), nullptr);

    // What has no time is the same as long as it has none.
    const std::u16string missing = HSX::FromSystemPath(folder / "missing");
    table.Insert(missing, std::make_shared<int>(3));
    EXPECT_EQ(*table.Find(missing), 3);
}

/*
 * Checks path handling on plain text, then folder listings and the search for a named folder on a
 * real file system. The text tests run tables of cases and also put the parts together again, so
 * splitting and joining must agree. The listing test builds a small tree with hidden entries, a
 * circular link and a broken one, and compares complete, ordered results.
 */
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/FileUtils.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace PathUtilsTest {
using HSX::Directory;
using HSX::PathUtils;
using Paths = std::vector<std::u16string>;

TEST(PathUtils, TakesPathsApartAndPutsThemTogether) {
    struct Case {
        std::u16string path, directory, file, extension;
    };
    // The extension follows the last dot, so "clip.tar.gz" gives "clip.tar" and "gz". A dot that
    // starts the name belongs to it, as do those of "..", and dots in folder names don't count.
    const Case kCases[] = {
        {u"/a/B.c/0001AB.MXF", u"/a/B.c/", u"0001AB", u"MXF"},
        {u"clip.tar.gz", u"", u"clip.tar", u"gz"},
        {u"/a/.hidden", u"/a/", u".hidden", u""},
        {u"/a/.hidden.xml", u"/a/", u".hidden", u"xml"},
        {u"/a.b/name", u"/a.b/", u"name", u""},
        {u"/a/b/", u"/a/b/", u"", u""},
        {u"/a/..", u"/a/", u"..", u""},
    };
    for (const Case& c : kCases) {
        EXPECT_EQ(PathUtils::GetDirectoryPart(c.path), c.directory);
        EXPECT_EQ(PathUtils::GetFilePart(c.path), c.file);
        // The directory part keeps its slash, so simple joining restores the path.
        EXPECT_EQ(PathUtils::GetDirectoryPart(c.path) + PathUtils::GetFullFilePart(c.path), c.path);
        EXPECT_EQ(PathUtils::MakeFullPath(u"", c.directory, c.file, c.extension), c.path);
    }
    // A missing slash is added, and the dot of the extension isn't doubled.
    EXPECT_EQ(PathUtils::MakeFullPath(u"", u"/a", u"b", u".c"), u"/a/b.c");
}

TEST(PathUtils, FoldsAndRelatesFolders) {
    EXPECT_EQ(PathUtils::CombinePaths(u"/card/VIDEO/", u"../AUDIO/./x.MXF"), u"/card/AUDIO/x.MXF");
    // An absolute second path replaces the first.
    EXPECT_EQ(PathUtils::CombinePaths(u"/card", u"/other"), u"/other");
    EXPECT_EQ(PathUtils::ToNormalizedPath(u"/a//b/../c/"), u"/a/c/");

    struct Case {
        std::u16string from, to, folder;
    };
    // The way leads from the folder of one file to that of the other. From /card/VIDEO/ to
    // /card/AUDIO/ it goes up once and down once: "../AUDIO/". The same folder is "./", not an
    // empty text.
    const Case kCases[] = {
        {u"/card/VIDEO/a.MXF", u"/card/AUDIO/b.MXF", u"../AUDIO/"},
        {u"/card/a.MXF", u"/card/x/../b.MXF", u"./"},
        {u"/card/a.MXF", u"/card/AUDIO/b.MXF", u"AUDIO/"},
        {u"/a.MXF", u"/b.MXF", u"./"},
        {u"a.MXF", u"AUDIO/b.MXF", u"AUDIO/"},
        {u"a.MXF", u"b.MXF", u"./"},
    };
    std::u16string folder;
    for (const Case& c : kCases) {
        EXPECT_TRUE(PathUtils::GetRelativeFolder(c.from, c.to, folder));
        EXPECT_EQ(folder, c.folder);
    }
    // An absolute and a relative path have no common start.
    EXPECT_FALSE(PathUtils::GetRelativeFolder(u"/a/b", u"c", folder));

    EXPECT_EQ(PathUtils::GetParentFolder(u"/a/b/"), u"/a/");
    EXPECT_EQ(PathUtils::GetParentFolder(u"/a/b"), u"/a/");
    EXPECT_EQ(PathUtils::GetParentFolder(u"/"), u"");
    EXPECT_TRUE(PathUtils::IsTopLevelFolder(u"/"));
    EXPECT_FALSE(PathUtils::IsTopLevelFolder(u"/a/"));
}

TEST(Directory, ListsByNameWithoutHiddenEntries) {
    const test_support::TemporaryFolder folder;
    const std::u16string top = HSX::FromSystemPath(folder.Path().string()) + u"/";
    std::filesystem::create_directories(folder / "sub/deep");
    std::filesystem::create_directories(folder / ".trash");
    std::filesystem::create_directory_symlink("..", folder / "sub/up"); // a way in a circle
    // Leads nowhere, so it must be missing from both lists.
    std::filesystem::create_symlink("nowhere", folder / "broken");
    for (const char* name : {"b.mxf", "a.MXF", "c.xml", ".x.mxf", "sub/d.Mxf", "sub/deep/e.mxf", ".trash/f.mxf"})
        std::ofstream(folder / name);

    Paths files;
    std::vector<Directory> folders;
    const Directory directory = Directory::ConstructDirectory(top);
    EXPECT_EQ(directory.AsString() + u"/", top);
    EXPECT_TRUE(directory.GetContainedFileAndDirectoryPaths(files, folders));
    EXPECT_EQ(files, (Paths{top + u"a.MXF", top + u"b.mxf", top + u"c.xml"}));
    // Neither ".trash" nor the links are among the folders.
    ASSERT_EQ(folders.size(), 1u);
    EXPECT_EQ(folders[0].AsString(), top + u"sub");

    // A folder's own files come before those of its subfolders. Following sub/up would list these
    // files again.
    const Paths all = {top + u"a.MXF", top + u"b.mxf", top + u"sub/d.Mxf", top + u"sub/deep/e.mxf"};
    files.clear();
    // Extensions match with or without a dot and in either case, so ".mxf" also finds a.MXF and
    // d.Mxf.
    EXPECT_TRUE(directory.GetContainedFilePaths({u".mxf"}, files, true));
    EXPECT_EQ(files, all);
    files.clear();
    EXPECT_TRUE(directory.GetContainedFilePaths({u"MXF"}, files, true, 3));
    EXPECT_EQ(files, Paths(all.begin(), all.begin() + 3));
    files.clear();
    // The function is asked before the first file is added, and true ends the search. That still
    // counts as success, with an empty list.
    EXPECT_TRUE(directory.GetContainedFilePaths({u"mxf"}, files, true, 10, [] { return true; }));
    EXPECT_TRUE(files.empty());
    EXPECT_FALSE(Directory::ConstructDirectory(top + u"missing").GetContainedFileAndDirectoryPaths(files, folders));
}

TEST(DirectoryRegistry, FindsTheDictionaries) {
    const std::u16string folder = HSX::DirectoryRegistry::FindDirectory("dictionaries");
    EXPECT_EQ(folder, HSX::FromSystemPath(test_support::BuildFolder()) + u"/dictionaries/");
    EXPECT_TRUE(zelcore::utility::FileUtils::FileOrDirExists(folder + u"mxf_file.bin"));
    // The variable goes before the built-in place, even if its folder doesn't exist. It holds for
    // the whole process and must be unset again.
    setenv("ZEL_DICTIONARIES", "/elsewhere", 1);
    EXPECT_EQ(HSX::DirectoryRegistry::FindDirectory("dictionaries"), u"/elsewhere/");
    unsetenv("ZEL_DICTIONARIES");
    EXPECT_EQ(HSX::DirectoryRegistry::FindDirectory("unknown"), u"");
}
} // namespace PathUtilsTest

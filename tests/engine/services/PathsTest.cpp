/*
 * Checks how the engine's path functions split, join, complete and rewrite paths. The tests loop
 * mostly over tables whose rows hold an input and the results wanted, written with slashes;
 * EXPECT_PATH turns the wanted side into backslashes through Path() before comparing. Some tests
 * change process-wide state: ChangedVariable puts environment variables back, and the project
 * folder is put back by the test that sets it.
 */
#include "services/GxGlobalSettings.h"
#include "services/GxPaths.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <optional>

namespace PathsTest {
namespace {

namespace fs = std::filesystem;

/// The tables are written with slashes, which the engine's own paths don't have.
CGxString Path(std::string text) {
    std::replace(text.begin(), text.end(), '/', '\\');
    return CGxString(text);
}

// Only the expected side is converted, so a function that returns a slash where a backslash
// belongs fails the comparison.
#define EXPECT_PATH(ours, expected) EXPECT_EQ(CGxString(ours).View(), Path(expected).View())

// Sets an environment variable for the length of a scope and then restores what was there, even if
// that was nothing. A null value removes the variable. Only the pointer to the name is kept, so
// the name must outlive the object, as a literal does.
class ChangedVariable {
public:
    ChangedVariable(const char* name, const char* value) : mName(name) {
        // The old value is copied before Set(), because setenv() may invalidate the pointer that
        // getenv() returned.
        if (const char* before = getenv(name)) mBefore = before;
        Set(value);
    }
    ~ChangedVariable() { Set(mBefore ? mBefore->c_str() : nullptr); }
    void Set(const char* value) { value ? setenv(mName, value, 1) : unsetenv(mName); }

private:
    const char* mName;
    std::optional<std::string> mBefore;
};

TEST(Paths, ComeApart) {
    const struct {
        const char *path, *drive, *folder, *name, *extension, *last, *parent;
    } cases[] = {
        {"C:/a b/c.tar.gz", "C:", "/a b/", "c.tar", ".gz", "c.tar.gz", "C:/a b/"},
        {"/a.d/x/../\xFF, b", "", "/a.d/", "\xFF, b", "", "\xFF, b", "/a.d/"},
        {"\\\\server\\share\\", "", "//server/share/", "", "", "share", "//server/"},
        {"/a/", "", "/a/", "", "", "a", "/"},
        {"/", "", "/", "", "", "", ""},
        {".profile", "", "", "", ".profile", ".profile", ""},
        {"", "", "", "", "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        // The outputs start with a text that no row expects, so one that is left unwritten shows
        // up. The quotes added to the path below must not end up in a part.
        CGxString drive = "x", folder = "x", name = "x", extension = "x";
        GxSplitPath("\"" + CGxString(c.path) + "\"", &drive, &folder, &name, &extension);
        EXPECT_PATH(drive, c.drive);
        EXPECT_PATH(folder, c.folder);
        EXPECT_PATH(name, c.name);
        EXPECT_PATH(extension, c.extension);
        EXPECT_PATH(sGxGetFolderPart(c.path), std::string(c.drive) + c.folder);
        EXPECT_PATH(sGxGetFileNamePart(c.path), std::string(c.name) + c.extension);
        EXPECT_PATH(sGxGetExtension(c.path), c.extension);
        EXPECT_PATH(sGxGetLastPathComponent(c.path), c.last);
        EXPECT_PATH(sGxGetParentFolder(c.path), c.parent);
    }
}

TEST(Paths, AreJoined) {
    const struct {
        const char *drive, *folder, *name, *extension, *path;
    } cases[] = {
        {"C:", "\\x", "./y", ".txt", "C:/x/y.txt"},
        {"C:", "", "", "", "C:/"},
        {"C:", "\\", "y", "", "C:/y"},
        {"", "", "y", "txt", "y.txt"},
        {"", "/", "/y", "", "/y"},
        {"/a/", "/b/../c", ".hidden", "", "/a/c/.hidden"},
    };
    for (const auto& c : cases) {
        // The same string supplies the folder and receives the result, so GxMakePath must not lose
        // the folder by writing too early.
        CGxString folder = c.folder;
        EXPECT_PATH(GxMakePath(folder, c.drive, folder, c.name, c.extension), c.path);
    }
}

TEST(Paths, BecomeAbsolute) {
    for (const char* path : {"/", "\\a..b\\..c", "\\\\server", "c:\\"}) EXPECT_TRUE(bGxIsAbsolutePath(path)) << path;
    // A drive needs a backslash after it, and a component . or .. rules a path out, while dots
    // inside a name, as in a..b above, don't matter.
    for (const char* path : {"", "a\\b", "C:", "C:/a", "1:\\", "C:\\a\\..\\b", "/a/..", "\\a\\.\\b"})
        EXPECT_FALSE(bGxIsAbsolutePath(path)) << path;

    const ChangedVariable home("HOME", "/nowhere/ann/"), settings("XDG_CONFIG_HOME", nullptr);
    const struct {
        const char *path, *base, *absolute;
    } cases[] = {
        {"x/y", "C:\\base", "C:/base/x/y"}, {"../x", "/a/b/", "/a/x"},
        {"\\x", "C:\\base", "/x"},          {"/x/y/..", "\\\\server\\share", "/x/y/.."},
        {"D:/x/../y", "/a", "D:/y"},        {"x", "", "x"},
        {"~", "/a", "/nowhere/ann"},        {"~/LUTs", "/a", "/nowhere/ann/LUTs/"},
    };
    for (const auto& c : cases) EXPECT_PATH(sGxMakeAbsolutePath(c.path, c.base), c.absolute);
}

TEST(Paths, SpecialFoldersFollowTheDesktopsRules) {
    const test_support::TemporaryFolder folder;
    ChangedVariable home("HOME", "/nowhere/ann"), settings("XDG_CONFIG_HOME", "relative");
    EXPECT_PATH(sGxGetSpecialFolder(kGxSettingsFolder), "/nowhere/ann/.config");
    EXPECT_PATH(sGxGetSpecialFolder(kGxDesktopFolder), "/nowhere/ann");
    EXPECT_PATH(sGxGetSpecialFolder(7), "");
    home.Set(nullptr);
    for (const int id : {kGxDesktopFolder, kGxDocumentsFolder, kGxSettingsFolder})
        EXPECT_PATH(sGxGetSpecialFolder(id), "");

    home.Set("/nowhere/ann");
    settings.Set((folder / "").c_str());
    // The temporary stream closes at the end of the statement, so the file is complete before it
    // is read. Its lines cover escaped quotes, $HOME, a slash at the end, a commented entry that
    // must not win, a leading blank and a last line without a newline.
    std::ofstream(folder / "user-dirs.dirs") << "XDG_DESKTOP_DIR=\"$HOME/My \\\"desk\\\"/\"\n"
                                                "#XDG_DESKTOP_DIR=\"/old\"\n"
                                                " XDG_DOCUMENTS_DIR=\"/papers\"";
    EXPECT_PATH(sGxGetSpecialFolder(kGxSettingsFolder), folder.Path());
    EXPECT_PATH(sGxGetSpecialFolder(kGxDesktopFolder), "/nowhere/ann/My \"desk\"");

    // The rows rely on the folders set up above, with /papers as the one that Home stands for.
    // Only a first component is replaced, and /Papers doesn't match /papers. A browse prefix goes
    // up to its colon: ///2|a||b:c/d leaves c/d, while a text without the colon or with only two
    // slashes stays whole.
    const struct {
        void (*change)(CGxString&);
        const char *before, *after;
    } cases[] = {
        {GxResolveDesktopEntry, "desktop/Desktop", "/nowhere/ann/My \"desk\"/Desktop"},
        {GxResolveDesktopEntry, "a/Desktop", "a/Desktop"},
        {GxResolveHomeEntry, "HOME/~", "/papers/~"},
        {GxResolveHomeEntry, "~/a", "/papers/a"},
        {GxMakeDesktopEntry, "/nowhere/ann/My \"desk\"/a", "Desktop/a"},
        {GxMakeHomeEntry, "/papers/a", "Home/a"},
        {GxMakeHomeEntry, "/Papers/a", "/Papers/a"},
        {GxMakeHomeEntry, "~/a", "Home/a"},
        {GxStripBrowsePrefix, "///2|a||b:c/d", "c/d"},
        {GxStripBrowsePrefix, "///2|a", "///2|a"},
        {GxStripBrowsePrefix, "//a:b", "//a:b"},
    };
    for (const auto& c : cases) {
        CGxString path = Path(c.before);
        c.change(path);
        EXPECT_PATH(path, c.after);
    }
}

TEST(Paths, FoldersInsideTheProjectComeRelative) {
    Tinctora::CGxGlobalSettings& settings = *Tinctora::CGxGlobalSettings::poGetInstance();
    // The settings object is shared by the whole process, so its folder is restored after the
    // loop. An ASSERT in between would return early and skip that.
    const CGxString before = settings.sGetProjectFolder();
    const struct {
        const char *project, *path, *folder;
    } cases[] = {
        {"/film", "/film/a.look", "."},       {"/film", "/film/day 1/a.look", "./day 1/"},
        {"/film/", "/film/b/a.look", "./b/"}, {"/film", "/films/a.look", "/films/"},
        {"/", "/film/a.look", "/film/"},
    };
    for (const auto& c : cases) {
        // The project folder must match whole components, so /film doesn't cover /films/a.look.
        // With / as the project the folder stays absolute.
        settings.bSetProjectFolder(Path(c.project));
        CGxString folder, name;
        GxSplitProjectRelative(Path(c.path), folder, name);
        EXPECT_PATH(folder, c.folder);
        EXPECT_PATH(name, "a.look");
    }
    settings.bSetProjectFolder(before);
}

TEST(Paths, OfTheProcess) {
    EXPECT_PATH(sGxGetExecutableFolder() + sGxGetExecutableName(), fs::read_symlink("/proc/self/exe"));
    EXPECT_PATH(sGxGetCurrentFolder(), fs::current_path());
    // errno is set right before the call, since library calls in between could change it.
    errno = ENOENT;
    EXPECT_EQ(sGxGetLastErrorText().View(), strerror(ENOENT));
    errno = 0;
    EXPECT_TRUE(sGxGetLastErrorText().bIsEmpty());
}

} // namespace
} // namespace PathsTest

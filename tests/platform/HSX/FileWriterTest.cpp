/*
 * Checks on a real file system how content reaches a path through links, over protected files,
 * into pipes and devices, on a full disk and with several writers at once. The fixture gives the
 * tests a temporary folder, and its helpers take names inside it. Write stores whole contents
 * through HSX::WriteWholeFile, while tests of half-written states drive HSX::FileWriter step by
 * step with Write and Finish. Several tests count the folder's entries at the end, so a temporary
 * file left behind fails them. Some checks mean something only as root, who alone can give files
 * away or make devices.
 */
#include "HSX/FileWriter.h"

#include "HSX/File.h"
#include "HSX/WholeFile.h"
#include "support/FullDisk.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

namespace FileWriterTest {
namespace fs = std::filesystem;

namespace {

const std::string kNew = "new content";

/// Runs the work as a user who owns nothing here. An ordinary user stays who he is.
bool AsOrdinaryUser(const std::function<bool()>& work) {
    constexpr id_t kNobody = 65534;
    const pid_t child = fork();
    // The group changes first, because after setuid the process may no longer change it. _exit
    // skips destructors, so the child doesn't delete the folder that the parent still uses.
    if (child == 0) _exit((geteuid() != 0 || (setgid(kNobody) == 0 && setuid(kNobody) == 0)) && work() ? 0 : 1);
    // If fork or waitpid fails, this stays -1 and counts as a failure. The exit status is all that
    // comes back: an EXPECT that fails in the child is lost.
    int status = -1;
    waitpid(child, &status, 0);
    return status == 0;
}

class FileWriter : public testing::Test {
protected:
    // The user of AsOrdinaryUser must be able to create files in here too.
    FileWriter() { fs::permissions(mFolder.Path(), fs::perms::all); }

    std::string Path(const std::string& name) const { return mFolder / name; }
    void Store(const std::string& name, const std::string& content, mode_t mode = 0644) const {
        std::ofstream(Path(name), std::ios::binary) << content;
        // Set separately, since the umask would take bits from a mode given on creation. The
        // stream is a temporary and already closed here.
        chmod(Path(name).c_str(), mode);
    }
    std::string Content(const std::string& name) const {
        std::ifstream file(Path(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Describes a link itself, not its target. A missing name gives zeros, which match no file
    // type.
    struct stat Status(const std::string& name) const {
        struct stat status = {};
        lstat(Path(name).c_str(), &status);
        return status;
    }
    bool Write(const std::string& name, const std::string& content = kNew) const {
        return HSX::WriteWholeFile(HSX::FromSystemPath(Path(name)), content.data(), content.size()) >= 0;
    }
    size_t CountFiles() const { return std::distance(fs::recursive_directory_iterator(mFolder.Path()), {}); }

    const test_support::TemporaryFolder mFolder;
};

TEST_F(FileWriter, WritesWhatALinkLeadsTo) {
    fs::create_directories(Path("far/away"));
    Store("far/file", "old");
    fs::create_directory_symlink("far/away", Path("folder"));
    // A relative target counts from the folder that holds the link. So "folder/up" is far/away/up
    // and leads to far/file, while joining the texts "folder/" and "../file" would end at "file"
    // in the top folder.
    const std::pair<const char*, std::string> links[] = {{"absolute", Path("far/file")}, {"relative", "far/file"},
                                                         {"chain", "relative"},          {"far/away/up", "../file"},
                                                         {"dangling", "far/away/made"},  {"loop", "loop"}};
    for (const auto& [name, target] : links) fs::create_symlink(target, Path(name));
    // Ten entries: two folders, one file, the link to a folder and these six links. It must still
    // be ten after the failed write to "loop"; only "dangling" adds a file.
    const size_t before = CountFiles();
    for (const char* name : {"absolute", "relative", "chain", "folder/up"}) {
        EXPECT_TRUE(Write(name, name)) << name;
        EXPECT_EQ(Content("far/file"), name);
    }
    EXPECT_FALSE(Write("loop"));
    EXPECT_EQ(CountFiles(), before);
    EXPECT_TRUE(Write("dangling"));
    EXPECT_EQ(Content("far/away/made"), kNew);
    // A new file renamed over the link's own name would have replaced the link.
    for (const auto& [name, target] : links) EXPECT_EQ(fs::read_symlink(Path(name)), target);
}

TEST_F(FileWriter, KeepsModeOwnerAndGroup) {
    // A new file gets 0666 without the bits of the mask: 0666 & ~027 is 0640. The mask belongs to
    // the whole process, so it is put back at once.
    const mode_t mask = umask(027);
    EXPECT_TRUE(Write("made"));
    umask(mask);
    EXPECT_EQ(Status("made").st_mode & 07777, 0640u);

    for (const mode_t mode : {0600, 0664, 0755, 06751}) {
        Store("file", "old, and longer than what comes");
        ASSERT_TRUE(geteuid() != 0 || chown(Path("file").c_str(), 1234, 5678) == 0);
        // Comes after chown, which clears the set-user-ID and set-group-ID bits that 06751 needs.
        chmod(Path("file").c_str(), mode);
        const struct stat before = Status("file");
        ASSERT_TRUE(Write("file"));
        const struct stat after = Status("file");
        EXPECT_EQ(Content("file"), kNew);
        EXPECT_EQ(after.st_mode, before.st_mode) << std::oct << mode;
        EXPECT_TRUE(after.st_uid == before.st_uid && after.st_gid == before.st_gid);
    }
}

TEST_F(FileWriter, RefusesWhatIsProtectedAlsoToTheAdministrator) {
    Store("file", "old", 0444);
    fs::create_symlink("file", Path("link"));
    ASSERT_EQ(mkfifo(Path("pipe").c_str(), 0400), 0);
    // Returns a bool instead of using EXPECT, so that it also works in the child process. The
    // empty name stands for the folder itself.
    const auto isRefused = [&] {
        for (const char* name : {"file", "link", "pipe", "", "missing/file"})
            if (HSX::FileWriter(HSX::FromSystemPath(Path(name))).IsOpen() || Write(name)) return false;
        // The source can be read, so a failure comes from the target.
        return HSX::File::Copy(HSX::FromSystemPath("/proc/self/maps"), HSX::FromSystemPath(Path("file"))) < 0;
    };
    EXPECT_TRUE(isRefused());
    EXPECT_TRUE(AsOrdinaryUser(isRefused));
    // Named, so that its destructor can't run and change errno before the next line reads it.
    HSX::FileWriter refused(HSX::FromSystemPath(Path("file")));
    EXPECT_EQ(errno, EACCES);
    EXPECT_EQ(Content("file"), "old");
    EXPECT_EQ(CountFiles(), 3u);
}

TEST_F(FileWriter, LeavesWhatIsThereIfAskedTo) {
    const std::u16string path = HSX::FromSystemPath(Path("file"));
    const auto stays = HSX::FileWriter::Existing::stays;
    // Both open while the path is still free, so the clash shows only in Finish: the first gets
    // the name, the second EEXIST.
    HSX::FileWriter first(path, stays), second(path, stays);
    for (HSX::FileWriter* writer : {&first, &second}) EXPECT_EQ(writer->Write(kNew.data(), kNew.size()), 0);
    EXPECT_EQ(first.Finish(false), 0);
    EXPECT_LT(second.Finish(false), 0);
    EXPECT_EQ(errno, EEXIST);
    // A link counts as being there even if it leads nowhere.
    fs::create_symlink("nowhere", Path("link"));
    for (const char* name : {"file", "link"})
        EXPECT_FALSE(HSX::FileWriter(HSX::FromSystemPath(Path(name)), stays).IsOpen());
    EXPECT_EQ(Content("file"), kNew);
    EXPECT_EQ(CountFiles(), 2u);
}

TEST_F(FileWriter, CopiesIntoAFileForWhichNoOtherCanStand) {
    // Both names share one file, and putting a new file in place of one would part them. The new
    // content has 11 bytes, so the old 3 must grow and the old 100,000 must be cut.
    for (const std::string& old : {std::string("old"), std::string(100000, 'x')}) {
        Store("file", old);
        fs::create_hard_link(Path("file"), Path("second name"));
        ASSERT_TRUE(Write("file"));
        EXPECT_EQ(Content("second name"), kNew);
        fs::remove(Path("second name"));
    }

    // An access list: version, then tag, rights and identifier of owner, user 65534, group, mask and others.
    constexpr uint16_t kList[] = {2, 0, 1, 6, 0, 0, 2, 6, 65534, 0, 4, 4, 0, 0, 16, 6, 0, 0, 32, 4, 0, 0};
    constexpr char kName[] = "system.posix_acl_access";
    if (setxattr(Path("file").c_str(), kName, kList, sizeof kList, 0) == 0) { // not every file system has them
        ASSERT_TRUE(Write("file"));
        // Without a buffer, getxattr returns just the size: 4 bytes of version and five entries of
        // 8 make 44.
        EXPECT_EQ(getxattr(Path("file").c_str(), kName, nullptr, 0), ssize_t(sizeof kList));
    }
    fs::remove(Path("file"));

    // Somebody else's file, in a folder that takes new ones and in one that takes none.
    Store("file", "old", 0666);
    const struct stat before = Status("file");
    // With 0555 the other user can't create a file beside the old one. The folder's mode is part
    // of the content, so the first round's result can't pass for the second's.
    for (const fs::perms folder : {fs::perms::all, fs::perms(0555)}) {
        fs::permissions(mFolder.Path(), folder);
        const std::string content = "by another user " + std::to_string(int(folder));
        EXPECT_TRUE(AsOrdinaryUser([&] { return Write("file", content); }));
        EXPECT_EQ(Content("file"), content);
        // The same inode shows that the file was filled, not replaced, which would have changed
        // its owner. Unless root runs this, the file isn't somebody else's.
        EXPECT_TRUE(geteuid() != 0 || Status("file").st_ino == before.st_ino);
    }
    fs::permissions(mFolder.Path(), fs::perms::all);
    EXPECT_EQ(CountFiles(), 1u);
}

TEST_F(FileWriter, PipesAndDevicesTakeTheBytesAndStay) {
    ASSERT_EQ(mkfifo(Path("pipe").c_str(), 0600), 0);
    // One MiB is more than a pipe holds by default, so the writer depends on a reader at work.
    const std::string much(1 << 20, 'm');
    std::string got;
    {
        // The thread is joined at the end of the block, so got is complete when it is compared.
        const std::jthread reader([&] { got = Content("pipe"); });
        EXPECT_TRUE(Write("pipe", much));
    }
    EXPECT_TRUE(got == much);
    {
        // One that goes away early.
        const std::jthread reader([&] { close(open(Path("pipe").c_str(), O_RDONLY)); });
        EXPECT_FALSE(Write("pipe", much));
    }
    EXPECT_TRUE(S_ISFIFO(Status("pipe").st_mode));
    {
        // As a shell names the pipe to another program.
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        // The link behind this name reads like "pipe:[123]", which is no path. Whoever follows
        // links by their text finds nothing there.
        const std::string name = "/dev/fd/" + std::to_string(ends[1]);
        EXPECT_TRUE(HSX::WriteWholeFile(HSX::FromSystemPath(name), kNew.data(), kNew.size()) >= 0);
        std::string received(kNew.size(), ' ');
        EXPECT_TRUE(read(ends[0], received.data(), received.size()) == ssize_t(kNew.size()) && received == kNew);
        for (const int end : ends) close(end);
    }

    constexpr int kNull = 3, kFull = 7;
    if (mknod(Path("null").c_str(), S_IFCHR | 0600, makedev(1, kNull)) != 0) return; // only root makes devices
    ASSERT_EQ(mknod(Path("full").c_str(), S_IFCHR | 0600, makedev(1, kFull)), 0);
    EXPECT_TRUE(Write("null"));
    // This device answers writes with ENOSPC, while the null device takes everything.
    EXPECT_FALSE(Write("full"));
    EXPECT_TRUE(S_ISCHR(Status("null").st_mode) && S_ISCHR(Status("full").st_mode));
    EXPECT_EQ(CountFiles(), 3u);
}

TEST_F(FileWriter, TheOldFileIsWholeUntilTheNewOneIs) {
    const std::u16string path = HSX::FromSystemPath(Path("file"));
    Store("file", "old");
    // Opened before the replacement, it keeps reading the old file afterwards.
    std::ifstream reader(Path("file"));
    {
        HSX::FileWriter first(path), second(path), abandoned(path);
        for (HSX::FileWriter* writer : {&first, &second, &abandoned}) ASSERT_EQ(writer->Write("begun ", 6), 0);
        EXPECT_EQ(Content("file"), "old");
        EXPECT_EQ(second.Write("second", 6), 0);
        // The order of finishing decides, not that of opening: first was opened earlier, finishes
        // later and so replaces this content.
        EXPECT_TRUE(second.Finish(false) == 0 && Content("file") == "begun second");
        EXPECT_TRUE(first.Finish(true) == 0 && Content("file") == "begun ");
        // The third writer never finishes. Its bytes must vanish with it, which the count at the
        // end confirms.
        EXPECT_LT(first.Write("more", 4), 0);
    }
    std::string read;
    EXPECT_TRUE(reader >> read && read == "old");

    fs::create_hard_link(Path("file"), Path("second name"));
    // With two names the content is copied into the file, with one the file is replaced. Either
    // way a lack of space must show before the old content is touched. The second removal finds
    // nothing, which is no error.
    for (int names = 2; names > 0; --names) {
        const test_support::FullDisk full(1000);
        EXPECT_FALSE(Write("file", std::string(2000, 'x')));
        EXPECT_EQ(Content("file"), "begun ");
        fs::remove(Path("second name"));
    }
    EXPECT_EQ(CountFiles(), 1u);
}

} // namespace
} // namespace FileWriterTest

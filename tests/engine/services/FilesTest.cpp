/*
 * Holds the file classes against the kernel's own view of the same files: contents through pread,
 * handles and flags through /proc, times through stat, and trees through std::filesystem. The
 * Files fixture gives a test an awkwardly named folder and makes it the current one, so short
 * names and full paths both work. The last tests need no files and cover the heap buffer that the
 * reading tests fill.
 */
#include "services/GxFileFind.h"
#include "services/GxFileOperations.h"
#include "services/GxFilePool.h"
#include "services/GxPaths.h"
#include "services/GxPosixFile.h"
#include "services/GxSharedBuffer.h"
#include "support/FullDisk.h"
#include "support/OpenHandles.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <fstream>
#include <random>
#include <set>
#include <thread>

namespace FilesTest {
namespace {

namespace fs = std::filesystem;
using Names = std::vector<std::string>;
using Tinctora::CGxHeapBuffer;

constexpr uint64_t kSector = 4096;

// The size is the seed, so the same size gives the same bytes and a test can compare with a second
// call instead of keeping a copy.
std::string Noise(size_t size) {
    std::mt19937 random(size);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

std::string_view Bytes(const CGxHeapBuffer& buffer, size_t count) {
    return {reinterpret_cast<const char*>(buffer.pGetData()), count};
}

// Goes round CGxFile with a descriptor of its own. A failed open or read yields an empty string, a
// range past the end a shorter one.
std::string Pread(const std::string& path, uint64_t offset, size_t count) {
    const int descriptor = open(path.c_str(), O_RDONLY);
    std::string bytes(count, '\0');
    bytes.resize(std::max<ssize_t>(0, pread(descriptor, bytes.data(), count, offset)));
    close(descriptor);
    return bytes;
}

/// A line of /proc/self/io or of a descriptor's fdinfo.
uint64_t ProcessFigure(const std::string& file, const std::string& name, int base) {
    std::ifstream lines("/proc/self/" + file);
    for (std::string key, value; lines >> key >> value;)
        if (key == name) return std::stoull(value, nullptr, base);
    return 0;
}

// Finds the handle by the target of its link, so the path must be canonical. The error code keeps
// a handle that closes meanwhile from throwing. Flags are read in base 8, as fdinfo prints them;
// without a handle the result is 0.
uint64_t FlagsOfHandleOn(const std::string& path) {
    std::error_code error;
    for (const fs::path& handle : fs::directory_iterator("/proc/self/fd"))
        if (fs::read_symlink(handle, error) == path) return ProcessFigure("fdinfo" / handle.filename(), "flags:", 8);
    return 0;
}

Names Find(const CGxString& pattern, bool hidden) {
    Names names;
    for (CGxFileFind find(pattern, hidden); find.bFindNext();)
        names.push_back(std::string(find.sGetName()) + (find.bIsFolder() && !find.bIsDots() ? "/" : ""));
    return names;
}

/// Works in a folder of its own, whose name has a blank, a comma and a byte that is no UTF-8.
class Files : public testing::Test {
protected:
    Files() {
        fs::create_directory(mRoot);
        fs::current_path(mRoot);
    }
    // The body runs before mFolder is destroyed, so the process has left the folder by then. The
    // current folder belongs to the whole process, hence tests of this fixture cannot run side by
    // side in one.
    ~Files() override { fs::current_path(mBefore); }

    std::string System(const std::string& name) const { return mRoot + "/" + name; }
    CGxString Path(const std::string& name) const { return FromSystemPath(System(name)); }
    static void Write(const std::string& name, const std::string& bytes = "x") { std::ofstream(name) << bytes; }
    static std::string Read(const std::string& name) { return Pread(name, 0, fs::file_size(name)); }
    static std::set<std::string> Tree() {
        std::set<std::string> names;
        for (const fs::path& path : fs::recursive_directory_iterator(".")) names.insert(path.string().substr(2));
        return names;
    }

private:
    const test_support::TemporaryFolder mFolder;
    const fs::path mBefore = fs::current_path();
    const std::string mRoot = fs::canonical(mFolder.Path()) / "day 1, \xE4";
};

TEST_F(Files, UnbufferedReadsOfEveryAlignmentEqualPread) {
    Write("clip", Noise(5 * kSector + 77));
    // No kernel reads /proc around its cache, and many don't read a file in memory so.
    const int memory = memfd_create("clip", 0);
    const std::string inMemory = "/proc/self/fd/" + std::to_string(memory);
    Write(inMemory, Read("clip"));

    CGxHeapBuffer buffer(10 * kSector);
    for (const std::string& path : {System("clip"), inMemory, std::string("/proc/version")}) {
        // Asks the kernel whether this file can be opened past the cache, which depends on where
        // it lies; the class must come to the same answer.
        const int probe = open(path.c_str(), O_RDONLY | O_DIRECT);
        close(probe);
        CGxFile file;
        ASSERT_TRUE(file.bOpen(FromSystemPath(path), CGxFile::kRead, CGxFile::kOpenExisting, true)) << path;
        ASSERT_EQ(file.bIsUnbuffered(), probe >= 0) << path;
        for (const uint64_t address : {0, 1})
            for (const uint64_t position : {0ul, 3ul, kSector, 5 * kSector, 6 * kSector})
                for (const uint64_t count : {0ul, 1ul, kSector, kSector + 1, 8 * kSector}) {
                    SCOPED_TRACE(testing::Message() << path << ", " << address << ", " << position << ", " << count);
                    buffer.AlignTo(kSector);
                    // An unbuffered file seeks to whole sectors only, as the check behind the
                    // loops shows, so position 3 is reached by a seek to 0 and a read of 3 bytes.
                    // The buffer's 10 sectors hold the longest read, 8 sectors from address 1,
                    // wherever alignment puts its start.
                    file.nSeek(position / kSector * kSector, CGxFile::kFromStart);
                    file.nRead(buffer.pGetData(), position % kSector);
                    const uint64_t got = file.nRead(buffer.pGetData() + address, count);
                    ASSERT_TRUE(Bytes(buffer, address + got).substr(address) == Pread(path, position, count));
                    ASSERT_EQ(file.nGetPosition(), position + got);
                    if (path != System("clip") || probe < 0 || count == 0 || got != count) continue;
                    // The OR has a low bit wherever one of the three has, so this asks whether
                    // address, position and count are all multiples of 4096. Only then may the
                    // handle keep O_DIRECT; with position 3 it must have been switched off for the
                    // read.
                    const bool aligned = (address | position | count) % kSector == 0;
                    ASSERT_EQ((FlagsOfHandleOn(path) & O_DIRECT) != 0, aligned);
                }
        file.nSeek(kSector, CGxFile::kFromStart);
        EXPECT_EQ(file.nSeek(1, CGxFile::kFromStart), probe >= 0 ? kSector : 1);
    }
    close(memory);
}

TEST_F(Files, WritesAppendOverwriteAndPad) {
    Write("log", "abc");
    CGxFile file;
    ASSERT_TRUE(file.bOpen("log", CGxFile::kReadWrite, CGxFile::kOpenExisting, true));
    // Opened for writing, an unbuffered file gets O_DSYNC and not O_DIRECT.
    EXPECT_EQ(FlagsOfHandleOn(System("log")) & (O_DSYNC | O_DIRECT | O_CLOEXEC), uint64_t{O_DSYNC | O_CLOEXEC});
    // Writing starts at the end of an existing file, and line feeds become CR LF: abc grows to the
    // 9 bytes of abcd, CR LF, e, CR LF. Going back 8 leads to 1, where B replaces b.
    EXPECT_TRUE(file.bWriteLine("d\ne", true));
    EXPECT_EQ(file.nSeek(-8, CGxFile::kFromPosition), 1u);
    EXPECT_EQ(file.nWrite("B", 1), 1u);
    char next = 0;
    file.nSeek(0, CGxFile::kFromStart);
    // nReadDirect goes on where the last write ended, at 2, and not where nSeek has just pointed,
    // hence c and not a.
    EXPECT_EQ(file.nReadDirect(&next, 1), 1u);
    EXPECT_EQ(next, 'c');
    EXPECT_TRUE(file.bPadToBlock() && file.bPadToBlock());
    EXPECT_EQ(Read("log"), "aBcd\r\ne\r\n" + std::string(8192 - 9, '\0'));

    ASSERT_TRUE(file.bOpen(file.sGetName(), CGxFile::kReadWrite, CGxFile::kCreateAlways));
    EXPECT_EQ(file.nGetSize(), 0u);
    {
        const test_support::FullDisk full(10);
        // With room for 10 bytes the write is cut short and says so, while the line and the
        // padding fail and leave the size alone.
        EXPECT_EQ(file.nWrite("0123456789abc", 13), 10u);
        EXPECT_FALSE(file.bWriteLine("", true) || file.bPadToBlock());
    }
    EXPECT_EQ(file.nGetSize(), 10u);
    file.Close();
    EXPECT_EQ(test_support::CountOpenHandles(System("log")), 0u);
    EXPECT_EQ(file.nWrite("x", 1) + file.nRead(&next, 1), 0u);
}

TEST_F(Files, LinesAreReadAheadWithoutLosingThePosition) {
    const std::string longLine(100000, 'x');
    Write("text", "one\r\n\n" + longLine + "\n12three\nlast");
    CGxFile file;
    ASSERT_TRUE(file.bOpen("text", CGxFile::kReadWrite));
    file.nSeek(0, CGxFile::kFromStart);
    const auto next = [&file](bool strip) {
        CGxString line = "old";
        return file.bReadLine(line, strip) ? std::string(line) : "end" + std::string(line);
    };
    EXPECT_EQ(next(false), "one\n");
    EXPECT_EQ(next(true), "");
    const uint64_t callsBefore = ProcessFigure("io", "syscr:", 10);
    EXPECT_TRUE(next(true) == longLine);
    EXPECT_LT(ProcessFigure("io", "syscr:", 10) - callsBefore, 100u);

    char digit = 0;
    // The position is that behind the last line, whatever was read ahead: 1 is read, the minus
    // sign replaces the 2, and from one step back the line is -three.
    file.nRead(&digit, 1);
    EXPECT_EQ(digit, '1');
    file.nWrite("-", 1);
    file.nSeek(-1, CGxFile::kFromPosition);
    EXPECT_EQ(next(true), "-three");
    EXPECT_EQ(next(false), "last");
    EXPECT_EQ(next(false), "end");
}

TEST_F(Files, OnlyRegularFilesOnThisSystemOpen) {
    Write("file");
    fs::create_directory("C:");
    Write("C:/file");
    mkfifo("pipe", 0600);
    // A folder named C: exists here, yet C:\file must not be taken for the file in it. The pipe
    // has no writer, so a plain open for reading would block; it must be refused instead, although
    // it counts as existing.
    for (const CGxString& path : {CGxString(), Path("missing"), Path("C:"), Path("pipe"), Path("fil?"),
                                  CGxString("C:\\file"), "\\" + Path("file")}) {
        EXPECT_FALSE(CGxFile().bOpen(path) || CGxPosixFile().bOpen(path, "rb")) << path.View();
        EXPECT_EQ(bGxFileExists(path, true), path == Path("pipe")) << path.View();
    }
    EXPECT_FALSE(bGxCreateFolder("D:\\a") || bGxCreateFolder("\\" + Path("a")) || bGxFolderExists("C:\\"));
    // missing/../file has to be resolved as text, for the kernel would fail on the folder that
    // does not exist.
    for (const CGxString& path : {Path("file"), CGxString("missing/../file"), FromSystemPath("/" + System("file"))})
        EXPECT_TRUE(bGxFileExists(path, false)) << path.View();
}

TEST_F(Files, StreamsKeepLineFeedsAsTheyAre) {
    Write("text", "old and long");
    CGxPosixFile file;
    for (const char* mode : {"wt", "ab", "r+"}) {
        ASSERT_TRUE(file.bOpen(Path("text"), mode));
        // wt leaves its own name and a line feed, ab adds a line, and r+ writes R and a line feed
        // over the letters of wt. The old line feed stays behind them and makes the empty line.
        std::fprintf(file.pGetStream(), "%s\n", mode[0] == 'r' ? "R" : mode);
    }
    EXPECT_FALSE(file.bOpen(Path("text"), "") || file.pGetStream());
    EXPECT_EQ(Read("text"), "R\n\nab\n");
}

TEST_F(Files, SizesAndTimesAreThoseOfStat) {
    Write("a", "12345");
    // Access time comes first, then modification time, the one expected back. The creation time is
    // compared with st_ctime, which is the last change of the inode.
    const timespec times[] = {{1000, 0}, {86400, 0}};
    utimensat(AT_FDCWD, "a", times, 0);
    struct stat status;
    stat("a", &status);

    CGxFile file;
    ASSERT_TRUE(file.bOpen("a"));
    EXPECT_FALSE(file.tGetModificationTime().bIsValid());
    CGxFileFind find("A", false);
    ASSERT_TRUE(find.bFindNext() && file.bGetFileTimes());
    EXPECT_EQ(find.nGetSize(), 5u);
    for (const CGxTime& time : {file.tGetModificationTime(), find.tGetModificationTime()})
        EXPECT_EQ(time.nGetValue(), 86400);
    for (const CGxTime& time : {file.tGetCreationTime(), find.tGetCreationTime()})
        EXPECT_EQ(time.nGetValue(), status.st_ctime);

    fs::remove("a");
    EXPECT_FALSE(file.bGetFileTimes() || file.tGetModificationTime().bIsValid());
    EXPECT_FALSE(find.bFindNext() || find.nGetSize() != 0 || find.tGetCreationTime().bIsValid());
}

TEST_F(Files, ListingsAreSortedAndFiltered) {
    for (const char* name : {"b.CUBE", "A.3dl", "a.3dl", "C \xFF.cube", "no extension", ".profile", "x\\y.cube"})
        Write(name);
    for (const char* name : {".git", "luts.cube"}) fs::create_directory(name);
    fs::create_symlink("luts.cube", "link");
    fs::create_symlink("nowhere", "broken");

    // The pattern *.* also takes names without a dot. The name with a backslash is left out, as a
    // backslash separates folders in these paths. The order disregards case, with A.3dl before
    // a.3dl.
    EXPECT_EQ(Find(Path("*.*"), true), (Names{".", "..", ".git/", ".profile", "A.3dl", "a.3dl", "b.CUBE", "broken",
                                              "C \xFF.cube", "link/", "luts.cube/", "no extension"}));
    // Hidden names stay out even where the pattern asks for them; the two dot entries do not count
    // as hidden.
    EXPECT_EQ(Find("*.cube;.*", false), (Names{".", "..", "b.CUBE", "C \xFF.cube", "luts.cube/"}));
    EXPECT_EQ(Find(Path("missing/*"), true), Names{});
    EXPECT_EQ(Find("\"*\"", true), Names{});

    CGxFileFind find(Path("*.cube"), false);
    find.HideName("B.cube");
    ASSERT_TRUE(find.bFindNext());
    EXPECT_EQ(find.sGetPath().View(), Path("C \xFF.cube").View());
}

TEST_F(Files, BrowseFoldersLeadDownTheNetwork) {
    struct Scripted : CGxNetworkEnumerator {
        // A network of three levels. The second appears only if usage and provider come back as
        // given, the third only if usage and both names do, so the values must survive their way
        // through the path.
        std::vector<SGxNetworkResource> aoEnumerate(const SGxNetworkResource* parent) const override {
            using R = SGxNetworkResource;
            if (!parent) return {{R::kContainer, false, 2, "", "", "Net", "Everything"}};
            if (parent->nUsage == 2 && parent->sProvider == "Net")
                return {{R::kContainer, false, 7, "\\\\edit", "E", "Net", ""}};
            if (parent->nUsage == 7 && parent->sRemoteName == "\\\\edit" && parent->sLocalName == "E")
                return {{R::kShare, true, 1, "\\\\edit\\.printer", "", "Net", ""}};
            return {};
        }
    } network;

    const struct {
        const char *name, *path;
        bool printer;
    } levels[] = {{"Everything", R"(\\\2|||Net:Everything)", false},
                  {"edit", R"(\\\7|\\edit|E|Net:Everything\edit)", false},
                  {".printer", R"(\\edit\.printer)", true}};
    CGxString folder = "\\\\";
    for (const auto& level : levels) {
        // A container's path holds usage, remote name, local name and provider between bars, from
        // which the next search rebuilds the parent. A share ends the chain with its plain path.
        // The pattern fits none of the names, which shows that it does not filter network entries.
        CGxFileFind find(sGxJoinPath(folder, "*.unmatched"), false, &network);
        ASSERT_TRUE(find.bFindNext() && find.bIsNetworkEntry() && find.bIsFolder()) << level.name;
        EXPECT_EQ(find.sGetName().View(), level.name);
        EXPECT_EQ(find.bIsSpoolResource(), level.printer);
        folder = find.sGetPath();
        EXPECT_EQ(folder.View(), level.path);
        EXPECT_FALSE(find.bFindNext());
    }
    // A usage that is no number must lead to a query without a parent, since the script answers
    // nothing else for an empty provider. A path one field short gives nothing, nor does a search
    // without an enumerator.
    EXPECT_TRUE(CGxFileFind(R"(\\\word|||\*)", false, &network).bFindNext());
    EXPECT_FALSE(CGxFileFind(R"(\\\2||Net:a\*)", false, &network).bFindNext());
    EXPECT_FALSE(CGxFileFind(R"(\\*)", false).bFindNext());
}

TEST_F(Files, TreesAreCreatedAndRemovedWithoutFollowingLinks) {
    ASSERT_TRUE(bGxCreateFolder(Path("tree/a/.b/")) && bGxCreateFolder("kept/c") && bGxCreateFolder("kept"));
    for (const char* name : {"tree/a/.b/.x", "tree/back\\slash", "kept/file"}) Write(name);
    fs::create_symlink("../kept", "tree/link");
    fs::create_symlink("kept", "link");
    EXPECT_TRUE(bGxFolderExists("kept\\c") && bGxFolderExists("link\\") && bGxFolderExists("\\"));
    EXPECT_FALSE(bGxFolderExists("") || bGxFolderExists("kept/file") || bGxCreateFolder("kept/file/d"));

    const std::set<std::string> before = Tree();
    for (const char* path : {"", "tree/../", "missing", "kept/file"}) EXPECT_FALSE(bGxRemoveFolder(path, true)) << path;
    EXPECT_FALSE(bGxRemoveFolder("tree", false));
    for (const char* path : {"", "missing", "kept/c", "kept/*"}) EXPECT_FALSE(bGxDeleteFile(path)) << path;
    ASSERT_EQ(Tree(), before);

    // Neither the link inside the tree nor the trailing separator leads into kept: the links go,
    // their target stays.
    EXPECT_TRUE(bGxRemoveFolder(Path("tree"), true) && bGxRemoveFolder("link\\", true));
    EXPECT_EQ(Tree(), (std::set<std::string>{"kept", "kept/c", "kept/file"}));
    EXPECT_TRUE(bGxRemoveFolder("kept/c", false) && bGxDeleteFile("kept/file"));
    EXPECT_EQ(Tree(), std::set<std::string>{"kept"});
}

TEST_F(Files, WritingIsProbed) {
    Write("old");
    // The name that bGxIsFolderWritable uses for its probe: a file already there must not stop it,
    // and is gone afterwards. bGxCanAppendToFile, in contrast, leaves new behind.
    Write(".gantrix.test");
    EXPECT_TRUE(bGxCanAppendToFile("old") && bGxCanAppendToFile("new") && bGxIsFolderWritable(Path("")));
    EXPECT_FALSE(bGxCanAppendToFile("missing/new") || bGxIsFolderWritable("missing") || bGxIsFolderWritable("/proc"));
    EXPECT_EQ(Tree(), (std::set<std::string>{"new", "old"}));
    EXPECT_EQ(Read("old"), "x");
    EXPECT_FALSE(bGxDeleteFile("/proc/version")); // gives up in the end
}

TEST_F(Files, CopiesAreWholeOrLeaveTheDestination) {
    using Copy = bool (*)(const CGxString&, const CGxString&, bool);
    const Copy ways[] = {
        bGxCopyFile,
        [](const CGxString& a, const CGxString& b, bool fail) { return bGxCopyFileChunked(a, b, fail, 5000, true); },
        [](const CGxString& a, const CGxString& b, bool fail) { return bGxCopyFileChunked(a, b, fail, -1, false); },
    };
    Write("source");
    // same is source under another name, so opening it as a destination would empty the source
    // before it is read.
    fs::create_hard_link("source", "same");
    for (const Copy copy : ways) {
        for (const size_t size : {0ul, 1ul, 4 * kSector, 4 * kSector + 1}) {
            Write("source", Noise(size));
            // Only the first size demands a new file, as copy does not exist yet; the remove at
            // the end of the round restores that for the next way.
            EXPECT_TRUE(copy("source", Path("copy"), size == 0));
            EXPECT_TRUE(Read("copy") == Noise(size)) << size;
        }
        Write("copy", "old");
        EXPECT_FALSE(copy("source", "copy", true));
        EXPECT_FALSE(copy("missing", "copy", false));
        for (const char* destination : {"", "source", "same", "missing/copy", "."})
            EXPECT_FALSE(copy("source", destination, false)) << destination;
        {
            // Room for 3 of 4 sectors and a byte: the copy breaks off midway, and neither the old
            // destination nor a leftover file may show it.
            const test_support::FullDisk full(3 * kSector);
            EXPECT_FALSE(copy("source", "copy", false));
        }
        EXPECT_EQ(Read("copy"), "old");
        EXPECT_EQ(fs::file_size("source"), 4 * kSector + 1);
        EXPECT_EQ(Tree(), (std::set<std::string>{"copy", "same", "source"}));
        fs::remove("copy");
    }
    EXPECT_FALSE(bGxCopyFileChunked("source", "copy", false, 0, false));
}

using FileThreads = Files;

TEST_F(FileThreads, APoolGivesEachUserAReaderOfItsOwn) {
    EXPECT_EQ(CGxFilePool("missing", false).poAcquire(), nullptr);
    const std::string bytes = Noise(4 * kSector);
    Write("clip", bytes);
    {
        CGxFilePool pool(Path("clip"), true);
        CGxFile *first = pool.poAcquire(), *second = pool.poAcquire();
        ASSERT_NE(first, second);
        pool.Release(second), pool.Release(first);
        EXPECT_EQ(pool.poAcquire(), first);
        pool.Release(first);

        std::vector<std::jthread> threads;
        for (uint64_t offset = 0; offset < bytes.size(); offset += kSector)
            threads.emplace_back([&, offset] {
                CGxHeapBuffer buffer;
                for (int round = 0; round < 50; ++round) {
                    // The read moves the file's position first, so two threads on one reader could
                    // get each other's bytes. Four threads need four handles at most because
                    // readers are handed out again after Release.
                    CGxFile* file = pool.poAcquire();
                    EXPECT_TRUE(buffer.bReadFromFile(*file, offset, 9, 0, 9) &&
                                Bytes(buffer, 9) == bytes.substr(offset, 9));
                    pool.Release(file);
                }
            });
        threads.clear();
        EXPECT_LE(test_support::CountOpenHandles(System("clip")), 4u);
    }
    EXPECT_EQ(test_support::CountOpenHandles(System("clip")), 0u);
}

TEST_F(Files, ABufferReadsRangesWithRoomBehindThem) {
    constexpr uint64_t kSize = (17 << 20) + 5, kExtra = 70, kAll = CGxHeapBuffer::kWholeFile;
    const std::string bytes = Noise(kSize);
    Write("clip", bytes);
    for (const bool unbuffered : {true, false}) {
        CGxFile file;
        ASSERT_TRUE(file.bOpen("clip", CGxFile::kRead, CGxFile::kOpenExisting, unbuffered));
        CGxHeapBuffer buffer(100);
        const std::pair<uint64_t, uint64_t> ranges[] = {{5000, 100},  {0, kAll},      {kSize, 0},
                                                        {kSector, 1}, {kSize - 9, 9}, {4095, 2}};
        for (const auto& [offset, asked] : ranges) {
            // Unbuffered reading begins on a sector boundary, so the data start lead bytes behind
            // an aligned address. For offset 5000 lead is 904, and the capacity is 100 + 70 + 2 *
            // 4096 + 904 = 9266.
            const uint64_t length = std::min(asked, kSize), lead = offset % kSector;
            buffer.SetDataOffset(33);
            ASSERT_TRUE(buffer.bReadFromFile(file, offset, asked, kExtra, length)) << offset;
            EXPECT_TRUE(Bytes(buffer, buffer.nGetSize()) == std::string_view(bytes).substr(offset, length)) << offset;
            EXPECT_EQ(buffer.nGetCapacity(), length + kExtra + (file.bIsUnbuffered() ? 2 * kSector + lead : 0));
            EXPECT_GE(buffer.nGetRoom(), length + kExtra);
            EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer.pGetData()) % (file.bIsUnbuffered() ? kSector : 64),
                      file.bIsUnbuffered() ? lead : 0);
        }

        const uint64_t capacity = buffer.nGetCapacity();
        // Refused are a file one byte over the limit, the whole file from an offset other than 0,
        // an offset behind the end, and sums too large. A refusal leaves the capacity and the 2
        // bytes of the last range alone.
        const uint64_t refused[][4] = {{0, kAll, 0, kSize - 1}, {1, kAll, 0, kAll},     {kSize + 1, 0, 0, kAll},
                                       {9, kAll - 1, 0, kAll},  {0, 9, kAll - 5, kAll}, {0, 9, kAll - 9, kAll}};
        for (const auto& r : refused) EXPECT_FALSE(buffer.bReadFromFile(file, r[0], r[1], r[2], r[3])) << r[0];
        EXPECT_EQ(buffer.nGetCapacity(), capacity);
        EXPECT_EQ(buffer.nGetSize(), 2u);
        char memory[16];
        // A buffer on the caller's memory takes no file contents, even though one byte would fit.
        EXPECT_FALSE(CGxHeapBuffer(memory, sizeof memory, 0).bReadFromFile(file, 0, 1, 0, 1));
    }

    CGxFile file;
    ASSERT_TRUE(file.bOpen("clip") && file.nGetSize() == kSize);
    // The file shrinks after opening, so only 5 of the 6 bytes exist; that counts as a failure and
    // not as a shorter result.
    fs::resize_file("clip", 5);
    EXPECT_FALSE(CGxHeapBuffer().bReadFromFile(file, 0, 6, 0, kAll));
}

TEST(HeapBuffer, GrowsByMebibytesAndKeepsItsBytesBehindAMovedStart) {
    constexpr uint64_t kStep = 1 << 20;
    const std::string bytes = Noise(kStep);
    CGxHeapBuffer buffer;
    ASSERT_EQ(buffer.nWrite("x", 1), 1u);
    EXPECT_EQ(buffer.nGetCapacity(), kStep);

    // The start moves by 100, so 1 MiB of data needs 1048676 bytes and the capacity goes to 2 MiB.
    buffer.SetDataOffset(100);
    buffer.nSeek(0, CGxHeapBuffer::kFromStart);
    ASSERT_EQ(buffer.nWrite(bytes.data(), 9) + buffer.nWrite(&bytes[9], kStep - 9), kStep);
    EXPECT_EQ(buffer.nGetCapacity(), 2 * kStep);
    EXPECT_TRUE(Bytes(buffer, buffer.nGetSize()) == bytes);

    EXPECT_FALSE(buffer.bSetCapacity(UINT64_MAX, true));
    // The capacity counts from the start of the memory: 110 less the offset of 100 leaves room for
    // 10 bytes, and 50 leaves none.
    ASSERT_TRUE(buffer.bSetCapacity(110, true));
    EXPECT_EQ(Bytes(buffer, buffer.nGetRoom()), bytes.substr(0, 10));
    ASSERT_TRUE(buffer.bSetCapacity(50, true));
    EXPECT_EQ(buffer.nGetRoom(), 0u);
    EXPECT_EQ(CGxHeapBuffer(UINT64_MAX).nGetCapacity(), 0u);
}

TEST(HeapBuffer, StaysInsideTheCallersMemory) {
    alignas(8) char memory[] = "0123456789abcdef";
    CGxHeapBuffer buffer(memory + 1, 12, 2);
    // The result is the aligned address divided by 8, not the address. The start moves to memory +
    // 8, which leaves 5 of the 12 bytes. From position 3 three bytes do not fit and none is
    // written, while XY lands at 11 and 12.
    EXPECT_EQ(buffer.AlignTo(8), reinterpret_cast<uintptr_t>(memory) / 8 + 1);
    EXPECT_EQ(buffer.nSeek(1, CGxHeapBuffer::kFromEnd), 3u);
    EXPECT_EQ(buffer.nWrite("XYZ", 3) + buffer.nWrite("", UINT64_MAX), 0u);
    EXPECT_EQ(buffer.nWrite("XY", 2), 2u);
    EXPECT_EQ(buffer.nGetSize(), 5u);
    EXPECT_STREQ(memory, "0123456789aXYdef");
    EXPECT_FALSE(buffer.bSetCapacity(4, true));
    // An unknown origin leaves the position at 5. From there -6 leads to -1, which comes out as
    // 0x7FFFFFFF, where no further write fits.
    EXPECT_EQ(buffer.nSeek(1, CGxByteSink::EOrigin{7}), 5u);
    EXPECT_EQ(buffer.nSeek(-6, CGxHeapBuffer::kFromPosition), 0x7FFFFFFFu);
}

TEST(HeapBuffer, NoWriteEndsBehindTwoGibibytes) {
    constexpr size_t kSize = 3ul << 30;
    // Untouched pages cost nothing, so 3 GiB can be mapped cheaply and the limit comes from the
    // position, not the memory: ab would end at 0x80000000, a ends at 0x7FFFFFFF.
    void* memory = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    CGxHeapBuffer buffer(memory, kSize, 0);
    buffer.nSeek(0x7FFFFFFE, CGxHeapBuffer::kFromStart);
    EXPECT_EQ(buffer.nWrite("ab", 2), 0u);
    EXPECT_EQ(buffer.nWrite("a", 1), 1u);
    munmap(memory, kSize);
}

TEST(HeapBuffer, ASharedOneIsKnownAmongSinksAndOutlivesItsCreator) {
    using Tinctora::CGxSharedBuffer;
    auto creator = Tinctora::CGxRef<CGxSharedBuffer>::Adopt(new CGxSharedBuffer(8));
    const auto holder = creator;
    // holder alone keeps the buffer alive from here on; a wrong count would free it before the
    // write below.
    creator = nullptr;
    CGxByteSink& sink = *holder;
    EXPECT_EQ(sink.nWrite("abc", 3), 3u);
    EXPECT_EQ(poGxCast<CGxSharedBuffer>(&sink), holder.poGet());
    EXPECT_TRUE(CGxSharedBuffer(nullptr, 0, 0).bHasClassId(CGxSharedBuffer::nGetClassId()));
    EXPECT_FALSE(CGxHeapBuffer().bIsA<CGxSharedBuffer>() || sink.bIsA<CGxFile>());
}

} // namespace
} // namespace FilesTest

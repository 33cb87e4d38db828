/*
 * Tests file access against plain system calls and the C++ library: File for buffered reading,
 * writing, copying and time stamps, the path conversions between system bytes and UTF-16, and
 * AsyncFileReader with its completion callbacks. File keeps a position that SetFilePointer moves
 * and that Read and Write advance, so the order of calls matters. A buffer handed to
 * QueueReadRequest has to live until its request completes, which the tests ensure through the
 * reader's destructor, WaitForPendingReads or a gate.
 */
#include "HSX/File.h"
#include "HSX/AsyncFileReader.h"
#include "support/TemporaryFolder.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Threads.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

namespace FileTest {
namespace fs = std::filesystem;
using HSX::File;

namespace {

std::string Content(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string SomeBytes(size_t count) {
    std::string bytes(count, '\0');
    std::mt19937 random(1);
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

void Store(const std::string& path, const std::string& content) {
    std::ofstream(path, std::ios::binary).write(content.data(), content.size());
}

} // namespace

TEST(File, ReadsWhatTheSystemReadsWhileAnotherProcessWrites) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "growing.mxf";
    Store(path, "start");
    constexpr int kPieces = 2000, kPiece = 997;
    const pid_t writer = fork();
    // The child leaves through _exit, so the destructors and exit handlers it inherited, such as
    // the folder's, do not run in it.
    if (writer == 0) {
        const int out = open(path.c_str(), O_WRONLY | O_APPEND);
        char piece[kPiece];
        for (int i = 0; i < kPieces; ++i) {
            std::fill(piece, std::end(piece), static_cast<char>(i));
            if (write(out, piece, kPiece) != kPiece) _exit(1);
        }
        _exit(0);
    }

    File file;
    file.SetBufferSize(200 * 1000);
    ASSERT_EQ(file.Open(HSX::FromSystemPath(path), HSX::kFileAccessRead, false), 0);
    const int system = open(path.c_str(), O_RDONLY);
    std::mt19937 random(2);
    int status = 0;
    bool isOver = false;
    for (int i = 0; !isOver || i < 20000; ++i) {
        // The short circuit ends the calls of waitpid once the child was collected; a further call
        // would fail and never return its id.
        isOver = isOver || waitpid(writer, &status, WNOHANG) == writer;
        // Mostly near the end, where data is only just arriving.
        const uint64_t size = file.SizeOnDisk();
        // Three draws of four land in the last 3000 bytes or exactly at the end. The minimum keeps
        // the subtraction from falling below zero while the file is small: at 5 bytes a draw of
        // 2000 gives offset 0.
        const int64_t offset = random() % 4 ? size - std::min<uint64_t>(size, random() % 3000) : random() % size;
        char expected = 0, got = 0;
        uint32_t read = 0;
        // The system reads first. The file only grows, so File, reading later, must deliver at
        // least as much; a byte that arrives in between may make it more.
        const ssize_t before = pread(system, &expected, 1, offset);
        ASSERT_EQ(file.SetFilePointer(offset, File::kFromStart), 0);
        ASSERT_EQ(file.Read(&got, 1, read), 0);
        ASSERT_GE(static_cast<ssize_t>(read), before);
        if (before == 1) {
            ASSERT_EQ(got, expected) << offset;
        }
    }
    close(system);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(file.SizeOnDisk(), 5u + kPieces * kPiece);
}

TEST(File, ReadsAnyMixOfSizesAndJumps) {
    const test_support::TemporaryFolder folder;
    const std::string content = SomeBytes(3000000);
    Store(folder / "file", content);
    File file;
    file.SetBufferSize(1 << 20);
    ASSERT_EQ(file.Create(HSX::FromSystemPath(folder / "file"), 1, 3, 8, 17, false), 0);
    std::mt19937 random(3);
    std::string got(1 << 20, '\0');
    uint64_t position = 0;
    for (int i = 0; i < 2000; ++i) {
        if (random() % 8 == 0) {
            // Up to nine bytes past the end are possible; a read there succeeds with a count of 0.
            position = random() % (content.size() + 10);
            ASSERT_EQ(file.SetFilePointer(position, File::kFromStart), 0);
        }
        // The limit is a power of two from 1 to 524288, so short reads are as common as long ones
        // and a count always fits into the 1 MiB of got.
        const uint32_t count = random() % (1u << random() % 20) + 1;
        uint32_t read = 0;
        ASSERT_EQ(file.Read(got.data(), count, read), 0);
        const std::string expected = position < content.size() ? content.substr(position, count) : "";
        ASSERT_EQ(std::string_view(got.data(), read), expected) << position << " " << count;
        position += read;
        ASSERT_EQ(file.GetFilePointer(), position);
    }
    EXPECT_EQ(file.SetFilePointer(-3, File::kFromEnd), 0);
    EXPECT_EQ(file.GetFilePointer(), content.size() - 3);
    EXPECT_LT(file.SetFilePointer(-1, File::kFromStart), 0);
    EXPECT_EQ(file.GetFilePointer(), content.size() - 3);
}

TEST(File, WritesAndOpensOnlyRegularFiles) {
    const test_support::TemporaryFolder folder;
    const std::u16string path = HSX::FromSystemPath(folder / "new");
    File file;
    uint32_t count = 0;
    EXPECT_LT(file.Open(path, HSX::kFileAccessRead, false), 0);
    ASSERT_EQ(file.Create(path, HSX::kFileAccessRead | HSX::kFileAccessWrite, 0, File::kCreateOrReplace, 1, false), 0);
    EXPECT_EQ(file.Write("first", 5, count), 0);
    EXPECT_EQ(file.SetFilePointer(0, File::kFromStart), 0);
    char read[8] = {};
    EXPECT_EQ(file.Read(read, 1, count), 0);
    // Reading one byte may have buffered the whole file. This byte goes to position 1, and the
    // next read must show it instead of the buffered text.
    EXPECT_EQ(file.Write("_", 1, count), 0); // behind the buffer's back
    EXPECT_EQ(file.SetFilePointer(0, File::kFromStart), 0);
    EXPECT_EQ(file.Read(read, 8, count), 0);
    EXPECT_EQ(std::string(read, count), "f_rst");
    file.Close();
    EXPECT_LT(file.Read(read, 1, count), 0);
    EXPECT_LT(file.Write("x", 1, count), 0);

    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    // Opening a pipe that has no writer normally blocks, so it has to be refused without waiting.
    EXPECT_LT(file.Open(HSX::FromSystemPath(folder / "pipe"), HSX::kFileAccessRead, false), 0);
    EXPECT_LT(file.Open(HSX::FromSystemPath(folder.Path().string()), HSX::kFileAccessRead, false), 0);
    EXPECT_LT(file.Open(u"/dev/zero", HSX::kFileAccessRead, false), 0);
}

TEST(File, CopiesLeaveAllOrNothing) {
    const test_support::TemporaryFolder folder;
    const auto path = [&](const char* name) { return HSX::FromSystemPath(folder / name); };
    const std::string content = SomeBytes(9000000);
    Store(folder / "source", content);
    Store(folder / "old", "old");

    const auto stopAtHalf = [](float fraction, void* calls) {
        ++*static_cast<int*>(calls);
        return fraction >= 0.5f;
    };
    int calls = 0;
    for (const char* target : {"copy", "old"})
        EXPECT_EQ(File::CopyWithProgress(path("source"), path(target), stopAtHalf, &calls), host::kStopped);
    EXPECT_GE(calls, 2);
    EXPECT_LT(File::Copy(path("missing"), path("copy")), 0);
    EXPECT_LT(File::Copy(path("source"), path("no/folder")), 0);
    fs::create_symlink(folder / "source", folder / "link");
    EXPECT_LT(File::Copy(path("source"), path("link")), 0); // itself
    // Only source, old and link may remain: a stopped or failed copy leaves no partial file under
    // any name.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.Path()), {}), 3);
    EXPECT_EQ(Content(folder / "old"), "old");

    EXPECT_EQ(File::Copy(path("source"), path("old")), 0);
    EXPECT_EQ(Content(folder / "old"), content);
}

TEST(File, ACopyToAFreeNameWritesNothingOver) {
    const test_support::TemporaryFolder folder;
    const auto path = [&](const char* name) { return HSX::FromSystemPath(folder / name); };
    const std::string content = SomeBytes(5000000);
    std::string other = content;
    // One bit in the last byte differs, so neither the size nor the beginning tells the two files
    // apart.
    other.back() ^= 1;
    Store(folder / "source", content);
    Store(folder / "other", other);
    Store(folder / "short", "short");
    fs::create_hard_link(folder / "source", folder / "itself");
    fs::create_symlink(folder / "nowhere", folder / "link");
    // The second round finds the result of the first; a separate file with the same content counts
    // as success.
    for (int round = 0; round < 2; ++round) EXPECT_EQ(File::CopyToFreeName(path("source"), path("copy")), 0);
    EXPECT_EQ(Content(folder / "copy"), content);
    // These names are taken by different content, by the source itself through a hard link, by a
    // symbolic link to nothing and by the folder. None may be written over, nor may the link be
    // written through.
    for (const char* name : {"other", "short", "itself", "link", "."})
        EXPECT_EQ(File::CopyToFreeName(path("source"), path(name)), host::kTargetExists) << name;
    EXPECT_EQ(Content(folder / "other"), other);
    EXPECT_FALSE(fs::exists(folder / "nowhere"));
    EXPECT_EQ(File::CopyToFreeName(path("missing"), path("copy")), host::kOperationFailed);
}

TEST(File, TimesAreThoseOfTheSystem) {
    const test_support::TemporaryFolder folder;
    Store(folder / "file", "x");
    // The first entry is the access time, the second the modification time: 1234567890 s and
    // 123456789 ns make 1234567890123456789 ns.
    const timespec times[2] = {{0, 0}, {1234567890, 123456789}};
    ASSERT_EQ(utimensat(AT_FDCWD, (folder / "file").c_str(), times, 0), 0);
    const std::u16string file = HSX::FromSystemPath(folder / "file");
    uint64_t time = 0;
    EXPECT_EQ(File::GetLastModificationTime(file, time), 0);
    EXPECT_EQ(time, 1234567890123456789u);
    EXPECT_LT(File::GetLastModificationTimeForFolder(file, time), 0);
    EXPECT_EQ(File::GetLastModificationTimeForFolder(HSX::FromSystemPath(folder.Path().string()), time), 0);
}

TEST(File, EveryNameSurvivesTheWayToUTF16AndBack) {
    // Invalid bytes must survive too. Each becomes 0xDC00 plus its value, as 0xFF becomes 0xDCFF.
    // The last name is the encoding of U+DC80 itself; taken as one character it would come back as
    // the single byte 0x80, so its three bytes have to be kept one by one.
    for (const std::string name : {"Käse \U0001F3A5", "\xFF\xFE", "a\xE2\x82", "\xF0\x9F\x8E\xA5\xB2", "\xED\xB2\x80"})
        EXPECT_EQ(HSX::ToSystemPath(HSX::FromSystemPath(name)), name);
    EXPECT_EQ(HSX::FromSystemPath("a\xFF"), (std::u16string{u'a', char16_t{0xDCFF}}));
}

namespace {

// One read with its result. Its address must not change while the read is pending, because the
// reader holds pointers to it and to its buffer; the vector below is therefore built at full size.
struct Request {
    std::string buffer;
    uint32_t read = 0;
    int32_t status = 1;
    std::atomic<int> completions{0};

    static void Complete(HSX::AsyncFileReader*, uint64_t, uint32_t, uint32_t read, void* buffer, void* c1, void*, void*,
                         int32_t status) {
        Request& request = *static_cast<Request*>(c1);
        EXPECT_EQ(buffer, request.buffer.data());
        request.read = read;
        request.status = status;
        ++request.completions;
    }
};

} // namespace

TEST(AsyncFileReaderThreads, EveryRequestCompletesOnce) {
    const test_support::TemporaryFolder folder;
    const std::string content = SomeBytes(500000);
    Store(folder / "file", content);
    std::vector<Request> requests(200);
    {
        HSX::AsyncFileReader reader;
        ASSERT_EQ(reader.Open(HSX::FromSystemPath(folder / "file")), 0);
        for (size_t i = 0; i < requests.size(); ++i) {
            requests[i].buffer.resize(10000);
            EXPECT_EQ(reader.QueueReadRequest(i * 3000, 10000, requests[i].buffer.data(), &Request::Complete,
                                              &requests[i], nullptr, nullptr),
                      0);
        }
    } // waits
    for (size_t i = 0; i < requests.size(); ++i) {
        // Request 164 starts at 492000 and gets only 8000 of its 10000 bytes; from 167 on, at
        // 501000, requests lie past the end and must complete with none.
        const std::string expected = i * 3000 < content.size() ? content.substr(i * 3000, 10000) : "";
        EXPECT_EQ(requests[i].completions, 1);
        EXPECT_EQ(requests[i].status, 0);
        EXPECT_EQ(requests[i].buffer.substr(0, requests[i].read), expected);
    }

    HSX::AsyncFileReader closed;
    EXPECT_LT(closed.Open(HSX::FromSystemPath(folder / "missing")), 0);
    Request refused;
    refused.buffer.resize(10);
    // Queueing succeeds even though Open failed; the error reaches the caller through the
    // completion.
    EXPECT_EQ(closed.QueueReadRequest(0, 10, refused.buffer.data(), &Request::Complete, &refused, nullptr, nullptr), 0);
    closed.WaitForPendingReads();
    EXPECT_EQ(refused.completions, 1);
    EXPECT_LT(refused.status, 0);
}

TEST(AsyncFileReaderThreads, ACompletionMayDestroyTheReader) {
    const test_support::TemporaryFolder folder;
    Store(folder / "file", "content");
    for (int i = 0; i < 100; ++i) {
        auto* reader = new HSX::AsyncFileReader;
        ASSERT_EQ(reader->Open(HSX::FromSystemPath(folder / "file")), 0);
        zelcore::threads::Gate destroyed;
        char byte;
        reader->QueueReadRequest(
            0, 1, &byte,
            [](HSX::AsyncFileReader* self, uint64_t, uint32_t, uint32_t, void*, void* gate, void*, void*, int32_t) {
                // The destructor runs inside the callback, so it must not wait for this very
                // completion to return. The gate opens only after it is done, so a destructor that
                // hangs shows as a timeout.
                delete self;
                static_cast<zelcore::threads::Gate*>(gate)->Open();
            },
            &destroyed, nullptr, nullptr);
        // Waiting here also keeps byte and the gate alive while the request uses them.
        ASSERT_TRUE(destroyed.PassThroughUntil(std::chrono::steady_clock::now() + std::chrono::seconds(10)));
    }
}
} // namespace FileTest

/*
 * Puts its own pread in front of the C library's, so that reads can be made to fail or to take
 * time. The objects only set atomics that this pread looks at, and their destructors switch the
 * effect off again. These are shared by the whole process, so two objects of one kind must not
 * live at once. BreakHandles works differently: it swaps the open files themselves, and nothing
 * undoes it.
 */
#include "support/FailingReads.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <filesystem>
#include <thread>
#include <vector>

namespace {

// Reads are counted from 1, and only while gFirst is not INT_MAX.
std::atomic<int> gReads = 0, gFirst = INT_MAX, gLast = INT_MAX;

constexpr off_t kPageSize = 4096;
std::atomic<off_t> gPage = 0;
std::atomic<ino_t> gFileWithPage = 0;

std::atomic<int64_t> gBytesPerSecond = 0; ///< 0: as fast as they are

/// How much a read gets before it comes to the page that cannot be read.
size_t CountReadable(int descriptor, size_t size, off_t offset) {
    struct stat status;
    const off_t page = gPage;
    const bool isTouched = offset < page + kPageSize && page < offset + static_cast<off_t>(size);
    if (!isTouched || fstat(descriptor, &status) != 0 || status.st_ino != gFileWithPage) return size;
    // With the page at 4096, 200 bytes from 4000 give 96; the next read starts in the page and
    // gets 0, which becomes EIO.
    return std::max<off_t>(page - offset, 0);
}

} // namespace

/// The program's own one comes before that of the C library, also for the libraries that it loads.
extern "C" ssize_t pread(int descriptor, void* buffer, size_t size, off_t offset) {
    const int number = gFirst == INT_MAX ? 0 : ++gReads;
    const size_t readable = CountReadable(descriptor, size, offset);
    // The wait is for what is really read: 1,000,000 bytes at 50,000,000 a second take 20 ms.
    if (const int64_t rate = gBytesPerSecond; rate != 0)
        std::this_thread::sleep_for(std::chrono::microseconds(static_cast<int64_t>(readable) * 1'000'000 / rate));
    // The system call is made directly, since pread would lead back here. A read of size 0 is not
    // an error.
    if ((number < gFirst || number > gLast) && (readable > 0 || size == 0))
        return syscall(SYS_pread64, descriptor, buffer, readable, offset);
    errno = EIO;
    return -1;
}

namespace test_support {

FailingReads::FailingReads(int first, int count) {
    gReads = 0;
    gLast = first + count - 1;
    // Set last, as this starts the counting: other threads then find the count and the end in
    // place. First 3 and count 2 fail reads 3 and 4.
    gFirst = first;
}

FailingReads::~FailingReads() { gFirst = INT_MAX; }

bool FailingReads::HaveBegun() const { return gReads >= gFirst; }

UnreadablePage::UnreadablePage(const std::string& path, uint64_t offset) {
    struct stat status {};
    stat(path.c_str(), &status);
    // Rounds down to the start of the page: 5000 becomes 4096.
    gPage = static_cast<off_t>(offset) / kPageSize * kPageSize;
    gFileWithPage = status.st_ino;
}

UnreadablePage::~UnreadablePage() { gFileWithPage = 0; }

SlowStorage::SlowStorage(int64_t bytesPerSecond) { gBytesPerSecond = bytesPerSecond; }

SlowStorage::~SlowStorage() { gBytesPerSecond = 0; }

int BreakHandles(const std::string& folder) {
    // Collected first, because opening files would change the folder that is being listed.
    std::vector<std::pair<int, std::string>> handles;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code error;
        const std::string target = std::filesystem::read_symlink(entry.path(), error);
        if (target.starts_with(folder)) handles.emplace_back(std::stoi(entry.path().filename()), target);
    }
    for (const auto& [handle, target] : handles) {
        // A handle that is only for writing refuses reads. dup2 puts it under the old number, so
        // its holders notice nothing until they read.
        const int unreadable = open(target.c_str(), O_WRONLY | O_CLOEXEC);
        dup2(unreadable, handle);
        close(unreadable);
    }
    return static_cast<int>(handles.size());
}

} // namespace test_support

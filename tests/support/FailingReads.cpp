#include "support/FailingReads.h"

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <filesystem>
#include <vector>

namespace {

std::atomic<int> gReads = 0, gFirst = INT_MAX, gLast = INT_MAX;

} // namespace

/// The program's own one comes before that of the C library, also for the libraries that it loads.
extern "C" ssize_t pread(int descriptor, void* buffer, size_t size, off_t offset) {
    const int number = gFirst == INT_MAX ? 0 : ++gReads;
    if (number < gFirst || number > gLast) return syscall(SYS_pread64, descriptor, buffer, size, offset);
    errno = EIO;
    return -1;
}

namespace test_support {

FailingReads::FailingReads(int first, int count) {
    gReads = 0;
    gLast = first + count - 1;
    gFirst = first;
}

FailingReads::~FailingReads() { gFirst = INT_MAX; }

bool FailingReads::HaveBegun() const { return gReads >= gFirst; }

int BreakHandles(const std::string& folder) {
    std::vector<std::pair<int, std::string>> handles;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code error;
        const std::string target = std::filesystem::read_symlink(entry.path(), error);
        if (target.starts_with(folder)) handles.emplace_back(std::stoi(entry.path().filename()), target);
    }
    for (const auto& [handle, target] : handles) {
        const int unreadable = open(target.c_str(), O_WRONLY | O_CLOEXEC);
        dup2(unreadable, handle);
        close(unreadable);
    }
    return static_cast<int>(handles.size());
}

} // namespace test_support

#pragma once

#include <sys/stat.h>

#include <csignal>
#include <cstddef>
#include <cstdint>
#include <string>

namespace HSX {

/// Whether the mode forbids the owner to write; then with the `errno` for it. The system itself lets the administrator
/// write any file, so only the mode tells what is protected.
bool IsWriteProtected(const struct stat& file);

/// Opens a regular file with the flags of open(2). -1 when it cannot be opened, is something else, or is protected from
/// what the flags ask for.
int OpenRegularFile(const std::u16string& path, int flags);

/// Answers how much came, or -1: 0 at the end of the file, and less than `count` also before a place that cannot be
/// read.
int64_t ReadSomeAt(int descriptor, void* data, size_t count, uint64_t offset);
/// Reads up to the end of the file; answers how much there was, or -1.
int64_t ReadAt(int descriptor, void* data, size_t count, uint64_t offset);

/// While it lives, this thread's write to a closed pipe fails without the signal that would end the process. The
/// host's handlers stay as they are.
class BrokenPipeSignalBlock {
public:
    BrokenPipeSignalBlock();
    ~BrokenPipeSignalBlock();
    BrokenPipeSignalBlock(const BrokenPipeSignalBlock&) = delete;
    BrokenPipeSignalBlock& operator=(const BrokenPipeSignalBlock&) = delete;

private:
    sigset_t mSignal, mBlockedBefore;
    bool mWasPending;
};

} // namespace HSX

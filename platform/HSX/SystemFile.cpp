#include "HSX/SystemFile.h"

#include "HSX/File.h"
#include "HSX/ReadWatch.h"
#include "zelcore/Utf.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>

namespace HSX {

namespace utf = zelcore::utf;

namespace {

/// Lone surrogates, which no name in UTF-8 contains: they stand for the bytes 0x80 to 0xFF.
constexpr char16_t kByteBase = 0xDC00;

/// Whether a file that could not be opened may well open the next time: the process had no handle left, or a network
/// volume did not answer.
bool MayPass(int error) {
    return error == EMFILE || error == ENFILE || error == EIO || error == ESTALE || error == ETIMEDOUT;
}

/// Of an open file.
std::string GetName(int descriptor) {
    std::error_code ignored;
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), ignored).string();
}

/// Leaves the reason in `errno`.
void NoteFailure(const std::string& name, int reason) {
    ReadWatch::NoteFailure("cannot read " + name + ": " + std::strerror(reason));
    errno = reason;
}

} // namespace

std::string ToSystemPath(std::u16string_view path) {
    std::string name;
    while (!path.empty()) {
        const auto [character, length] = utf::DecodeUTF16(path);
        if (character != utf::kInvalid)
            utf::AppendUTF8(name, character);
        else if (path[0] >= kByteBase + 0x80 && path[0] <= kByteBase + 0xFF)
            name += static_cast<char>(path[0] - kByteBase);
        else
            utf::AppendUTF8(name, utf::kReplacement);
        path.remove_prefix(length);
    }
    return name;
}

std::u16string FromSystemPath(std::string_view name) {
    std::u16string path;
    while (!name.empty()) {
        const auto [character, length] = utf::DecodeUTF8(name);
        if (character != utf::kInvalid)
            utf::AppendUTF16(path, character);
        else
            for (const char byte : name.substr(0, length)) path += kByteBase + static_cast<uint8_t>(byte);
        name.remove_prefix(length);
    }
    return path;
}

bool IsWriteProtected(const struct stat& file) {
    if (file.st_mode & S_IWUSR) return false;
    errno = EACCES;
    return true;
}

int OpenRegularFile(const std::u16string& path, int flags) {
    constexpr mode_t kReadAndWriteForAll = 0666; // less the user's mask
    const std::string name = ToSystemPath(path);
    struct stat status;
    const bool isWritten = (flags & O_ACCMODE) != O_RDONLY;
    if (isWritten && stat(name.c_str(), &status) == 0 && IsWriteProtected(status)) return -1;
    // Without waiting: opening a pipe would last until somebody writes to it.
    const int descriptor = open(name.c_str(), flags | O_CLOEXEC | O_NONBLOCK, kReadAndWriteForAll);
    if (descriptor < 0) {
        if (!isWritten && MayPass(errno)) NoteFailure(name, errno);
        return -1;
    }
    if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode)) return descriptor;
    close(descriptor);
    return -1;
}

int64_t ReadSomeAt(int descriptor, void* data, size_t count, uint64_t offset) {
    ssize_t got;
    do got = pread(descriptor, data, count, static_cast<off_t>(offset));
    while (got < 0 && errno == EINTR);
    if (const int reason = errno; got < 0) NoteFailure(GetName(descriptor), reason);
    return got;
}

int64_t ReadAt(int descriptor, void* data, size_t count, uint64_t offset) {
    char* const start = static_cast<char*>(data);
    size_t done = 0;
    while (done < count) {
        const int64_t got = ReadSomeAt(descriptor, start + done, count - done, offset + done);
        if (got < 0) return -1;
        if (got == 0) break;
        done += got;
    }
    return static_cast<int64_t>(done);
}

BrokenPipeSignalBlock::BrokenPipeSignalBlock() {
    sigemptyset(&mSignal);
    sigaddset(&mSignal, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &mSignal, &mBlockedBefore);
    sigset_t pending;
    sigpending(&pending);
    mWasPending = sigismember(&pending, SIGPIPE);
}

BrokenPipeSignalBlock::~BrokenPipeSignalBlock() {
    const int reason = errno; // of the write that failed
    const timespec noWait{};
    if (!mWasPending) sigtimedwait(&mSignal, nullptr, &noWait);
    pthread_sigmask(SIG_SETMASK, &mBlockedBefore, nullptr);
    errno = reason;
}

} // namespace HSX

#include "HSX/FileWriter.h"

#include "HSX/File.h"
#include "HSX/SystemFile.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <utility>

namespace HSX {

namespace fs = std::filesystem;

namespace {

constexpr mode_t kReadAndWriteForAll = 0666; // less the user's mask
constexpr mode_t kForNobodyElse = 0600;
constexpr mode_t kAllModeBits = 07777;

/// Below this folder, as behind "/dev/stdout" and "/dev/fd", a link stands for an open file. That need have no
/// place in any folder.
bool IsOpenFile(const fs::path& path) {
    std::error_code error;
    return fs::canonical(path.parent_path(), error).native().starts_with("/proc/");
}

/// What the system would open, or make, under the name.
std::string FollowLinks(fs::path path) {
    constexpr int kMostLinks = 40; // as the system follows
    std::error_code error;
    for (int i = 0; i < kMostLinks && !IsOpenFile(path) && fs::is_symlink(path, error); ++i)
        path = path.parent_path() / fs::read_symlink(path, error);
    return path;
}

/// Makes `file` what `old` is to others. False when it cannot be.
bool TakeAfter(int file, const std::string& oldPath, const struct stat& old) {
    return old.st_nlink == 1 && getxattr(oldPath.c_str(), "system.posix_acl_access", nullptr, 0) <= 0 &&
           fchown(file, old.st_uid, old.st_gid) == 0 && // takes away the set-id bits, so the mode comes last
           fchmod(file, old.st_mode & kAllModeBits) == 0;
}

/// A full disk should show before the old content is touched.
bool Reserve(int file, off_t size) {
    return size == 0 || fallocate(file, FALLOC_FL_KEEP_SIZE, 0, size) == 0 || (errno != ENOSPC && errno != EDQUOT);
}

/// Whether anything has the name, a link that leads nowhere too; then with the `errno` for it.
bool IsTaken(const std::string& path) {
    struct stat status;
    if (lstat(path.c_str(), &status) != 0) return false;
    errno = EEXIST;
    return true;
}

bool CopyInto(const std::string& from, const std::string& to, bool waitForDisk) {
    const int source = open(from.c_str(), O_RDONLY | O_CLOEXEC), target = open(to.c_str(), O_WRONLY | O_CLOEXEC);
    const off_t size = lseek(source, 0, SEEK_END);
    bool succeeded = target >= 0 && size >= 0 && Reserve(target, size);
    for (off_t done = 0; succeeded && done < size;) {
        const ssize_t copied = sendfile(target, source, &done, size - done);
        succeeded = copied > 0 || (copied < 0 && errno == EINTR);
    }
    succeeded = succeeded && ftruncate(target, size) == 0 && (!waitForDisk || fsync(target) == 0);
    close(source);
    return close(target) == 0 && succeeded;
}

} // namespace

FileWriter::FileWriter(const std::u16string& path, Existing existing)
    : mExisting(existing), mTarget(ToSystemPath(path)) {
    struct stat old;
    if (mExisting == Existing::stays && IsTaken(mTarget)) return;
    const bool exists = stat(mTarget.c_str(), &old) == 0;
    if (mTarget.empty() || (exists ? IsWriteProtected(old) : errno != ENOENT)) return;
    mTarget = FollowLinks(mTarget);
    if (exists) {
        // Only once: whoever reads a pipe takes the first closing for its end.
        const bool takesBytes = !S_ISREG(old.st_mode) || IsOpenFile(mTarget);
        mDescriptor = open(mTarget.c_str(), O_WRONLY | O_NOCTTY | O_CLOEXEC | (takesBytes ? O_TRUNC : 0));
        if (!IsOpen() || takesBytes) return;
        close(mDescriptor);
    }

    std::error_code error;
    if (!CreateIn(fs::path(mTarget).parent_path(), exists ? kForNobodyElse : kReadAndWriteForAll) && exists)
        CreateIn(fs::temp_directory_path(error), kForNobodyElse);
}

FileWriter::~FileWriter() { Close(false); }

/// A file without a name is gone with the process, however that ends. Not every file system has them.
bool FileWriter::CreateIn(const std::string& folder, unsigned mode) {
    using zelcore::utility::FileUtils;
    const fs::path inFolder = fs::path(folder) / "new";
    mTemporary = ToSystemPath(FileUtils::UniqueFileName(FromSystemPath(inFolder.native()), true));
    mDescriptor = open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, mode);
    if (!IsOpen()) mDescriptor = open(mTemporary.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, mode);
    return IsOpen();
}

/// Gives the new file its name, unless it has one.
bool FileWriter::TakeName() const {
    const std::string unnamed = "/proc/self/fd/" + std::to_string(mDescriptor);
    return access(mTemporary.c_str(), F_OK) == 0 ||
           linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, mTemporary.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

bool FileWriter::MoveToFreeName() const {
    if (renameat2(AT_FDCWD, mTemporary.c_str(), AT_FDCWD, mTarget.c_str(), RENAME_NOREPLACE) == 0) return true;
    // Some network folders cannot do both in one.
    return errno == EINVAL && !IsTaken(mTarget) && rename(mTemporary.c_str(), mTarget.c_str()) == 0;
}

int32_t FileWriter::Write(const void* data, size_t count) {
    if (!IsOpen()) return host::kOperationFailed;
    const BrokenPipeSignalBlock noSignal;
    for (size_t done = 0; done < count;) {
        const ssize_t put = write(mDescriptor, static_cast<const char*>(data) + done, count - done);
        if (put < 0 && errno == EINTR) continue;
        if (put <= 0) return Close(false);
        done += put;
    }
    return host::kNoError;
}

int32_t FileWriter::Finish(bool waitForDisk) {
    // Pipes and most devices know no disk.
    if (!IsOpen() || (waitForDisk && fsync(mDescriptor) != 0 && errno != EINVAL)) return Close(false);
    if (mTemporary.empty()) return Close(true);
    if (mExisting == Existing::stays) {
        if (!TakeName() || close(std::exchange(mDescriptor, -1)) != 0 || !MoveToFreeName()) return Close(false);
        return host::kNoError;
    }

    struct stat old;
    const bool exists = stat(mTarget.c_str(), &old) == 0;
    if ((exists && IsWriteProtected(old)) || !TakeName()) return Close(false);
    const bool canReplace = !exists || TakeAfter(mDescriptor, mTarget, old);
    if (close(std::exchange(mDescriptor, -1)) != 0) return Close(false);
    if (canReplace && rename(mTemporary.c_str(), mTarget.c_str()) == 0) return host::kNoError;
    return Close(exists && CopyInto(mTemporary, mTarget, waitForDisk));
}

int32_t FileWriter::Close(bool succeeded) {
    const int reason = errno;
    if (IsOpen() && close(std::exchange(mDescriptor, -1)) != 0 && succeeded) return host::kOperationFailed;
    if (!mTemporary.empty()) unlink(mTemporary.c_str());
    errno = reason;
    return succeeded ? host::kNoError : host::kOperationFailed;
}

} // namespace HSX

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace HSX {

/** New content for a file, written from start to end. Whatever writes over files does it through this class.
 *
 *  The old file stays as it is, also for those who are reading it, until Finish puts the new one in its place, with the
 *  old one's mode, owner and group. Without Finish nothing changes.
 *
 *  - A link stays, and the file that it leads to is written, or made.
 *  - A file whose mode forbids its owner to write is not written, not even by the administrator.
 *  - A device, a named pipe or an open file ("/dev/stdout") takes the bytes as they come. A pipe is waited for until
 *    somebody reads from it.
 *  - Where no other file can stand for the old one, Finish copies the bytes into it: when it has several names, an
 *    access list or an owner that cannot be given, when it is a mount point, and when its folder takes no new files.
 *
 *  `Existing::stays`: nothing is written over, whatever has the name when the writer is made or when it finishes. Then
 *  `errno` is EEXIST.
 *
 *  Operations answer 0 or host::kOperationFailed, and then `errno` has the reason. */
class FileWriter {
public:
    enum class Existing { isReplaced, stays };

    explicit FileWriter(const std::u16string& path, Existing existing = Existing::isReplaced);
    ~FileWriter();
    FileWriter(const FileWriter&) = delete;
    FileWriter& operator=(const FileWriter&) = delete;

    /// False when the file cannot be written, and after Finish or a failure.
    bool IsOpen() const { return mDescriptor >= 0; }
    int32_t Write(const void* data, size_t count);
    /// `waitForDisk`: without it, a power failure soon afterwards may leave the file empty.
    int32_t Finish(bool waitForDisk);

private:
    bool CreateIn(const std::string& folder, unsigned mode);
    bool TakeName() const;
    bool MoveToFreeName() const;
    int32_t Close(bool succeeded);

    const Existing mExisting;
    std::string mTarget;
    std::string mTemporary; ///< empty while the target itself takes the bytes
    int mDescriptor = -1;
};

} // namespace HSX

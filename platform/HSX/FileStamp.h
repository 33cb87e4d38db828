#pragma once

#include <cstdint>
#include <string>

namespace HSX {

/** What the file system tells of the file at a path. Two are equal when it is the same file and nobody has written to
 *  it in between. */
struct FileStamp {
    uint64_t mFile = 0; ///< differs between files that exist at the same time
    uint64_t mSize = 0;
    /// Nanoseconds since 1970. The second one moves also when a program sets the first one back.
    uint64_t mModificationTime = 0, mChangeTime = 0;

    /// All 0 where there is no file.
    static FileStamp Read(const std::u16string& path);
    static FileStamp Read(const std::string& systemPath);
    bool operator==(const FileStamp&) const = default;
    /** The same file with the same size and modification time. Either its rights, name or links changed, as those who
     *  make backups do, or somebody wrote to it and set the time back: only the content tells. */
    bool LooksUnwritten(const FileStamp& since) const {
        return mFile == since.mFile && mSize == since.mSize && mModificationTime == since.mModificationTime;
    }
};

} // namespace HSX

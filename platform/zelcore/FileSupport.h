#pragma once

#include "zelcore/Strings.h"

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

/// Files and folders as values. Paths are the system's own bytes. Nothing throws but for want of memory.
namespace zelcore::filesupport {

class IPlatformByteStream {
public:
    virtual ~IPlatformByteStream() = default;

    virtual uint64_t Size() const = 0;
    /// Goes on where the last read ended, and answers how many bytes came.
    virtual uint64_t ReadBlock(void* data, uint64_t count) = 0;
};

class File {
public:
    explicit File(Std8String path) : mPath(std::move(path)) {}

    const Std8String& FullPath() const { return mPath; }
    /// With its dot; empty when there is none.
    Std8String Extension() const;
    /// Null unless it is a regular file that may be read.
    std::unique_ptr<IPlatformByteStream> OpenForReading() const;

private:
    Std8String mPath;
};

class Dir {
public:
    explicit Dir(Std8String path) : mPath(std::move(path)) {}

    Std8String Name() const;
    /// What lies directly in it, sorted without regard to case; nothing when it cannot be read. A link counts as what
    /// it leads to.
    std::vector<Dir> SubDirs() const;
    std::vector<File> Files() const;

private:
    Std8String mPath;
};

} // namespace zelcore::filesupport

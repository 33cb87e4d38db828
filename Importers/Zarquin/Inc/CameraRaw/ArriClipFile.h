#pragma once

#include "HSX/File.h"

#include <cstdint>
#include <memory>
#include <string>

/// The file of an ARRIRAW clip, with one position. One thread at a time.
class ArriClipFile {
public:
    /// `path` as the system names the file. Throws std::runtime_error when it does not open.
    static std::unique_ptr<ArriClipFile> make(const std::string& path, bool forWriting);

    /// Answers how many bytes there were, or -1 when they cannot be read.
    int64_t Read(void* buffer, uint64_t count);
    /// False for a place before the start, and once it is closed.
    bool Seek(int64_t offset, bool fromEnd = false);
    void Close() { mFile.Close(); }
    bool IsOpen() const { return mFile.IsOpen(); }
    /// When it was opened.
    int64_t Size() const { return mSize; }

private:
    HSX::File mFile;
    int64_t mSize = 0;
};

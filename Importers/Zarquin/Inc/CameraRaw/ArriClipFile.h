#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

/// The file of an ARRIRAW clip, with one position. One thread at a time.
class ArriClipFile {
public:
    /// `path` as the system names the file. Throws std::runtime_error when it does not open or cannot seek.
    static std::unique_ptr<ArriClipFile> make(const std::string& path, bool forWriting);

    /// Answers how many bytes there were; 0 once it is closed.
    uint64_t Read(void* buffer, uint64_t count);
    /// False for a place before the start, and once it is closed.
    bool Seek(int64_t offset, bool fromEnd = false);
    void Close() { mHandle.reset(); }
    /// When it was opened.
    int64_t Size() const { return mSize; }

private:
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> mHandle{nullptr, std::fclose};
    int64_t mSize = 0;
};

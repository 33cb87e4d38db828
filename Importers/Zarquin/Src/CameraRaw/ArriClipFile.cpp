/*
 * Wraps a file for reading or writing in whole frames, with 64-bit counts over a file class that
 * takes 32-bit ones. Opening throws on failure, whereas Read and Seek report it by their result.
 */
#include "CameraRaw/ArriClipFile.h"

#include <algorithm>
#include <stdexcept>

std::unique_ptr<ArriClipFile> ArriClipFile::make(const std::string& path, bool forWriting) {
    constexpr uint32_t kBufferSize = 4096; // frames are read whole
    auto file = std::make_unique<ArriClipFile>();
    file->mFile.SetBufferSize(kBufferSize);
    if (file->mFile.Create(HSX::FromSystemPath(path), forWriting ? HSX::kFileAccessWrite : HSX::kFileAccessRead, 0,
                           forWriting ? HSX::File::kCreateOrReplace : HSX::File::kOpenExisting, 0, false) < 0)
        throw std::runtime_error("Unable to open file.");
    file->mSize = static_cast<int64_t>(file->mFile.SizeOnDisk());
    return file;
}

int64_t ArriClipFile::Read(void* buffer, uint64_t count) {
    uint64_t done = 0;
    // `read` starts at 1 just to enter the loop; a piece of 0 bytes means the end, and the smaller
    // total is returned.
    for (uint32_t read = 1; done < count && read > 0; done += read) {
        // 5,000,000,000 bytes go as two pieces of 2,147,483,647 and one of 705,032,706.
        const auto piece = static_cast<uint32_t>(std::min<uint64_t>(count - done, INT32_MAX));
        if (mFile.Read(static_cast<uint8_t*>(buffer) + done, piece, read) >= 0) continue;
        mFile.Close(); // the handle may stay useless
        return -1;
    }
    return static_cast<int64_t>(done);
}

bool ArriClipFile::Seek(int64_t offset, bool fromEnd) {
    return mFile.SetFilePointer(offset, fromEnd ? HSX::File::kFromEnd : HSX::File::kFromStart) >= 0;
}

#include "CameraRaw/ArriClipFile.h"

#include <stdexcept>

std::unique_ptr<ArriClipFile> ArriClipFile::make(const std::string& path, bool forWriting) {
    auto file = std::make_unique<ArriClipFile>();
    file->mHandle.reset(std::fopen(path.c_str(), forWriting ? "wbe" : "rbe"));
    if (!file->mHandle) throw std::runtime_error("Unable to open file.");
    if (!file->Seek(0, true)) throw std::runtime_error("Failed in seeking to end of file.");
    file->mSize = ftello(file->mHandle.get());
    if (!file->Seek(0)) throw std::runtime_error("Failed in seeking to start of file.");
    return file;
}

uint64_t ArriClipFile::Read(void* buffer, uint64_t count) {
    return mHandle ? std::fread(buffer, 1, count, mHandle.get()) : 0;
}

bool ArriClipFile::Seek(int64_t offset, bool fromEnd) {
    return mHandle && fseeko(mHandle.get(), offset, fromEnd ? SEEK_END : SEEK_SET) == 0;
}

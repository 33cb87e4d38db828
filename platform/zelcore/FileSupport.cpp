/*
 * Lists folders and reads files through the standard library, with errors turned into null or
 * empty results. A listing is gathered, sorted by folded path and then made into values; a file is
 * measured before it is opened, and its stream keeps that size.
 */
#include "zelcore/FileSupport.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace zelcore::filesupport {

namespace fs = std::filesystem;

namespace {

class FileStream : public IPlatformByteStream {
public:
    FileStream(std::ifstream stream, uint64_t size) : mStream(std::move(stream)), mSize(size) {}

    uint64_t Size() const override { return mSize; }
    uint64_t ReadBlock(void* data, uint64_t count) override {
        // A read that meets the end gives the bytes that were left, and later reads give 0.
        return mStream.read(static_cast<char*>(data), count).gcount();
    }

private:
    std::ifstream mStream;
    const uint64_t mSize;
};

Std8String Folded(Std8String text) {
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return text;
}

template <class Entry>
std::vector<Entry> List(const Std8String& folder, fs::file_type type) {
    std::vector<std::pair<Std8String, Std8String>> paths;
    // Two codes, so that an entry whose status cannot be read is skipped without ending the loop.
    std::error_code error, ignored;
    for (fs::directory_iterator entry(folder, error); !error && entry != fs::directory_iterator();
         entry.increment(error))
        if (entry->status(ignored).type() == type) paths.emplace_back(Folded(entry->path()), entry->path());
    // Paths that differ only in case are ordered by their real bytes, which keeps the order
    // definite.
    std::sort(paths.begin(), paths.end());

    std::vector<Entry> entries;
    for (auto& [folded, path] : paths) entries.emplace_back(std::move(path));
    return entries;
}

} // namespace

Std8String File::Extension() const { return fs::path(mPath).extension(); }

std::unique_ptr<IPlatformByteStream> File::OpenForReading() const {
    // Only a regular file has a size; opening a pipe would wait for ever.
    std::error_code error;
    const uint64_t size = fs::file_size(mPath, error);
    if (error) return nullptr;
    std::ifstream stream(mPath, std::ios::binary);
    return stream ? std::make_unique<FileStream>(std::move(stream), size) : nullptr;
}

// The added separator is taken off again by parent_path, so "/a/b" and "/a/b/" both give "b".
Std8String Dir::Name() const { return (fs::path(mPath) / "").parent_path().filename(); }

std::vector<Dir> Dir::SubDirs() const { return List<Dir>(mPath, fs::file_type::directory); }

std::vector<File> Dir::Files() const { return List<File>(mPath, fs::file_type::regular); }

} // namespace zelcore::filesupport

/*
 * Helpers that edit path texts and query or change the file system through std::filesystem. They
 * use error codes in place of its exceptions, so a failed check or change answers false.
 */
#include "zelcore/FileUtils.h"

#include "HSX/File.h"
#include "HSX/Paths.h"
#include "zelcore/Guid.h"

#include <filesystem>

namespace zelcore::utility {

namespace fs = std::filesystem;

// An empty path becomes the separator alone.
UTF16String FileUtils::AddTrailingSlash(const UTF16String& path) {
    return path.ends_with(HSX::PathUtils::kPathSeparator) ? path : path + HSX::PathUtils::kPathSeparator;
}

UTF16String FileUtils::StripTrailingSlash(const UTF16String& path) {
    // The top folder is nothing but its separator.
    const bool strip = path.size() > 1 && path.ends_with(HSX::PathUtils::kPathSeparator);
    return path.substr(0, path.size() - (strip ? 1 : 0));
}

bool FileUtils::FileOrDirExists(const UTF16String& path) {
    std::error_code error;
    return fs::exists(HSX::ToSystemPath(path), error);
}

bool FileUtils::DirectoryExists(const UTF16String& path) {
    std::error_code error;
    return fs::is_directory(HSX::ToSystemPath(path), error);
}

bool FileUtils::EnsureDirectoryExists(const UTF16String& path) {
    std::error_code error;
    fs::create_directories(HSX::ToSystemPath(path), error);
    // create_directories answers false for a folder that is already there, so the outcome is
    // looked up afterwards.
    return DirectoryExists(path);
}

bool FileUtils::CreateNewDirectory(const UTF8String& path) {
    std::error_code error;
    // True only when this call made the folder; its parent must exist.
    return fs::create_directory(path, error);
}

UTF8String FileUtils::GetPathExtension(const UTF16String& path, bool) {
    const UTF16String full = HSX::PathUtils::GetFullFilePart(path);
    const size_t name = HSX::PathUtils::GetFilePart(path).size();
    // With "clip.mov" the name "clip" has 4 characters, so the extension starts at 5, past the
    // dot.
    return name < full.size() ? string::UTF16ToUTF8String(full.substr(name + 1)) : UTF8String();
}

bool FileUtils::GetFileSize(const UTF16String& path, uint64_t& size) {
    std::error_code error;
    const uintmax_t found = fs::file_size(HSX::ToSystemPath(path), error);
    // On failure the caller's size stays as it was.
    if (!error) size = found;
    return !error;
}

bool FileUtils::RemoveFile(const UTF16String& path) {
    std::error_code error;
    const fs::path file = HSX::ToSystemPath(path);
    // fs::remove would also delete an empty folder, so folders are ruled out first.
    return !fs::is_directory(file, error) && fs::remove(file, error);
}

UTF16String FileUtils::UniqueFileName(const UTF16String& path, bool temporary) {
    using HSX::PathUtils;
    const UTF16String folder = PathUtils::GetDirectoryPart(path);
    // Only the folder of the given path is kept; the name is new.
    if (temporary) return folder + Guid::CreateUnique().AsString() + u".tmp";

    const UTF16String name = PathUtils::GetFilePart(path);
    const UTF16String extension = PathUtils::GetFullFilePart(path).substr(name.size());
    UTF16String candidate = path;
    // A free path comes back unchanged. If "clip.mov" is taken, "clip_1.mov" is tried, then
    // "clip_2.mov". No file is created.
    for (uint32_t i = 1; FileOrDirExists(candidate); ++i)
        candidate = folder + name + u'_' + string::NumberToString(i, 1, 0) + extension;
    return candidate;
}

} // namespace zelcore::utility

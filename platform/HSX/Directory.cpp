/*
 * Lists what a folder holds, optionally with all folders below it, and can pick files by
 * extension. The walk keeps a stack of folders still to be listed instead of calling itself, and
 * adds to the caller's lists without clearing them. Apart from that, it finds the folder of the
 * dictionaries, from the environment or next to the library that this code is part of.
 */
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Strings.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

namespace HSX {

namespace fs = std::filesystem;
using zelcore::utility::FileUtils;

namespace {

bool EqualsInAnyCase(const std::u16string& a, const std::u16string& b) {
    const zelcore::Locale& locale = zelcore::Locale::Default();
    // With both ends given, texts of different length are unequal, so ".mp" doesn't match ".mpg".
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [&](char16_t x, char16_t y) { return locale.ToUpper(x) == locale.ToUpper(y); });
}

// A link to a folder has both flags set: isFolder tells about the link's target, isLink about the
// entry itself.
struct Entry {
    std::u16string path;
    bool isFolder;
    bool isLink;
};

/// Files and folders that are not hidden, by name. False when the folder cannot be read.
bool ListFolder(const std::u16string& folder, std::vector<Entry>& entries) {
    std::error_code error;
    const std::u16string prefix = FileUtils::AddTrailingSlash(folder);
    fs::directory_iterator next(ToSystemPath(folder), error);
    for (; !error && next != fs::directory_iterator(); next.increment(error)) {
        // It is separate from `error`, so that one bad entry is left out without ending the loop.
        std::error_code unreadable; // such as a link that leads nowhere
        const std::u16string name = FromSystemPath(next->path().filename().native());
        const bool isFolder = next->is_directory(unreadable);
        if (name.starts_with(u'.') || (!isFolder && !next->is_regular_file(unreadable))) continue;
        entries.push_back({prefix + name, isFolder, next->is_symlink(unreadable)});
    }
    // The system lists in no particular order. Names compare by character code, so "B" comes
    // before "a".
    std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.path < b.path; });
    return !error;
}

} // namespace

Directory Directory::ConstructDirectory(const std::u16string& path) {
    return Directory(FileUtils::StripTrailingSlash(path));
}

bool Directory::GetContainedFileAndDirectoryPaths(std::vector<std::u16string>& files, std::vector<Directory>& folders,
                                                  bool recursive, uint32_t limit, std::function<bool()> cancel) const {
    std::vector<std::u16string> toList = {mPath}; // the next one at the end
    uint32_t added = 0;
    // Cancelling is asked for once per folder, not per entry, and still ends in true with what was
    // found so far.
    while (!toList.empty() && added < limit && !(cancel && cancel())) {
        const std::u16string folder = std::move(toList.back());
        toList.pop_back();
        std::vector<Entry> entries;
        // Only the starting folder has to be readable. From one below it, the entries that could
        // be read are kept and the walk goes on.
        if (!ListFolder(folder, entries) && folder == mPath) return false;

        const size_t firstBelow = toList.size();
        // Files and folders count towards the limit together.
        for (size_t i = 0; i < entries.size() && added < limit; ++i, ++added) {
            const Entry& entry = entries[i];
            if (!entry.isFolder) {
                files.push_back(entry.path);
                continue;
            }
            folders.push_back(Directory(entry.path));
            // A link may lead back to a folder above.
            if (recursive && !entry.isLink) toList.push_back(entry.path);
        }
        // The stack is taken from its end: subfolders a and b are turned into b, a, so that a and
        // all below it come before b.
        std::reverse(toList.begin() + firstBelow, toList.end());
    }
    return true;
}

bool Directory::GetContainedFilePaths(const std::vector<std::u16string>& extensions, std::vector<std::u16string>& files,
                                      bool recursive, uint32_t limit, std::function<bool()> cancel) const {
    std::vector<std::u16string> all;
    std::vector<Directory> folders;
    // The walk gets no limit, because the caller's limit counts matching files only. Even a small
    // one therefore has the whole tree listed.
    if (!GetContainedFileAndDirectoryPaths(all, folders, recursive, 0xFFFFFFFF, std::move(cancel))) return false;
    uint32_t added = 0;
    for (const std::u16string& path : all) {
        const std::u16string name = PathUtils::GetFullFilePart(path);
        const std::u16string extension = name.substr(PathUtils::GetFilePart(path).size());
        const bool isWanted = std::any_of(extensions.begin(), extensions.end(), [&](const std::u16string& wanted) {
            // Extensions may be given as "mov" or ".mov". An empty one becomes "." and doesn't
            // match files without an extension.
            return EqualsInAnyCase(extension, wanted.starts_with(u'.') ? wanted : u'.' + wanted);
        });
        if (isWanted && added++ < limit) files.push_back(path);
    }
    return true;
}

std::u16string DirectoryRegistry::FindDirectory(const std::string& name) {
    if (name != "dictionaries") return {};
    if (const char* folder = std::getenv("ZEL_DICTIONARIES"))
        return FileUtils::AddTrailingSlash(FromSystemPath(folder));

    // dladdr names the file that this function was loaded from. The name may be relative, so it is
    // made absolute against the current folder. Whether the dictionaries exist there isn't
    // checked.
    Dl_info library;
    if (dladdr(reinterpret_cast<const void*>(&DirectoryRegistry::FindDirectory), &library) == 0) return {};
    return PathUtils::GetDirectoryPart(FromSystemPath(fs::absolute(library.dli_fname).native())) + u"dictionaries/";
}

} // namespace HSX

/*
 * Splits, joins and normalizes paths as text, without asking the file system. Splitting works on
 * the UTF-16 string from two offsets, where the name starts and where its extension starts, while
 * normalizing and relative paths go through std::filesystem on the system's bytes and back.
 */
#include "HSX/Paths.h"

#include "HSX/File.h"

#include <filesystem>

namespace HSX {

namespace fs = std::filesystem;

namespace {

// Without a separator rfind gives npos, and adding 1 wraps to 0: the whole path is the name.
size_t NameStart(const std::u16string& path) { return path.rfind(PathUtils::kPathSeparator) + 1; }

/// Where the extension's dot is, or the end of the path.
size_t ExtensionStart(const std::u16string& path) {
    const size_t start = NameStart(path);
    const size_t dot = path.rfind(u'.');
    // The dot must lie behind the name's first character: ".profile" and "/a.b/c" have no
    // extension. ".." would pass that test and is excluded by itself.
    const bool isExtension = dot != path.npos && dot > start && path.compare(start, path.npos, u"..") != 0;
    return isExtension ? dot : path.size();
}

std::u16string WithSeparator(std::u16string folder) {
    // An empty folder stays empty, or a relative name would move to the top folder.
    if (!folder.empty() && !folder.ends_with(PathUtils::kPathSeparator)) folder += PathUtils::kPathSeparator;
    return folder;
}

std::u16string Normalized(const fs::path& path) { return FromSystemPath(path.lexically_normal().native()); }

} // namespace

std::u16string PathUtils::GetPathSeparator() { return {kPathSeparator}; }

std::u16string PathUtils::GetDrivePart(const std::u16string&) { return {}; }

std::u16string PathUtils::GetDirectoryPart(const std::u16string& path) { return path.substr(0, NameStart(path)); }

std::u16string PathUtils::GetFullDirectoryPart(const std::u16string& path) { return GetDirectoryPart(path); }

std::u16string PathUtils::GetFilePart(const std::u16string& path) {
    const size_t start = NameStart(path);
    return path.substr(start, ExtensionStart(path) - start);
}

std::u16string PathUtils::GetFullFilePart(const std::u16string& path) { return path.substr(NameStart(path)); }

std::u16string PathUtils::MakeFullPath(const std::u16string& drive, const std::u16string& directory,
                                       const std::u16string& file, const std::u16string& extension) {
    const std::u16string bare = extension.substr(extension.starts_with(u'.') ? 1 : 0);
    return drive + WithSeparator(directory) + file + (bare.empty() ? u"" : u".") + bare;
}

std::u16string PathUtils::CombinePaths(const std::u16string& folder, const std::u16string& relative) {
    return Normalized(fs::path(ToSystemPath(folder)) / ToSystemPath(relative));
}

std::u16string PathUtils::ToNormalizedPath(const std::u16string& path) { return Normalized(ToSystemPath(path)); }

bool PathUtils::GetRelativeFolder(const std::u16string& fromFile, const std::u16string& toFile, std::u16string& out) {
    // From "/a/b/x" to "/a/c/y" the folders are "/a/b" and "/a/c", which gives "../c/".
    const fs::path from = fs::path(ToSystemPath(fromFile)).lexically_normal().parent_path();
    const fs::path to = fs::path(ToSystemPath(toFile)).lexically_normal().parent_path();
    if (from.is_absolute() != to.is_absolute()) return false;
    // Two empty folders are the same, but have no way from one to the other.
    const fs::path way = from == to ? fs::path(".") : to.lexically_relative(from.empty() ? "." : from);
    // No way can be told from the text when the start lies above by "..", as from "../x" to "b/y":
    // the folder's name is unknown.
    if (way.empty()) return false;
    out = WithSeparator(FromSystemPath(way.native()));
    return true;
}

std::u16string PathUtils::GetParentFolder(const std::u16string& path) {
    // Separators at the end are dropped first, so "/a/b/" gives "/a/" and not itself.
    const size_t last = path.find_last_not_of(kPathSeparator);
    return last == path.npos ? std::u16string() : GetDirectoryPart(path.substr(0, last + 1));
}

bool PathUtils::IsTopLevelFolder(const std::u16string& path) {
    return !path.empty() && path.find_first_not_of(kPathSeparator) == path.npos;
}

void PathUtils::FilterHiddenFiles(std::vector<std::u16string>& paths) {
    std::erase_if(paths, [](const std::u16string& path) { return GetFullFilePart(path).starts_with(u'.'); });
}

} // namespace HSX

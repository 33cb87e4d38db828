#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace HSX {

/** The parts of a path, taken from its text alone. For "/a/B.c/0001AB.MXF" the directory part is "/a/B.c/", the file
 *  part "0001AB" and the full file part "0001AB.MXF". A name that begins with a dot has no extension before its
 *  second dot. */
class PathUtils {
public:
    static constexpr char16_t kPathSeparator = u'/';
    static std::u16string GetPathSeparator();

    /// Always empty: there are no drives here.
    static std::u16string GetDrivePart(const std::u16string& path);
    /// Up to and with the last separator; empty when there is none.
    static std::u16string GetDirectoryPart(const std::u16string& path);
    static std::u16string GetFullDirectoryPart(const std::u16string& path);
    static std::u16string GetFilePart(const std::u16string& path);
    static std::u16string GetFullFilePart(const std::u16string& path);

    /// Puts the parts together. The separator behind `directory` and the dot of `extension` may be there or not.
    static std::u16string MakeFullPath(const std::u16string& drive, const std::u16string& directory,
                                       const std::u16string& file, const std::u16string& extension);
    /// `relative` as seen from `folder`, without "." and ".."; an absolute one stays as it is.
    static std::u16string CombinePaths(const std::u16string& folder, const std::u16string& relative);
    /// Without ".", ".." and repeated separators.
    static std::u16string ToNormalizedPath(const std::u16string& path);

    /// The way from the folder of one file to the folder of another, ending in a separator; "./" when it is the same.
    /// False when one path is absolute and the other is not.
    static bool GetRelativeFolder(const std::u16string& fromFile, const std::u16string& toFile, std::u16string& out);
    /// The folder that holds the file or folder, ending in a separator. The top folder has none: empty.
    static std::u16string GetParentFolder(const std::u16string& path);
    static bool IsTopLevelFolder(const std::u16string& path);
    /// Removes the paths whose last part begins with a dot.
    static void FilterHiddenFiles(std::vector<std::u16string>& paths);
};

/** A folder and what lies in it. Listings are sorted by name and leave out hidden entries. They give full paths. */
class Directory {
public:
    /// The folder need not exist.
    static Directory ConstructDirectory(const std::u16string& path);
    /// Without a separator at the end.
    const std::u16string& AsString() const { return mPath; }

    /// Adds the folder's files and folders to the lists, `recursive` also those further down. Stops when `limit`
    /// entries were added or when `cancel`, asked before each folder, answers true. False when the folder cannot be
    /// read.
    bool GetContainedFileAndDirectoryPaths(std::vector<std::u16string>& files, std::vector<Directory>& folders,
                                           bool recursive = false, uint32_t limit = 0xFFFFFFFF,
                                           std::function<bool()> cancel = {}) const;
    /// The same for files with one of the extensions, given without dot and in any case.
    bool GetContainedFilePaths(const std::vector<std::u16string>& extensions, std::vector<std::u16string>& files,
                               bool recursive = false, uint32_t limit = 0xFFFFFFFF,
                               std::function<bool()> cancel = {}) const;

private:
    explicit Directory(std::u16string path) : mPath(std::move(path)) {}
    std::u16string mPath;
};

/// Folders with the system's own data files, found by name.
class DirectoryRegistry {
public:
    /// With a separator at the end; empty for an unknown name. "dictionaries" is the folder that the environment
    /// variable ZEL_DICTIONARIES names, else the one of that name beside the platform library.
    static std::u16string FindDirectory(const std::string& name);
};

} // namespace HSX

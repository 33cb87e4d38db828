/*
 * Takes paths apart, joins them and makes them absolute, in a backslash notation with an optional
 * drive. GxSplitPath and GxMakePath normalize the path and are the base of the functions for
 * single parts. GxGetDiskPath leads from this notation to the system's own.
 */
#include "services/GxPaths.h"

#include "foundation/GxAscii.h"

namespace {

constexpr char kSeparator = '\\';
constexpr std::string_view kSeparators = "\\/";
constexpr size_t kDriveLength = 2;

bool IsSeparator(char c) { return kSeparators.find(c) != std::string_view::npos; }

bool HasDrive(std::string_view path) { return path.size() >= kDriveLength && bGxIsLetter(path[0]) && path[1] == ':'; }

bool HasParentComponent(const CGxString& path) {
    CGxString rest = path, component;
    while (rest.bExtractToken(kSeparators, component))
        if (component == "..") return true;
    return false;
}

std::string_view WithoutLeadingSeparator(std::string_view part) {
    // The condition counts as 0 or 1 characters to drop.
    return part.substr(!part.empty() && IsSeparator(part[0]));
}

void AppendFolder(CGxString& path, std::string_view folder) {
    // Only the first piece may keep its leading separator, as it makes the path rooted: "C:" and
    // "\work" give "C:\work\".
    path += path.bIsEmpty() ? folder : WithoutLeadingSeparator(folder);
    if (!path.bIsEmpty() && !IsSeparator(path.View().back())) path += kSeparator;
}

CGxString WithoutClosingSeparator(CGxString path) {
    path.NormalizePath();
    if (path.View().ends_with(kSeparator)) path.CutRight(1);
    return path;
}

/// Moves the beginning of `rest` to `part`, if that is asked for.
void TakePart(std::string_view& rest, size_t length, CGxString* part) {
    const std::string_view text = rest.substr(0, length);
    if (part) part->Set(text);
    rest.remove_prefix(text.size());
}

} // namespace

// Each part is cut off the front of what remains, and a null output just drops its part.
// "C:\work\clip.tar.mov" gives "C:", "\work\", "clip.tar" and ".mov".
void GxSplitPath(CGxString sPath, CGxString* psDrive, CGxString* psFolder, CGxString* psName, CGxString* psExtension) {
    sPath.NormalizePath();
    sPath.Trim("\"");
    std::string_view rest = sPath;
    TakePart(rest, HasDrive(rest) ? kDriveLength : 0, psDrive);
    TakePart(rest, rest.rfind(kSeparator) + 1, psFolder); // "not found" wraps to 0
    // Without a dot the whole rest is the name, as "not found" exceeds its length, and the
    // extension stays empty.
    TakePart(rest, rest.rfind('.'), psName);
    TakePart(rest, rest.size(), psExtension);
}

CGxString& GxMakePath(CGxString& sPath, const CGxString& sDrive, const CGxString& sFolder, const CGxString& sName,
                      const CGxString& sExtension) {
    // Built apart from sPath, for sPath may also be one of the parts, as in sGxGetFolderPart.
    CGxString path;
    AppendFolder(path, sDrive);
    AppendFolder(path, sFolder);
    path += WithoutLeadingSeparator(sName.View().substr(sName[0] == '.' && IsSeparator(sName[1]) ? 2 : 0));
    if (!sExtension.bIsEmpty() && sExtension[0] != '.') path += '.';
    path += sExtension;
    path.NormalizePath();
    return sPath = std::move(path);
}

CGxString sGxJoinPath(const CGxString& sFolder, const CGxString& sName) {
    CGxString path;
    GxMakePath(path, {}, sFolder, sName, {});
    return path;
}

CGxString sGxGetFolderPart(const CGxString& sPath) {
    CGxString drive, folder;
    GxSplitPath(sPath, &drive, &folder, nullptr, nullptr);
    return GxMakePath(folder, drive, folder, {}, {});
}

CGxString sGxGetFileNamePart(const CGxString& sPath) {
    CGxString name, extension;
    GxSplitPath(sPath, nullptr, nullptr, &name, &extension);
    return name + extension;
}

CGxString sGxGetExtension(const CGxString& sPath) {
    CGxString extension;
    GxSplitPath(sPath, nullptr, nullptr, nullptr, &extension);
    return extension;
}

// Without the cut, "\a\b\" would have an empty last component instead of "b".
CGxString sGxGetLastPathComponent(const CGxString& sPath) { return sGxGetFileNamePart(WithoutClosingSeparator(sPath)); }

CGxString sGxGetParentFolder(CGxString sPath) {
    sPath = WithoutClosingSeparator(std::move(sPath));
    return sPath.sMid(0, sPath.nReverseFindChar(kSeparator) + 1);
}

bool bGxIsAbsolutePath(const CGxString& sPath) {
    const bool rooted = IsSeparator(sPath[0]) || (HasDrive(sPath) && sPath[kDriveLength] == kSeparator);
    // A rooted path that still holds "\.\" or a ".." component does not count as absolute:
    // "\a\..\b" fails.
    return rooted && sPath.nFind("\\.\\") < 0 && !HasParentComponent(sPath);
}

CGxString sGxMakeAbsolutePath(const CGxString& sPath, const CGxString& sBaseFolder) {
    if (bGxIsAbsolutePath(sPath)) return sPath;
    CGxString path = sPath;
    path.NormalizePath();
    if (path[0] == kSeparator || bGxIsAbsolutePath(path)) return path;
    if (path == "~") return sGxGetSpecialFolder(kGxDocumentsFolder);
    // The 2 skips the tilde and the separator after it.
    if (path[0] == '~') return GxMakePath(path, sGxGetSpecialFolder(kGxDocumentsFolder), path.sMid(2), {}, {});

    CGxString joined;
    AppendFolder(joined, sBaseFolder);
    joined += path;
    joined.NormalizePath();
    return joined;
}

std::string GxGetDiskPath(CGxString sPath) {
    sPath.NormalizePath();
    // Network paths and paths with a drive, such as "C:\a", have no place in this file system;
    // callers get an empty string.
    const bool foreign = sPath.bStartsWith("\\\\") || (HasDrive(sPath) && sPath[kDriveLength] == kSeparator);
    return foreign ? std::string() : ToSystemPath(sPath);
}

void GxStripBrowsePrefix(CGxString& sPath) {
    // Cuts through the first colon: three backslashes and "Home:\a" leave "\a".
    if (sPath.bStartsWith("\\\\\\")) sPath.CutLeft(sPath.nFindChar(':') + 1);
}

#include "foundation/GxAscii.h"
#include "foundation/GxString.h"
#include "services/GxPaths.h"

namespace {

constexpr char kSeparator = '\\';
constexpr std::string_view kUp = "..\\";

/// Leaves the last folder of a path that ends in a separator. False when the path does not name that folder.
bool bLeaveFolder(CGxString& path) {
    if (path.bIsEmpty()) return false;
    if (path == "\\") return true; // the root is its own parent
    const std::string_view last = path.View().substr(path.nReverseFindChar(kSeparator, path.nGetLength() - 2) + 1);
    if (last == ".\\" || last == kUp) return false;
    path.CutRight(last.size());
    return true;
}

CGxString sResolveParents(std::string_view path) {
    const bool bRelative = !path.starts_with(kSeparator);
    CGxString result;
    for (size_t at; (at = path.find(kSeparator)) != path.npos; path.remove_prefix(at + 1)) {
        const std::string_view folder = path.substr(0, at + 1);
        const bool bWouldBecomeRoot = bRelative && result.bIsEmpty() && at == 0;
        if (!bWouldBecomeRoot && !(folder == kUp && bLeaveFolder(result))) result += folder;
    }
    result += path;
    return result;
}

/// The components of an absolute path that no ".." can leave: a drive, or a server and its share.
unsigned nRootComponents(const CGxString& path) { return path.bStartsWith("\\\\") ? 2 : path[0] == kSeparator ? 0 : 1; }

/// Cuts the component, with its separator, when the path begins with it.
bool bCutComponent(CGxString& path, const CGxString& component) {
    if (!path.bIsSubPathOf(component)) return false;
    path.CutLeft(component.nGetLength() + 1);
    return true;
}

} // namespace

void CGxString::NormalizePath() {
    nReplaceChar('/', kSeparator);
    bReplace("\\.\\", "\\");
    if (nFind("\\..\\") < 0) return;
    const unsigned nDrive = bGxIsLetter((*this)[0]) && (*this)[1] == ':' ? 2 : 0;
    *this = sMid(0, nDrive) + sResolveParents(View().substr(nDrive));
}

bool CGxString::bIsSubPathOf(std::string_view folder) const {
    if (!bStartsWith(folder)) return false;
    return folder.size() == mLength || folder.back() == kSeparator || (*this)[folder.size()] == kSeparator;
}

bool CGxString::bMakeRelativeTo(const CGxString& base) {
    if (!bGxIsAbsolutePath(*this) || !bGxIsAbsolutePath(base)) return false;
    CGxString path(*this), folders(base);
    path.NormalizePath();
    folders.NormalizePath();
    const unsigned nRoot = nRootComponents(path);
    if (nRoot != nRootComponents(folders)) return false;
    path.Trim("\\");

    CGxString result, folder;
    for (unsigned i = 0; folders.bExtractToken("\\", folder); ++i) {
        if (result.bIsEmpty() && bCutComponent(path, folder)) continue;
        if (i < nRoot) return false;
        result += kUp;
    }
    result += path;
    result.Trim("\\");
    Swap(result);
    return true;
}

bool CGxString::bAddDefaultExtension(const CGxString& extension) {
    if (!sGxGetExtension(*this).bIsEmpty()) return false;
    // The joiner gets the extension alone: from a name it would take the root.
    CGxString ending;
    *this += GxMakePath(ending, {}, {}, {}, extension);
    NormalizePath();
    return true;
}

CGxString CGxString::sGetFileExtension() const {
    CGxString name, extension;
    GxSplitPath(*this, nullptr, nullptr, &name, &extension);
    int nNumber;
    return extension.sMid(1).bGetInt(nNumber) ? sGxGetExtension(name) : extension;
}

void CGxString::ExpandEnvironmentVariables() {
    CGxString result;
    unsigned nDone = 0;
    for (int nOpen, nClose; (nOpen = nFindChar('%', nDone)) >= 0 && (nClose = nFindChar('%', nOpen + 1)) >= 0;) {
        result += View().substr(nDone, nOpen - nDone);
        const CGxString name = sMid(nOpen + 1, nClose - nOpen - 1);
        result += name.bIsEmpty() ? "%" : sGxGetEnvironmentVariable(name);
        nDone = name.bIsEmpty() ? nClose : nClose + 1;
    }
    result += View().substr(nDone);
    Swap(result);
}

/*
 * Finds the user's desktop, documents and settings folders, the executable and the current folder
 * on Linux. Settings come from XDG_CONFIG_HOME or else from .config in the home folder; desktop
 * and documents are looked up in user-dirs.dirs there, with the home folder as the fallback.
 * System paths are turned into the program's notation on the way, and an empty string stands for a
 * folder that was not found.
 */
#include "services/GxFile.h"
#include "services/GxPaths.h"

#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <system_error>

namespace {

/// Empty for a relative path, which the XDG rules ignore.
CGxString AbsoluteFolder(std::string_view systemPath) {
    if (!systemPath.starts_with('/')) return {};
    while (systemPath.size() > 1 && systemPath.ends_with('/')) systemPath.remove_suffix(1);
    return FromSystemPath(systemPath);
}

CGxString HomeFolder() { return AbsoluteFolder(sGxGetEnvironmentVariable("HOME")); }

CGxString SettingsFolder() {
    const CGxString chosen = AbsoluteFolder(sGxGetEnvironmentVariable("XDG_CONFIG_HOME"));
    if (!chosen.bIsEmpty()) return chosen;
    const CGxString home = HomeFolder();
    return home.bIsEmpty() ? home : sGxJoinPath(home, ".config");
}

/// The folder in what follows the opening quote of XDG_DESKTOP_DIR="$HOME/Desktop", written as for a shell.
CGxString ParseUserFolder(CGxString value) {
    // No other variable is expanded; such a value does not start with a slash and is dropped by
    // AbsoluteFolder.
    CGxString path = value.bCutPrefix("$HOME") ? sGxGetEnvironmentVariable("HOME") : CGxString();
    for (unsigned i = 0; i < value.nGetLength() && value[i] != '"'; ++i) path += value[value[i] == '\\' ? ++i : i];
    return AbsoluteFolder(path);
}

CGxString UserFolder(const CGxString& variable) {
    const CGxString settings = SettingsFolder();
    CGxString folder;
    CGxFile file;
    if (!settings.bIsEmpty() && file.bOpen(sGxJoinPath(settings, "user-dirs.dirs"))) {
        for (CGxString line; file.bReadLine(line, true);) {
            line.Trim();
            // The loop goes on after a match, so the last assignment wins, as in a shell.
            if (line.bCutPrefix(variable + "=\"")) folder = ParseUserFolder(line);
        }
    }
    return folder.bIsEmpty() ? HomeFolder() : folder;
}

CGxString ExecutablePath() {
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    // readlink does not terminate the text, so the length has to go along; it is -1 on failure.
    return length > 0 ? FromSystemPath(std::string_view(path, length)) : CGxString();
}

} // namespace

CGxString sGxGetSpecialFolder(int nFolderId, int* pnIconIndex) {
    if (pnIconIndex) *pnIconIndex = 0;
    switch (nFolderId) {
    case kGxDesktopFolder:
        return UserFolder("XDG_DESKTOP_DIR");
    case kGxDocumentsFolder:
        return UserFolder("XDG_DOCUMENTS_DIR");
    case kGxSettingsFolder:
        return SettingsFolder();
    default:
        return {};
    }
}

const CGxString& sGxGetExecutableFolder() {
    // Never freed, so the reference stays valid while the process ends.
    static const CGxString& folder = *new CGxString(sGxGetFolderPart(ExecutablePath()));
    return folder;
}

const CGxString& sGxGetExecutableName() {
    static const CGxString& name = *new CGxString(sGxGetFileNamePart(ExecutablePath()));
    return name;
}

CGxString sGxGetCurrentFolder() {
    char path[PATH_MAX];
    return getcwd(path, sizeof path) ? FromSystemPath(path) : CGxString();
}

CGxString sGxGetEnvironmentVariable(const CGxString& sName) { return std::getenv(sName.pcGetText()); }

// Call it right after the failure, since later calls may overwrite errno.
CGxString sGxGetLastErrorText() { return errno == 0 ? CGxString() : CGxString(std::system_category().message(errno)); }

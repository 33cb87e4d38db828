#pragma once

#include "foundation/GxString.h"

// Paths as the engine holds them: bytes, with backslashes. One leading separator is the root. Drive ("C:\") and network
// ("\\server\share") forms, which stored looks carry, are taken apart and put together like any other, but name no
// file here. Any thread may call all of this; what is missing or unknown gives an empty text.

/// Normalises the path, takes off the double quotes around it and stores the parts that are asked for. The folder ends
/// in its separator, the extension begins with its dot: "C:", "\a\", "b.tar", ".gz".
void GxSplitPath(CGxString sPath, CGxString* psDrive, CGxString* psFolder, CGxString* psName, CGxString* psExtension);
/// The inverse, normalised. Any part may be empty, come with or without its separators or dot, or be `sPath` itself.
/// The name loses one leading separator, so a whole path goes in as drive or folder.
CGxString& GxMakePath(CGxString& sPath, const CGxString& sDrive, const CGxString& sFolder, const CGxString& sName,
                      const CGxString& sExtension);
/// A name in a folder: `GxMakePath` with these two parts.
CGxString sGxJoinPath(const CGxString& sFolder, const CGxString& sName);

/// Drive and folder, ending in a separator.
CGxString sGxGetFolderPart(const CGxString& sPath);
/// Name and extension.
CGxString sGxGetFileNamePart(const CGxString& sPath);
/// With its dot.
CGxString sGxGetExtension(const CGxString& sPath);
/// The name of the file, or of the folder also when a separator follows it.
CGxString sGxGetLastPathComponent(const CGxString& sPath);
/// The folder that holds the file or folder, ending in a separator.
CGxString sGxGetParentFolder(CGxString sPath);

/// Whether the path begins with a separator or with "C:\", and has no component ".." and no "\.\".
bool bGxIsAbsolutePath(const CGxString& sPath);
/// The path as seen from the base folder, normalised unless it was absolute. "~" is the documents folder, and a path
/// below it ends in a separator. Without a base, a relative path stays relative.
CGxString sGxMakeAbsolutePath(const CGxString& sPath, const CGxString& sBaseFolder);

/// What the system is asked for when a file or folder is opened: the path normalised, with slashes. Empty for drive and
/// network forms, which the system would take for a folder "C:" and for an absolute path.
std::string GxGetDiskPath(CGxString sPath);

/// Splits off the file's name. A folder inside the project folder of the global settings comes relative to it: "." or
/// ".\shots\".
void GxSplitProjectRelative(const CGxString& sPath, CGxString& sFolder, CGxString& sName);
/// Takes the network position, up to the colon, off a browse folder of `CGxFileFind`. Other paths stay as they are.
void GxStripBrowsePrefix(CGxString& sPath);

// The folders of the user and of the process.

enum EGxSpecialFolder : int {
    kGxDesktopFolder = 0,   ///< the XDG desktop folder, else the home folder
    kGxDocumentsFolder = 5, ///< the XDG documents folder, else the home folder
    kGxSettingsFolder = 26, ///< XDG_CONFIG_HOME, else ".config" in the home folder
};

/// Without a separator at the end, and looked up anew by each call. The folder need not exist. The icon index is 0.
CGxString sGxGetSpecialFolder(int nFolderId, int* pnIconIndex = nullptr);
/// Of the program that started the process, ending in a separator.
const CGxString& sGxGetExecutableFolder();
const CGxString& sGxGetExecutableName();
CGxString sGxGetCurrentFolder();
/// The value as it is: a path in it has the system's separators.
CGxString sGxGetEnvironmentVariable(const CGxString& sName);
/// The system's message for this thread's `errno`; empty for 0.
CGxString sGxGetLastErrorText();

// Folder views show the desktop and the documents folder under the localised names "Desktop" and "Home". These
// exchange one for the other at the beginning of a path. The names ignore case, the folders don't.

void GxResolveDesktopEntry(CGxString& sPath);
/// Also resolves "~".
void GxResolveHomeEntry(CGxString& sPath);
void GxMakeDesktopEntry(CGxString& sPath);
/// Also replaces "~".
void GxMakeHomeEntry(CGxString& sPath);

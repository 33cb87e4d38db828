/*
 * Swaps the beginning of a path between real folders and the localized entries for Desktop and
 * Home, and splits a path relative to the project folder. The resolving functions go from entry to
 * folder, the making ones back; a path that begins otherwise stays as it is.
 */
#include "services/GxGlobalSettings.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxPaths.h"

namespace {

constexpr bool kExactly = true, kInAnyCase = false;

CGxString DesktopEntry() { return sGxLocalize("$$$/Desktop/TreeControl/Entries/Desktop=Desktop"); }

CGxString HomeEntry() { return sGxLocalize("$$$/Desktop/TreeControl/Entries/Home=Home"); }

bool ReplaceBeginning(CGxString& path, std::string_view beginning, bool caseSensitive, std::string_view with) {
    // The check comes first because replacing alone could also find the text further inside the
    // path.
    return path.bStartsWith(beginning, caseSensitive) && path.bReplaceFirst(beginning, with, caseSensitive);
}

} // namespace

void GxResolveDesktopEntry(CGxString& sPath) {
    ReplaceBeginning(sPath, DesktopEntry(), kInAnyCase, sGxGetSpecialFolder(kGxDesktopFolder));
}

void GxResolveHomeEntry(CGxString& sPath) {
    const CGxString documents = sGxGetSpecialFolder(kGxDocumentsFolder);
    if (!ReplaceBeginning(sPath, HomeEntry(), kInAnyCase, documents)) ReplaceBeginning(sPath, "~", kExactly, documents);
}

void GxMakeDesktopEntry(CGxString& sPath) {
    ReplaceBeginning(sPath, sGxGetSpecialFolder(kGxDesktopFolder), kExactly, DesktopEntry());
}

void GxMakeHomeEntry(CGxString& sPath) {
    if (!ReplaceBeginning(sPath, sGxGetSpecialFolder(kGxDocumentsFolder), kExactly, HomeEntry()))
        ReplaceBeginning(sPath, "~", kExactly, HomeEntry());
}

void GxSplitProjectRelative(const CGxString& sPath, CGxString& sFolder, CGxString& sName) {
    CGxString folder = sGxGetFolderPart(sPath);
    const CGxString project = Tinctora::CGxGlobalSettings::poGetInstance()->sGetProjectFolder();
    // With the root as project, every rooted path would become relative.
    if (!project.bIsEmpty() && project != "\\" && folder.bIsSubPathOf(project)) {
        folder.CutLeft(project.nGetLength());
        folder.bCutPrefix("\\");
        // For a project "\p", the folder "\p\a\" becomes ".\a\" and "\p\" becomes ".".
        folder = folder.bIsEmpty() ? "." : ".\\" + folder;
    }
    sName = sGxGetFileNamePart(sPath);
    // Set last, so sFolder may be the same string as sPath.
    sFolder = std::move(folder);
}

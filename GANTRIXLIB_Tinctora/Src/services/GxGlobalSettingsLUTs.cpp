/*
 * Finds LUT files by name through an index from file name to full path. The index is filled by
 * walking the folders chosen in the settings and then mLUTFolders, and the first file under a name
 * wins. A search fills it when it is empty; clearing it or changing the first folder therefore
 * just empties it and leaves the work to the next search. The index and the folder list are used
 * under mLock, which FillLUTIndex expects its caller to hold.
 */
#include "services/GxGlobalSettings.h"

#include "services/GxFileFind.h"
#include "services/GxPaths.h"

#include <algorithm>
#include <set>
#include <sys/stat.h>

namespace Tinctora {
namespace {

constexpr std::string_view kTextExtension = ".cube";
constexpr char kPackedExtension[] = ".ztx";

/// Enters the files of folders, depth first, under the names that the index does not have yet.
class FolderScan {
public:
    explicit FolderScan(CGxIndex<CGxString, 0>& index) : mIndex(index) {}

    void Scan(const CGxString& folder) {
        if (!IsNew(folder)) return;
        for (CGxFileFind find(sGxJoinPath(folder, "*.*"), /*bIncludeHidden=*/false); find.bFindNext();) {
            if (!find.bIsFolder())
                Enter(find.sGetName(), find.sGetPath());
            else if (!find.bIsDots())
                Scan(find.sGetPath());
        }
    }

private:
    /// Links can lead to a folder again, and in circles.
    bool IsNew(const CGxString& folder) {
        struct stat status;
        // Device and inode name a folder whatever path led to it. A folder that stat cannot reach
        // counts as not new and is skipped.
        return stat(GxGetDiskPath(folder).c_str(), &status) == 0 && mSeen.emplace(status.st_dev, status.st_ino).second;
    }

    void Enter(const CGxString& name, const CGxString& path) {
        if (mIndex.poFind(name)) return;
        // Holds the string until bSet has returned, so that it is freed if bSet throws. After that
        // the index owns it.
        auto owned = std::make_unique<CGxString>(path);
        mIndex.bSet(name, owned.get());
        owned.release();
    }

    CGxIndex<CGxString, 0>& mIndex;
    std::set<std::pair<dev_t, ino_t>> mSeen;
};

} // namespace

// Tries the exact name first and then, for a text LUT, the packed file of the same name:
// "Film.CUBE" also finds "Film.ztx". A name in neither form is returned normalized, and placed
// below the base folder if there is one, without a check that the file exists.
CGxString CGxGlobalSettings::sFindLUT(const CGxString& name, const CGxString& baseFolder) {
    CGxString key = name;
    key.NormalizePath();

    const std::vector<CGxString> chosenFolders = GetChosenLUTFolders();
    const CGxScopedLock lock(mLock);
    // If the folders hold no files the index stays empty, and each search walks them again.
    if (mLUTIndex.bIsEmpty()) FillLUTIndex(chosenFolders);
    const CGxString* path = mLUTIndex.poFind(key);
    if (!path && key.bEndsWith(kTextExtension, /*bCaseSensitive=*/false))
        path = mLUTIndex.poFind(key.sMid(0, key.nGetLength() - kTextExtension.size()) + kPackedExtension);
    // Returned as a copy, since the index may delete its string once the lock is released.
    if (path) return *path;
    return baseFolder.bIsEmpty() ? key : sGxMakeAbsolutePath(key, baseFolder);
}

void CGxGlobalSettings::RebuildLUTIndex() {
    const std::vector<CGxString> chosenFolders = GetChosenLUTFolders();
    const CGxScopedLock lock(mLock);
    mLUTIndex.DeleteAll();
    FillLUTIndex(chosenFolders);
}

std::vector<CGxString> CGxGlobalSettings::GetChosenLUTFolders() const {
    return {mUserSettings.sGetString("ColorTransforms.LUTPath1", CGxString()),
            mUserSettings.sGetString("ColorTransforms.LUTPath2", CGxString())};
}

void CGxGlobalSettings::FillLUTIndex(std::vector<CGxString> folders) {
    // The chosen folders stay in front, so their files win over those of the same name in
    // mLUTFolders.
    folders.insert(folders.end(), mLUTFolders.begin(), mLUTFolders.end());
    FolderScan scan(mLUTIndex);
    for (CGxString& folder : folders) {
        folder.NormalizePath();
        if (bGxIsAbsolutePath(folder)) scan.Scan(folder);
    }
}

void CGxGlobalSettings::ClearLUTIndex() {
    const CGxScopedLock lock(mLock);
    mLUTIndex.DeleteAll();
}

// Lists what the index holds at the moment and does not fill it, so the result is empty before the
// first search and after a clearing.
std::vector<CGxString> CGxGlobalSettings::GetLUTNames() const {
    const CGxScopedLock lock(mLock);
    std::vector<CGxString> names;
    for (const auto& entry : mLUTIndex) names.push_back(*entry.psKey);
    std::sort(names.begin(), names.end());
    return names;
}

std::vector<CGxString> CGxGlobalSettings::GetLUTFolders() const {
    const CGxScopedLock lock(mLock);
    return mLUTFolders;
}

void CGxGlobalSettings::SetFirstLUTFolder(const CGxString& folder) {
    const CGxScopedLock lock(mLock);
    // Gives an empty list a first entry, so that front() is valid below.
    if (mLUTFolders.empty()) mLUTFolders.emplace_back();
    if (folder.nCompare(mLUTFolders.front(), CGxString::kComparePaths) == 0) return;
    mLUTFolders.front() = folder;
    // Dropped only when the folder really changes, because filling the index again means walking
    // the folders.
    mLUTIndex.DeleteAll();
}

} // namespace Tinctora

/*
 * Works out where the files of a P2 clip lie, starting from the path of one of them. Most of this
 * is plain text work around the CONTENTS folder in the path; the disk is consulted to find
 * existing files, to make folders and to tell whether a folder is a card. FindPlace is the common
 * core for the description, icon and sound paths, and its place argument selects between searching
 * and naming a target. The list of folders beside a card is cached by the modification time of the
 * folder that holds them.
 */
#include "Clips/P2CardStructure.h"

#include "Clips/CanonXFCardFiles.h"
#include "Clips/ExistingFile.h"
#include "Clips/P2Cache.h"
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "host/HostRecords.h"
#include "zelcore/FileUtils.h"

#include <sys/stat.h>

#include <algorithm>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::utility::FileUtils;

namespace {

constexpr const char16_t* kContents = u"CONTENTS";
constexpr const char16_t* kFoldersOfCard[] = {u"CLIP", u"ICON", u"VIDEO"};
/// Some cards have nothing in them, and archives leave out what is empty.
constexpr const char16_t* kEmptyFolders[] = {u"AUDIO", u"PROXY", u"VOICE"};
/// Digits of the channel's number, at the end of a sound file's name.
constexpr size_t kNumberLength = 2;

/// Between separators. Paths on a card hold it.
const std::u16string kContentsInPath =
    PathUtils::kPathSeparator + std::u16string(kContents) + PathUtils::kPathSeparator;

/// Where a file of the clip lies whose usual place is a certain folder of the card. `ending` is what follows the name.
std::u16string FindPlace(const std::u16string& mediaPath, P2Place place, const char16_t* cardFolder,
                         const std::u16string& name, const std::u16string& ending) {
    // Looks beside the media file first, then in the card's own folder. For
    // /V/CARD/CONTENTS/VIDEO/A.MXF and the XML description that means CONTENTS/VIDEO/A.XML, then
    // CONTENTS/CLIP/A.XML. When neither exists the second path is returned all the same, so
    // callers must test for the file themselves.
    const std::u16string mediaFolder = PathUtils::GetFullDirectoryPart(mediaPath);
    if (place == P2Place::existing) {
        const std::u16string onCard = JoinPath(JoinPath(PathUtils::GetParentFolder(mediaFolder), cardFolder), name);
        for (const std::u16string& start : {mediaFolder + name, onCard})
            if (const std::u16string existing = FindExistingFile(start, ending); !existing.empty()) return existing;
        return onCard + ending;
    }
    const std::u16string contents = GetP2ContentsFolder(mediaPath);
    // A path without a CONTENTS folder has no card to sort files into, so they go beside the media
    // file.
    if (place == P2Place::sameFolder || contents.empty()) return mediaFolder + name + ending;
    const std::u16string folder = JoinPath(contents, cardFolder);
    FileUtils::EnsureDirectoryExists(folder);
    return JoinPath(folder, name) + ending;
}

P2Cache<std::vector<std::u16string>>& P2FolderCache() {
    static P2Cache<std::vector<std::u16string>> cache;
    return cache;
}

} // namespace

zelcore::threads::RecursiveMutex& P2CacheMutex() {
    // Recursive, so that code which already holds it can call a function that takes it again.
    static zelcore::threads::RecursiveMutex mutex("P2CacheMutex");
    return mutex;
}

// The added slash lets a path match that ends in CONTENTS itself. The result ends in a separator,
// and is empty for a path outside such a folder.
std::u16string GetP2ContentsFolder(const std::u16string& path) {
    const std::u16string folder = FileUtils::AddTrailingSlash(path);
    const size_t contents = folder.find(kContentsInPath);
    return contents == folder.npos ? std::u16string() : folder.substr(0, contents + kContentsInPath.size());
}

std::u16string GetP2CardFolderName(const std::u16string& path) {
    const size_t end = FileUtils::AddTrailingSlash(path).rfind(kContentsInPath);
    if (end == path.npos || end == 0) return {};
    const size_t separator = path.rfind(PathUtils::kPathSeparator, end - 1);
    // The name comes with its trailing separator. In /V/CARD/CONTENTS/VIDEO/A.MXF the end is 7 and
    // the separator 2, so five characters from 3 on give "CARD/". MakeP2VideoPath relies on this
    // when it joins the parts.
    return separator == path.npos ? std::u16string() : path.substr(separator + 1, end - separator);
}

// The kept part begins with a separator, so the root is expected without one at its end. A path
// that is not on a card comes back unchanged.
std::u16string RebaseP2Path(const std::u16string& path, const std::u16string& cardRoot) {
    const size_t contents = path.find(kContentsInPath);
    return contents == path.npos ? path : cardRoot + path.substr(contents);
}

std::u16string MakeP2ClipFilePath(const std::u16string& mediaPath, P2Place place, const std::u16string& extension) {
    return FindPlace(mediaPath, place, u"CLIP", PathUtils::GetFilePart(mediaPath), u"." + extension);
}

std::u16string MakeP2IconPath(const std::u16string& mediaPath, P2Place place) {
    return FindPlace(mediaPath, place, u"ICON", PathUtils::GetFilePart(mediaPath), u".BMP");
}

// Channel 3 of A.MXF is A03.MXF: the number goes between the name and whatever ending the media
// file has.
std::u16string MakeP2AudioPath(const std::u16string& mediaPath, uint32_t channel, P2Place place) {
    const std::u16string name = PathUtils::GetFilePart(mediaPath);
    return FindPlace(mediaPath, place, u"AUDIO", name + zelcore::string::NumberToString(channel, 2, 0),
                     PathUtils::GetFullFilePart(mediaPath).substr(name.size()));
}

// Rebuilds the source's card below the destination's folder. /V/CARD/CONTENTS/VIDEO/A.MXF copied
// to /D/A.MXF becomes /D/CARD/CONTENTS/VIDEO/A.MXF. Whether the file is a sound channel is judged
// by the source's folder alone.
std::u16string MakeP2VideoPath(const host::FileCopyRequest& request) {
    const std::u16string source = request.source, oldName = PathUtils::GetFilePart(source);
    const std::u16string name = PathUtils::GetFilePart(request.destination);
    const std::u16string fullName = PathUtils::GetFullFilePart(request.destination);
    const std::u16string folder = FileUtils::StripTrailingSlash(PathUtils::GetFullDirectoryPart(source));
    const bool isRenamed = fullName != PathUtils::GetFullFilePart(source);
    const bool isChannel = PathUtils::GetFullFilePart(folder) == u"AUDIO";

    std::u16string path = PathUtils::GetFullDirectoryPart(request.destination) + GetP2CardFolderName(source) +
                          kContentsInPath.substr(1) + (isChannel ? u"AUDIO" : u"VIDEO") + PathUtils::kPathSeparator +
                          name;
    // A new name lacks the channel's number, so the last two characters of the old one are added:
    // A03.MXF renamed to Take.MXF becomes Take03.MXF.
    if (isChannel && isRenamed) path += oldName.substr(oldName.size() - std::min(oldName.size(), kNumberLength));
    path += fullName.substr(name.size());
    // A sound channel keeps the name just built, because its last two characters must remain the
    // channel's number.
    return isRenamed && !isChannel ? FileUtils::UniqueFileName(path, false) : path;
}

// The reverse of MakeP2AudioPath: A03.MXF becomes A.MXF, in the same folder. No file need exist
// there; the path serves to find the clip's other files, which FindPlace looks for in the
// neighbouring folders.
std::u16string GetP2ClipMediaPath(const std::u16string& channelPath) {
    const std::u16string name = PathUtils::GetFilePart(channelPath);
    const size_t end = PathUtils::GetFullDirectoryPart(channelPath).size() + name.size();
    return name.size() < kNumberLength ? channelPath
                                       : std::u16string(channelPath).erase(end - kNumberLength, kNumberLength);
}

bool CreateP2CardFolders(const std::u16string& path) {
    const std::u16string contents = GetP2ContentsFolder(path);
    const auto create = [&](const char16_t* folder) {
        return FileUtils::EnsureDirectoryExists(JoinPath(contents, folder));
    };
    // The test for an empty path comes first, so nothing is created for a path that is not on a
    // card.
    return !contents.empty() && std::ranges::all_of(kFoldersOfCard, create) &&
           std::ranges::all_of(kEmptyFolders, create);
}

bool IsP2ContentsFolder(const std::u16string& folder) {
    return std::ranges::all_of(
        kFoldersOfCard, [&](const char16_t* name) { return FileUtils::DirectoryExists(JoinPath(folder, name)); });
}

bool IsP2CardRoot(const std::u16string& folder) { return IsP2ContentsFolder(JoinPath(folder, kContents)); }

// The names in the path are not enough: the folders of a card must also be there on disk.
bool IsP2CardPath(const std::u16string& path) {
    const std::u16string contents = GetP2ContentsFolder(path);
    return !contents.empty() && IsP2CardRoot(PathUtils::GetParentFolder(contents));
}

bool IsVolumeMounted(const std::u16string& path) {
    struct stat folder, parent;
    const std::string systemPath = HSX::ToSystemPath(path);
    // A mounted volume lies on another device than the folder that holds it. The root of the file
    // system is its own parent and so does not count, nor does a path that cannot be examined.
    return stat(systemPath.c_str(), &folder) == 0 && stat((systemPath + "/..").c_str(), &parent) == 0 &&
           folder.st_dev != parent.st_dev;
}

// Appends all folders beside the card, its own included, without testing whether they are cards.
// What is already in the list stays.
void GetP2CardRoots(const std::u16string& mediaPath, std::vector<std::u16string>& roots) {
    const size_t card = mediaPath.find(kContentsInPath);
    if (card == mediaPath.npos) return;
    const std::u16string folderOfCards = PathUtils::GetParentFolder(mediaPath.substr(0, card));
    uint64_t time = 0;
    if (HSX::File::GetLastModificationTimeForFolder(folderOfCards, time) < 0) return;

    // Adding or removing a folder changes the modification time of the one that holds it, so an
    // outdated list is not found and the folder is read again.
    auto cards = P2FolderCache().Find(folderOfCards, time);
    if (!cards) {
        std::vector<std::u16string> files;
        std::vector<HSX::Directory> folders;
        HSX::Directory::ConstructDirectory(folderOfCards).GetContainedFileAndDirectoryPaths(files, folders);
        cards.emplace();
        for (const HSX::Directory& folder : folders) cards->push_back(folder.AsString());
        P2FolderCache().Store(folderOfCards, time, *cards);
    }
    roots.insert(roots.end(), cards->begin(), cards->end());
}

} // namespace Zarquin

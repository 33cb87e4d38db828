/*
 * Recognises the folder structure of a camera card, tells which files belong to a clip, and copies
 * a clip with all of them. A card has CONTENTS/CLIPS001 with an index file, and its clips lie
 * either in folders of their own or side by side in CLIPS001. Finding the root goes by folder
 * names alone, while the Is and Has checks also look at the disk. GetCanonXFCopyDestinationPath
 * gives a target that keeps the card's folders, so that CopyClipToCardStructure finds a card root
 * there too and brings the index along.
 */
#include "Clips/CanonXFCardFiles.h"

#include "Clips/CanonXFSpanDetector.h"
#include "Clips/ExistingFile.h"
#include "FileModel/MXFSupport.h"
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "host/HostRecords.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::utility::FileUtils;

namespace {

constexpr const char16_t* kContents = u"CONTENTS";
constexpr const char16_t* kClips = u"CLIPS001";
constexpr const char16_t* kIndex = u"INDEX.MIF";
constexpr size_t kShortestFullName = 9;             ///< shorter ones only count the pieces of a clip
constexpr size_t kClipName = 6, kLongClipName = 24; ///< characters of a file's name that tell its clip

std::u16string GetFolder(const std::u16string& path) {
    return FileUtils::StripTrailingSlash(PathUtils::GetParentFolder(path));
}

std::vector<std::u16string> ListFolderNames(const std::u16string& folder) {
    std::vector<std::u16string> files, names;
    std::vector<HSX::Directory> folders;
    HSX::Directory::ConstructDirectory(folder).GetContainedFileAndDirectoryPaths(files, folders);
    for (const HSX::Directory& each : folders) names.push_back(PathUtils::GetFullFilePart(each.AsString()));
    return names;
}

bool IsLetter(char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); }
bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

bool IsLettersAndDigits(std::u16string_view name, size_t letters, size_t digits) {
    return name.size() == letters + digits && std::ranges::all_of(name.substr(0, letters), IsLetter) &&
           std::ranges::all_of(name.substr(letters), IsDigit);
}

std::u16string GetClipsFolder(const std::u16string& cardRoot) {
    return JoinPath(JoinPath(cardRoot, kContents), kClips);
}

/// What was copied before stays. Other media are another clip's, and must not pass for a copy of this one.
int32_t CopyUnlessThere(const std::u16string& source, const std::u16string& target) {
    const int32_t result = HSX::File::CopyToFreeName(source, target);
    const bool isMedia = EqualsNoCase(PathUtils::GetFullFilePart(source), PathUtils::GetFilePart(source) + u".MXF");
    // An existing index or side file counts as success, whereas an existing .MXF, in upper or
    // lower case, keeps its error and ends the copy.
    return result == host::kTargetExists && !isMedia ? host::kNoError : result;
}

int32_t CopyCardClip(const std::u16string& source, const std::u16string& destination) {
    const std::u16string targetFolder = PathUtils::GetFullDirectoryPart(destination);
    std::u16string sourceRoot, targetRoot;
    // The target's folders need not exist yet, as only the names in the path are compared. If
    // either path lies outside a card structure, the index is left out.
    if (FindCanonXFCardRoot(source, sourceRoot) && FindCanonXFCardRoot(destination, targetRoot)) {
        const std::u16string clips = GetClipsFolder(targetRoot);
        FileUtils::EnsureDirectoryExists(clips);
        const std::u16string sourceIndex = GetCanonXFIndexPath(source), index = JoinPath(clips, kIndex);
        // An index that is already on the target stays, so clips copied earlier keep their
        // entries.
        const int32_t result = CopyUnlessThere(sourceIndex, index);
        if (result < 0) return result;
        // The index tells the pieces of clips that have no folder of their own.
        if (PathUtils::GetFullFilePart(GetFolder(source)) == kClips) AddToCanonXFIndex(sourceIndex, index, source);
    }
    FileUtils::EnsureDirectoryExists(targetFolder);

    std::vector<std::u16string> files;
    AppendCanonXFClipFiles(source, files);
    if (files.empty()) return host::kOperationFailed;
    for (const std::u16string& file : files) {
        // Files keep their own names; only the folder of the destination is used. The first
        // failure ends the copy, and files copied by then stay.
        const int32_t result = CopyUnlessThere(file, targetFolder + PathUtils::GetFullFilePart(file));
        if (result < 0) return result;
    }
    return host::kNoError;
}

int32_t CopyWithSidecar(const std::u16string& source, const std::u16string& destination) {
    const auto withoutExtension = [](const std::u16string& path) {
        return PathUtils::GetFullDirectoryPart(path) + PathUtils::GetFilePart(path);
    };
    const int32_t result = HSX::File::CopyToFreeName(source, destination);
    const std::u16string sidecar = FindExistingFile(withoutExtension(source), u".xmp");
    // The sidecar follows the new name: A.MXF copied to B.MXF takes A.xmp along as B.xmp. Its own
    // result does not count, so the clip's copy succeeds without it.
    if (result >= 0 && !sidecar.empty()) HSX::File::CopyToFreeName(sidecar, withoutExtension(destination) + u".xmp");
    return result;
}

} // namespace

std::u16string JoinPath(const std::u16string& folder, const std::u16string& name) {
    return FileUtils::AddTrailingSlash(folder) + name;
}

bool FindCanonXFCardRoot(const std::u16string& path, std::u16string& root) {
    // The clip's files lie in a folder of their own in CLIPS001, or in CLIPS001 itself.
    std::u16string contents = GetFolder(GetFolder(path));
    // From card/CONTENTS/CLIPS001/AB1234/x.MXF two steps up lead to CLIPS001, so one more is
    // needed. From card/CONTENTS/CLIPS001/x.MXF they lead to CONTENTS at once.
    if (PathUtils::GetFullFilePart(contents) == kClips) contents = GetFolder(contents);
    if (PathUtils::GetFullFilePart(contents) != kContents) return false;
    // Set only on success; otherwise the caller's value stays.
    root = GetFolder(contents);
    return true;
}

bool IsCanonXFCardPath(const std::u16string& path) {
    std::u16string root;
    return FindCanonXFCardRoot(path, root) && IsCanonXFCardRoot(root);
}

bool IsCanonXFCardRoot(const std::u16string& root) { return IsCanonXFContentsFolder(JoinPath(root, kContents)); }

bool IsCanonXFContentsFolder(const std::u16string& contentsFolder) {
    const std::u16string clips = JoinPath(contentsFolder, kClips);
    // A CLIPS001 without subfolders holds its clips side by side. The folder names to check are
    // then those in CONTENTS, one level higher.
    const bool isFlat = ListFolderNames(clips).empty();
    return isFlat ? HasCanonXFClipFolders(contentsFolder, true) : HasCanonXFClipFolders(clips, false);
}

bool HasCanonXFClipFolders(const std::u16string& folder, bool flat) {
    const std::u16string clips = flat ? JoinPath(folder, kClips) : folder;
    // The index lies in CLIPS001 in both layouts, and is required together with at least one
    // folder of the right form.
    return FileUtils::FileOrDirExists(JoinPath(clips, kIndex)) &&
           std::ranges::any_of(ListFolderNames(folder), [&](const std::u16string& name) {
               // Flat cards need a name such as CLIPS001, five letters and three digits; the
               // others need one such as AB1234, two letters and four digits.
               return flat ? IsLettersAndDigits(name, 5, 3) : IsLettersAndDigits(name, 2, 4);
           });
}

std::u16string GetCanonXFClipName(const std::u16string& path) {
    if (!IsCanonXFCardPath(path)) return {};
    const std::u16string name = PathUtils::GetFilePart(path);
    // A file name of up to 8 characters does not name the clip by itself, so the folder's name is
    // taken.
    return name.size() < kShortestFullName ? PathUtils::GetFilePart(GetFolder(path)) : name;
}

void AppendCanonXFClipFiles(const std::u16string& path, std::vector<std::u16string>& files) {
    constexpr const char16_t* kOrder[] = {u".MXF", u".SIF", u".CIF", u".XMP"};
    const auto getPlace = [&](const std::u16string& file) {
        const std::u16string name = PathUtils::GetFullFilePart(file);
        // What remains of the name after the stem, with its dot, as kOrder has it.
        const std::u16string extension = name.substr(PathUtils::GetFilePart(file).size());
        // An extension that is not in the list gets place 4, the end of the array, and so sorts
        // last.
        return std::ranges::find_if(kOrder, [&](const char16_t* known) { return EqualsNoCase(extension, known); }) -
               kOrder;
    };
    // Despite the method's name, earlier contents of the list are dropped.
    files.clear();
    std::vector<HSX::Directory> folders;
    HSX::Directory::ConstructDirectory(GetFolder(path)).GetContainedFileAndDirectoryPaths(files, folders);
    // In CLIPS001 itself the clips lie side by side. Their names tell whose a file is; pieces are numbered behind.
    const std::u16string name = PathUtils::GetFilePart(path);
    // AB123401 has 8 characters and is cut to AB1234, which also matches the next piece, AB123402.
    // Longer names are compared by their first 24 characters, or whole if they have fewer.
    const std::u16string clip = name.substr(0, name.size() < kShortestFullName ? kClipName : kLongClipName);
    if (PathUtils::GetFullFilePart(GetFolder(path)) == kClips)
        std::erase_if(files,
                      [&](const std::u16string& file) { return !PathUtils::GetFilePart(file).starts_with(clip); });
    // The media file comes first. Stable, so files of the same kind keep the order in which the
    // folder listed them.
    std::ranges::stable_sort(files, {}, getPlace);
}

std::u16string GetCanonXFIndexPath(const std::u16string& path) {
    std::u16string root;
    return FindCanonXFCardRoot(path, root) ? JoinPath(GetClipsFolder(root), kIndex) : std::u16string();
}

std::u16string GetCanonXFCopyDestinationPath(const host::FileCopyRequest& request) {
    constexpr int kLevels = 4; // clip, CLIPS001, CONTENTS, card
    // Sources outside a card keep the destination they were given.
    if (!IsCanonXFCardPath(request.source)) return request.destination;
    const std::u16string folder = PathUtils::GetFullDirectoryPart(request.source);
    std::u16string above = folder;
    // From E:/Card/CONTENTS/CLIPS001/AB1234/ four steps lead to E:/, so
    // Card/CONTENTS/CLIPS001/AB1234/ is added to the destination's folder. On a card that is
    // itself a drive the climb ends early at the top, as there is no folder above it.
    for (int level = 0; level < kLevels && !PathUtils::IsTopLevelFolder(above); ++level)
        above = PathUtils::GetParentFolder(above);
    return PathUtils::GetFullDirectoryPart(request.destination) + folder.substr(above.size()) +
           PathUtils::GetFullFilePart(request.source);
}

int32_t CopyClipToCardStructure(const host::FileCopyRequest& request) {
    const std::u16string source = request.source;
    // The unique name matters for single files; a card clip takes only the folder from it.
    const std::u16string destination = FileUtils::UniqueFileName(request.destination, false);
    const int32_t result =
        IsCanonXFCardPath(source) ? CopyCardClip(source, destination) : CopyWithSidecar(source, destination);
    // Negative results are errors. A stop is told apart from a failure, so that the host can tell
    // them apart too.
    if (result >= 0) return host::kNoError;
    return result == host::kStopped ? host::kCopyStopped : host::kCopyFailed;
}

} // namespace Zarquin

/*
 * Copies a clip with the files that belong to it: its segments, their sound and external files,
 * and the camera's lists. GetMembers names each file once, and CopyPlainClip works out a target
 * for each and gives up if a target coincides with a source or another target. Then it goes over
 * the members twice, first those whose target exists and then the rest, so that a conflict shows
 * before a new file is written. The caller follows progress by the durations of the segments.
 */
#include "Clips/PlainClipCopy.h"

#include "Clips/CanonXFSpanDetector.h"
#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/Paths.h"
#include "host/HostRecords.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <set>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::utility::FileUtils;

namespace {

/// A file of the clip.
struct Member {
    std::u16string mPath;
    size_t mSegment;          ///< the count of segments for what belongs to all
    bool mIsExternal = false; ///< another one names it by its place
};

// The members of a segment stay together and the lists come last, which the counting of durations
// in CopyPlainClip relies on. A path found twice keeps its first entry, so external files are
// added before GetFilePaths can name them as plain ones.
std::vector<Member> GetMembers(const ParentMediaContainer& container) {
    std::vector<Member> members;
    // The sound of most clips lies in their video file, which the segment names twice then.
    const auto add = [&](const std::u16string& path, size_t segment, bool isExternal) {
        if (std::ranges::find(members, path, &Member::mPath) == members.end())
            members.push_back({path, segment, isExternal});
    };
    const size_t segments = container.mSegments.size();
    for (size_t i = 0; i < segments; ++i) {
        const MediaSegment& segment = *container.mSegments[i];
        add(segment.mPath, i, false);
        std::error_code error;
        const auto file = segment.GetVideoFileDescriptor();
        for (const std::u16string& path : file ? file->GetExternalFiles() : std::vector<std::u16string>())
            if (std::filesystem::is_regular_file(HSX::ToSystemPath(path), error)) add(path, i, true);
        std::vector<std::u16string> paths;
        segment.GetFilePaths(paths);
        for (const std::u16string& path : paths) add(path, i, false);
    }
    // The index is one past the last segment, which marks a file that has no duration of its own.
    for (const std::u16string& path : container.mSegmentLists) add(path, segments, false);
    return members;
}

/// The same name for a member of the copy, with what was changed in the clip's name.
std::u16string RenameMember(const std::u16string& member, const std::u16string& from, const std::u16string& to) {
    std::u16string name = PathUtils::GetFilePart(member);
    const std::u16string extension = PathUtils::GetFullFilePart(member).substr(name.size());
    // Steps over the inserted text, or a new name that contains the old one would be replaced
    // without end. From A001 to A001_B, A001_01.XML becomes A001_B_01.XML. An empty old name would
    // match everywhere and is left out.
    for (size_t place = 0; !from.empty() && (place = name.find(from, place)) != name.npos; place += to.size())
        name.replace(place, from.size(), to);
    return name + extension;
}

constexpr const char16_t* kClipIndex = u"INDEX.MIF";

/// The host may have the file replaced that it names, but not one of the clip's or one that has other names.
bool MayBeReplaced(const std::u16string& path, const std::vector<Member>& members) {
    namespace fs = std::filesystem;
    const fs::path file = HSX::ToSystemPath(path);
    std::error_code error;
    // For a file that does not exist, hard_link_count fails and gives the largest value, so the
    // answer is false and the copy needs a free name.
    return !fs::is_symlink(file, error) && fs::hard_link_count(file, error) <= 1 &&
           std::ranges::none_of(members, [&](const Member& member) {
               return fs::equivalent(file, HSX::ToSystemPath(member.mPath), error);
           });
}

} // namespace

std::vector<std::u16string> GetPlainClipFiles(const ParentMediaContainer& container) {
    std::vector<std::u16string> files;
    for (const Member& member : GetMembers(container)) files.push_back(member.mPath);
    return files;
}

std::u16string GetPlainCopyDestinationPath(const host::FileCopyRequest& request,
                                           const ParentMediaContainer& container) {
    // Without lists the host's choice stands. With them only its folder is used and the file keeps
    // the source's name.
    if (container.mSegmentLists.empty()) return request.destination;
    std::u16string folder = PathUtils::GetFullDirectoryPart(request.destination);
    const std::u16string source = request.source, sourceFolder = PathUtils::GetFullDirectoryPart(source);
    // The index lies in the clip's folder, so that folder is made again: CLIPS001/A.MXF copied to
    // D/New.MXF goes to D/CLIPS001/A.MXF.
    if (PathUtils::GetFullFilePart(container.mSegmentLists.front()) == kClipIndex)
        folder += PathUtils::GetFullFilePart(FileUtils::StripTrailingSlash(sourceFolder)) + PathUtils::kPathSeparator;
    return folder + PathUtils::GetFullFilePart(source);
}

int32_t CopyPlainClip(host::CopyRecord& request, const ParentMediaContainer& container, int64_t& currentDuration,
                      int64_t& completedDuration, HSX::File::ProgressCallback progress) {
    const std::u16string source = request.source, destination = request.destination;
    const std::u16string folder = PathUtils::GetFullDirectoryPart(destination);
    std::vector<Member> members = GetMembers(container);
    // Judged before external files are dropped below, so the destination may not be one of them
    // either.
    const bool isReplaced = MayBeReplaced(destination, members);
    // A copy beside the clip finds the same ones.
    std::error_code error;
    // A folder that does not exist yet gives an error and false, which keeps the external files in
    // the copy.
    if (std::filesystem::equivalent(HSX::ToSystemPath(PathUtils::GetFullDirectoryPart(source)),
                                    HSX::ToSystemPath(folder), error))
        std::erase_if(members, &Member::mIsExternal);
    std::set<std::u16string> taken; // by the clip itself and by its copy
    for (const Member& member : members) taken.insert(member.mPath);
    std::vector<std::u16string> targets;
    for (const Member& member : members) {
        std::u16string name, place;
        // A file named by its place keeps its folder relative to the source, and its name. One
        // with no such relative folder is renamed like the others.
        if (member.mIsExternal &&
            PathUtils::GetRelativeFolder(PathUtils::ToNormalizedPath(source), member.mPath, place)) {
            FileUtils::EnsureDirectoryExists(folder + place);
            name = place + PathUtils::GetFullFilePart(member.mPath);
        } else {
            name = RenameMember(member.mPath, PathUtils::GetFilePart(source), PathUtils::GetFilePart(destination));
        }
        targets.push_back(member.mPath == source ? destination : folder + name);
        // The set began with the sources, so this fails for a target that is a file of the clip as
        // well as for two equal targets.
        if (taken.insert(targets.back()).second) continue;
        errno = EEXIST;
        return host::kCopyFailed;
    }
    if (!container.mSegmentLists.empty()) FileUtils::EnsureDirectoryExists(folder);

    const auto copy = [&](size_t i) {
        // Only the file that the host named may be overwritten, and only if MayBeReplaced agreed;
        // other targets need a free name.
        const auto copyFile =
            isReplaced && targets[i] == destination ? HSX::File::CopyWithProgress : HSX::File::CopyToFreeName;
        const int32_t result = copyFile(members[i].mPath, targets[i], progress, &request);
        const bool isIndex = PathUtils::GetFullFilePart(members[i].mPath) == kClipIndex;
        // Clips share an index, so one that exists already gets this clip added and is not treated
        // as a conflict.
        return isIndex && result == host::kTargetExists ? AddToCanonXFIndex(members[i].mPath, targets[i], source)
                                                        : result;
    };
    const auto answer = [](int32_t result) {
        return result == host::kStopped ? host::kCopyStopped : host::kCopyFailed;
    };
    // Before anything is written: what is there must be from an earlier copy.
    std::vector<bool> isThere(members.size());
    currentDuration = completedDuration = 0;
    for (size_t i = 0; i < members.size(); ++i) {
        // The destination to be replaced does not count as there, since the second pass overwrites
        // it.
        isThere[i] = !(isReplaced && targets[i] == destination) && FileUtils::FileOrDirExists(targets[i]);
        if (const int32_t result = isThere[i] ? copy(i) : host::kNoError; result < 0) return answer(result);
    }
    for (size_t i = 0; i < members.size(); ++i) {
        // Both values move on at the first member of a segment. With segments of 100 and 50 they
        // are 0 and 100, then 100 and 50, and for the lists 150 and 0. Members done in the first
        // pass count too.
        if (i == 0 || members[i].mSegment != members[i - 1].mSegment) {
            completedDuration += currentDuration;
            const bool isPiece = members[i].mSegment < container.mSegments.size();
            currentDuration = isPiece ? container.GetLength(*container.mSegments[members[i].mSegment]) : 0;
        }
        if (const int32_t result = isThere[i] ? host::kNoError : copy(i); result < 0) return answer(result);
    }
    return host::kNoError;
}

} // namespace Zarquin

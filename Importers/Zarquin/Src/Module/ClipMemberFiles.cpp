#include "Clips/CanonXFCardFiles.h"
#include "Clips/ExistingFile.h"
#include "Clips/P2CardStructure.h"
#include "Clips/P2ClipCopy.h"
#include "Clips/ParentMediaContainer.h"
#include "FileModel/MXFSupport.h"
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "HostSuiteCache.h"
#include "Module/Zarquin.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Guid.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <set>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::string::UTF16ToUTF8String;
using zelcore::utility::FileUtils;

namespace {

void GuidToText(const zelcore::utility::Guid& guid, char (&text)[37]) {
    text[guid.AsUTF8String().copy(text, sizeof(text) - 1)] = 0;
}

bool GetModificationTime(const std::u16string& path, uint64_t& time) {
    return HSX::File::GetLastModificationTime(path, time) >= 0;
}

/// Where the names of the file's sidecars start, which may lie in another folder of a card.
std::u16string FindSidecarStart(const std::u16string& path) {
    const std::u16string folder = PathUtils::GetFullDirectoryPart(path), name = PathUtils::GetFilePart(path);
    const std::u16string folderName = PathUtils::GetFullFilePart(FileUtils::StripTrailingSlash(folder));
    const std::u16string parent = PathUtils::GetParentFolder(folder);
    constexpr std::u16string_view kProxyEnding = u"S01";
    if (folderName == u"Sub" && name.ends_with(kProxyEnding)) {
        const std::u16string mainClip = parent + u"Clip/" + name.substr(0, name.size() - kProxyEnding.size());
        if (!FindExistingFile(mainClip, u".mxf").empty()) return mainClip;
    }
    if (folderName == u"VIDEO" && FileUtils::DirectoryExists(parent + u"CLIP")) return parent + u"CLIP/" + name;
    return IsCanonXFCardPath(path) ? folder + folderName : folder + name;
}

/// The sound of most clips lies in their video file, which the segment names twice then.
std::vector<std::u16string> GetMembers(const MediaSegment& segment) {
    std::vector<std::u16string> paths, members;
    segment.GetFilePaths(paths);
    std::ranges::copy_if(paths, std::back_inserter(members),
                         [&](const std::u16string& path) { return std::ranges::find(members, path) == members.end(); });
    return members;
}

/// A file of a clip that lies on no card.
struct Member {
    std::u16string mPath;
    size_t mSegment; ///< the count of segments for what belongs to all
};

std::vector<Member> GetMembers(const ParentMediaContainer& container) {
    std::vector<Member> members;
    const size_t segments = container.mSegments.size();
    for (size_t i = 0; i < segments; ++i)
        for (const std::u16string& path : GetMembers(*container.mSegments[i])) members.push_back({path, i});
    for (const std::u16string& path : container.mSegmentLists) members.push_back({path, segments});
    return members;
}

/// The same name for a member of the copy, with what was changed in the clip's name.
std::u16string RenameMember(const std::u16string& member, const std::u16string& from, const std::u16string& to) {
    std::u16string name = PathUtils::GetFilePart(member);
    const std::u16string extension = PathUtils::GetFullFilePart(member).substr(name.size());
    for (size_t place = 0; !from.empty() && (place = name.find(from, place)) != name.npos; place += to.size())
        name.replace(place, from.size(), to);
    return name + extension;
}

constexpr const char16_t* kClipIndex = u"INDEX.MIF";

/// The pieces of a split recording keep their names, by which the camera's list knows them. A clip index lists what
/// lies in a folder of a certain name.
std::u16string GetDestination(const host::FileCopyRequest& request, const ParentMediaContainer& container) {
    if (container.mSegmentLists.empty()) return request.destination;
    std::u16string folder = PathUtils::GetFullDirectoryPart(request.destination);
    const std::u16string source = request.source, sourceFolder = PathUtils::GetFullDirectoryPart(source);
    if (PathUtils::GetFullFilePart(container.mSegmentLists.front()) == kClipIndex)
        folder += PathUtils::GetFullFilePart(FileUtils::StripTrailingSlash(sourceFolder)) + PathUtils::kPathSeparator;
    return folder + PathUtils::GetFullFilePart(source);
}

/// The host may have the file replaced that it names, but not one of the clip's or one that has other names.
bool MayBeReplaced(const std::u16string& path, const std::vector<Member>& members) {
    namespace fs = std::filesystem;
    const fs::path file = HSX::ToSystemPath(path);
    std::error_code error;
    return !fs::is_symlink(file, error) && fs::hard_link_count(file, error) <= 1 &&
           std::ranges::none_of(members, [&](const Member& member) {
               return fs::equivalent(file, HSX::ToSystemPath(member.mPath), error);
           });
}

/// Copies a clip that lies on no card; the arguments and the answer are those of `CopyP2Clip`.
int32_t CopyMembers(host::CopyRecord& request, const ParentMediaContainer& container, int64_t& currentDuration,
                    int64_t& completedDuration, HSX::File::ProgressCallback progress) {
    const std::u16string source = request.source, destination = request.destination;
    const std::u16string folder = PathUtils::GetFullDirectoryPart(destination);
    const std::vector<Member> members = GetMembers(container);
    std::set<std::u16string> taken; // by the clip itself and by its copy
    for (const Member& member : members) taken.insert(member.mPath);
    std::vector<std::u16string> targets;
    for (const Member& member : members) {
        const std::u16string name =
            RenameMember(member.mPath, PathUtils::GetFilePart(source), PathUtils::GetFilePart(destination));
        targets.push_back(member.mPath == source ? destination : folder + name);
        if (!taken.insert(targets.back()).second) return host::kCopyFailed;
    }
    if (!container.mSegmentLists.empty()) FileUtils::EnsureDirectoryExists(folder);

    const bool isReplaced = MayBeReplaced(destination, members);
    const auto copy = [&](size_t i) {
        const auto copyFile =
            isReplaced && targets[i] == destination ? HSX::File::CopyWithProgress : HSX::File::CopyToFreeName;
        return copyFile(members[i].mPath, targets[i], progress, &request);
    };
    const auto answer = [](int32_t result) {
        return result == host::kStopped ? host::kCopyStopped : host::kCopyFailed;
    };
    // Before anything is written: what is there must be from an earlier copy.
    std::vector<bool> isThere(members.size());
    currentDuration = completedDuration = 0;
    for (size_t i = 0; i < members.size(); ++i) {
        isThere[i] = !(isReplaced && targets[i] == destination) && FileUtils::FileOrDirExists(targets[i]);
        if (const int32_t result = isThere[i] ? copy(i) : host::kNoError; result < 0) return answer(result);
    }
    for (size_t i = 0; i < members.size(); ++i) {
        if (i == 0 || members[i].mSegment != members[i - 1].mSegment) {
            completedDuration += currentDuration;
            const bool isPiece = members[i].mSegment < container.mSegments.size();
            currentDuration = isPiece ? container.GetLength(*container.mSegments[members[i].mSegment]) : 0;
        }
        if (const int32_t result = isThere[i] ? host::kNoError : copy(i); result < 0) return answer(result);
    }
    return host::kNoError;
}

/// Whether the clip opens from its copy, with all pieces.
bool IsWhole(const std::u16string& copy, const ParentMediaContainer& original) {
    ParentMediaContainer container;
    return FileUtils::FileOrDirExists(copy) &&
           (original.mSegments.size() < 2 || container.BuildSegments(copy) >= original.mSegments.size());
}

} // namespace

int32_t Zarquin::OnQueryContentState(host::ContentStateRecord& record) {
    std::u16string path = record.path;
    StripLongPathPrefix(path);
    zelcore::utility::HashValueMixerState state;
    const auto feed = [&](uint64_t number) { zelcore::utility::UpdateHashState(state, &number, sizeof(number)); };
    zelcore::utility::UpdateHashState(state, "Zarquin", 7);
    uint64_t time = 0, size = 0;
    if (!GetModificationTime(path, time)) return host::kUnsupported;
    feed(time);
    if (FileUtils::GetFileSize(path, size)) feed(size);

    const std::u16string start = FindSidecarStart(path);
    for (const char16_t* ending : {u".xmp", u".mxf.xmp", u"m01.xmp"}) {
        if (!GetModificationTime(FindExistingFile(start, ending), time)) continue;
        feed(time);
        break;
    }
    GuidToText(zelcore::utility::GetHashResult(state), record.identifier);
    return host::kNoError;
}

int32_t Zarquin::OnQueryInputFileList(host::InputFileListRecord& record) {
    const auto* strings = GetHostSuite<host::StringSuite>();
    const host::HostString hostPath = record.path;
    uint32_t length = 0;
    if (!strings || strings->ToUTF16(&hostPath, nullptr, &length) < 0 || length == 0) return host::kNoError;
    std::u16string path(length + 1, 0);
    strings->ToUTF16(&hostPath, path.data(), &length);
    path.resize(length);

    int32_t result = host::kNoError;
    std::vector<std::u16string> files;
    const auto container = GetPlaybackState().mContainer;
    if (IsP2CardPath(path)) {
        result = GetP2ClipFileList(*container, files);
    } else if (IsCanonXFCardPath(path)) {
        AppendCanonXFClipFiles(path, files);
        const std::u16string index = GetCanonXFIndexPath(path);
        if (std::ranges::find(files, index) == files.end()) files.push_back(index);
    } else {
        for (const Member& member : GetMembers(*container)) files.push_back(member.mPath);
        if (files.empty()) files.push_back(path);
    }
    ZEL_TRACE("Zarquin", 6, "Input file list contains " << files.size() << " files: ");
    for (const std::u16string& file : files) ZEL_TRACE("Zarquin", 6, "Input file: " << UTF16ToUTF8String(file));

    const auto count = static_cast<int32_t>(files.size());
    if (record.count == 0) {
        record.count = count;
        return host::kNoError;
    }
    if (record.count != count)
        zelcore::debug::ReportFailedCondition(
            "Importers/Zarquin/Src/Zarquin", __LINE__, "Zarquin::Zarquin::OnQueryInputFileList",
            "inQueryInputFileListRec->outNumFilePaths == static_cast<ksSDK_int32>(relatedFilePaths.size())",
            "Mismatch between the number of files in the input file list!");
    for (int32_t i = 0; i < std::min<int32_t>(record.count, count); ++i)
        result = strings->FromUTF16(files[i].c_str(), &record.paths[i]);
    return result;
}

int32_t Zarquin::OnQueryDestinationPath(host::DestinationPathRecord& record) {
    const std::u16string path = IsP2CardPath(record.source) ? MakeP2VideoPath(record)
                                : IsCanonXFCardPath(record.source)
                                    ? GetCanonXFCopyDestinationPath(record)
                                    : GetDestination(record, *GetPlaybackState().mContainer);
    const size_t size = (path.size() + 1) * sizeof(char16_t);
    auto* const text = static_cast<char16_t*>(mStdParms->suites->memory->Allocate(size));
    if (!text) return host::kOutOfMemory;
    std::copy_n(path.c_str(), path.size() + 1, text);
    record.path = text;
    return host::kNoError;
}

int32_t Zarquin::OnCopyFile(host::CopyRecord& record) {
    const auto reportProgress = [](float fraction, void* context) {
        auto& request = *static_cast<host::CopyRecord*>(context);
        return static_cast<Zarquin*>(request.instance)->ReportCopyProgress(fraction, request);
    };
    const std::u16string source = record.source;
    const auto container = GetPlaybackState().mContainer;
    const auto copy = IsP2CardPath(source) ? CopyP2Clip : CopyMembers;
    const int32_t result = IsCanonXFCardPath(source)
                               ? CopyClipToCardStructure(record)
                               : copy(record, *container, mCopyFramesCurrent, mCopyFramesDone, reportProgress);
    return result == host::kNoError && !IsWhole(record.destination, *container) ? host::kCopyFailed : result;
}

bool Zarquin::ReportCopyProgress(float fraction, host::CopyRecord& record) const {
    constexpr int32_t kMaximum = 1000;
    const auto container = GetPlaybackState().mContainer;
    int64_t total = 0;
    for (const auto& segment : container->mSegments) total += container->GetLength(*segment);
    const float done = static_cast<float>(mCopyFramesDone) + static_cast<float>(mCopyFramesCurrent) * fraction;
    // A clip that was never described has no length.
    const float part = total > 0 ? done / static_cast<float>(total) : fraction;
    return record.progress && record.progress(static_cast<int32_t>(part * kMaximum), kMaximum, record.hostData) != 0;
}

} // namespace Zarquin

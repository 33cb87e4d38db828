/*
 * Tells the host which files make up a clip, whether they have changed and where a copy belongs,
 * and makes that copy. Listing, destination and copying each choose between P2 card, Canon XF card
 * and plain files by the path, so the three must agree on the kind of a clip. The pieces come from
 * the container of the playback state, and the two counters of copied frames link the copy
 * functions with the progress report.
 */
#include "Clips/CanonXFCardFiles.h"
#include "Clips/ExistingFile.h"
#include "Clips/P2CardStructure.h"
#include "Clips/P2ClipCopy.h"
#include "Clips/ParentMediaContainer.h"
#include "Clips/PlainClipCopy.h"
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
#include <cerrno>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::string::UTF16ToUTF8String;
using zelcore::utility::FileUtils;

namespace {

void GuidToText(const zelcore::utility::Guid& guid, char (&text)[37]) {
    // At most 36 characters are copied, and copy() returns their number, so the closing zero falls
    // within the 37 even when the text is cut.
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
        // For example, Sub/A001S01 leads to Clip/A001 beside it, provided that A001.mxf is there.
        // If not, the rules below decide.
        const std::u16string mainClip = parent + u"Clip/" + name.substr(0, name.size() - kProxyEnding.size());
        if (!FindExistingFile(mainClip, u".mxf").empty()) return mainClip;
    }
    if (folderName == u"VIDEO" && FileUtils::DirectoryExists(parent + u"CLIP")) return parent + u"CLIP/" + name;
    // On a Canon card the sidecar has the name of the clip's folder, if the clip has one.
    return folderName != u"CLIPS001" && IsCanonXFCardPath(path) ? folder + folderName : folder + name;
}

/// Whether the clip opens from its copy, with all pieces.
bool IsWhole(const std::u16string& copy, const ParentMediaContainer& original) {
    ParentMediaContainer container;
    // For a clip of one piece it is enough that the copy exists. With more, the pieces are built
    // anew from the copy and must be at least as many as in the original.
    return FileUtils::FileOrDirExists(copy) &&
           (original.mSegments.size() < 2 || container.BuildSegments(copy) >= original.mSegments.size());
}

} // namespace

// The identifier is a hash over a fixed text, the time and size of the file and the time of one
// sidecar, so it changes when metadata is written beside an untouched clip. The order of these
// parts belongs to the result: feeding them differently gives unchanged clips new identifiers.
int32_t Zarquin::OnQueryContentState(host::ContentStateRecord& record) {
    std::u16string path = record.path;
    StripLongPathPrefix(path);
    zelcore::utility::HashValueMixerState state;
    const auto feed = [&](uint64_t number) { zelcore::utility::UpdateHashState(state, &number, sizeof(number)); };
    zelcore::utility::UpdateHashState(state, "Zarquin", 7);
    uint64_t time = 0, size = 0;
    if (!GetModificationTime(path, time)) return host::kUnsupported;
    feed(time);
    // A size that cannot be read is left out, while a missing time above ends the request.
    if (FileUtils::GetFileSize(path, size)) feed(size);

    const std::u16string start = FindSidecarStart(path);
    // The first ending whose file has a readable time wins. With both .xmp and .mxf.xmp present, a
    // change to the second does not show.
    for (const char16_t* ending : {u".xmp", u".mxf.xmp", u"m01.xmp"}) {
        if (!GetModificationTime(FindExistingFile(start, ending), time)) continue;
        feed(time);
        break;
    }
    GuidToText(zelcore::utility::GetHashResult(state), record.identifier);
    return host::kNoError;
}

// The host asks twice: with a count of 0 it learns how many files there are, then it comes with
// room for that many paths. The list is built anew each time, so the two counts can differ.
int32_t Zarquin::OnQueryInputFileList(host::InputFileListRecord& record) {
    const auto* strings = GetHostSuite<host::StringSuite>();
    const host::HostString hostPath = record.path;
    uint32_t length = 0;
    // This call passes no buffer and only asks for the length. Without a path the record stays as
    // it is, and that is no error.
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
        // The index may already be among the clip's files, and a second entry would make the count
        // too high.
        if (std::ranges::find(files, index) == files.end()) files.push_back(index);
    } else {
        files = GetPlainClipFiles(*container);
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
    // The smaller count keeps the loop inside both lists: with room for 3 and 5 files found, 3 are
    // written.
    for (int32_t i = 0; i < std::min<int32_t>(record.count, count); ++i)
        result = strings->FromUTF16(files[i].c_str(), &record.paths[i]);
    return result;
}

int32_t Zarquin::OnQueryDestinationPath(host::DestinationPathRecord& record) {
    const std::u16string path = IsP2CardPath(record.source) ? MakeP2VideoPath(record)
                                : IsCanonXFCardPath(record.source)
                                    ? GetCanonXFCopyDestinationPath(record)
                                    : GetPlainCopyDestinationPath(record, *GetPlaybackState().mContainer);
    // Counts bytes and includes the closing zero: a path of 10 characters takes 22.
    const size_t size = (path.size() + 1) * sizeof(char16_t);
    auto* const text = static_cast<char16_t*>(mStdParms->suites->memory->Allocate(size));
    if (!text) return host::kOutOfMemory;
    std::copy_n(path.c_str(), path.size() + 1, text);
    // The host receives the text in memory from its own suite; nothing here releases it.
    record.path = text;
    return host::kNoError;
}

int32_t Zarquin::OnCopyFile(host::CopyRecord& record) {
    // The lambda captures nothing. The record comes back as the context, and its instance leads to
    // the importer that holds the frame counters.
    const auto reportProgress = [](float fraction, void* context) {
        auto& request = *static_cast<host::CopyRecord*>(context);
        return static_cast<Zarquin*>(request.instance)->ReportCopyProgress(fraction, request);
    };
    const std::u16string source = record.source;
    const auto container = GetPlaybackState().mContainer;
    const auto copy = IsP2CardPath(source) ? CopyP2Clip : CopyPlainClip;
    const int32_t result = IsCanonXFCardPath(source)
                               ? CopyClipToCardStructure(record)
                               : copy(record, *container, mCopyFramesCurrent, mCopyFramesDone, reportProgress);
    // Success is believed only after a look at the copy; a failure is passed on as it came.
    if (result != host::kNoError || IsWhole(record.destination, *container)) return result;
    errno = 0; // the system refused nothing
    return host::kCopyFailed;
}

bool Zarquin::ReportCopyProgress(float fraction, host::CopyRecord& record) const {
    constexpr int32_t kMaximum = 1000;
    const auto container = GetPlaybackState().mContainer;
    int64_t total = 0;
    for (const auto& segment : container->mSegments) total += container->GetLength(*segment);
    // Pieces of 100 and 300 frames, the first done and the second half copied, give 100 + 150 of
    // 400, which is reported as 625 of 1000.
    const float done = static_cast<float>(mCopyFramesDone) + static_cast<float>(mCopyFramesCurrent) * fraction;
    // A clip that was never described has no length.
    const float part = total > 0 ? done / static_cast<float>(total) : fraction;
    // True when the host's callback answers with something other than 0. Without a callback it is
    // false.
    return record.progress && record.progress(static_cast<int32_t>(part * kMaximum), kMaximum, record.hostData) != 0;
}

} // namespace Zarquin

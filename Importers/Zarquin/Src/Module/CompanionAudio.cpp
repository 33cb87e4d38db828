#include "Clips/ExistingFile.h"
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "HSX/ReadWatch.h"
#include "HSX/WholeFile.h"
#include "HostSuiteCache.h"
#include "Module/AudioAssociationFile.h"
#include "Module/Zarquin.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Guid.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <stdexcept>
#include <tuple>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::utility::FileUtils;
using Paths = std::vector<std::u16string>;

namespace {

constexpr uint32_t kPathCapacity = 4096;
constexpr uint32_t kLargestAssociationFile = 16 * 1024 * 1024;

/** The part of a picture file's name that the sound files of its clip have as well: all before "V01" and the like, or
 *  the identifier behind the last "_" or, after two characters more, behind the last ".". */
std::u16string_view GetSharedName(std::u16string_view title) {
    const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
    const size_t length = title.size();
    if (length > 3 && (title[length - 3] == u'V' || title[length - 3] == u'A') && isDigit(title[length - 2]) &&
        isDigit(title[length - 1]))
        return title.substr(0, length - 3);
    const size_t mark = title.find_last_of(u"._");
    if (mark == std::u16string_view::npos) return {};
    constexpr size_t kTrackLetters = 3;
    return title.substr(title[mark] == u'_' ? mark : std::min(mark + kTrackLetters, length));
}

/// The files beside a picture file that may hold its sound.
Paths ListFilesBeside(const std::u16string& videoPath) {
    constexpr size_t kShortestTelling = 8;
    Paths files;
    HSX::Directory::ConstructDirectory(PathUtils::GetFullDirectoryPart(videoPath))
        .GetContainedFilePaths({u"mxf"}, files);
    const std::u16string title = PathUtils::GetFilePart(videoPath);
    const std::u16string_view shared = GetSharedName(title);
    if (shared.size() >= kShortestTelling)
        std::erase_if(files, [&](const std::u16string& path) { return path.find(shared) == std::u16string::npos; });
    return files;
}

/// "0001AB00.MXF", "0001AB01.MXF" and so on, in the card's folder for sound.
Paths ListNumberedFiles(const std::u16string& videoPath) {
    Paths files;
    const std::u16string videoFolder = PathUtils::GetFullDirectoryPart(videoPath);
    if (PathUtils::IsTopLevelFolder(videoFolder)) return files;
    std::u16string folder = PathUtils::CombinePaths(PathUtils::GetParentFolder(videoFolder), u"AUDIO");
    if (!FileUtils::DirectoryExists(folder)) folder = videoFolder;
    const std::u16string title = PathUtils::GetFilePart(videoPath);
    const std::u16string extension = PathUtils::GetFullFilePart(videoPath).substr(title.size());
    for (char16_t i = 0; i < 100; ++i) {
        const std::u16string number = {char16_t(u'0' + i / 10), char16_t(u'0' + i % 10)};
        std::u16string file = FindExistingFile(FileUtils::AddTrailingSlash(folder) + title + number, extension);
        if (file.empty()) break;
        files.push_back(std::move(file));
    }
    return files;
}

/// The UIDs of the packages that a clip takes its tracks from and that the file itself does not hold.
Paths GetForeignPackages(const Structural::Preface& preface) {
    Paths packages = GetSourceClipPackageUIDs(&preface);
    std::erase(packages, GetLinkedPackageName(GetEssenceContainerData(0, &preface)));
    return packages;
}

bool HasSameFormat(const TrackAudioInfo& a, const TrackAudioInfo& b) {
    const auto format = [](const TrackAudioInfo& info) {
        return std::tie(info.mSampleRate, info.mBitsPerSample, info.mSampleType, info.mDurationInSamples);
    };
    return format(a) == format(b);
}

/** The file in which the host keeps the companions of a picture file. */
class StoredAssociation {
public:
    StoredAssociation(const MediaFileDescriptor& videoFile, bool isSplitClip)
        : mVideoPath(videoFile.mFilePath), mIdentity(videoFile.GetFileGUID().AsUTF8String()), mKey(u"AssociatedFiles") {
        if (isSplitClip) mKey += PathUtils::GetFilePart(mVideoPath);
    }

    /// False when nothing is known, or when none of the files is there any more.
    bool Load(Paths& files) const {
        const auto* suite = GetMediaAcceleratorSuite();
        char16_t path[kPathCapacity];
        if (!suite ||
            suite->FindMediaAccelerator(kPathCapacity, path, mIdentity.c_str(), mIdentity.c_str(), mKey.c_str()) < 0)
            return false;
        std::vector<uint8_t> bytes;
        Paths relativePaths;
        const HSX::ReadWatch::Pause pause; // a search finds the same
        if (HSX::ReadWholeFile(path, kLargestAssociationFile, bytes) < 0) return false;
        if (ReadAudioAssociationFile(bytes, relativePaths) &&
            KeepExistingAudioFiles(relativePaths, PathUtils::GetFullDirectoryPart(mVideoPath), files))
            return true;
        FileUtils::RemoveFile(path);
        return false;
    }

    void Save(const Paths& relativePaths) const {
        const auto* suite = GetMediaAcceleratorSuite();
        char16_t folder[kPathCapacity];
        if (!suite || suite->GetMediaAcceleratorFolder(mVideoPath.c_str(), kPathCapacity, folder) < 0) return;
        const std::u16string path = FileUtils::AddTrailingSlash(folder) + HSX::FromSystemPath(mIdentity) + u".mxfassoc";
        const std::vector<uint8_t> bytes = WriteAudioAssociationFile(relativePaths);
        if (HSX::WriteWholeFile(path, bytes.data(), bytes.size()) < 0) return;
        if (suite->RegisterMediaAccelerator(mIdentity.c_str(), mIdentity.c_str(), path.c_str(), mKey.c_str(),
                                            mVideoPath.c_str()) < 0)
            FileUtils::RemoveFile(path);
    }

private:
    const std::u16string mVideoPath;
    const std::string mIdentity;
    std::u16string mKey;
};

/// The text that the host hands over with a clip. It keeps the settings of raw clips in the same place.
std::optional<std::u16string> GetHostText(const host::FileInformationRecord& record,
                                          const host::StandardParameters& parameters) {
    if (!record.privateData) return std::nullopt;
    std::u16string text(parameters.suites->memory->SizeOf(record.privateData) / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), record.privateData, text.size() * sizeof(char16_t));
    text.resize(std::min(text.find(u'\0'), text.size()));
    // The small number at the start of settings looks like a text of one character.
    return text.size() == 1 ? std::nullopt : std::optional(text);
}

} // namespace

std::vector<std::u16string> Zarquin::ReadHostAudioAssociation(const host::FileInformationRecord& record,
                                                              const MediaSegment& segment) {
    const auto text = GetHostText(record, *mStdParms);
    Paths paths;
    if (!text || text->empty()) return paths;
    const std::u16string folder = PathUtils::GetFullDirectoryPart(segment.mPath);
    try {
        for (const std::u16string& name : ParseAudioFileAssociation(*text).mAudioFileNames)
            paths.push_back(FileUtils::AddTrailingSlash(folder) + name);
    } catch (const std::runtime_error&) {
        // No association: the files are searched for.
    }
    return paths;
}

void Zarquin::FindCompanionAudioFiles(const std::shared_ptr<MediaSegment>& segment, const VideoTiming& timing,
                                      const host::FileInformationRecord& record) {
    const auto videoFile = segment->GetVideoFileDescriptor();
    if (!videoFile) return;
    if (!videoFile->mExternalAudioPaths->empty()) return AddExternalAudioSources(segment);
    const auto essence = mContainer->mEssenceDescriptor.Get();
    const uint32_t place = essence ? essence->mOpAtomKind : EssenceDescriptor::kCompanionsInSameFolder;
    const auto preface = videoFile->GetPreface();
    if (place == EssenceDescriptor::kNoCompanions || !segment->mAudioFiles->empty() || !preface) return;
    Paths packages = GetForeignPackages(*preface);
    bool areKnownByPackage = !packages.empty();
    if (!areKnownByPackage && place != EssenceDescriptor::kCompanionsOnP2Card) return;

    const StoredAssociation association(*videoFile, mContainer->mSegments.size() > 1);
    Paths candidates;
    const bool isStored = !GetHostText(record, *mStdParms) && association.Load(candidates);
    if (!isStored) candidates = ReadHostAudioAssociation(record, *segment);
    const bool areNamedByHost = !isStored && !candidates.empty();
    if (!isStored && candidates.empty())
        candidates = place == EssenceDescriptor::kCompanionsOnP2Card ? ListNumberedFiles(segment->mPath)
                                                                     : ListFilesBeside(segment->mPath);

    // The opened file may itself be one of the sound files.
    const bool isSoundAlone = !record.hasVideo && place == EssenceDescriptor::kCompanionsInSameFolder;
    Paths accepted;
    std::vector<std::shared_ptr<MediaFileDescriptor>> files;
    std::shared_ptr<const TrackAudioInfo> last;
    bool isAnyUnread = false;                                  // it may be the one that is missing in the end
    std::optional<HSX::ReadWatch::Pause> pause(std::in_place); // most candidates are none of this clip's
    for (const std::u16string& path : candidates) {
        const bool isOpenedFile = EqualsNoCase(path, segment->mPath);
        if (isOpenedFile && !isSoundAlone) continue;
        if (isOpenedFile && areNamedByHost) areKnownByPackage = false;
        if (areKnownByPackage && packages.empty() && !isSoundAlone) break;
        const auto file = std::make_shared<MediaFileDescriptor>(path, segment->mStart);
        const bool needsPackage = areKnownByPackage && !isOpenedFile;
        const HSX::ReadWatch reads;
        Paths remaining = packages;
        bool isCompanion = false;
        try {
            isCompanion = DescribeCompanion(file, videoFile, timing, needsPackage ? &remaining : nullptr);
        } catch (const MSDK::Pro::Exceptions::IOError&) {
            if (!reads.HasSeenFailure()) throw;
        }
        if (reads.HasSeenFailure()) {
            isAnyUnread = true;
            continue;
        }
        packages = std::move(remaining);
        if (!isCompanion) continue;
        const auto info = file->mTrackAudioInfo.Get();
        std::u16string folder;
        if ((last && !HasSameFormat(*info, *last)) ||
            !PathUtils::GetRelativeFolder(PathUtils::ToNormalizedPath(segment->mPath),
                                          PathUtils::ToNormalizedPath(path), folder))
            continue;
        last = info;
        accepted.push_back(folder + PathUtils::GetFullFilePart(path));
        files.push_back(file);
    }
    pause.reset();
    if (isAnyUnread && !(areKnownByPackage && packages.empty())) return HSX::ReadWatch::NoteFailure();
    for (const auto& file : files) segment->AddAudioFile(file);
    if (!isStored) association.Save(accepted);
}

bool Zarquin::DescribeCompanion(const std::shared_ptr<MediaFileDescriptor>& file,
                                const std::shared_ptr<MediaFileDescriptor>& videoFile, const VideoTiming& timing,
                                std::vector<std::u16string>* packages) {
    if (!file->OpenFile(false)) return false;
    if (packages) {
        const auto preface = file->GetPreface();
        if (std::erase(*packages, GetLinkedPackageName(GetEssenceContainerData(0, preface.get()))) == 0) return false;
    }
    TrackAudioInfo info;
    const auto essence = mContainer->mEssenceDescriptor.Get();
    const int32_t result = GetAudioSourceInfo(file, essence, info, nullptr, timing, videoFile);
    file->SetTrackAudioInfo(info);
    // A file without sound is no companion, though it can be described.
    return result == host::kNoError && info.mNumChannels > 0;
}

} // namespace Zarquin

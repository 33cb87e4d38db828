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
#include "Module/CompanionCandidates.h"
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

constexpr char16_t kExtension[] = u".mxfassoc";
constexpr uint32_t kPathCapacity = 4096;
constexpr uint32_t kLargestAssociationFile = 16 * 1024 * 1024;

/// Whether two files can be heard as one. Where no package tells that they belong together, their length must.
bool FitTogether(const TrackAudioInfo& a, const TrackAudioInfo& b, bool areOfOneClip) {
    const auto format = [](const TrackAudioInfo& info) {
        return std::tie(info.mSampleRate, info.mBitsPerSample, info.mSampleType);
    };
    return format(a) == format(b) && (areOfOneClip || a.mDurationInSamples == b.mDurationInSamples);
}

/** The file in which the host keeps the companions of a picture file. */
class StoredAssociation {
public:
    StoredAssociation(const MediaFileDescriptor& videoFile, bool isSplitClip)
        : mVideoPath(videoFile.mFilePath), mIdentity(videoFile.GetFileGUID().AsUTF8String()), mKey(u"AssociatedFiles") {
        if (isSplitClip) mKey += PathUtils::GetFilePart(mVideoPath);
    }

    /// False when nothing is known, or when none of the files is there any more. `searchedFiles`: see the file's
    /// header.
    bool Load(Paths& files, std::u16string& searchedFiles) const {
        const auto* suite = GetMediaAcceleratorSuite();
        char16_t path[kPathCapacity];
        if (!suite ||
            suite->FindMediaAccelerator(kPathCapacity, path, mIdentity.c_str(), mIdentity.c_str(), mKey.c_str()) < 0)
            return false;
        std::vector<uint8_t> bytes;
        Paths relativePaths;
        const HSX::ReadWatch::Pause pause; // a search finds the same
        if (HSX::ReadWholeFile(path, kLargestAssociationFile, bytes) < 0) return false;
        if (ReadAudioAssociationFile(bytes, relativePaths, &searchedFiles) &&
            KeepExistingAudioFiles(relativePaths, PathUtils::GetFullDirectoryPart(mVideoPath), files))
            return true;
        // Who can write into the host's folder may have registered any file.
        if (std::u16string_view(path).ends_with(kExtension)) FileUtils::RemoveFile(path);
        return false;
    }

    void Save(const Paths& relativePaths, const std::u16string& searchedFiles) const {
        const auto* suite = GetMediaAcceleratorSuite();
        char16_t folder[kPathCapacity];
        if (!suite || suite->GetMediaAcceleratorFolder(mVideoPath.c_str(), kPathCapacity, folder) < 0) return;
        const std::u16string path = FileUtils::AddTrailingSlash(folder) + HSX::FromSystemPath(mIdentity) + kExtension;
        const std::vector<uint8_t> bytes = WriteAudioAssociationFile(relativePaths, searchedFiles);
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

/** Finds out which files hold the sound of one clip. Packages tell it where the picture file names any, else the files
 *  are taken as they come. */
class Zarquin::CompanionSearch {
public:
    /// `isSoundAlone`: the opened file is itself one of them.
    CompanionSearch(Zarquin& clip, const std::shared_ptr<MediaSegment>& segment, const VideoTiming& timing,
                    const Structural::Preface& preface, bool isSoundAlone)
        : mClip(clip),
          mSegment(segment),
          mVideoFile(segment->GetVideoFileDescriptor()),
          mTiming(timing),
          mPackages(GetSourceClipPackageUIDs(&preface)),
          mMissing(mPackages),
          mIsOpenedFileMissing(isSoundAlone) {
        std::erase(mMissing, GetLinkedPackageName(GetEssenceContainerData(0, &preface)));
        std::erase(mMissing, MSDK::Pro::Types::UMID32().toString()); // a track that comes from nowhere
        mHasPackages = !mMissing.empty();
    }

    bool HasPackages() const { return mHasPackages; }
    /// Nothing is missing. Without packages nobody knows.
    bool IsComplete() const { return mHasPackages && mMissing.empty() && !mIsOpenedFileMissing; }
    void Examine(const Paths& files, bool areNamedByHost = false);
    /// Hands the clip its sound, in the order of its tracks, and tells the paths as seen from its folder.
    Paths Finish();
    /// A file that could not be read may be the one that is missing.
    bool MayHaveMissed() const { return mIsAnyUnread && !IsComplete(); }

private:
    struct Companion {
        std::shared_ptr<MediaFileDescriptor> file;
        std::u16string relativePath;
        size_t place; ///< of its package among those of the clip
    };

    /// False when the file is none of the clip's or cannot be heard together with the others.
    bool Describe(Companion& companion, bool needsPackage);

    Zarquin& mClip;
    const std::shared_ptr<MediaSegment> mSegment;
    const std::shared_ptr<MediaFileDescriptor> mVideoFile;
    const VideoTiming& mTiming;
    const Paths mPackages; ///< from which the clip takes its tracks, in their order
    Paths mMissing;        ///< those that the opened file does not hold and no other has brought
    bool mHasPackages;
    bool mIsOpenedFileMissing;
    bool mIsAnyUnread = false;
    std::vector<Companion> mFound;
};

void Zarquin::CompanionSearch::Examine(const Paths& files, bool areNamedByHost) {
    const HSX::ReadWatch::Pause pause; // most files are none of this clip's
    for (const std::u16string& path : files) {
        const bool isOpenedFile = EqualsNoCase(path, mSegment->mPath);
        if (isOpenedFile && !mIsOpenedFileMissing) continue;
        if (isOpenedFile && areNamedByHost) mHasPackages = false;
        if (IsComplete()) break;
        const bool needsPackage = mHasPackages && !isOpenedFile;
        if (needsPackage && !MayHoldPackage(path, mMissing)) continue;

        Companion companion{std::make_shared<MediaFileDescriptor>(path, mSegment->mStart), {}, mPackages.size()};
        const HSX::ReadWatch reads;
        bool isAccepted = false;
        try {
            isAccepted = Describe(companion, needsPackage);
        } catch (const MSDK::Pro::Exceptions::IOError&) {
            if (!reads.HasSeenFailure()) throw;
        }
        if (reads.HasSeenFailure()) {
            mIsAnyUnread = true;
        } else if (isAccepted) {
            if (companion.place < mPackages.size()) std::erase(mMissing, mPackages[companion.place]);
            if (isOpenedFile) mIsOpenedFileMissing = false;
            mFound.push_back(std::move(companion));
        }
    }
}

bool Zarquin::CompanionSearch::Describe(Companion& companion, bool needsPackage) {
    const auto& file = companion.file;
    if (!file->OpenFile(false)) return false;
    const auto preface = file->GetPreface();
    const std::u16string package = GetLinkedPackageName(GetEssenceContainerData(0, preface.get()));
    if (needsPackage && std::ranges::find(mMissing, package) == mMissing.end()) return false;
    companion.place = std::ranges::find(mPackages, package) - mPackages.begin();

    TrackAudioInfo info;
    const auto essence = mClip.mContainer->mEssenceDescriptor.Get();
    const int32_t result = mClip.GetAudioSourceInfo(file, essence, info, nullptr, mTiming, mVideoFile);
    file->SetTrackAudioInfo(info);
    // A file without sound is no companion, though it can be described.
    if (result != host::kNoError || info.mNumChannels == 0) return false;
    const bool isOfClip = companion.place < mPackages.size();
    if (!mFound.empty() && !FitTogether(info, *mFound.front().file->mTrackAudioInfo.Get(), isOfClip)) return false;
    std::u16string folder;
    if (!PathUtils::GetRelativeFolder(PathUtils::ToNormalizedPath(mSegment->mPath),
                                      PathUtils::ToNormalizedPath(file->mFilePath), folder))
        return false;
    companion.relativePath = folder + PathUtils::GetFullFilePart(file->mFilePath);
    return true;
}

Paths Zarquin::CompanionSearch::Finish() {
    Paths paths;
    std::ranges::stable_sort(mFound, {}, &Companion::place);
    for (const Companion& companion : mFound) {
        mSegment->AddAudioFile(companion.file);
        paths.push_back(companion.relativePath);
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
    const bool isOnP2Card = place == EssenceDescriptor::kCompanionsOnP2Card;
    CompanionSearch search(*this, segment, timing, *preface, !record.hasVideo && !isOnP2Card);
    if (!search.HasPackages() && !isOnP2Card) return;

    const StoredAssociation association(*videoFile, mContainer->mSegments.size() > 1);
    const Paths named = ReadHostAudioAssociation(record, *segment);
    Paths stored;
    std::u16string searchedBefore, searchedNow;
    bool isKnown = search.HasPackages() && !GetHostText(record, *mStdParms) && association.Load(stored, searchedBefore);
    search.Examine(isKnown ? stored : named, !named.empty());
    if (named.empty()) {
        if (isOnP2Card) search.Examine(ListNumberedSoundFiles(segment->mPath));
        if (search.HasPackages() && !search.IsComplete()) {
            const Paths candidates = ListSoundCandidates(segment->mPath, isOnP2Card);
            if (!isKnown) search.Examine(candidates);
            if (!search.IsComplete()) {
                searchedNow = GetStateOfFiles(candidates);
                isKnown = isKnown && searchedNow == searchedBefore;
                if (!isKnown) search.Examine(candidates); // one may have been written to meanwhile
            }
        }
    }
    if (search.MayHaveMissed()) return HSX::ReadWatch::NoteFailure();
    const Paths found = search.Finish();
    // The numbered files of a card are found as fast as those that were remembered.
    if (!isKnown && search.HasPackages()) association.Save(found, search.IsComplete() ? u"" : searchedNow);
}

} // namespace Zarquin

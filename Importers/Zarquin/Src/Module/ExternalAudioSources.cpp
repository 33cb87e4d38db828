/*
 * Gives a segment the sound that its picture file names as lying in other files.
 * AddExternalAudioSources goes through the paths kept with the picture file and asks
 * GetExternalAudioSourceInfo about each. That method takes format, length and origin from the
 * picture file's metadata, picking the container whose sound track names the path. The external
 * file itself is measured only when the metadata leave the length negative.
 */
#include "Clips/MediaSegment.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptorExternalSource.h"
#include "HSX/Paths.h"
#include "MetadataLookups.h"
#include "Module/SoundTrackFacts.h"
#include "Module/Zarquin.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"

#include <algorithm>

namespace Zarquin {

namespace {

constexpr char kSourceFile[] = "Importers/Zarquin/Src/Zarquin_GetInfo";
constexpr char kFunction[] = "Zarquin::Zarquin::GetExternalAudioSourceInfo";

/// Whether the samples of a track lie in this file. A track that names no file counts as well.
bool IsStoredIn(const Structural::GenericSoundEssenceDescriptor& sound, const std::u16string& path) {
    if (sound.locatorsCount() != 1)
        zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__, kFunction, "locatorCount == 1", "");
    const auto* locator = dynamic_cast<const Structural::NetworkLocator*>(sound.locator(0));
    // A locator of another type, or one without a URL, matches whatever path is asked for.
    if (!locator || !locator->urlString()) return true;
    return EqualsNoCase(locator->urlString()->value(), HSX::PathUtils::GetFullFilePart(path));
}

/// What there is to describe of one container: its first sound track.
int32_t DescribeTrack(const TrackSpan& span, const Structural::GenericSoundEssenceDescriptor& sound,
                      AudioTrackEntry entry, TrackAudioInfo& info) {
    if (!SetSampleLayout(info, sound, SampleForm::littleEndian)) return host::kUnsupported;
    if (info.mNumChannels == 0)
        zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__, kFunction, "currentTrackAudioInfo.mNumChannels",
                                              "");
    if (!sound.sampleRate()) return host::kNoMetadata;
    SetEditRate(info, sound.sampleRate());
    SetLength(info, span.length);
    // Comes after the sample layout and edit rate, because the origin is converted to samples with
    // what info holds by then.
    entry.mOrigin = CountSamplesBefore(info, span.origin);
    entry.mNumChannels = info.mNumChannels;
    info.mTracks.push_back(entry);
    return host::kNoError;
}

/// Such a file holds nothing but samples.
int64_t CountStoredSamples(const std::u16string& path, const TrackAudioInfo& info) {
    uint64_t size = 0;
    const uint32_t frameSize = info.GetBytesPerSample() * info.mNumChannels;
    // Without channels or a sample size there would be a division by zero below.
    if (frameSize == 0 || !zelcore::utility::FileUtils::GetFileSize(path, size)) return 0;
    // With 2 channels of 2 bytes a frame takes 4 bytes: 400,003 bytes hold 100,000 whole frames,
    // and an earliest origin of 1,000 leaves 99,000. An origin beyond the end gives 0.
    return std::max<int64_t>(static_cast<int64_t>(size / frameSize) - info.GetEarliestOrigin(), 0);
}

} // namespace

void Zarquin::AddExternalAudioSources(const std::shared_ptr<MediaSegment>& segment) {
    const auto videoFile = segment->GetVideoFileDescriptor();
    if (!videoFile) return;
    const auto paths = videoFile->mExternalAudioPaths.Get();
    const auto known = segment->mAudioFiles.Get();
    for (const std::u16string& path : *paths) {
        const auto old =
            std::ranges::find_if(*known, [&](const auto& file) { return file && file->mFilePath == path; });
        const bool isNew = old == known->end();
        // A file that the segment already has keeps its descriptor and only gets new sound facts.
        const auto source = isNew ? std::make_shared<MediaFileDescriptorExternalSource>(path, segment->mStart) : *old;
        TrackAudioInfo info;
        // On failure a known file keeps its earlier facts and a new one never joins the segment;
        // the other paths still get their turn.
        if (!source->OpenFile(false) || GetExternalAudioSourceInfo(videoFile, path, info) != host::kNoError) continue;
        if (info.mDurationInSamples < 0) info.mDurationInSamples = CountStoredSamples(path, info);
        source->SetTrackAudioInfo(info);
        // Joins last, so that the segment gets it with its sound facts already set.
        if (isNew) segment->AddAudioFile(source);
    }
}

// Also returns kNoError when no container has a matching sound track; info is then as empty as
// after the reset at the start.
int32_t Zarquin::GetExternalAudioSourceInfo(const std::shared_ptr<MediaFileDescriptor>& videoFile,
                                            const std::u16string& externalPath, TrackAudioInfo& info) {
    info = {};
    if (!videoFile || !videoFile->OpenFile(false)) return host::kNoSegments;
    const auto metadata = videoFile->GetPartitionMetadata();
    const auto* preface = Structural::findPreface(metadata);
    if (!preface || !preface->essenceContainer(0)) return host::kNoMetadata;

    const bool isArriRaw = MXFUtils::IsArriRawFile(preface);
    for (uint32_t c = 0; const auto* container = GetEssenceContainerData(c, preface); ++c) {
        const uint32_t kind = GetSoundTrackKind(*container, isArriRaw);
        const auto* track = FindTrackOfLinkedPackage(0, container, kind);
        const uint32_t trackID = track && track->trackID() ? track->trackID()->value() : 0;
        const auto* sound = track ? FindSoundDescriptor(container, trackID, false) : nullptr;
        if (!sound || !IsStoredIn(*sound, externalPath)) continue;

        TrackAudioInfo described;
        const int32_t result =
            DescribeTrack(GetTrackSpan(*preface, *container, *track), *sound, {c, 0, kind}, described);
        // The first matching track decides: if it cannot be described, no later container is tried
        // and info stays empty.
        if (result != host::kNoError) return result;
        SetFileFacts(described, metadata);
        info = described;
        return host::kNoError;
    }
    return host::kNoError;
}

} // namespace Zarquin

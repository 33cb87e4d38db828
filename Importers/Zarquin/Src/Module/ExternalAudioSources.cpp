#include "Clips/MediaSegment.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptorExternalSource.h"
#include "HSX/Paths.h"
#include "MetadataLookups.h"
#include "Module/SoundTrackFacts.h"
#include "Module/Zarquin.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"

namespace Zarquin {

namespace {

constexpr char kSourceFile[] = "Importers/Zarquin/Src/Zarquin_GetInfo";
constexpr char kFunction[] = "Zarquin::Zarquin::GetExternalAudioSourceInfo";

/// Whether the samples of a track lie in this file. A track that names no file counts as well.
bool IsStoredIn(const Structural::GenericSoundEssenceDescriptor& sound, const std::u16string& path) {
    if (sound.locatorsCount() != 1)
        zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__, kFunction, "locatorCount == 1", "");
    const auto* locator = dynamic_cast<const Structural::NetworkLocator*>(sound.locator(0));
    if (!locator || !locator->urlString()) return true;
    return EqualsNoCase(locator->urlString()->value(), HSX::PathUtils::GetFullFilePart(path));
}

/// What there is to describe of one container: its first sound track.
int32_t DescribeTrack(const Structural::TimelineTrack& track, const Structural::GenericSoundEssenceDescriptor& sound,
                      AudioTrackEntry entry, TrackAudioInfo& info) {
    if (!SetSampleLayout(info, sound, SampleForm::littleEndian)) return host::kUnsupported;
    if (info.mNumChannels == 0)
        zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__, kFunction, "currentTrackAudioInfo.mNumChannels",
                                              "");
    if (!sound.sampleRate()) return host::kNoMetadata;
    SetEditRate(info, sound.sampleRate());
    SetLength(info, GetDurationInEditUnits(track));
    entry.mNumChannels = info.mNumChannels;
    info.mTracks.push_back(entry);
    return host::kNoError;
}

} // namespace

void Zarquin::AddExternalAudioSources(const std::shared_ptr<MediaSegment>& segment) {
    const auto videoFile = segment->GetVideoFileDescriptor();
    if (!videoFile) return;
    const auto paths = videoFile->mExternalAudioPaths.Get();
    for (const std::u16string& path : *paths) {
        const auto source = std::make_shared<MediaFileDescriptorExternalSource>(path, segment->mStart);
        TrackAudioInfo info;
        if (!source->OpenFile(false) || GetExternalAudioSourceInfo(videoFile, path, info) != host::kNoError) continue;
        source->SetTrackAudioInfo(info);
        segment->AddAudioFile(source);
    }
}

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
        const int32_t result = DescribeTrack(*track, *sound, {c, 0, kind}, described);
        if (result != host::kNoError) return result;
        SetFileFacts(described, metadata);
        info = described;
        return host::kNoError;
    }
    return host::kNoError;
}

} // namespace Zarquin

/*
 * Holds what is known about one media file and answers questions from it: metadata objects, the
 * edit unit in which an audio sample lies, a hash that identifies the file, and its accelerator
 * keys. Format, timecode and audio info are immutable snapshots. A setter replaces the whole
 * object, so code that has fetched the former one can finish with it. The accelerator keys are
 * loaded on demand under the descriptor's recursive mutex.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "CameraRaw/ArriMxfClipReader.h"
#include "CameraRaw/RDControlColor.h"
#include "Codecs/EssenceDescriptor.h"
#include "CustomFileDataSource.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GroupsInFlight.h"
#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "HSX/AsyncFileReader.h"
#include "HSX/File.h"
#include "Index/IndexTable.h"
#include "MetadataLookups.h"
#include "mxf/EssenceReaders.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Guid.h"

#include <algorithm>

namespace Zarquin {

namespace {

/// The object, which keeps the metadata alive to which it belongs.
template <class T>
std::shared_ptr<T> Keep(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata, T* object) {
    // The aliasing constructor shares ownership of the metadata but points at the object. Without
    // an object the result is an empty pointer, which would not hold the metadata either.
    return object ? std::shared_ptr<T>(metadata, object) : nullptr;
}

// Hashes the bytes of the object as they lie in memory, so T must be a plain value without padding
// or pointers.
template <class T>
void HashValue(zelcore::utility::HashValueMixerState& state, const T& value) {
    zelcore::utility::UpdateHashState(state, &value, sizeof(value));
}

// The size is multiplied by the width of a character, so UTF-16 text goes in with both bytes of
// each unit.
void HashText(zelcore::utility::HashValueMixerState& state, auto text) {
    zelcore::utility::UpdateHashState(state, text.data(), text.size() * sizeof(text[0]));
}

} // namespace

// The snapshots start as default objects and not as null, so that methods can dereference them
// before a setter has run.
MediaFileDescriptor::MediaFileDescriptor(std::u16string path, int64_t startPosition)
    : mFilePath(std::move(path)),
      mStartPosition(startPosition),
      mMutex(std::make_shared<zelcore::threads::RecursiveMutex>("MediaFileDescriptor")),
      mVideoFormat(std::make_shared<const VideoFormatInfo>()),
      mWideStringPair(std::make_shared<const WideStringPair>()),
      mTrackAudioInfo(std::make_shared<const TrackAudioInfo>()),
      mExternalAudioPaths(std::make_shared<const std::vector<std::u16string>>()),
      mGOPDecoderManager(std::make_unique<GOPDecoderManager>()),
      mGroupsInFlight(std::make_unique<GroupsInFlight>()) {}

MediaFileDescriptor::~MediaFileDescriptor() {
    // The table stays in its cache. Other users open its file again when they need it.
    if (const auto indexTable = mIndexTable.Get()) indexTable->CloseFile();
}

void MediaFileDescriptor::SetVideoFormatInfo(const VideoFormatInfo& format) {
    mVideoFormat.Set(std::make_shared<const VideoFormatInfo>(format));
}

void MediaFileDescriptor::SetStartTimecode(const WideStringPair& timecode) {
    mWideStringPair.Set(std::make_shared<const WideStringPair>(timecode));
}

void MediaFileDescriptor::SetTrackAudioInfo(const TrackAudioInfo& info) {
    mTrackAudioInfo.Set(std::make_shared<const TrackAudioInfo>(info));
}

std::shared_ptr<Structural::Preface> MediaFileDescriptor::GetPreface() {
    const auto metadata = GetPartitionMetadata();
    return Keep(metadata, Structural::findPreface(metadata));
}

// Null if the preface has no essence container data or the container links to no package.
std::shared_ptr<Structural::GenericPackage> MediaFileDescriptor::GetFirstLinkedPackage() {
    const auto metadata = GetPartitionMetadata();
    const auto* container = MXFUtils::GetFirstEssenceContainerData(Structural::findPreface(metadata));
    return Keep(metadata, container ? container->linkedPackage() : nullptr);
}

std::shared_ptr<Structural::TimelineTrack> MediaFileDescriptor::GetPictureTrack() {
    const auto metadata = GetPartitionMetadata();
    return Keep(metadata, MXFUtils::FindPictureTrack(Structural::findPreface(metadata)));
}

int64_t MediaFileDescriptor::GetPictureOrigin(const EssenceDescriptor& essence) const {
    return essence.mTrackOrigin + mVideoFormat->mFurtherOrigin;
}

// Finds the edit unit in which a sample lies and the sample's distance from the start of that
// unit. Negative samples count as 0. A cadence table comes first, then the element size of the
// file, then the exact edit rate.
void MediaFileDescriptor::GetEditUnitForSample(int64_t sample, uint64_t& editUnit, uint64_t& offset) const {
    constexpr uint64_t kCadenceLength = TrackAudioInfo::kCadenceLength;
    const auto audio = mTrackAudioInfo.Get();
    const uint64_t position = std::max<int64_t>(sample, 0);
    const std::vector<uint32_t>& cadence = audio->mCadence;

    if (cadence.size() > kCadenceLength) {
        // The table holds the running start of each edit unit, ascending, with the length of the
        // whole cadence at its end. With a length of 5 and the starts 0, 1602, 3203, 4805, 6406
        // and the total 8008, sample 10000 lies 1992 into the second round: k is 1, the edit unit
        // 6 and the offset 390.
        const uint64_t total = cadence[kCadenceLength];
        const uint64_t inCadence = total ? position % total : 0;
        const auto next = std::upper_bound(cadence.begin() + 1, cadence.begin() + kCadenceLength, inCadence);
        const uint64_t k = next - cadence.begin() - 1;
        editUnit = total ? position / total * kCadenceLength + k : 0;
        offset = total ? inCadence - cadence[k] : 0;
        return;
    }
    const uint64_t wholeSamples = std::max<int64_t>(audio->mSamplesPerEditUnit, 1),
                   inElement = audio->mOp1bSamplesPerEditUnit;
    if (inElement != 0 && inElement != wholeSamples && inElement != wholeSamples + 1) {
        // These elements are no edit units of the track.
        editUnit = position / inElement;
        offset = position % inElement;
    } else if (wholeSamples == 1 || audio->mEditRateNum == 0) {
        // Without a usable samples count or edit rate all samples belong to edit unit 0.
        editUnit = 0;
        offset = position;
    } else {
        // The last edit unit that does not begin behind the sample.
        const __int128 rate = audio->mEditRateNum, samples = __int128{audio->mSampleRate} * audio->mEditRateDen;
        // Edit unit n begins at (n * samples + mRounding) / rate, rounded down, and this is that
        // formula solved for n. At 48000 Hz, 30000/1001 and no rounding, a unit has 1601.6
        // samples: sample 1600 gives unit 0, while 1601 gives unit 1 with offset 0. The products
        // are taken in 128 bits so that late positions don't overflow.
        editUnit = static_cast<uint64_t>(((position + __int128{1}) * rate - audio->mRounding - 1) / samples);
        offset = position - static_cast<uint64_t>((editUnit * samples + audio->mRounding) / rate);
    }
}

// The result depends on the path as spelled, the duration and the modification time, so it changes
// when the file is written again or a new duration is set. A time that can't be read counts as 0.
zelcore::utility::Guid MediaFileDescriptor::GetFileGUID() const {
    uint64_t modificationTime = 0;
    if (HSX::File::GetLastModificationTime(mFilePath, modificationTime) < 0) modificationTime = 0;
    zelcore::utility::HashValueMixerState state;
    HashText(state, std::string_view("Zarquin"));
    HashText(state, std::u16string_view(mFilePath));
    HashValue(state, mVideoFormat->mDuration);
    HashValue(state, modificationTime);
    return zelcore::utility::GetHashResult(state);
}

bool MediaFileDescriptor::GetMediaAcceleratorRecords(char (&path)[37], char (&content)[37]) {
    zelcore::threads::ScopedLock lock(*mMutex, "GetMediaAcceleratorRecords");
    auto& [ownPath, ownContent] = mAcceleratorRecords;
    // Only a success is remembered, so after a failure the next call tries again. The buffers are
    // filled in either case, and the return value tells whether they count.
    if (!mAcceleratorRecordsLoaded) mAcceleratorRecordsLoaded = GetMediaAcceleratorKeys(mFilePath, ownPath, ownContent);
    std::ranges::copy(ownPath, path);
    std::ranges::copy(ownContent, content);
    return mAcceleratorRecordsLoaded;
}

bool MediaFileDescriptor::SetStoredOption(uint32_t value) {
    mStoredOption = value;
    return true;
}

} // namespace Zarquin

#include "Codecs/EssenceDescriptor.h"
#include "Codecs/PictureCodingLabels.h"
#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptorExternalSource.h"
#include "FileModel/OperationalPatterns.h"
#include "HostSuiteCache.h"
#include "MetadataLookups.h"
#include "Module/SoundTrackFacts.h"
#include "Module/StartTimecode.h"
#include "Module/UsageReporting.h"
#include "Module/Zarquin.h"
#include "Readers/BodyPackets.h"
#include "Readers/Op1bAudioElementReader.h"
#include "mxf/Exceptions.h"
#include "mxf/GenericContainer.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace Zarquin {

using MSDK::Pro::MXFIO::ElementReader;
using MSDK::Pro::Types::UniversalLabel;
using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;

namespace {

/// Such a track is not described, and the next one is looked at.
constexpr int32_t kSkip = -1;

constexpr UniversalLabel kBigEndianContainer("06.0e.2b.34.04.01.01.07.0d.01.13.01.01.04.01.00");
constexpr UniversalLabel kBigEndianCompression("06.0e.2b.34.04.01.01.07.04.02.02.01.7e.00.00.00");
constexpr UniversalLabel kALawContainers[] = {UniversalLabel("06.0e.2b.34.04.01.01.03.0d.01.03.01.02.0a.03.00"),
                                              UniversalLabel("06.0e.2b.34.04.01.01.01.0d.01.03.01.02.0a.03.00")};
/// The sound of DV lies inside its pictures.
constexpr UniversalLabel kDVContainer("06.0e.2b.34.04.01.01.01.0d.01.03.01.02.02");

bool IsDVContainer(const UniversalLabel& label) {
    if (label.size() < UniversalLabel::kSize) return false;
    constexpr uint32_t kVersion = 7;
    for (uint32_t i = 0; i < kDVContainer.size(); ++i)
        if (i != kVersion && label[i] != kDVContainer[i]) return false;
    return true;
}

/// host::kNoError, kSkip, or host::kUnsupported for samples that nobody reads.
int32_t GetSampleForm(const Structural::GenericSoundEssenceDescriptor& sound, SampleForm& form) {
    form = SampleForm::littleEndian;
    const UniversalLabel* container = sound.essenceContainer();
    const UniversalLabel* compression = sound.soundEssenceCompression();
    if (!container) return host::kNoError;
    if (IsDVContainer(*container)) return kSkip;
    if (compression && MSDK::Pro::Types::sameLabel(*compression, kBigEndianCompression))
        form = SampleForm::bigEndian; // whatever the container
    else if (compression && *container == kBigEndianContainer)
        return host::kUnsupported;
    if (std::ranges::find(kALawContainers, *container) != std::end(kALawContainers)) form = SampleForm::aLaw;
    return host::kNoError;
}

bool HasSameLayout(const TrackAudioInfo& a, const TrackAudioInfo& b) {
    const auto layout = [](const TrackAudioInfo& info) {
        return std::tie(info.mSampleRate, info.mDurationInSamples, info.mBitsPerSample, info.mSampleType,
                        info.mEditRateNum, info.mEditRateDen, info.mSamplesPerEditUnit, info.mCoding);
    };
    return layout(a) == layout(b);
}

/// Sample frames that one edit unit holds.
uint64_t CountSamples(const ElementEditUnit& unit, const TrackAudioInfo& info, uint32_t channels) {
    constexpr uint64_t kAES3Header = 4, kAES3Frame = 32;
    const uint64_t length = unit.packet->length();
    switch (info.mCoding) {
    case AudioCoding::aes3:
        return length < kAES3Header ? 0 : (length - kAES3Header) / kAES3Frame;
    case AudioCoding::aLaw:
        return length / channels;
    default:
        return length / (uint64_t{info.GetBytesPerSample()} * channels);
    }
}

/// A step that may meet a damaged place, which must not keep a clip from opening. What cannot be read just now must.
template <class Step>
void PassOverDamage(Step step) {
    try {
        step();
    } catch (const MSDK::Pro::Exceptions::IOError&) {
        throw;
    } catch (const MSDK::Pro::Exceptions::BaseException&) {
    }
}

/// False at the end. A damaged element has no packet.
bool ReadElement(ElementReader& reader, ElementEditUnit& element) {
    bool isEnd = false;
    element.reset();
    PassOverDamage([&] {
        reader.nextEditUnit(0, element);
        isEnd = !element.packet;
    });
    return !isEnd;
}

/// Holds what damaged files make of edit rates and lengths.
using WideNumber = __int128;

/** Finds out how a writer rounds, as `TrackAudioInfo::mRounding` tells it, from where its edit units begin. They hold
 *  `samples` / `rate` sample frames on average. */
class RoundingSearch {
public:
    RoundingSearch(WideNumber samples, int64_t rate) : mSamples(samples), mRate(rate), mMost(rate - 1) {}

    void Add(int64_t editUnit, int64_t firstSample) {
        const WideNumber least = firstSample * mRate - editUnit * mSamples;
        mLeast = std::max(mLeast, least);
        mMost = std::min(mMost, least + mRate - 1);
    }
    /// Further edit units will hardly change it.
    bool HasFound() const {
        return std::ranges::count_if(mUsual, [&](auto each) { return Fits(each); }) <= 1;
    }
    uint32_t GetRounding() const {
        const auto* usual = std::ranges::find_if(mUsual, [&](auto each) { return Fits(each); });
        if (usual != std::end(mUsual)) return static_cast<uint32_t>(*usual);
        // A file that was cut out of a longer one begins anywhere between.
        return static_cast<uint32_t>(mLeast <= mMost ? (mLeast + mMost) / 2 : mUsual[0]);
    }

private:
    bool Fits(WideNumber rounding) const { return rounding >= mLeast && rounding <= mMost; }

    const WideNumber mSamples, mRate;
    const WideNumber mUsual[3] = {mRate / 2, 0, mRate - 1}; ///< to the nearest sample, downwards, upwards
    WideNumber mLeast = 0, mMost;
};

/// Eight words for each sample frame, as SMPTE 331M has it. Pictures of D-10 are also wrapped with plain samples.
bool IsInD10Form(const Structural::TimelineTrack& track, const Structural::GenericSoundEssenceDescriptor& sound) {
    constexpr uint32_t kItemAndElementType = 0xFF00FF00, kAES3Element = 0x06001000;
    const uint32_t number = track.trackNumber() ? track.trackNumber()->value() : 0;
    if (number != 0) return (number & kItemAndElementType) == kAES3Element;
    return sound.essenceContainer() &&
           LabelStartsWith(*sound.essenceContainer(), "06.0e.2b.34.04.01.01.01.0d.01.03.01.02.01");
}

/// The pictures tell how the sound beside them may be coded.
AudioCoding GetCoding(const EssenceDescriptor* essence) {
    if (essence && essence->mStreamFlags & EssenceDescriptor::kImx) return AudioCoding::aes3;
    if (essence && essence->mStreamFlags & EssenceDescriptor::kProxy) return AudioCoding::aLaw;
    return AudioCoding::pcm;
}

} // namespace

/** Walks the sound tracks of one file. */
class Zarquin::SoundDescription {
public:
    SoundDescription(MediaFileDescriptor& file, const VideoTiming& timing, AudioCoding coding, TrackAudioInfo& info)
        : mFile(file), mTiming(timing), mCoding(coding), mInfo(info) {
        using namespace MSDK::Pro::GenericContainer;
        mIsOp1b = zelcore::debug::DebugDatabase::Instance().GetFlag("Zarquin.EnableOp1bAudioAcceleration", true) &&
                  timing.mOPKind == kOp1b && file.GetEssenceContainerType() == avcByteStream &&
                  file.GetEssenceContainerMapping() == otherWrapped;
    }

    int32_t AddTracks(const Structural::Preface& preface, WideStringPair* startTimecode);
    /// Counts the samples of the first edit units, when they are known to differ.
    void MeasureCadence();
    /// Counts origins and length in samples, once the cadence is known.
    void PlaceTracks();
    /** Makes each element an edit unit, where the metadata count in samples but the file stores them with its pictures,
     *  and in proxies, whose elements hold the sound of many pictures. The last step. */
    void CountInElements();

private:
    /// `startTimecode` is filled once for the file, and null from then on.
    int32_t AddTrack(const Structural::Preface& preface, const Structural::EssenceContainerData& container,
                     const Structural::TimelineTrack& track, AudioTrackEntry entry, WideStringPair*& startTimecode);
    void FindStartTimecode(const TrackAudioInfo& track, WideStringPair& startTimecode);
    /// Finds out whether all samples of a track lie in one run.
    void FindSampleRun(const Structural::TimelineTrack& track, const TrackSpan& span, AudioTrackEntry& entry);
    /// The same for a file that ends inside its only sound element: no reader hands that out.
    void FindCutRun(AudioTrackEntry& entry);
    void MeasureOp1bElement(uint32_t channels);
    /// Of the first track, at its start. Only under the file's lock.
    ElementReader* GetReaderAtStart();
    /// Without the frames at the start of the clip that cannot be shown. `info` has the track's edit rate.
    TrackSpan LeaveOutLeadingFrames(TrackSpan span, const TrackAudioInfo& info) const;
    /// The length of sound whose metadata tell none: as far as samples can be read.
    int64_t FindStoredLength();
    /// Neither its metadata nor pictures beside it tell the length of the sound.
    bool IsLengthUnknown() const { return mInfo.mDurationInSamples < 0 && mTiming.mFrameRateNum == 0; }

    MediaFileDescriptor& mFile;
    const VideoTiming& mTiming;
    const AudioCoding mCoding;
    TrackAudioInfo& mInfo;
    std::vector<TrackSpan> mSpans; ///< of each of its tracks
    bool mIsOp1b;                  ///< each edit unit of a track has a partition of its own
};

int32_t Zarquin::SoundDescription::AddTracks(const Structural::Preface& preface, WideStringPair* startTimecode) {
    const bool isArriRaw = MXFUtils::IsArriRawFile(&preface);
    uint32_t most = host::kMaximumAudioChannels; // the host takes no more, and every track has one
    int32_t failure = host::kNoError;
    for (uint32_t c = 0; const auto* container = most > 0 ? GetEssenceContainerData(c, &preface) : nullptr; ++c) {
        const uint32_t kind = GetSoundTrackKind(*container, isArriRaw);
        for (uint32_t t = 0; const auto* track = most > 0 ? FindTrackOfLinkedPackage(t, container, kind) : nullptr;
             ++t, --most) {
            const int32_t result = AddTrack(preface, *container, *track, {c, t, kind}, startTimecode);
            if (result != host::kNoError && result != kSkip) failure = result;
        }
    }
    return mInfo.mTracks.empty() ? failure : host::kNoError;
}

int32_t Zarquin::SoundDescription::AddTrack(const Structural::Preface& preface,
                                            const Structural::EssenceContainerData& container,
                                            const Structural::TimelineTrack& track, AudioTrackEntry entry,
                                            WideStringPair*& startTimecode) {
    const uint32_t trackID = track.trackID() ? track.trackID()->value() : 0;
    const auto* sound = FindSoundDescriptor(&container, trackID, false);
    if (!sound || !sound->channelCount()) return kSkip;
    entry.mNumChannels = *sound->channelCount();
    // A damaged count must not size buffers.
    if (entry.mNumChannels == 0 || entry.mNumChannels > host::kMaximumAudioChannels - mInfo.mNumChannels) return kSkip;

    SampleForm form;
    if (const int32_t result = GetSampleForm(*sound, form); result != host::kNoError) return result;
    TrackAudioInfo info;
    if (!SetSampleLayout(info, *sound, form)) return host::kUnsupported;
    info.mCoding = form == SampleForm::aLaw && *sound->quantizationBits() == 8 ? AudioCoding::aLaw : mCoding;
    if (info.mCoding == AudioCoding::aes3 && !IsInD10Form(track, *sound)) info.mCoding = AudioCoding::pcm;
    if (!sound->sampleRate()) return host::kNoMetadata;
    SetEditRate(info, sound->sampleRate());
    if (startTimecode) FindStartTimecode(info, *std::exchange(startTimecode, nullptr));
    SetEditRate(info, track.editRate());

    const TrackSpan span = LeaveOutLeadingFrames(GetTrackSpan(preface, container, track), info);
    SetLength(info, span.length);
    if (span.length < 0 && mTiming.mFrameRateNum != 0)
        info.mDurationInSamples =
            ScaleLength(mTiming.mFrameRateDen, mTiming.mDuration, info.mSampleRate, mTiming.mFrameRateNum);
    if (mInfo.mTracks.empty()) {
        if (mIsOp1b && container.bodySID()) info.mBodySID = *container.bodySID();
        info.mNumChannels = 0;
        mInfo = info;
    } else if (!HasSameLayout(info, mInfo)) {
        return kSkip;
    }

    if (mIsOp1b) {
        // Its reader counts bodies from the first one with sound, which need not have the lowest number.
        entry.mTrackIndex = (container.bodySID() ? container.bodySID()->value() : 0) - mInfo.mBodySID;
        if (mInfo.mTracks.empty()) MeasureOp1bElement(entry.mNumChannels);
    } else {
        FindSampleRun(track, span, entry);
    }
    constexpr uint32_t kNumberInKey = 0xFF;
    const uint32_t name = track.trackNumber() ? track.trackNumber()->value() : 0;
    entry.mElementNumber = name != 0 ? name & kNumberInKey : entry.mTrackIndex;
    mSpans.push_back(span);
    mInfo.mTracks.push_back(entry);
    mInfo.mNumChannels += entry.mNumChannels;
    return host::kNoError;
}

TrackSpan Zarquin::SoundDescription::LeaveOutLeadingFrames(TrackSpan span, const TrackAudioInfo& info) const {
    const int64_t halves = ScaleLength(2 * mTiming.mLeadingFrames, mTiming.mFrameRateDen, info.mEditRateNum,
                                       int64_t{mTiming.mFrameRateNum} * info.mEditRateDen);
    const int64_t editUnits = (std::clamp<int64_t>(halves, 0, INT32_MAX) + 1) / 2;
    return {span.origin + editUnits, span.length - std::clamp<int64_t>(span.length, 0, editUnits)};
}

void Zarquin::SoundDescription::FindStartTimecode(const TrackAudioInfo& track, WideStringPair& startTimecode) {
    constexpr uint32_t kHighestFrameRate = 500;
    auto numerator = static_cast<int32_t>(track.mEditRateNum), denominator = static_cast<int32_t>(track.mEditRateDen);
    const auto metadata = mFile.GetPartitionMetadata();
    if (track.mEditRateNum / track.mEditRateDen > kHighestFrameRate)
        GetMaterialPackageEditRate(metadata, numerator, denominator);
    GetStartTimecode(startTimecode, metadata, numerator, denominator);
}

void Zarquin::SoundDescription::FindSampleRun(const Structural::TimelineTrack& track, const TrackSpan& span,
                                              AudioTrackEntry& entry) {
    // Sound that is counted in pictures is stored with them.
    const bool isCountedInSamples = mInfo.mEditRateNum == mInfo.mSampleRate && mInfo.mEditRateDen == 1;
    if (!isCountedInSamples || mInfo.mCoding != AudioCoding::pcm || mFile.HasExternalEssence()) return;
    zelcore::threads::ScopedLock lock(*mFile.mMutex, "FindSampleRun");
    const int64_t stored =
        IsLengthUnknown() ? INT64_MAX : span.origin + std::min(mInfo.mDurationInSamples, INT64_MAX - span.origin);
    const int64_t examined = std::min<int64_t>(stored, mInfo.mSampleRate);
    const auto storage = mFile.GetContentStorageReader(entry.mContainerIndex);
    const auto reader = storage ? storage->elementReader(GetTrackName(track), 0, examined,
                                                         {static_cast<int32_t>(mInfo.mEditRateNum), 1})
                                : nullptr;
    if (!reader) return;
    ElementEditUnit unit;
    ReadElement(*reader, unit);
    if (!unit.packet || unit.packet->length() == 0) return FindCutRun(entry);
    entry.mDirectReadOffset = unit.packet->value().absoluteOffset();
    entry.mDirectReadSamples = CountSamples(unit, mInfo, entry.mNumChannels);
    if (entry.mDirectReadSamples >= examined) return;
    // Headers lie between the samples when they come in more than one element.
    if (ReadElement(*reader, unit)) entry.mDirectReadOffset = 0;
    // An element that is still written tells no length.
    if (entry.mDirectReadSamples <= 1) entry.mDirectReadSamples = stored;
}

void Zarquin::SoundDescription::FindCutRun(AudioTrackEntry& entry) {
    const auto reader = mFile.GetReader();
    const auto preface = mFile.GetPreface();
    const auto* container = GetEssenceContainerData(entry.mContainerIndex, preface.get());
    auto* const header = reader->headerPartition();
    auto* const body = header && container->bodySID() ? reader->nextPartition(*header, *container->bodySID()) : nullptr;
    if (!body) return;
    body->rewind();
    const auto element = FindInBody(*body, IsNoFill);
    uint32_t number;
    uint64_t fileSize = 0;
    zelcore::utility::FileUtils::GetFileSize(mFile.mFilePath, fileSize);
    if (!GetSoundElementNumber(element.get(), number)) return;
    const uint64_t start = element->value().absoluteOffset();
    // Until the end is known, some writers give a length of 0.
    if (start >= fileSize || (element->length() != 0 && element->length() <= fileSize - start)) return;
    entry.mDirectReadOffset = start;
    entry.mDirectReadSamples = (fileSize - start) / (uint64_t{mInfo.GetBytesPerSample()} * entry.mNumChannels);
}

void Zarquin::SoundDescription::MeasureOp1bElement(uint32_t channels) {
    zelcore::threads::ScopedLock lock(*mFile.mMutex, "MeasureOp1bElement");
    CustomOp1bAudioElementReader reader(mFile.GetReader(), mInfo.mBodySID);
    ElementEditUnit unit;
    ReadElement(reader, unit);
    if (unit.packet) mInfo.mOp1bSamplesPerEditUnit = CountSamples(unit, mInfo, channels);
}

ElementReader* Zarquin::SoundDescription::GetReaderAtStart() {
    // The reader is made by it. A clip that is described again may be playing, and has the cadence already.
    if (mFile.mTrackAudioInfo->mTracks.empty()) mFile.SetTrackAudioInfo(mInfo);
    ElementReader* reader = nullptr;
    PassOverDamage([&] {
        ElementReader* const found = mFile.GetAudioElementReader(0);
        if (found) found->seek(0);
        reader = found;
    });
    return reader;
}

void Zarquin::SoundDescription::MeasureCadence() {
    const WideNumber samples = WideNumber{mInfo.mSampleRate} * mInfo.mEditRateDen;
    const int64_t rate = mInfo.mEditRateNum;
    const bool isUneven = rate > 0 && samples % rate != 0;
    if (!isUneven || mCoding == AudioCoding::aLaw || mInfo.mTracks.empty()) return;
    zelcore::threads::ScopedLock lock(*mFile.mMutex, "MeasureCadence");
    ElementReader* const reader = GetReaderAtStart();
    if (!reader) return;

    // Of 29.97 pictures a second and its multiples, five hold a whole number of samples at the usual sampling rates.
    constexpr int64_t kLength = TrackAudioInfo::kCadenceLength;
    const bool isRepeated = kLength * samples % rate == 0;
    const int64_t fewest = isRepeated ? kLength : 2 * kLength, most = 6 * kLength;
    std::vector<uint32_t> before{0};
    RoundingSearch rounding(samples, rate);
    ElementEditUnit unit;
    for (int64_t i = 1; i <= fewest || (i <= most && !rounding.HasFound()); ++i) {
        ReadElement(*reader, unit);
        if (!unit.packet) break;
        before.push_back(before.back() + CountSamples(unit, mInfo, mInfo.mTracks[0].mNumChannels));
        rounding.Add(i, before.back());
    }
    if (!mIsOp1b && before.size() > 1 && before[1] >= 2 * mInfo.mSamplesPerEditUnit) {
        // One element for the whole clip: its samples are found by their number.
        mInfo.mSamplesPerEditUnit = 1;
    } else if (isRepeated && std::ssize(before) > kLength && before[kLength] == kLength * samples / rate) {
        mInfo.mCadence = before;
    } else {
        mInfo.mRounding = rounding.GetRounding();
    }
}

void Zarquin::SoundDescription::PlaceTracks() {
    if (mSpans.empty()) return;
    for (size_t i = 0; i < mSpans.size(); ++i) mInfo.mTracks[i].mOrigin = CountSamplesBefore(mInfo, mSpans[i].origin);
    const auto [origin, length] = mSpans.front();
    if (IsLengthUnknown()) {
        mInfo.mDurationInSamples = FindStoredLength();
    } else if ((origin > 0 || mTiming.mIsPiece) && length > 0 && length < INT64_MAX - origin) {
        // To the sample, so that none is lost where the next piece joins.
        mInfo.mDurationInSamples = CountSamplesBefore(mInfo, origin + length) - mInfo.mTracks.front().mOrigin;
    }
}

void Zarquin::SoundDescription::CountInElements() {
    const bool isCountedInSamples = mInfo.mEditRateNum == mInfo.mSampleRate && mInfo.mEditRateDen == 1;
    const bool isOneRun = mInfo.mTracks.empty() || mInfo.mTracks[0].mDirectReadOffset != 0;
    if (isOneRun || mTiming.mFrameRateNum == 0 || (!isCountedInSamples && mCoding != AudioCoding::aLaw)) return;
    {
        zelcore::threads::ScopedLock lock(*mFile.mMutex, "CountInElements");
        ElementReader* const reader = GetReaderAtStart();
        ElementEditUnit first, second;
        if (reader) ReadElement(*reader, first);
        if (!first.packet) return;
        if (!ReadElement(*reader, second)) {
            mInfo.mSamplesPerEditUnit = 1;
            return;
        }
        const auto samples = static_cast<int64_t>(CountSamples(first, mInfo, mInfo.mTracks[0].mNumChannels));
        const int64_t perPicture = int64_t{mInfo.mSampleRate} * mTiming.mFrameRateDen,
                      pictures = ScaleLength(samples, mTiming.mFrameRateNum, 1, perPicture, perPicture / 2);
        const int64_t whole = ScaleLength(pictures, perPicture, 1, mTiming.mFrameRateNum);
        if (pictures < 1 || pictures > INT32_MAX / mTiming.mFrameRateDen || samples - whole > 1 || samples < whole)
            return;
        const MSDK::Pro::Types::Rational elementRate(static_cast<int32_t>(mTiming.mFrameRateNum),
                                                     static_cast<int32_t>(mTiming.mFrameRateDen * pictures));
        SetEditRate(mInfo, &elementRate);
        mInfo.mSamplesPerEditUnit = whole;
    }
    MeasureCadence();
}

int64_t Zarquin::SoundDescription::FindStoredLength() {
    uint64_t fileSize = 0;
    zelcore::utility::FileUtils::GetFileSize(mFile.mFilePath, fileSize);
    // Reading needs the description. A clip that is described again may be playing, and keeps its length meanwhile.
    TrackAudioInfo readable = mInfo;
    readable.mDurationInSamples = mFile.mTrackAudioInfo->mDurationInSamples;
    mFile.SetTrackAudioInfo(readable);
    std::vector<uint8_t> frame(size_t{mInfo.GetBytesPerSample()} * mInfo.mNumChannels);
    const auto positions = std::views::iota(int64_t{0}, static_cast<int64_t>(fileSize / mInfo.mNumChannels));
    const auto canRead = [&](int64_t position) {
        int32_t read = 0;
        const int32_t result = mFile.ReadAudioData(position, 1, frame.data(), read);
        if (result == MediaFileDescriptor::kSilenceInserted)
            throw MSDK::Pro::Exceptions::IOError("the length of the sound cannot be found");
        return result == host::kNoError && read == 1;
    };
    return std::ranges::partition_point(positions, canRead) - positions.begin();
}

int32_t Zarquin::GetAudioSourceInfo(const std::shared_ptr<MediaFileDescriptor>& audioFile,
                                    const std::shared_ptr<EssenceDescriptor>& essence, TrackAudioInfo& info,
                                    WideStringPair* startTimecode, const VideoTiming& timing,
                                    const std::shared_ptr<MediaFileDescriptor>& videoFile) {
    info = {};
    if (!audioFile) return host::kNoSegments;
    if (dynamic_cast<const MediaFileDescriptorExternalSource*>(audioFile.get())) {
        info = *audioFile->mTrackAudioInfo.Get();
        return host::kNoError;
    }
    if (!audioFile->OpenFile(false)) return host::kNoSegments;
    const auto metadata = audioFile->GetPartitionMetadata();
    const auto* preface = Structural::findPreface(metadata);
    if (!preface || !preface->essenceContainer(0)) return host::kNoMetadata;

    SoundDescription description(*audioFile, timing, GetCoding(essence.get()), info);
    const int32_t result = description.AddTracks(*preface, startTimecode);
    if (result != host::kNoError) return result;
    SetFileFacts(info, metadata);
    description.MeasureCadence();
    description.PlaceTracks();
    description.CountInElements();
    constexpr uint32_t kCodingNames[] = {"PCM "_codec, "AES3"_codec, "ALAW"_codec};
    ReportUsageNumber(GetSuiteProvider(*mStdParms), kCodingNames[static_cast<uint32_t>(info.mCoding)],
                      (videoFile ? videoFile : audioFile)->mFilePath);
    return host::kNoError;
}

} // namespace Zarquin

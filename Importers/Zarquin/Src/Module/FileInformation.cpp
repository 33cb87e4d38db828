#include "ArriMxf/ArriMxf.h"
#include "Audio/AudioHandler.h"
#include "Brastel/MainConceptDecoder.h"
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/GOPDecoderManager.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "FileModel/OperationalPatterns.h"
#include "HSX/FileStamp.h"
#include "HSX/ReadWatch.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "MetadataLookups.h"
#include "Module/SoundTrackFacts.h"
#include "Module/Zarquin.h"
#include "mxf/Exceptions.h"
#include "mxf/GenericContainer.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Guid.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <ranges>
#include <span>
#include <tuple>

namespace Zarquin {
namespace {

/// What the host may ask of the decoder, by its own codes.
void FillCapabilities(host::FileInformationRecord& record, uint32_t codec) {
    const bool isInterFrameCodec = codec == "avc "_codec || codec == "hvci"_codec || codec == "hevc"_codec;
    record.capabilities = isInterFrameCodec ? 0x6FF : 0x2FF;
    record.secondCapabilities = isInterFrameCodec ? 0x600 : 0x200;
}

bool IsBigEndian(uint32_t sampleType) {
    return sampleType == AudioHandler::kSigned16BigEndian || sampleType == AudioHandler::kSigned24BigEndian ||
           sampleType == AudioHandler::kSigned32BigEndian;
}

} // namespace

/** A clip is described when it is opened, and again whenever the host likes, also while it plays. This is the one place
 *  that brings all up to date which depends on the length of its files: first their metadata and readers, then the
 * frame index and who shares it, the sound files, and last the decoder states. */
class Zarquin::Description {
public:
    Description(Zarquin& clip, host::FileAccessRecord& access, host::FileInformationRecord& record)
        : mClip(clip), mAccess(access), mRecord(record), mVideoFile(clip.GetFirstVideoFile()) {}

    /// What it learnt while a read failed counts for nothing: the clip keeps its earlier description.
    int32_t Run();
    // Without the lock that Run needs:
    void PrepareAudioHandler();
    /// No picture of a file that was replaced reaches the host's cache from here on.
    void EndReplacedClip() const;

private:
    /// False when a file was replaced and the new one cannot be opened.
    bool CatchUpWithFiles();
    /// The camera has gone on in another file, which is there as a whole.
    bool HasOtherSegments() const;
    /// The pictures of the old clip are still where they were, only more have come.
    bool IsContinuationOf(const ParentMediaContainer& oldClip) const;
    bool OpenReplacedClip();
    void ForgetOtherClip();
    void ForgetSound();
    void FindContent(const Structural::Preface& preface);
    int32_t DescribePictures();
    int32_t DescribeSound();
    int32_t DescribeSoundOf(const std::shared_ptr<MediaSegment>& segment);
    /// Those in files of their own that the segment has from an earlier description.
    void DescribeKnownCompanions(const MediaSegment& segment);
    VideoTiming GetTiming(const MediaSegment& segment) const;
    void FillSoundFields();
    /// Differs after any of the files was written to or replaced, whatever times the new one claims.
    std::string GetSoundIdentity() const;
    void SettleLength();
    void AddUpSegments();
    void AddSilence(const MediaSegment& segment) const;
    int64_t FindTrueLength();
    /// Each one stands alone, in an element that is as long as it needs: the first ones tell nothing of the others.
    bool HasPicturesOfAnySize() const;
    /// Of pictures that stand alone. -1 when there is no index yet.
    int64_t CountIndexedFrames();
    /// Those of the frames that the metadata promise which a file that was cut short still holds; at least 1.
    int64_t CountWholeFrames(int64_t promised);
    void FitSoundTo(int64_t frames);

    bool IsArriRaw() const { return mHasPicture && mVideoFile->GetArriMxfFile(); }
    const std::vector<std::shared_ptr<MediaSegment>>& Segments() const { return mClip.mContainer->mSegments; }
    /// A process hasn't enough handles for all files of a long recording.
    void EndWorkOn(MediaSegment& segment) const {
        if (Segments().size() > 1) segment.ReleaseFileHandles();
    }

    const HSX::ReadWatch mReads;
    Zarquin& mClip;
    host::FileAccessRecord& mAccess;
    host::FileInformationRecord& mRecord;
    std::shared_ptr<MediaFileDescriptor> mVideoFile; ///< of the first segment
    bool mHasPicture = false, mHasSound = false;     ///< to be described
    bool mIsKnown = false;                           ///< by an earlier description
    VideoFormatInfo mFormat;
    WideStringPair mStartTimecode;
    std::shared_ptr<const TrackAudioInfo> mSound; ///< of the first sound file; empty for a silent clip
    std::string mSoundIdentity;                   ///< names the clip's sound in the host's cache
    /// May wait for a decoder when it dies, and then not under the lock that Run needs.
    std::shared_ptr<DecoderStateMXF> mReplacedState;
    std::shared_ptr<ParentMediaContainer> mReplacedContainer; ///< whose pictures are no longer the clip's
};

int32_t Zarquin::OnGetInfo8(host::FileAccessRecord& access, host::FileInformationRecord& record) {
    zelcore::threads::ScopedLock lock(mMutex, "OnGetInfo8");
    Description description(*this, access, record);
    std::optional<Description> second;
    const HSX::ReadWatch reads;
    int32_t result = description.Run();
    // What network storage refuses once it mostly gives at the next try.
    if (reads.HasSeenFailure()) result = second.emplace(*this, access, record).Run();
    lock.Unlock(); // sound that is being read needs it
    (second ? *second : description).PrepareAudioHandler();
    description.EndReplacedClip();
    if (second) second->EndReplacedClip();
    if (result != host::kNoError)
        ZEL_TRACE("Zarquin", 5,
                  "OnGetInfo8() cannot describe " << zelcore::string::UTF16ToUTF8String(access.path) << ": " << result);
    return result;
}

int32_t Zarquin::Description::Run() {
    int32_t result = host::kCannotOpenFile;
    try {
        const bool isCurrent = CatchUpWithFiles();
        const auto preface =
            isCurrent && mVideoFile && mVideoFile->OpenFile(false) ? mVideoFile->GetPreface() : nullptr;
        if (!preface) return host::kCannotOpenFile;
        mIsKnown = mClip.mEssenceDescriptor != nullptr;
        if (!mIsKnown) ForgetOtherClip();
        FindContent(*preface);
        ThrowOnFailedRead(mReads);
        if (mHasPicture)
            if (const int32_t failure = DescribePictures(); failure != host::kNoError) return failure;
        result = DescribeSound();
        SettleLength();
        ThrowOnFailedRead(mReads);
        mClip.mHasGrown = false;
        // What is about to begin would only make the states' new stream wait.
        if (mReplacedContainer) mReplacedContainer->mPictureWork.Refuse();
        mClip.UpdateDecoderStates();
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during OnGetInfo8(): " << exception.what());
        result = host::kCannotOpenFile;
    }
    FillCapabilities(mRecord, mFormat.mCodec);
    mRecord.isGrowing = result == host::kNoError && mRecord.hasVideo && mVideoFile->IsGrowing();
    return result;
}

bool Zarquin::Description::CatchUpWithFiles() {
    bool isReplaced = false;
    const auto catchUp = [&](const std::shared_ptr<MediaFileDescriptor>& file) {
        const auto change = file ? file->CatchUp() : MediaFileDescriptor::Change::none;
        mClip.mHasGrown |= change == MediaFileDescriptor::Change::continued;
        isReplaced |= change == MediaFileDescriptor::Change::replaced;
    };
    for (const auto& segment : Segments()) {
        catchUp(segment->GetVideoFileDescriptor());
        const auto soundFiles = segment->mAudioFiles.Get();
        std::ranges::for_each(*soundFiles, catchUp);
        EndWorkOn(*segment);
    }
    // The pieces of a split recording may all be finished when the next one comes.
    const bool isDescribed = mClip.mHasGrown || mClip.mEssenceDescriptor;
    const bool hasOtherSegments = !isReplaced && isDescribed && HasOtherSegments();
    const auto oldClip = mClip.mContainer;
    if ((isReplaced || hasOtherSegments) && !OpenReplacedClip()) return false;
    if (isReplaced || (hasOtherSegments && !IsContinuationOf(*oldClip))) mReplacedContainer = oldClip;
    for (const auto& segment : Segments()) {
        const auto videoFile = segment->GetVideoFileDescriptor();
        if (videoFile && videoFile->OpenFile(false)) videoFile->CheckGrowingFileCompletion();
        EndWorkOn(*segment);
    }
    return true;
}

bool Zarquin::Description::IsContinuationOf(const ParentMediaContainer& oldClip) const {
    const auto place = [](const std::shared_ptr<MediaSegment>& segment) {
        return std::tuple(segment->mPath, segment->mStart);
    };
    const size_t known = oldClip.mSegments.size();
    return known <= Segments().size() &&
           std::ranges::equal(oldClip.mSegments, std::span(Segments()).first(known), {}, place, place);
}

bool Zarquin::Description::HasOtherSegments() const {
    const auto place = [](const std::shared_ptr<MediaSegment>& segment) {
        return std::tuple(segment->mPath, segment->mStart, segment->mDuration);
    };
    const auto isWhole = [](const std::shared_ptr<MediaSegment>& segment) {
        const bool hasFooter = segment->GetVideoFileDescriptor()->HasFooterInLastPartition();
        segment->ReleaseFileHandles();
        return hasFooter;
    };
    ParentMediaContainer container;
    // Without any, a read has failed, and the description with it.
    return container.BuildSegments(mVideoFile) > 0 &&
           !std::ranges::equal(container.mSegments, Segments(), {}, place, place) &&
           container.Initialize(mVideoFile->mFilePath) && std::ranges::all_of(container.mSegments, isWhole);
}

/// Nothing that is known of the old files holds, not even which files the clip has.
bool Zarquin::Description::OpenReplacedClip() {
    ZEL_TRACE("Zarquin", 6, "The clip was replaced: " << zelcore::string::UTF16ToUTF8String(mAccess.path));
    auto container = std::make_shared<ParentMediaContainer>();
    if (!container->Initialize(mAccess.path)) return false; // perhaps later: somebody may be writing it
    container->mIsReplacement = true;
    mReplacedState = mClip.mDecoderState;
    mClip.TakeClip(std::move(container));
    MainConceptDecoder::PurgePoolByID(mClip.mImporterID);
    mVideoFile = mClip.GetFirstVideoFile();
    return true;
}

/// The host may hand over the record as another clip of this instance left it.
void Zarquin::Description::ForgetOtherClip() {
    mRecord.hasVideo = 0;
    if (!mClip.mContainer->mIsReplacement) ForgetSound(); // who plays the clip reads on with what he knows
    mRecord.clipName.Set(u"");
}

void Zarquin::Description::ForgetSound() {
    mRecord.hasAudio = 0;
    mRecord.audioChannels = 0;
    mRecord.audioSampleRate = 0;
    mRecord.audioDuration = 0;
}

Zarquin::VideoTiming Zarquin::Description::GetTiming(const MediaSegment& segment) const {
    if (!mRecord.hasVideo) return {};
    const auto format = segment.GetVideoFileDescriptor()->mVideoFormat.Get();
    const bool isFirst = &segment == Segments().front().get();
    return {format->mFrameRateNum,
            format->mFrameRateDen,
            format->mDuration,
            format->mOPKind,
            isFirst ? format->mLeadingFrames : 0,
            Segments().size() > 1};
}

void Zarquin::Description::DescribeKnownCompanions(const MediaSegment& segment) {
    const auto videoFile = segment.GetVideoFileDescriptor();
    const auto files = segment.mAudioFiles.Get();
    for (const auto& file : *files) {
        TrackAudioInfo sound;
        const int32_t result =
            mClip.GetAudioSourceInfo(file, mClip.mEssenceDescriptor, sound, nullptr, GetTiming(segment), videoFile);
        ThrowOnFailedRead(mReads);
        if (result == host::kNoError && sound.mNumChannels == file->mTrackAudioInfo->mNumChannels)
            file->SetTrackAudioInfo(sound);
    }
}

void Zarquin::Description::FindContent(const Structural::Preface& preface) {
    if (const auto* pattern = preface.operationalPattern())
        mFormat.mOPKind = GetOperationalPatternKind(pattern->toString());
    const bool isArriRaw = MXFUtils::IsArriRawFile(&preface);
    for (uint32_t i = 0; !(mHasPicture && mHasSound); ++i) {
        const auto* container = GetEssenceContainerData(i, &preface);
        if (!container) break;
        const EssenceKind kind = !isArriRaw                        ? ClassifyEssenceContainer(container)
                                 : LacksSoundDescriptor(container) ? kPictureOnly
                                                                   : kPictureAndSound;
        mHasPicture |= kind != kSoundOnly;
        mHasSound |= kind != kPictureOnly;
    }
}

int32_t Zarquin::Description::DescribePictures() {
    ZEL_TRACE("Zarquin", 6, "Open video files: " << Segments().size());
    for (size_t i = 0; i < Segments().size(); ++i) {
        const auto& segment = Segments()[i];
        const auto file = segment->GetVideoFileDescriptor();
        const int32_t result = mClip.GetVideoSourceInfo(i, mRecord, mFormat, mStartTimecode);
        if (result != host::kNoError) return result;

        // Who reads the clip meanwhile goes on with the length that was known, until the true one is found.
        const int64_t known = file->mVideoFormat->mDuration;
        if (mFormat.mDuration <= 0 && known > 0) mFormat.mDuration = known;
        file->SetVideoFormatInfo(mFormat);
        file->SetStartTimecode(mStartTimecode);
        if (i == 0 || !mFormat.mClipName.empty()) mRecord.clipName.Set(mFormat.mClipName);

        if (!mHasSound && mClip.mHasGrown) DescribeKnownCompanions(*segment);
        if (!mHasSound || !file->mExternalAudioPaths->empty())
            mClip.FindCompanionAudioFiles(segment, GetTiming(*segment), mRecord);
        // The host asks for each stream of such a clip by itself.
        if (!file->mExternalAudioPaths->empty()) (mRecord.streamIndex == 0 ? mHasSound : mHasPicture) = false;
        EndWorkOn(*segment);
    }
    mClip.ReportHDRMasteringData(mAccess);
    mClip.WriteSourceSettings(mRecord);
    return host::kNoError;
}

int32_t Zarquin::Description::DescribeSound() {
    int32_t result = host::kNoError;
    for (const auto& segment : Segments()) {
        if (!mHasSound) break;
        const int32_t failure = DescribeSoundOf(segment);
        if (failure != host::kNoError && !mHasPicture) result = failure; // pictures may be silent
        EndWorkOn(*segment);
    }
    FillSoundFields();
    if (mRecord.hasVideo || mRecord.hasAudio || result == host::kUnknownCodec) return result;
    return host::kNothingDescribed;
}

int32_t Zarquin::Description::DescribeSoundOf(const std::shared_ptr<MediaSegment>& segment) {
    const auto videoFile = segment->GetVideoFileDescriptor();
    auto file = segment->GetFileDescriptor(0);
    // Pictures and sound are read at the same time, each from its own position in the file.
    const bool isNew = mHasPicture && file == videoFile;
    if (isNew) file = std::make_shared<MediaFileDescriptor>(file->mFilePath, segment->mStart);
    if (mHasPicture && file->mFilePath == videoFile->mFilePath) file->ShareIndexTable(*videoFile);
    if (!mHasPicture && mFormat.mOPKind == kOpAtom && mRecord.privateData) {
        if (mClip.mHasGrown) DescribeKnownCompanions(*segment);
        mClip.FindCompanionAudioFiles(segment, GetTiming(*segment), mRecord);
        return host::kNoError;
    }
    TrackAudioInfo sound;
    const int32_t result = mClip.GetAudioSourceInfo(file, mClip.mContainer->mEssenceDescriptor.Get(), sound,
                                                    mHasPicture ? nullptr : &mStartTimecode, GetTiming(*segment),
                                                    mHasPicture ? videoFile : nullptr);
    ThrowOnFailedRead(mReads);
    if (!mHasPicture) file->SetStartTimecode(mStartTimecode);
    if (result == host::kNoError && sound.mDurationInSamples != 0) {
        file->SetTrackAudioInfo(sound);
        if (isNew) segment->AddAudioFile(file);
    }
    return result;
}

void Zarquin::Description::FillSoundFields() {
    const auto& segment = Segments().front();
    const auto firstFile = segment->GetFileDescriptor(0);
    const auto sound = firstFile ? firstFile->mTrackAudioInfo.Get() : nullptr;
    // Not sooner: the host may read sound with the record that it has, also when this description fails.
    if (!sound || sound->mNumChannels == 0 || sound->mDurationInSamples == 0) return ForgetSound();

    uint32_t channels = sound->mNumChannels;
    for (int32_t i = 1; const auto file = segment->GetFileDescriptor(i); ++i)
        channels += file->mTrackAudioInfo->mNumChannels;
    mRecord.hasAudio = 1;
    mRecord.isArriRaw = IsArriRaw();
    mRecord.audioDetail = 0;
    mRecord.audioChannels = channels;
    mRecord.audioSampleRate = static_cast<float>(sound->mSampleRate);
    mRecord.audioSampleType = sound->mSampleType;
    mRecord.audioDuration = segment->GetSoundLength();
    if (mRecord.clipName.IsEmpty()) mRecord.clipName.Set(sound->mPackageName);
    mSound = sound;
    mSoundIdentity = GetSoundIdentity();
}

std::string Zarquin::Description::GetSoundIdentity() const {
    using namespace zelcore::utility;
    HashValueMixerState state;
    const std::string pictures = mVideoFile->GetFileGUID().AsUTF8String();
    UpdateHashState(state, pictures.data(), pictures.size());
    for (const auto& segment : Segments())
        for (int32_t i = 0; const auto file = segment->GetFileDescriptor(i); ++i) {
            const HSX::FileStamp stamp = HSX::FileStamp::Read(file->mFilePath);
            UpdateHashState(state, &stamp, sizeof(stamp));
        }
    return GetHashResult(state).AsUTF8String();
}

void Zarquin::Description::PrepareAudioHandler() {
    constexpr uint32_t kFramesPerBlock = 65536;
    if (!mSound) return;
    zelcore::threads::ScopedLock lock(mClip.mAudioMutex, "PrepareAudioHandler");
    AudioHandler& audio = *mClip.mAudioHandler;
    const int64_t runningPosition = audio.mRunningPosition; // the host may play on
    const uint32_t channels = mRecord.audioChannels;
    audio.mReadMode = mRecord.isArriRaw ? AudioHandler::kReadContinuously : AudioHandler::kReadAnywhere;
    audio.SetChannelCounts(channels, channels);
    audio.mDuration = mRecord.audioDuration;
    audio.mBytesPerSample = mSound->GetBytesPerSample();
    audio.SetBufferSize(static_cast<int32_t>(audio.mBytesPerSample * channels * kFramesPerBlock));
    audio.mRunningPosition = runningPosition;
    audio.SetMode(0);
    audio.mReadCallback = ReadAudioFiles;
    audio.SetSampleFormat(IsBigEndian(mSound->mSampleType) ? AudioHandler::kIntegerBigEndian : AudioHandler::kInteger);
    audio.SetCacheContext(GetQPixSuite(), GetQPixCreator2Suite(), GetQPixCacheSuite(), mSoundIdentity.c_str(),
                          mRecord.streamIndex);
}

void Zarquin::Description::EndReplacedClip() const {
    if (mReplacedContainer) mReplacedContainer->EndPictures();
}

void Zarquin::Description::SettleLength() {
    const bool isLengthTold = mRecord.videoDuration > 0;
    if (mRecord.hasVideo && !mRecord.hasAudio && isLengthTold && mVideoFile->mVideoFormat->mDuration == 1)
        mRecord.video.isSingleFrame = 1;
    mClip.ReportFileCount();
    if (Segments().size() > 1) return AddUpSegments();
    if (mRecord.videoDuration >= 0 && mVideoFile->HasFooter()) return;

    // There is the picture by which the codec was recognised, also while no index tells of it.
    const int64_t frames = std::max<int64_t>(FindTrueLength(), mRecord.hasVideo ? 1 : 0);
    ThrowOnFailedRead(mReads);
    mRecord.videoDuration = mFormat.mDuration = frames;
    mVideoFile->SetVideoFormatInfo(mFormat);
    if (mRecord.hasAudio && frames > 0) FitSoundTo(frames);
}

void Zarquin::Description::AddUpSegments() {
    mRecord.videoDuration = GetClipDurationInFrames(*mClip.mContainer);
    int64_t samples = 0;
    for (const auto& segment : Segments()) {
        if (mSound && segment->GetSoundLength() == 0) AddSilence(*segment);
        samples += segment->GetSoundLength();
    }
    if (samples > 0) mRecord.audioDuration = samples;
}

/// A piece whose sound files are missing takes as long as its pictures, or later sound would come too early.
void Zarquin::Description::AddSilence(const MediaSegment& segment) const {
    const auto essence = mClip.mContainer->mEssenceDescriptor.Get();
    if (!essence || mRecord.frameRateNum == 0) return;
    TrackAudioInfo silence;
    silence.mDurationInSamples = ScaleLength(segment.mDuration, mSound->mSampleRate, mRecord.frameRateDen,
                                             static_cast<int64_t>(essence->ScaleFrameCount(1)) * mRecord.frameRateNum);
    segment.GetVideoFileDescriptor()->SetTrackAudioInfo(silence);
}

int64_t Zarquin::Description::FindTrueLength() {
    int64_t frames = mRecord.videoDuration;
    const auto essence = mClip.mContainer->mEssenceDescriptor.Get();
    if (mFormat.mLongGOP && !(essence->mStreamFlags & EssenceDescriptor::kProxy))
        return mVideoFile->GetIndexTable()->GetDuration() - essence->mTrackOrigin;
    const int64_t origin = essence ? essence->mTrackOrigin : 0;
    if (frames < 0 && mVideoFile->HasFooter()) {
        const int64_t counted = CountIndexedFrames();
        return counted > 0 ? std::max<int64_t>(counted - origin, 0) : frames;
    }
    // The maker's library has counted the whole frames, and reads no others. An estimate would keep seconds back.
    uint64_t whole = 0;
    if (IsArriRaw() && arrimxf_get_duration(mVideoFile->GetArriMxfFile().get(), &whole) == 0)
        return std::max<int64_t>(static_cast<int64_t>(whole) - origin, 1);
    if (mFormat.mCodec == "sraw"_codec && frames > 0) return CountWholeFrames(frames);
    const bool canEstimate = !mRecord.hasVideo || mFormat.mBitRate != 0;
    if (!mVideoFile->mExternalAudioPaths->empty()) return frames;
    int64_t stored = 0;
    if (HasPicturesOfAnySize()) {
        // Slow storage needs minutes for a long clip. Where there is another answer, nobody waits for the true one,
        // least of all a clip that plays while it is described again.
        using namespace std::chrono_literals;
        const std::chrono::milliseconds patience = mIsKnown ? 500ms : 5s;
        const std::chrono::milliseconds most = canEstimate || frames > 0 ? patience : 24h;
        stored = mVideoFile->CountWholePictures(most) / static_cast<int64_t>(essence->ScaleFrameCount(1));
    }
    if (stored <= 0 && !canEstimate) {
        if (frames >= 0) return frames;
        stored = CountIndexedFrames();
    }
    if (stored <= 0 && canEstimate) stored = mClip.EstimateFrameCount(mFormat);
    if (stored <= 0) return stored;
    const int64_t estimated = std::max<int64_t>(stored - origin, 1);
    return frames <= 0 ? estimated : std::min(frames, estimated);
}

bool Zarquin::Description::HasPicturesOfAnySize() const {
    using namespace MSDK::Pro::GenericContainer;
    constexpr int32_t kOfOneSize[] = {dv, d11, d10, uncompressed, vc3};
    const bool areElements =
        mFormat.mOPKind != kOpAtom && mVideoFile->GetEssenceContainerMapping() != clipWrapped && !mFormat.mLongGOP;
    if (!mRecord.hasVideo || !areElements || mVideoFile->mEditUnitByteCount != 0) return false;
    if (std::ranges::find(kOfOneSize, mVideoFile->GetEssenceContainerType()) != std::end(kOfOneSize)) return false;
    return mFormat.mCodec != "avci"_codec || !mVideoFile->HasEqualEditUnits();
}

int64_t Zarquin::Description::CountIndexedFrames() {
    int64_t frames = -1;
    mVideoFile->BeginGrowingFileMonitoring();
    mVideoFile->GetDuration(frames);
    // Such pictures are read without it, so nobody else will close the file that it looked into.
    if (const auto index = mVideoFile->GetIndexTable()) index->CloseFile();
    mVideoFile->ReleaseIndexTable();
    const auto essence = mClip.mContainer->mEssenceDescriptor.Get();
    return frames > 0 ? frames / static_cast<int64_t>(essence ? essence->ScaleFrameCount(1) : 1) : -1;
}

int64_t Zarquin::Description::CountWholeFrames(int64_t promised) {
    const auto essence = mClip.mContainer->mEssenceDescriptor.Get();
    uint64_t fileSize = 0;
    if (!zelcore::utility::FileUtils::GetFileSize(mVideoFile->mFilePath, fileSize)) return promised;
    const auto isWhole = [&](int64_t frame) {
        uint64_t size = 0, offset = 0;
        return mVideoFile->GetFrameInfoAtPosition(essence, frame, size, offset) == host::kNoError &&
               offset + size <= fileSize;
    };
    const auto frames = std::views::iota(int64_t{0}, promised);
    return std::max<int64_t>(std::ranges::partition_point(frames, isWhole) - frames.begin(), 1);
}

void Zarquin::Description::FitSoundTo(int64_t frames) {
    if (mRecord.frameRateNum == 0) return;
    const auto& segment = Segments().front();
    for (int32_t i = 0; const auto file = segment->GetFileDescriptor(i); ++i) {
        TrackAudioInfo sound = *file->mTrackAudioInfo.Get();
        const int64_t samples = int64_t{sound.mSampleRate} * mRecord.frameRateDen * frames / mRecord.frameRateNum;
        if (samples <= 0) continue;
        sound.mDurationInSamples = samples;
        file->SetTrackAudioInfo(sound);
        mRecord.audioDuration = samples;
    }
}

int32_t Zarquin::OnGetStreamCodecFlags(host::StreamCodecFlagsRecord& record) {
    constexpr uint32_t kCapabilityBits = 0x600;
    constexpr uint32_t kProResFamily = 2;
    record.mask = 255;
    record.capabilities = record.flags & kCapabilityBits;
    if (IsProResCodec(record.codec)) record.family = kProResFamily;
    return host::kNoError;
}

} // namespace Zarquin

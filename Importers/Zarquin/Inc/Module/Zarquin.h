#pragma once

#include "VmImportModule.h"
#include "zelcore/Threads.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

class AudioHandler;

namespace host {
struct AnalysisRecord;
struct AsyncImporterRecord;
struct AudioRequestRecord;
struct CaptionDataRecord;
struct CaptionPacketRecord;
struct CaptionScanRecord;
struct ChannelLabelsRecord;
struct ClipFrameDescriptorRecord;
struct ColorSpaceRecord;
struct ContentStateRecord;
struct CopyRecord;
struct DestinationPathRecord;
struct FileAccessRecord;
struct FileInformationRecord;
struct FormatRecord;
struct FrameSizeRecord;
struct ImportInformationRecord;
struct InputFileListRecord;
struct NativeFormatRecord;
struct OpenFileRecord;
struct RefreshSettingsRecord;
struct SettingsDialogRecord;
struct SourceSettingsRecord;
struct SourceVideoRecord;
struct StreamCodecFlagsRecord;
struct TimeInfoRecord;
} // namespace host

namespace QB {
class IdentifiedDecodeQueue;
}

namespace zelcore::utility {
class Guid;
}

namespace Zarquin {

class DecoderStateMXF;
class EssenceDescriptor;
class IEssenceDescriptorSupport;
class MediaFileDescriptor;
class MediaSegment;
class ParentMediaContainer;
struct TrackAudioInfo;
struct VideoFormatInfo;
struct WideStringPair;

/** The importer instance: one clip that the host has open.
 *
 *  Life: created empty, opened (OnOpenFile), described (OnGetInfo8), read from, perhaps quieted, which gives back
 *  what costs memory and handles until the next read, and deleted. Every handler answers a code of `ResultCodes.h`.
 *
 *  Threads: the host may describe the clip while other threads read its pictures. Opening, quieting and describing
 *  change the members under `mMutex`; the picture paths work on the copy that GetPlaybackState gives them.
 *  Requests that run on hold what they need by shared ownership and so outlive the instance. */
class Zarquin : public VmImportModule<Zarquin> {
public:
    Zarquin();
    ~Zarquin() override;
    Zarquin(const Zarquin&) = delete;
    Zarquin& operator=(const Zarquin&) = delete;

    // ---- The module as a whole

    static constexpr char kClassName[] = "Zarquin::Zarquin";
    /// Which handler answers which selector.
    static std::span<const SelectorRow<Zarquin>> GetSelectors();
    /// Selector 0. Prepares what all instances share; `kStarted`, or `kNotReady` without a metadata dictionary.
    static int32_t OnStart(host::ImportInformationRecord& record, host::StandardParameters& parameters);
    /// Selector 1. Gives back what OnStart prepared, also when it never ran.
    static int32_t OnShutDown();
    /// Where pictures are decoded; empty before the first start and after a shut-down.
    static std::shared_ptr<zelcore::threads::AsyncExecutor> GetDecodeExecutor();
    /// How many pictures are decoded at once on a machine with so many processors, unless the debug database says
    /// otherwise ("Zarquin.DecodeQueueCPUWeight").
    static uint32_t GetDecodeWidth(uint32_t processors);

    // ---- Opening and quieting

    /** Selector 39. Finds the segments of the clip and makes its decode queues.
     *  `fileHandle` receives 1: the importer reads the file itself. */
    int32_t OnOpenFile(uint64_t* fileHandle, host::OpenFileRecord& record);
    /// Selector 8. Closes files, decoders and queues; the clip stays described and the next read opens them again.
    int32_t OnQuietFile();
    /// True when the clip has a decoder state, made now or earlier.
    bool EnsureDecoderState();
    /// Makes the decode queues that are missing, for the first read after a quiet.
    void EnsureDecodeQueues();
    /// Length in frames, not in fields.
    static int64_t GetClipDurationInFrames(const ParentMediaContainer& container);
    /// How many frames a file without a complete index may hold, by its size and bit rate; 0 or less: unknown.
    int64_t EstimateFrameCount(const VideoFormatInfo& format);

    // ---- Describing

    /// Selector 81. Describes picture and sound of the clip in the host's record.
    int32_t OnGetInfo8(host::FileAccessRecord& access, host::FileInformationRecord& record);
    /// Selector 80.
    static int32_t OnGetStreamCodecFlags(host::StreamCodecFlagsRecord& record);

    // ---- Pictures

    /// Selector 47. One picture, or one pseudo-frame of data, now.
    int32_t OnGetSourceVideo(host::SourceVideoRecord& record);
    /// Selector 46. Creates the asynchronous importer of this clip.
    int32_t OnCreateAsyncImporter(host::AsyncImporterRecord& record);

    // What both picture paths read from a request of the host, which must name a frame format.

    /** Names one decoded picture for the host's queues: equal requests on one decoder state give equal names.
     *  Cancelling relies on it. */
    static zelcore::utility::Guid MakeFrameIdentifier(const host::SourceVideoRecord& record,
                                                      const DecoderStateMXF& state);
    /// Number of the picture wanted at a time in ticks, never beyond the last one that is stored.
    static int64_t GetFrameForTime(int64_t ticks, const DecoderStateMXF& state);
    /// The same for a request, which may want a compressed frame behind those that the clip shows.
    static int64_t GetWantedFrame(const host::SourceVideoRecord& record, const DecoderStateMXF& state);
    /** Stored position of the last compressed frame in a clip of groups, which may lie behind the end of the clip: the
     *  last pictures may need it. -1 where the length of the clip tells as much. */
    static int64_t GetLastStoredFrame(const ParentMediaContainer& container);
    /// The settings that the host keeps for the clip; empty when there are none.
    static std::span<const uint8_t> GetSettings(const host::SourceVideoRecord& record);
    /// A layout that only a graphics processor can produce.
    static bool IsGPUFrameFormat(uint32_t pixelFormat);
    /// No picture is wanted in this format, but the compressed frame, or a record about it.
    static bool IsHandedThrough(uint32_t pixelFormat);
    /// A packet of data is wanted that lies beside the picture.
    static bool IsDataPacket(uint32_t pixelFormat);
    /** True when the stream has a hardware session that may serve the request; it is made on first need. A stream that
     *  gets none is decoded in software from then on. `caller` and its trace category are for traces. */
    static bool PrepareHardwareDecode(const host::SourceVideoRecord& record, DecoderStateMXF& state, const char* caller,
                                      const char* category);

    // ---- Sound

    /// Selector 25. Fills one float array for each channel; silence beyond the end.
    int32_t OnReadAudio(host::AudioRequestRecord& record);
    /// Selector 64.
    int32_t OnGetChannelLabels(host::ChannelLabelsRecord& record);
    /** How the audio handler reads the clip's sound files, interleaved into whole frames of its own layout.
     *  `context` is the instance. `framesRead` is what every file could deliver. */
    static int32_t ReadAudioFiles(void* context, const AudioHandler& handler, int64_t start, uint32_t frames,
                                  uint8_t* buffer, uint32_t& framesRead);

    // ---- Captions

    /// Selector 61. Looks for captions in the clip's ANC tracks and hands out a reader that OnClose... takes back.
    int32_t OnInitiateAsyncClosedCaptionScan(host::CaptionScanRecord& record);
    /// Selector 62. The next edit unit that has captions.
    static int32_t OnGetNextClosedCaption(host::CaptionPacketRecord& record);
    /// Selector 63.
    static int32_t OnCloseClosedCaptionScan(host::CaptionScanRecord& record);
    /// Selector 76. The captions as one text. There is none: they come packet by packet.
    int32_t OnGetCaptionData(host::CaptionDataRecord& record);

    // ---- Small questions

    /// Selector 14.
    static int32_t OnGetIndFormat(int32_t index, host::FormatRecord& record);
    /// Selector 12. What the user reads about the file.
    int32_t OnGetAnalysis(host::AnalysisRecord& record);
    /// Selector 27. The pixel formats on offer, the clip's own first.
    int32_t OnGetNativePixelFormat(int32_t index, host::NativeFormatRecord& record);
    /// Selector 45. The frame sizes on offer in one pixel format.
    int32_t OnGetFrameSize(host::FrameSizeRecord& record);
    /// Selector 52. Start timecode and tape name.
    int32_t OnGetTimeInfo(host::TimeInfoRecord& record);
    enum class ColorTable { source, working };
    /// Selectors 73 (source) and 85 (working).
    int32_t OnGetColorDescription(int32_t index, host::ColorSpaceRecord& record, ColorTable table);
    /// Selectors 84 (source) and 86 (working). `settings` may be null.
    int32_t OnQueryColorSpace(host::SourceSettingsRecord* settings, host::ColorSpaceRecord& record, ColorTable table);
    /// Selector 83. The pixel format to decode to for a reduced size.
    int32_t OnSelectDecodeFormat(host::ClipFrameDescriptorRecord& record);

    // ---- Source settings of raw clips

    /// Selector 72. Lets the user change them.
    int32_t OnSourceSettingsDialog(host::SettingsDialogRecord& record);
    /// Selector 66. Puts the file's current ones into the host's record.
    int32_t OnRefreshSourceSettings(host::RefreshSettingsRecord& record);

    // ---- Files of the clip

    /// Selector 57. A text that changes when the file or its sidecar does.
    static int32_t OnQueryContentState(host::ContentStateRecord& record);
    /// Selector 59.
    int32_t OnQueryInputFileList(host::InputFileListRecord& record);
    /// Selector 56. Where the file goes in a copied card structure.
    int32_t OnQueryDestinationPath(host::DestinationPathRecord& record);
    /// Selector 51. Copies the clip whole, with progress. No half file stays behind.
    int32_t OnCopyFile(host::CopyRecord& record);
    /// Reports to the host how far OnCopyFile is; `fraction` of the running file. True: stop.
    bool ReportCopyProgress(float fraction, host::CopyRecord& record) const;

protected:
    /// What a picture request needs of the instance, safe from a description or a quiet that runs meanwhile.
    struct PlaybackState {
        std::shared_ptr<ParentMediaContainer> mContainer;
        std::shared_ptr<EssenceDescriptor> mEssenceDescriptor;
        std::shared_ptr<DecoderStateMXF> mDecoderState;
        std::shared_ptr<QB::IdentifiedDecodeQueue> mFrameDecodeQueue;
        std::shared_ptr<QB::IdentifiedDecodeQueue> mSerialDecodeQueue;
        int64_t mTicksPerFrame = 1;
        uint32_t mImporterID = 0;
    };
    PlaybackState GetPlaybackState() const;
    /// The same with what a quiet took away. The decoder state is still empty for a clip that is not described.
    PlaybackState WakePlayback();
    /// Tells the clip, its rate and its length, as they are now, to all decoder states that are still in use.
    void UpdateDecoderStates();
    /// From now on this is the instance's clip, which must be described first.
    void TakeClip(std::shared_ptr<ParentMediaContainer> container);
    /// Tells the host's file manager how many files the clip has.
    void ReportFileCount() const;
    /// Video file of the first segment, for which the descriptive selectors answer; empty when there is none.
    std::shared_ptr<MediaFileDescriptor> GetFirstVideoFile() const;

    /// One run of OnGetInfo8.
    class Description;

    /// How long the picture lasts, for sound that tells its own length in edit units or not at all.
    struct VideoTiming {
        uint32_t mFrameRateNum = 0;
        uint32_t mFrameRateDen = 1;
        int64_t mDuration = 0;      ///< frames
        uint32_t mOPKind = 0;       ///< GetOperationalPatternKind
        int64_t mLeadingFrames = 0; ///< before those, which cannot be shown: the sound beside them is left out too
        bool mIsPiece = false;      ///< of a split recording
    };

    /** Chooses the codec family of a video file and describes it: rate, length, index, names. That of the first
     * segment, which must be described first, serves the clip. 0, 2 when the file cannot be used, 9 when no codec
     * accepts it. */
    int32_t GetVideoSourceInfo(size_t segment, host::FileInformationRecord& record, VideoFormatInfo& format,
                               WideStringPair& startTimecode);
    /// From now on the clip has this codec and its rate.
    void SetEssenceDescriptor(const std::shared_ptr<EssenceDescriptor>& essence);
    /// One run of GetAudioSourceInfo.
    class SoundDescription;

    /** Describes the sound tracks that one file declares.
     *  `startTimecode` may be null; `videoFile` is empty when the sound lies in the clip's own file.
     *  0 also when no track can be used, 3 for a sample format nobody reads, 29 without metadata, 31 without file. */
    int32_t GetAudioSourceInfo(const std::shared_ptr<MediaFileDescriptor>& audioFile,
                               const std::shared_ptr<EssenceDescriptor>& essence, TrackAudioInfo& info,
                               WideStringPair* startTimecode, const VideoTiming& timing,
                               const std::shared_ptr<MediaFileDescriptor>& videoFile);
    /// Adds the sound files that the video file's own metadata names, and describes again those that the segment has.
    void AddExternalAudioSources(const std::shared_ptr<MediaSegment>& segment);
    /// Describes such a file, whose metadata stand in the video file. Results as GetAudioSourceInfo.
    int32_t GetExternalAudioSourceInfo(const std::shared_ptr<MediaFileDescriptor>& videoFile,
                                       const std::u16string& externalPath, TrackAudioInfo& info);
    class CompanionSearch;
    /// Finds the sound files that belong to a picture file of its own, adds them to the segment and remembers them.
    void FindCompanionAudioFiles(const std::shared_ptr<MediaSegment>& segment, const VideoTiming& timing,
                                 const host::FileInformationRecord& record);
    /// The sound files that the host names for the segment.
    std::vector<std::u16string> ReadHostAudioAssociation(const host::FileInformationRecord& record,
                                                         const MediaSegment& segment);
    /// Tells the host the mastering display of a PQ clip.
    void ReportHDRMasteringData(const host::FileAccessRecord& access);
    /// Gives a raw clip its source settings, in host memory that the host keeps with the clip.
    void WriteSourceSettings(host::FileInformationRecord& record);

    // Ways to one picture for OnGetSourceVideo. Answers are host::ResultCodes.

    /// From the clip as it was when somebody asked.
    int32_t GetPicture(host::SourceVideoRecord& record, const PlaybackState& state);
    int32_t DecodeFrameArriRawMXF(const host::SourceVideoRecord& record, const PlaybackState& state, int64_t frame);
    int32_t DoHWDecode(const host::SourceVideoRecord& record, const PlaybackState& state, int64_t frame);

    /// Guards all members that opening, quieting and describing change. Never held while a picture is decoded.
    mutable zelcore::threads::RecursiveMutex mMutex{"Zarquin"};
    uint64_t mImportID = 0;   ///< the host's name for this import, for its file-manager suite
    uint32_t mImporterID = 0; ///< keys the host's frame cache and the decoder pools
    std::shared_ptr<EssenceDescriptor> mEssenceDescriptor; ///< codec family and analysis; empty until described
    std::shared_ptr<IEssenceDescriptorSupport> mSupport;   ///< answers the codecs' questions about `mContainer`
    int64_t mTicksPerFrame = 1;                            ///< host time; never below 1
    bool mHasGrown = false;                                ///< a file of the clip, since it was last described
    std::array<int32_t, 2> mEditRate{1, 1};                ///< numerator, denominator
    /// Guards the audio handler while it is read from or set up. `mMutex` may be taken under it, not the reverse.
    zelcore::threads::RecursiveMutex mAudioMutex{"Zarquin::mAudioMutex"};
    std::unique_ptr<AudioHandler> mAudioHandler;      ///< never null
    std::u16string mWrapperDescription;               ///< what the user reads about the wrapping
    std::shared_ptr<ParentMediaContainer> mContainer; ///< the segments of the clip; never null
    std::shared_ptr<DecoderStateMXF> mDecoderState;   ///< made on first need
    /// It, and those from before a quiet: asynchronous importers keep theirs.
    std::vector<std::weak_ptr<DecoderStateMXF>> mDecoderStatesInUse;
    std::shared_ptr<QB::IdentifiedDecodeQueue> mFrameDecodeQueue;
    std::shared_ptr<QB::IdentifiedDecodeQueue> mSerialDecodeQueue; ///< one request at a time, for hardware sessions
    int64_t mCopyFramesDone = 0;    ///< frames of the segments that OnCopyFile has copied
    int64_t mCopyFramesCurrent = 0; ///< frames of the segment it copies now
    std::string mCaptionDataText;   ///< stays empty, see OnGetCaptionData
};

} // namespace Zarquin

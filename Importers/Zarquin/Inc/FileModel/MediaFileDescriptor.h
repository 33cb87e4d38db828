#pragma once

#include "CameraRaw/ArriRawSourceSettings.h"
#include "FileModel/HDRMasterData.h"
#include "FileModel/TrackAudioInfo.h"
#include "FileModel/VideoFormatInfo.h"
#include "FileModel/WideStringPair.h"
#include "HSX/FileStamp.h"
#include "SharedSlot.h"
#include "mxf/Forward.h"
#include "zelcore/Threads.h"
#include "zelmediatypes/ColorSpace.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

class ArriRawPictureEssenceDescriptor;
class MediaFileStatus;
class PartitionScanner;
class RDControlColor;
struct QPix;
using QPixHandle = QPix**;
struct arrimxf_file_t;

namespace ArriRaw {
class ArriRawAllocator;
class ArriRawInitialize;
namespace DataIO {
class ArriMxfClipReader;
}
} // namespace ArriRaw

namespace HSX {
class AsyncFileReader;
}

namespace MXFUtils {
class CustomFileDataSource;
}

namespace zelcore::utility {
class Guid;
}

namespace Zarquin {

class CustomAsyncAudioReader;
class CustomReader;
class EssenceDescriptor;
class GOPDecoderManager;
class GroupsInFlight;
class IndexTable;

/** One media file of a clip: its picture, with or without sound, or one of its sound files.
 *
 *  A descriptor is made closed. Opening it builds the readers and learns who wrote the file and how it is wrapped;
 *  closing gives the readers back and keeps what was learnt. Descriptors of the same file share its header metadata,
 *  frame index and growing state, but no reader. Always held by shared pointer.
 *
 *  Positions: a clip position counts frames from the start of the clip; a stored frame counts edit units from the
 *  start of this file, in the order in which they lie there.
 *
 *  Threads: any thread may call any operation. What reads the file holds `mMutex` while it does, so reads of one file
 *  wait for each other. Element readers remember a position: hold `mMutex` for as long as you use one. `mMutex` is
 *  taken before the locks of frame index and caches, never after them.
 *
 *  Objects of the header metadata are answered as shared pointers that keep the whole metadata alive; a growing file
 *  replaces it. A missing object is an empty pointer. */
class MediaFileDescriptor {
public:
    using VideoFormatInfo = ::Zarquin::VideoFormatInfo;
    using WideStringPair = ::Zarquin::WideStringPair;

    /// `startPosition`: clip position of the file's first frame.
    MediaFileDescriptor(std::u16string path, int64_t startPosition);
    virtual ~MediaFileDescriptor();
    MediaFileDescriptor(const MediaFileDescriptor&) = delete;
    MediaFileDescriptor& operator=(const MediaFileDescriptor&) = delete;

    // ---- Opening and closing

    /** True when the file is open afterwards. `smallBlocks`: read 64 KiB at a time, for files of which little is
     *  wanted; otherwise the size is the setting "Zarquin.ReadBlockSizeinKB". */
    virtual bool OpenFile(bool smallBlocks);
    /// Requests that were accepted open the file again, and come to their end. Always true.
    virtual bool CloseFile();
    virtual bool IsOpen() const;
    /// Gives the file handles back to the system. The next read takes a new one and goes on where the old one stood.
    void ReleaseFileHandles();

    /// Reads through the file's shared position: only under `mMutex`. Empty while closed.
    std::shared_ptr<CustomReader> GetReader() const { return mReader.Get(); }
    /// Reads without a lock. Opens the file when it is closed; empty when that fails.
    std::shared_ptr<HSX::AsyncFileReader> GetAsyncFileReader();
    /// The picture lies in another file: only element readers and RawMediaRead reach it.
    bool HasExternalEssence() const { return mHasExternalEssence; }
    /// Those of pictures and sound that the file names by their place beside it.
    std::vector<std::u16string> GetExternalFiles() const;

    // ---- What the header metadata say

    /// Loaded on first use, or shared with other descriptors of the file. Empty when it cannot be read.
    std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> GetPartitionMetadata();
    /// Forgets the metadata, here and for other descriptors that have not asked yet: the file has grown.
    void FlushCachedPartitionMetadata();
    std::shared_ptr<MSDK::Pro::Metadata::Structural::Preface> GetPreface();
    /// The package that describes the essence container with the pictures, or the first one.
    std::shared_ptr<MSDK::Pro::Metadata::Structural::GenericPackage> GetFirstLinkedPackage();
    std::shared_ptr<MSDK::Pro::Metadata::Structural::TimelineTrack> GetPictureTrack();
    /// Kind and mapping of MSDK::Pro::GenericContainer, chosen when the file was opened.
    int32_t GetEssenceContainerType() const { return mEssenceContainerKind; }
    int32_t GetEssenceContainerMapping() const { return mEssenceContainerMapping; }

    // ---- Length and frame index

    /// The file ends with a footer partition, as its header says.
    bool HasFooter();
    /// The same for headers that were never finished: searches the end of the file.
    bool HasFooterInLastPartition();
    /// No partition pack stands between the edit units of the first essence container.
    bool IsEssenceInOnePartition();
    /// The first edit units have one size, so that the others are found without an index.
    bool HasEqualEditUnits();
    /** Edit units up to the last one whose picture is there as a whole, in a file without its end, or up to a place
     *  that cannot be read. Those that no index tells are looked for one by one, and only once while the file grows. 0
     *  when there are none, or when it takes longer than `most`; the next call then goes on. */
    int64_t CountWholePictures(std::chrono::milliseconds most);
    /** Makes the frame index of one essence stream, or takes the one that another descriptor of the file made, and
     *  brings it up to date. `speculative`: index only as much as is needed, because the file is long or growing.
     *  `codec` is that of the pictures, 0 when it is not known. */
    void InitializeIndexTable(uint32_t bodySID, bool speculative, uint32_t codec = 0);
    /// Empty before InitializeIndexTable.
    std::shared_ptr<IndexTable> GetIndexTable() const { return mIndexTable.Get(); }
    void ReleaseIndexTable() { mIndexTable.Reset(); }
    /// For another descriptor of the same file.
    void ShareIndexTable(const MediaFileDescriptor& other) { SetIndexTable(other.GetIndexTable()); }
    /// Edit units of the first essence container. 0, or 5 with a duration of -1 when nothing tells the length.
    int32_t GetDuration(int64_t& duration);
    /// What to add to a frame of the clip to get its display position in this file's index. `essence` is the clip's.
    int64_t GetPictureOrigin(const EssenceDescriptor& essence) const;
    /** The edit unit of this file that a request for one compressed frame means. Pictures in groups are asked for by
     *  the clip position at which they are stored, others by the one at which they are shown. */
    int64_t GetEditUnitForFrame(const EssenceDescriptor& essence, int64_t frame) const;
    /// The picture frame at or next to `position` that needs no other; false when there is none in that direction.
    bool LocateNearestIFrame(int64_t position, int64_t& keyFrame, bool forward);

    // ---- Growing files

    /// Another process is still writing the file. Costs a look at the file's size now and then.
    bool IsGrowing() const;
    /// From now on the file counts as complete.
    void ResetMediaFileStatus();
    void KeepGrowingFileMonitor(bool keep);
    /// Finds out whether the file is complete; part of opening. False when it is another file than the last time.
    bool InitializeGrowingFileStatus();
    /// Lets a file without random index pack be indexed by the partitions found so far, unless the search for new ones
    /// takes longer than `most`.
    void BeginGrowingFileMonitoring(std::chrono::milliseconds most = std::chrono::hours(24));
    /// Reads a file afresh that was found complete since the last call.
    void CheckGrowingFileCompletion();
    /// What became of the file since the last call, or since it was first opened.
    enum class Change {
        none,
        continued, ///< by its recorder
        replaced,  ///< by another one: only a new descriptor can tell of it
    };
    /// Reads a file afresh that was continued.
    Change CatchUp();
    /// Learns which other files hold the essence of this one; part of opening.
    void ResolveExternalLocators(const MSDK::Pro::Metadata::Structural::Preface& preface);
    /// Lets reads fail that go on for longer than "Zarquin.FailSafeTimeoutInSeconds", until cleared.
    void ArmFailSafeTimeout();
    /// True when a read was given up since then.
    bool ClearFailSafeTimeout();

    // ---- Readers of edit units: owned by the descriptor, null when the track does not exist; only under `mMutex`

    std::shared_ptr<MSDK::Pro::MXFIO::ContentStorageReader> GetContentStorageReader(uint32_t containerIndex);
    MSDK::Pro::MXFIO::ElementReader* GetVideoElementReader();
    /// For `mTrackAudioInfo->mTracks[track]`. Replaces the reader answered before, or is the same.
    MSDK::Pro::MXFIO::ElementReader* GetAudioElementReader(uint32_t track);
    /// Reads every element of the file, through a position of its own.
    MSDK::Pro::MXFIO::EssenceReader* GetEssenceReader();
    /// The frame index must tell where elements lie, because the file's own index cannot.
    bool UsesIndexBasedReader() const;
    bool IsAvidXDCAM() const;
    bool IsArriRawFromArri() const;
    bool IsQuivraWriter500Frame1280x540(uint32_t width, uint32_t height) const;

    // ---- Frames: a result code of the host, 0 for success

    /// Bytes and file position of a stored frame; kNoFramePosition, with both 0, when it cannot be found.
    int32_t GetFrameInfo(int64_t frame, uint64_t& size, uint64_t& offset);
    int32_t GetFrameInfoAtPosition(const std::shared_ptr<EssenceDescriptor>& essence, int64_t clipPosition,
                                   uint64_t& size, uint64_t& offset);
    /// Reads what GetFrameInfo names, also when it lies in another file. kFailed unless all bytes arrive.
    int32_t RawMediaRead(void* buffer, uint64_t size, int64_t offset);
    /// Puts a stored frame into a new host buffer, which the caller disposes of.
    int32_t ReadCompressedFrame(int64_t frame, QPixHandle& buffer, uint64_t& size);
    static constexpr size_t kProxyHeaderSize = 6144;
    /// The start of a proxy file, where its parameter sets stand. False unless all of it was there.
    bool ReadSPSDataForProxy(uint8_t (&bytes)[kProxyHeaderSize]);
    /// The ANC or VBI packet of an edit unit. Its value lies in memory, so it may be read without the lock.
    std::unique_ptr<MSDK::Pro::KLV::Packet> ReadDataTrackPacket(int64_t editUnit);
    /// Writes the timecode of a stored frame into the GOP header of its MPEG-2 bytes, when they have one.
    void InsertTimeCodeIntoGOPHeader(int64_t frame, std::span<uint8_t> bytes);

    /** Decodes the group of pictures around a frame into the host's frame cache and answers the frame, which the
     *  caller disposes of; null when none came in time. `settings` and `colorSpace` name the frame in the cache. `self`
     *  is this descriptor. */
    QPixHandle DecodeGOPFrame(int64_t frame, uint32_t width, uint32_t height, uint32_t importerID,
                              const std::shared_ptr<MediaFileDescriptor>& self,
                              const std::shared_ptr<EssenceDescriptor>& essence, std::span<const uint8_t> settings,
                              const VmSDKGuid& colorSpace, bool singleFrame);
    /// Lives as long as the descriptor.
    GOPDecoderManager& GetGOPDecoderManager() const { return *mGOPDecoderManager; }
    /// The same for MPEG-2 and proxy essence.
    GroupsInFlight& GetGroupsInFlight() const { return *mGroupsInFlight; }
    // For both kinds of groups:
    /// Drops all requests for which nobody waits, and the work for later ones.
    void CancelGroups();
    /// Groups that are at work now end with the last picture that somebody wants.
    void EndWorkForLater();
    /** Gives up all groups, also when somebody waits, and takes on none from now on: another file has taken the place
     * of this one. Returns when no picture is being decoded any more, but for requests in a decode queue. */
    void CloseGroups();

    // ---- Sound

    /** Reads sample frames of all channels, interleaved, as `mTrackAudioInfo` lays them out, each track from its origin
     * on. `samplesRead` tells how many came; fewer at the end of the file. 0, kSilenceInserted, -1 when there is
     * nothing to read or the read failed, -4 after an exception. */
    virtual int32_t ReadAudioData(int64_t start, uint32_t count, uint8_t* buffer, int32_t& samplesRead);
    /// The file could not be read just now, and silence stands for what is missing. Another read may bring it.
    static constexpr int32_t kSilenceInserted = 1;
    /** The same from `offset` sample frames behind the start of a stored edit unit. Tracks whose origin lies behind
     * that of others are read so much later. */
    int32_t ReadMOGAudio(uint64_t editUnit, uint64_t offset, uint32_t count, uint8_t* buffer, int32_t& samplesRead);
    /// The edit unit that holds a stored sample frame, and how far inside.
    void GetEditUnitForSample(int64_t sample, uint64_t& editUnit, uint64_t& offset) const;

    // ---- Colour

    /// The picture descriptor names the transfer curve of ITU-R BT.2100 HLG.
    bool IsHLG();
    /// True when the file carries HDR mastering data, which `mHDRMasterData` then holds.
    bool LocateGlobalHDRData();
    bool IsPQ() const;
    /// False, and the output untouched, without HDR mastering data.
    bool GetHDRPrimaries(float (&primaries)[6]) const;
    bool GetHDRWhitePoint(float (&whitePoint)[2]) const;
    bool IsSonyRawFile() const;
    /// The bytes of the camera's own set in the header metadata.
    bool ReadSonyRawMetadataSet(std::string& bytes);
    /// True for Sony RAW files whose frames carry colour metadata, which `mSonyRawColor` then holds.
    /// `code` is written when they name a colour space.
    bool LocateSonyRawColorMetadata(uint32_t& code);

    // ---- Camera raw

    /// Makes what decoding ARRIRAW frames of this file needs, once.
    void CreateArriRawContext();
    /// Opens the file through the camera maker's library, once.
    bool CreateArriMxfClipReader();
    /// The library's file; empty unless CreateArriMxfClipReader opened it.
    std::shared_ptr<arrimxf_file_t> GetArriMxfFile() const;
    ArriRawSourceSettings GetArriRawSourceSettings();
    bool ResetArriRawSettingsFromFile();
    /// Develops from now on with the colour space that the host's source settings name. False when they name none.
    bool ApplySonyRawColorSpace(std::span<const uint8_t> settings);

    // ---- Names under which others keep things about this file

    /// Changes with the path, the described length and the modification time of the file.
    zelcore::utility::Guid GetFileGUID() const;
    /// The host's two identities of the file, for its media-accelerator suite. False when it gives none.
    bool GetMediaAcceleratorRecords(char (&path)[37], char (&content)[37]);
    bool SetStoredOption(uint32_t value);

    const std::u16string mFilePath;
    const int64_t mStartPosition;
    const std::shared_ptr<zelcore::threads::RecursiveMutex> mMutex;
    /** The picture file before this one in a split recording; set when the clip is opened. Its `mMutex` may be taken
     *  under this one's, not the reverse. */
    std::weak_ptr<MediaFileDescriptor> mPieceBefore;

    // Records that the description of the clip fills. Replaced whole, never empty: `file->mVideoFormat->mCodec`.
    void SetVideoFormatInfo(const VideoFormatInfo& format);
    void SetStartTimecode(const WideStringPair& timecode);
    void SetTrackAudioInfo(const TrackAudioInfo& info);
    SharedSlot<const VideoFormatInfo> mVideoFormat;
    SharedSlot<const WideStringPair> mWideStringPair;
    SharedSlot<const TrackAudioInfo> mTrackAudioInfo;

    /// Paths of the sound files that the metadata name; replaced whole, never empty.
    SharedSlot<const std::vector<std::u16string>> mExternalAudioPaths;
    SharedSlot<const HDRMasterData> mHDRMasterData; ///< empty without HDR mastering data
    SharedSlot<RDControlColor> mSonyRawColor;       ///< empty unless the file has Sony RAW colour metadata
    std::atomic<uint32_t> mSonyRawGammaMode = 0;    ///< the gamma mode that the camera recorded, 0 to 3
    std::atomic<uint32_t> mEditUnitByteCount = 0;   ///< bytes of each edit unit; 0 when they vary

    /// The ARRIRAW picture descriptor of the header metadata; empty for other files.
    SharedSlot<ArriRawPictureEssenceDescriptor> mArriRawPictureEssenceDescriptor;
    SharedSlot<ArriRaw::ArriRawAllocator> mArriRawAllocator; ///< CreateArriRawContext makes both
    SharedSlot<ArriRaw::ArriRawInitialize> mArriRawInitialize;
    SharedSlot<ArriRaw::DataIO::ArriMxfClipReader> mArriClipReader;

    /// Reads that frame requests have queued on the asynchronous reader.
    std::atomic<uint32_t> mQueuedAsyncReads = 0;

protected:
    // Steps of opening.
    void OpenReaders(bool smallBlocks);
    void ReadHeader();
    /// Takes the readers from under those who use the file: they go on when it is open again.
    void CloseReaders();
    /// With new metadata and new readers: those remember the partitions that the file had.
    void ReadAfresh();
    /// Element readers that were made for another index go with it.
    void SetIndexTable(std::shared_ptr<IndexTable> indexTable);
    void ChooseEssenceContainer(const MSDK::Pro::Metadata::Structural::Preface& preface);
    void ReadIdentification(const MSDK::Pro::Metadata::Structural::Preface& preface);
    void AddExternalPicture(const std::u16string& path,
                            const MSDK::Pro::Metadata::Structural::EssenceContainerData& container,
                            MSDK::Pro::MXFIO::Partition& header);
    /// Measures the frames of an ARRIRAW file into `mEditUnitByteCount`.
    void SetArriRawEditUnitByteCount();

    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> MakeVideoElementReader();
    int64_t WalkToLastPicture(std::chrono::steady_clock::time_point end);
    /// Shared by all who read a file without its end; null for others.
    std::shared_ptr<MSDK::Pro::MXFIO::WalkedUnits> GetWalkedUnits();
    /// False unless all bytes arrive.
    bool ReadFromFile(void* buffer, uint64_t size, uint64_t offset);
    /// Shows how far a read came that the fail-safe timeout may end.
    void TraceCheckpoint(const char* operation, int checkpoint) const;

    // Steps of ReadMOGAudio.
    int32_t ReadAudioTracks(const TrackAudioInfo& audio, uint64_t editUnit, uint64_t offset, uint32_t count,
                            uint8_t* buffer, int32_t& samplesRead);
    uint32_t ReadAudioTrack(MSDK::Pro::MXFIO::ElementReader& reader, const TrackAudioInfo& audio,
                            const AudioTrackEntry& track, uint64_t editUnit, uint64_t offset, uint32_t count,
                            uint8_t* buffer);
    /// Of all tracks, for a read that failed. Answers kSilenceInserted.
    static int32_t InsertSilence(const TrackAudioInfo& audio, uint32_t count, uint8_t* buffer, int32_t& samplesRead);
    /// Reads all tracks at once.
    static int32_t FetchAudio(CustomAsyncAudioReader& reader, const TrackAudioInfo& audio, uint64_t editUnit,
                              uint64_t offset, uint32_t count, uint8_t* buffer, int32_t& samplesRead);

    // Each reads one sound track from where its reader stands, `offset` sample frames further on, and answers the
    // sample frames it wrote. `frameSize` is in bytes, for the channels of the track.
    uint32_t ReadAudioDataIntoBuffer(MSDK::Pro::MXFIO::ElementReader& reader, uint32_t count, uint32_t frameSize,
                                     uint64_t offset, uint8_t* buffer);
    uint32_t ReadMultiChannelAES3Audio(MSDK::Pro::MXFIO::ElementReader& reader, uint32_t count, uint32_t channels,
                                       uint64_t offset, uint8_t* buffer);
    uint32_t ReadMultiChannelALawAudio(MSDK::Pro::MXFIO::ElementReader& reader, uint32_t count, uint32_t channels,
                                       uint64_t offset, uint8_t* buffer);
    /// Another way to the same samples: every sound element of the file in one walk, one channel in each.
    int32_t ReadInterleavedAudio(uint64_t editUnit, uint64_t offset, uint32_t count, uint8_t* buffer,
                                 int32_t& samplesRead);
    uint32_t ReadAudioDataIntoBuffer(MSDK::Pro::MXFIO::EssenceReader& reader, uint32_t count, uint32_t channels,
                                     uint32_t bytesPerSample, uint64_t offset, uint8_t* buffer);

    // Guarded by `mMutex`, except for the slots and atomics, which guard themselves.
    SharedSlot<CustomReader> mReader; ///< reads through `mDataSource`; both are built together
    std::shared_ptr<MXFUtils::CustomFileDataSource> mDataSource;
    SharedSlot<HSX::AsyncFileReader> mAsyncFileReader;
    SharedSlot<MSDK::Pro::Metadata::PartitionMetadata> mPartitionMetadata;
    SharedSlot<IndexTable> mIndexTable;
    SharedSlot<MediaFileStatus> mMediaFileStatus;        ///< shared by all descriptors of the path
    std::shared_ptr<PartitionScanner> mPartitionScanner; ///< only for files without random index pack

    std::u16string mCompanyName, mProductName, mVersionString; ///< of the program that wrote the file
    bool mHasRIP = true;                                       ///< a random index pack, the file's or a generated one
    bool mIsGeneratedRIP = false;          ///< made from the partitions that `mPartitionScanner` found
    std::atomic<bool> mIsComplete = false; ///< a footer partition was found
    std::atomic<int32_t> mEssenceContainerKind = 0, mEssenceContainerMapping = 3;
    HSX::FileStamp mStamp;       ///< of the file, from before it was last read afresh
    bool mIsReplaced = false;    ///< while it was closed, see Change
    uint32_t mHeaderBodySID = 0; ///< 0 when the header partition holds no essence
    std::atomic<bool> mFailSafeArmed = false;

    std::map<uint32_t, std::shared_ptr<MSDK::Pro::MXFIO::ContentStorageReader>> mContentStorageReaders;
    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> mVideoElementReader;
    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> mAudioElementReader;
    std::unique_ptr<MSDK::Pro::MXFIO::EssenceReader> mEssenceReader; ///< with a data source and reader of its own

    std::atomic<bool> mHasExternalEssence = false; ///< the picture lies in the first of `mExternalEssencePaths`
    std::vector<std::u16string> mExternalEssencePaths;

    std::shared_ptr<MSDK::Pro::Metadata::MetadataSet> mArriRawMetadataSet;
    std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet> mArriRawDescriptorDefinition;
    ArriRawSourceSettings mArriRawSourceSettings{};

    bool mHLGChecked = false, mIsHLG = false;
    bool mAcceleratorRecordsLoaded = false;
    char mAcceleratorRecords[2][37] = {};
    std::atomic<uint32_t> mStoredOption = 0;

    const std::unique_ptr<GOPDecoderManager> mGOPDecoderManager;
    const std::unique_ptr<GroupsInFlight> mGroupsInFlight;
};

} // namespace Zarquin

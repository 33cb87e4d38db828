#pragma once

#include "Index/GroupOrder.h"
#include "SharedSlot.h"
#include "mxf/Forward.h"
#include "mxf/IndexTables.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>

namespace MXFUtils {
class CustomFileDataSource;
}
namespace zelcore::threads {
class RecursiveMutex;
}
class PartitionScanner;

namespace Zarquin {

class CustomReader;

/** Where each edit unit of one MXF file lies, and in which order its pictures are shown.
 *
 *  Two orders of positions:
 *  - A stored position counts edit units as they lie in the file, from 0 for the first one. Index entries have it.
 *  - A display position counts pictures as they are seen, from the start of the clip. In a file that is a later piece
 *    of a clip, the first picture has the file's offset in the clip (the "offset in shot").
 *  The picture shown at place p of the file is stored at p + the temporal offset of entry p.
 *
 *  A table is made once for a file and shared by all who read it, on any thread. Operations that read the file hold the
 *  table's lock; the mappings reach the file only where the index is not loaded that far. Exceptions of the MXF
 *  library pass to the caller only where it says so. */
class IndexTable {
public:
    using Segment = MSDK::Pro::IndexTables::IndexTableSegment;

    /** An empty table; `Refresh` fills it.
     *  `scanner` knows the partitions of a file that is still being written, and may be null. `bodySID` names the
     *  essence, `offsetInShot` is the display position of the file's first picture. `isICR`: the file comes from a
     *  writer whose segments end in an entry with a wrong temporal offset. `speculative` reads the first segments only,
     *  the others when they are asked for. */
    IndexTable(const std::u16string& filePath, std::shared_ptr<PartitionScanner> scanner, uint32_t bodySID,
               int64_t offsetInShot, bool isICR, bool speculative);
    virtual ~IndexTable();
    IndexTable(const IndexTable&) = delete;
    IndexTable& operator=(const IndexTable&) = delete;

    /** What the pictures are coded in. The index of some H.264 and HEVC files leaves out in which order they are shown,
     *  and where decoding can start. The positions below then come from the pictures, which are read as far as somebody
     *  asks; any of these operations may throw IOError for such a file. */
    void SetCodec(uint32_t codec) { mCodec = codec; }
    /// For who knows only the file that was here before: what others have found in this one holds.
    void SuggestCodec(uint32_t codec) {
        uint32_t unknown = 0;
        mCodec.compare_exchange_strong(unknown, codec);
    }

    // ---- Positions

    /// The segment that holds a stored position, perhaps read from the file now. Null when there is none.
    std::shared_ptr<const Segment> FindSegment(int64_t storedPosition);
    /** The entry of a stored position. Where the edit units have a constant size, and no entries, it is computed.
     *  Throws InvalidIndexSegment when the index does not reach there. */
    MSDK::Pro::IndexTables::IndexEntry GetIndexEntryForPosition(int64_t storedPosition);
    /// The stored position of a picture, relative to this file. Throws as above.
    int64_t GetStoredPosition(int64_t displayPosition);
    /// The display position of an edit unit; -1 when no picture near it is stored there.
    int64_t GetDisplayPosition(int64_t storedPosition);
    /** The first picture to be seen of the six edit units from the given one on. Without any it is the position itself,
     *  as a display position. */
    int64_t GetEarliestPresentationFrame(int64_t storedPosition);
    /** The stored position at which decoding must start to show a picture. Positions past the end count as the last
     *  one. `stepBack`: the file's key frames are noted one frame late for some pictures. Throws as above. */
    int64_t GetKeyFrameForPosition(int64_t displayPosition, bool alreadyStepped, bool stepBack);
    /// The display position of the first I frame at or after a picture; false when none is near. Throws as above.
    bool GetNextIFrame(int64_t displayPosition, int64_t& iFramePosition);
    /// Edit units between I frames, at least 15.
    uint32_t GetGOPLength();
    /// The first two pictures to be seen need a frame before them: the file was cut out of a longer one.
    bool HasLeadingBFrames();

    // ---- Lengths

    /// Pictures that can be shown. 0 while none is known; grows with each `Refresh` of a file that is being written.
    int64_t GetDuration();
    /// Edit units that the index covers, after bringing the duration up to date.
    int64_t GetStoredDuration();
    /// Edit units of the segments read so far.
    int64_t GetTotalEditUnitCount();
    /** Bytes of picture essence that the index covers, estimated. `variable`: edit units differ in size; `largest`:
     *  bytes of the largest picture. Either may be null. All are 0 and false for an empty table. */
    int64_t GetMaxEditUnitSize(bool* variable, uint64_t* largest);

    // ---- Packets, read through the caller's reader. Exceptions of the MXF library pass to the caller.

    /** The picture element of an edit unit, or none. `flags` are those of its index entry, `keyFrameDistance` counts
     *  the edit units back to its key frame. */
    std::unique_ptr<MSDK::Pro::KLV::Packet> GetVideoPacket(const std::shared_ptr<CustomReader>& reader,
                                                           int64_t storedPosition, uint8_t& flags,
                                                           uint32_t& keyFrameDistance);
    /// The sound element with this number, or none.
    std::unique_ptr<MSDK::Pro::KLV::Packet> GetAudioPacket(const std::shared_ptr<CustomReader>& reader,
                                                           int64_t storedPosition, uint32_t soundElement);

    // ---- The file

    /** Reads what the file's index holds now, from its cache file when there is one, and leaves the file closed. Throws
     *  IOError when the file cannot be read. */
    void Refresh();
    /// Opens the table's own file again, where it stood. Throws IOError when it is gone.
    void ReopenFile();
    /// A later look-up opens the file again.
    void CloseFile();
    /// Tables write their cache files later, on a thread of their own: this returns when all are written.
    static void FinishSaving();

    // ---- What the table is like

    uint32_t GetBodySID() const { return mBodySID; }
    int64_t GetOffsetInShot() const { return mOffsetInShot; }
    /// The file's index could not be read to its end, because a partition did not advance.
    bool IsSpeculativeIndex() const { return mIndexWalkStalled; }
    /// Only the first segments were read; others follow as positions ask for them.
    bool WasBuiltSpeculatively() const { return mSpeculative; }
    /// The library cannot list the file's index segments: element readers must go through this table.
    bool HasIndexThatMOGCannotRead() const { return mHasIndexThatMOGCannotRead; }
    /// One element holds all pictures of the clip. Throws IOError when the file cannot be read.
    bool IsClipWrapped();

private:
    using Entry = MSDK::Pro::IndexTables::IndexEntry;
    using Partition = MSDK::Pro::MXFIO::Partition;
    using SegmentTable = MSDK::Pro::IndexTables::IndexTable;
    class NearbyEntries;
    /// The host's identifiers of the media file, which change with it.
    struct CacheKeys {
        char a[40] = {}, b[40] = {};
    };

    static constexpr const char* kTraceCategory = "Zarquin.IndexTable";
    static constexpr int kProfilingVolume = 6;

    // Positions
    int64_t FindDisplayPosition(int64_t storedPosition, NearbyEntries& entries) const;
    static bool IsFarFromKeyFrame(const Entry& entry, int64_t storedPosition, NearbyEntries& entries);
    /// `entry` is that of the position.
    bool IsKeyFrame(const Entry& entry, int64_t storedPosition, NearbyEntries& entries);
    int64_t FollowKeyFrameOffset(int64_t stored);

    // What the pictures tell where the index leaves it out
    void NoteWhatIsLeftOut(const Segment& segment);
    /// An I frame that the index takes for a key frame, though pictures behind it may refer to some before it.
    bool IsPlainIFrame(const Entry& entry, int64_t storedPosition);
    /// From a place of the file to the stored position of the picture shown there. `entry` is that of the place.
    int64_t GetTemporalOffset(int64_t place, const Entry& entry);
    GroupOrder& FindGroup(int64_t storedPosition);
    // Hold mMutex for these.
    /// Of a position that the index has. Empty when the picture is damaged.
    std::vector<uint8_t> ReadStartOfPicture(int64_t storedPosition, size_t most);
    /// The element of an edit unit that passes the test; null when it is damaged.
    std::unique_ptr<MSDK::Pro::KLV::Packet>
    FindElement(int64_t storedPosition, const std::function<bool(const MSDK::Pro::KLV::Packet*)>& isWanted);

    // Packets
    std::unique_ptr<MSDK::Pro::KLV::Packet>
    ReadElement(CustomReader& reader, int64_t storedPosition, const Segment& segment,
                const std::function<bool(const MSDK::Pro::KLV::Packet*)>& isWanted);
    /// Where the first element of an edit unit begins. Throws InvalidIndexSegment when the segment has no entry for it.
    uint64_t GetElementStreamOffset(const Segment& segment, int64_t storedPosition) const;
    /// Finds out whether the first edit unit has parameter sets that the index leaves out, once the second one is
    /// there.
    void FindUncountedBytes(CustomReader& reader);

    // Building
    void BuildIndexTable(CustomReader& reader);
    /// Reads the segments of all partitions, or of as many as a speculative table needs. Null when there are none.
    std::shared_ptr<SegmentTable> ReadSegments(CustomReader& reader);
    /// Of partitions that a growing file got since then.
    void ReadNewSegments();
    // These add to the table, which they make for the first segment, and answer the last one, which it owns, or null.
    const Segment* ReadSegmentsOfPartition(CustomReader& reader, uint64_t partitionOffset,
                                           std::shared_ptr<SegmentTable>& table);
    const Segment* AcceptSegment(std::unique_ptr<Segment> segment, uint64_t partitionOffset,
                                 std::shared_ptr<SegmentTable>& table);
    const Segment* AddSegment(std::shared_ptr<SegmentTable>& table, std::unique_ptr<Segment> segment);
    bool IsOfThisBody(const Segment& segment) const;
    /// Mends what some writers do.
    std::unique_ptr<Segment> AdjustSegment(std::unique_ptr<Segment> segment, bool isFirst) const;
    /// A segment with an entry for each field gets one for each frame.
    static std::unique_ptr<Segment> CollapseFieldIndexEntries(const Segment& segment, bool isFirst);
    static void FixLastEntryTemporalOffset(Segment& segment);

    // Cache file
    std::optional<CacheKeys> GetCacheKeys() const;
    /// Does nothing for an index that is not the whole one of the file.
    void SaveIndexTable();
    /// False, with the table unchanged, when there is no usable cache file.
    bool LoadIndexTable();
    std::shared_ptr<SegmentTable> ReadCachedSegments(std::span<const uint8_t> bytes);

    // Duration
    /// Keeps what is known when nothing tells more.
    void UpdateDuration();
    void GetDurationFromIndexTable();
    void GetDurationFromLastPartition();
    std::unique_ptr<Segment> FindLastSegmentInFile();
    std::unique_ptr<Segment> ReadLastSegment(Partition& partition) const;
    /// `segment` is the last one of the file.
    void SetDuration(const Segment& segment);
    int64_t CountEditUnits(uint32_t editUnitByteCount);

    // Partitions
    std::shared_ptr<const Segment> SearchPartitionsForSegment(int64_t storedPosition);
    /// Adds segments to the table until one holds the position; false when none does.
    bool SearchPartitions(std::shared_ptr<SegmentTable>& table, int64_t storedPosition);
    /** The partition that holds an edit unit whose first element begins at this place of the essence stream, which
     *  afterwards is as `gotoBodyRelativePosition` takes it. Null when there is none. */
    Partition* LocatePartition(CustomReader& reader, const Segment& segment, uint64_t& elementStreamOffset);
    Partition* FindPartitionOfSegment(CustomReader& reader, const Segment& segment, uint64_t& streamOffset);
    Partition* FindPartitionOfOffset(CustomReader& reader, uint64_t& streamOffset);
    /** Whether the partition at this place of the file holds this place of the essence stream. While they record, some
     *  writers leave open where the essence of a partition begins: it is then taken to begin at `expectedBodyOffset`,
     *  and `streamOffset` counts from there afterwards. */
    bool IsExpectedPartition(CustomReader& reader, Partition*& partition, uint64_t partitionOffset,
                             uint64_t expectedBodyOffset, uint64_t& streamOffset);
    Partition* GetPartitionAfterOffset(CustomReader& reader, uint64_t offset);

    // Trace output
    void DumpFullTable(CustomReader& reader);
    void DumpSegment(int32_t entryNumber, uint64_t keyOffset, const Segment& segment);
    static void DumpRandomIndexPack(const MSDK::Pro::Packs::RandomIndexPack& pack);

    /// Empty until the file was found to have segments. Replaced as a whole: hold a copy while working with it.
    SharedSlot<SegmentTable> mSDKIndexTable;
    std::set<uint64_t> mSearchedPartitions;                        ///< offsets of those whose segments were read
    int64_t mEditUnitsPerIndexSegment = 0;                         ///< length of the first segment that has one
    std::map<MSDK::Pro::Types::UUID, uint64_t> mSegmentPartitions; ///< segment -> offset of the partition it came with
    std::optional<CacheKeys> mCacheKeys;                           ///< from before the index was read
    bool mSavedToCache = false;
    bool mHasEntryForEachField = false; ///< in the file
    std::atomic<int64_t> mDuration = 0; ///< pictures; 0: not known yet
    const uint32_t mBodySID;
    std::atomic<int64_t> mIndexTableTotalEntryCount = 0; ///< edit units; positions from there on have no segment
    std::atomic<uint32_t> mGOPLength = 0;                ///< 0: not measured yet
    const std::u16string mFilePath;
    const std::shared_ptr<PartitionScanner> mPartitionScanner;
    const int64_t mOffsetInShot;
    std::atomic<bool> mHasIndexThatMOGCannotRead = false;
    std::atomic<bool> mSpeculative;
    std::atomic<bool> mIndexWalkStalled = false;
    std::atomic<uint32_t> mCodec = 0;
    std::atomic<bool> mMarksKeyFrames = false; ///< the index does, or its first one at least
    std::atomic<bool> mLeavesOutOrder = false; ///< a segment has B frames, and says that none is reordered
    std::map<int64_t, GroupOrder> mGroups;     ///< by the stored position of their key frame
    GroupOrder* mGroupBeingRead = nullptr;     ///< the only one; null for none
    std::map<int64_t, bool> mIFrames;          ///< stored positions of doubtful ones -> plain
    std::optional<bool> mIsClipWrapped;        ///< none before somebody asked
    /// In the first edit unit, beyond the size that the index gives to all. Negative before somebody asked.
    std::atomic<int64_t> mUncountedBytes = -1;
    const bool mFixLastEntryTemporalOffset;
    zelcore::threads::RecursiveMutex& mMutex; ///< one of a process-wide pool
    std::shared_ptr<CustomReader> mReader;
    std::shared_ptr<MXFUtils::CustomFileDataSource> mDataSource;
};

} // namespace Zarquin

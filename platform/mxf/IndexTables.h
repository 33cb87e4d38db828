#pragma once

#include "mxf/Klv.h"

#include <functional>
#include <map>
#include <mutex>
#include <optional>

/** Where each edit unit lies in the essence stream of its body, and in which order edit units are shown. */
namespace MSDK::Pro::IndexTables {

bool isIndexTableSegment(const KLV::Key& key);

/** Bytes of the parameter sets that recorders write before the first picture only, which is so much longer than the
 *  others. An index that gives all edit units one size does not count them. */
constexpr uint64_t kParameterSetBytes = 512;

/** One edit unit. */
class IndexEntry {
public:
    static constexpr uint8_t kRandomAccess = 0x80;
    static constexpr uint8_t kForwardPrediction = 0x20;
    static constexpr uint8_t kBackwardPrediction = 0x10;

    IndexEntry() = default;
    /// Throws `NotEnoughData`.
    IndexEntry(DataIO::BoundedDataSource& source, uint32_t sliceCount, uint32_t posTableCount);
    IndexEntry(const IndexEntry& other);
    IndexEntry(IndexEntry&&) noexcept = default;
    IndexEntry& operator=(const IndexEntry& other);
    IndexEntry& operator=(IndexEntry&&) noexcept = default;

    /// From the place of a frame in display order to the stored place of that frame.
    int8_t temporalOffset() const { return mTemporalOffset; }
    void temporalOffset(int8_t offset) { mTemporalOffset = offset; }
    /// To the stored frame at which decoding must start.
    int8_t keyFrameOffset() const { return mKeyFrameOffset; }
    void keyFrameOffset(int8_t offset) { mKeyFrameOffset = offset; }
    uint8_t flags() const { return mFlags; }
    void flags(uint8_t flags) { mFlags = flags; }
    bool forwardPrediction() const { return mFlags & kForwardPrediction; }
    bool backwardPrediction() const { return mFlags & kBackwardPrediction; }
    /// Position in the essence stream of the body, across all its partitions.
    uint64_t streamOffset() const { return mStreamOffset; }
    void streamOffset(uint64_t offset) { mStreamOffset = offset; }

    /// From the start of the edit unit to the start of slices 1, 2, ...
    std::span<const uint32_t> sliceOffsets() const;
    void sliceOffsets(std::span<const uint32_t> offsets);
    std::span<const Types::Rational> posTable() const;
    void posTable(std::span<const Types::Rational> positions);

private:
    // Enough for picture, sound and data: an hour has 90,000 entries, which should not allocate.
    static constexpr uint32_t kInlineSlices = 3;
    struct Overflow {
        std::vector<uint32_t> slices;
        std::vector<Types::Rational> posTable;
    };
    Overflow& overflow();

    int8_t mTemporalOffset = 0;
    int8_t mKeyFrameOffset = 0;
    uint8_t mFlags = 0;
    uint8_t mSliceCount = 0;
    std::array<uint32_t, kInlineSlices> mSlices{};
    uint64_t mStreamOffset = 0;
    std::unique_ptr<Overflow> mOverflow;
};

/** Where one element stands within every edit unit. */
class DeltaEntry {
public:
    DeltaEntry() = default;
    explicit DeltaEntry(DataIO::BoundedDataSource& source);

    /// -1 when the element takes part in the reordering of pictures.
    int8_t posTableIndex() const { return mPosTableIndex; }
    void posTableIndex(int8_t index) { mPosTableIndex = index; }
    uint8_t slice() const { return mSlice; }
    void slice(uint8_t slice) { mSlice = slice; }
    /// From the start of the slice.
    uint32_t elementDelta() const { return mElementDelta; }
    void elementDelta(uint32_t delta) { mElementDelta = delta; }

private:
    int8_t mPosTableIndex = 0;
    uint8_t mSlice = 0;
    uint32_t mElementDelta = 0;
};

class DeltaEntryArray {
public:
    uint64_t size() const { return mEntries.size(); }
    /// Throws `InvalidIndexSegment` beyond the end.
    const DeltaEntry& at(uint64_t i) const;

private:
    friend class IndexTableSegment;
    std::vector<DeltaEntry> mEntries;
};

/** Hands over the entries of an array one after the other: `count` of them, each `distance` bytes behind the one before
 *  and at least `size` long. Ends early at a long run of zeros, where nothing was ever written. Throws
 *  `InvalidIndexSegment` for a distance that no entry has, `NotEnoughData`. */
void readEntries(KLV::Value& value, uint64_t count, uint64_t distance, uint64_t size,
                 const std::function<void(DataIO::BoundedDataSource&)>& take);

class SegmentListener;

/** The edit units of one stretch of a body.
 *
 *  Either each has an entry, or all have the same size, `editUnitByteCount`, and there are no entries. Entry numbers
 *  count from the start of the segment; one out of range throws `InvalidIndexSegment`. */
class IndexTableSegment {
public:
    /// Bytes of the KLV length field that `serialize` writes. Without an InstanceUID the segment gets a new one.
    explicit IndexTableSegment(uint8_t lengthFieldSize) : IndexTableSegment(lengthFieldSize, Types::UUID::generate()) {}
    IndexTableSegment(uint8_t lengthFieldSize, const Types::UUID& instanceUID);
    /** Reads a segment from its packet. Throws `InvalidIndexSegment` or `NotEnoughData` for one that is damaged. The
     *  listener must be null. */
    explicit IndexTableSegment(KLV::Packet& packet, SegmentListener* listener = nullptr);
    virtual ~IndexTableSegment() = default;
    IndexTableSegment(const IndexTableSegment&) = delete;
    IndexTableSegment& operator=(const IndexTableSegment&) = delete;

    /// Of the whole packet.
    virtual uint64_t serializedSize() const;
    void serialize(DataIO::DataSink& sink) const;

    // Null when the segment does not have the item; setting null removes it.
    const Types::UUID* instanceUID() const { return get(mInstanceUID); }
    void instanceUID(const Types::UUID* uid) { set(mInstanceUID, uid); }
    const Types::Rational* indexEditRate() const { return get(mEditRate); }
    void indexEditRate(const Types::Rational* rate) { set(mEditRate, rate); }
    const Types::Position* indexStartPosition() const { return get(mStartPosition); }
    void indexStartPosition(const Types::Position* position) { set(mStartPosition, position); }
    /// 0 when the segment covers all from its start on.
    const Types::Length* indexDuration() const { return get(mDuration); }
    void indexDuration(const Types::Length* duration) { set(mDuration, duration); }
    /// 0 when edit units differ in size.
    const Types::UInt32* editUnitByteCount() const { return get(mEditUnitByteCount); }
    void editUnitByteCount(const Types::UInt32* count) { set(mEditUnitByteCount, count); }
    const Types::UInt32* indexSID() const { return get(mIndexSID); }
    void indexSID(const Types::UInt32* sid) { set(mIndexSID, sid); }
    const Types::UInt32* bodySID() const { return get(mBodySID); }
    void bodySID(const Types::UInt32* sid) { set(mBodySID, sid); }
    /// Slice offsets of each entry.
    const Types::UInt8* sliceCount() const { return get(mSliceCount); }
    void sliceCount(const Types::UInt8* count) { set(mSliceCount, count); }
    const Types::UInt8* posTableCount() const { return get(mPosTableCount); }
    void posTableCount(const Types::UInt8* count) { set(mPosTableCount, count); }

    /// The first edit unit of the segment, and how many follow from there: `kEndless` when all have one size and the
    /// segment does not say where they end.
    static constexpr uint64_t kEndless = UINT64_MAX;
    int64_t start() const { return mStartPosition ? mStartPosition->value() : 0; }
    uint64_t duration() const;
    /** Where one of its edit units begins in the essence stream, when all have the same size; none beyond all reason.
     *  Only a table knows what lies before the segment: without one, or without segments before, all have that size. */
    std::optional<uint64_t> constantStreamOffset(int64_t position) const;

    uint64_t indexEntryCount() const { return mEntries.size(); }
    const IndexEntry& indexEntry(uint64_t i) const;
    /// Before many are added.
    void reserveIndexEntries(uint64_t count) { mEntries.reserve(count); }
    /// Becomes entry `i`; those from there on move up.
    void addIndexEntry(uint64_t i, IndexEntry entry);
    void removeIndexEntry(uint64_t i);

    uint64_t deltaEntryCount() const { return mDeltaEntries.size(); }
    const DeltaEntry& deltaEntry(uint64_t i) const { return mDeltaEntries.at(i); }
    void addDeltaEntry(uint64_t i, const DeltaEntry& entry);
    /// Null when there are none.
    const DeltaEntryArray* deltaEntryArray() const { return mDeltaEntries.size() ? &mDeltaEntries : nullptr; }

private:
    friend class IndexTable;
    /// Sizes of what `serialize` writes.
    struct Layout;
    Layout layout() const;
    void readDeltaEntries(KLV::Value& value, uint64_t length);
    void readIndexEntries(KLV::Value& value, uint64_t length);

    template <class T>
    static const T* get(const std::optional<T>& item) {
        return item ? &*item : nullptr;
    }
    template <class T>
    static void set(std::optional<T>& item, const T* value) {
        item = value ? std::optional<T>(*value) : std::nullopt;
    }

    uint8_t mLengthFieldSize;
    std::optional<Types::UUID> mInstanceUID;
    std::optional<Types::Rational> mEditRate;
    std::optional<Types::Position> mStartPosition;
    std::optional<Types::Length> mDuration;
    std::optional<Types::UInt32> mEditUnitByteCount;
    std::optional<Types::UInt32> mIndexSID;
    std::optional<Types::UInt32> mBodySID;
    std::optional<Types::UInt8> mSliceCount;
    std::optional<Types::UInt8> mPosTableCount;
    DeltaEntryArray mDeltaEntries;
    std::vector<IndexEntry> mEntries;
    /// Where the first edit unit begins, when all have the same size and the table has segments before this one.
    std::optional<uint64_t> mStreamStart;
};

/** The segments of one body, in the order of their start positions.
 *
 *  Any thread may call it while another adds segments. Segments never move or die while the table lives. */
class IndexTable {
public:
    IndexTable(uint32_t indexSID, uint32_t bodySID) : mIndexSID(indexSID), mBodySID(bodySID) {}

    uint32_t indexSID() const { return mIndexSID; }
    uint32_t bodySID() const { return mBodySID; }

    /** Of two segments with one start the longer counts, the earlier one when they are equal; the other one stays
     *  allocated. With `checkOverlap` a segment that covers positions of another one throws `InvalidIndexSegment`. */
    void add(std::unique_ptr<IndexTableSegment> segment, bool checkOverlap);
    /// The segment that holds the edit unit; null when there is none.
    const IndexTableSegment* find(int64_t position) const;

    uint64_t size() const;
    std::vector<const IndexTableSegment*> segments() const;
    /// Null in an empty table.
    const IndexTableSegment* first() const;
    const IndexTableSegment* last() const; ///< the one that ends last

private:
    const uint32_t mIndexSID;
    const uint32_t mBodySID;
    mutable std::mutex mMutex;
    const IndexTableSegment* findLocked(int64_t position) const;
    std::optional<uint64_t> endBefore(const IndexTableSegment& segment) const;

    std::map<int64_t, const IndexTableSegment*> mByStart;
    uint64_t mLongest = 0; // duration of any segment: none that starts further back reaches a position
    std::vector<std::unique_ptr<IndexTableSegment>> mSegments;
};

} // namespace MSDK::Pro::IndexTables

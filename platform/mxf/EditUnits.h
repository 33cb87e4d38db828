#pragma once

#include "mxf/IndexTables.h"
#include "mxf/Partitions.h"

#include <chrono>
#include <mutex>
#include <set>

namespace MSDK::Pro::MXFIO {

class ContentStorageProfile;

/** Where walks over the essence of one file have found edit units. It outlives the readers of a file that is being
 *  written, and all of them may share it, on any thread. */
class WalkedUnits {
public:
    /// Somebody has come to the end of the file, so that others soon find all that was written since.
    bool isCounted();

private:
    friend class EditUnits;
    using Walks = std::map<uint64_t, std::vector<uint64_t>>; // the places of units, by the first one of each walk
    struct Body {
        Walks walks;
        bool isCounted = false; // the last walk has come to the end of the file once
    };
    std::mutex mMutex; // guards the bodies
    std::map<uint32_t, Body> mBodies;
};

/** Where the edit units of one body lie.
 *
 *  The index tells, as far as there is one. Beyond it a walk over the essence finds each unit by the packet with which
 *  all of them begin, and remembers its place. Partitions and index segments are read as positions ask for them. */
class EditUnits {
public:
    /// A packet of the body.
    struct Element {
        KLV::Header header;
        uint64_t offset;  // of its key
        uint64_t written; // bytes in the file from its value on: fewer than its length while it is being written
        uint64_t valueOffset() const { return offset + KLV::Key::kSize + header.lengthFieldSize; }
        uint64_t end() const { return valueOffset() + header.valueLength; }
    };

    /// What the index says of a unit.
    struct IndexedUnit {
        uint64_t streamOffset;
        uint64_t size;                        // 0 for the last unit of a segment, whose end the index does not tell
        const IndexTables::IndexEntry* entry; // null when all units have one size
    };

    /// The first packet of a unit.
    struct Place {
        uint64_t offset;
        const IndexTables::IndexEntry* entry = nullptr;
    };

    /// The profile may be null, and so may `walked`, when nobody has walked before.
    EditUnits(std::shared_ptr<Reader> reader, uint32_t bodySID, uint32_t indexSID,
              std::shared_ptr<ContentStorageProfile> profile, std::shared_ptr<WalkedUnits> walked = nullptr);

    /// None beyond the end of the essence, as far as it is written.
    std::optional<Place> find(uint64_t unit);
    std::optional<IndexedUnit> indexed(uint64_t unit);
    /// Those that have begun, by a walk over all that the index leaves out. When that takes longer than `most`, the
    /// next call goes on, and the answer is none, or those found so far in a file that was counted before.
    std::optional<uint64_t> count(std::chrono::milliseconds most);
    /// The first packet at or behind this place that is no fill, if need be in the body's next partition.
    std::optional<Element> elementAt(uint64_t offset);
    /// The same from the start of the body.
    std::optional<Element> firstElement();
    /// None when the file has no such body.
    std::optional<uint64_t> bodyStart() const;

    /// Whether the first element of a track holds more than the first unit: then the index counts in its value.
    bool isClipWrapped(const Element& element);

    /// In which the index counts.
    std::optional<Templates::Rational<int32_t>> indexRate();
    uint32_t bodySID() const { return mBodySID; }
    Reader& reader() const { return *mReader; }

private:
    void readIndexOf(Partition& partition);
    const IndexTables::IndexTableSegment* segmentOf(uint64_t unit);
    std::optional<uint64_t> placeOf(const IndexedUnit& unit);
    void addUncountedBytes(IndexedUnit& unit);
    std::optional<uint64_t> lastIndexed() const;
    std::optional<uint64_t> walkedPlaceOf(uint64_t unit);
    std::optional<uint64_t> walkTo(uint64_t unit);
    // Whoever calls these holds the lock of `mWalked`.
    WalkedUnits::Walks::value_type* findWalk(uint64_t unit);
    void startBehindIndex();
    bool walkOn(std::vector<uint64_t>& places, std::unique_lock<std::mutex>& lock);
    uint64_t constantSize(const std::vector<uint64_t>& places) const;

    std::optional<uint64_t> nextUnitBehind(uint64_t offset);
    /// As `elementAt`, but leaves `written` open: to ask for the size of the file takes longer than all else here.
    std::optional<Element> nextElement(uint64_t offset);

    std::shared_ptr<Reader> mReader;
    uint32_t mBodySID;
    uint32_t mIndexSID;
    std::shared_ptr<ContentStorageProfile> mProfile;

    bool mHasPartitionList;
    std::vector<Partition*> mBodies; // those found so far, in file order
    IndexTables::IndexTable mIndex;
    std::set<const Partition*> mIndexesRead;
    Partition* mLastIndexPartition = nullptr;
    const std::shared_ptr<WalkedUnits> mWalked;
    WalkedUnits::Body& mWalkedBody;
    std::optional<KLV::Key> mOpeningKey;     // of all units
    std::optional<uint64_t> mUncountedBytes; // none before another unit than the first was found
};

} // namespace MSDK::Pro::MXFIO

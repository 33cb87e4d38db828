#pragma once

#include "mxf/Packs.h"

#include <functional>
#include <unordered_map>

namespace MSDK::Pro {

namespace MetaMetadata {
class Dictionary;
}
namespace Metadata {
class PartitionMetadata;
}

namespace MXFIO {

class Reader;

/** A part of a file: its pack, then header metadata, index-table segments and essence, each of which may be missing.
 *
 *  It has one cursor for its index and one for its body, which do not depend on the position of the reader's source.
 *  A "next" call goes past the packet that it returned before, whether or not that was read. Offsets are those of the
 *  file, including bytes that stand before the header partition. */
class Partition {
public:
    const Packs::PartitionPack& pack() const { return mPack; }
    /// Byte 14 is the status; 11 tells a generic stream, which holds other data than essence.
    const KLV::Key& packKey() const { return mPackKey; }

    uint64_t partitionAbsoluteOffset() const { return mOffset; }
    /// Where the header metadata end, also when no index follows.
    uint64_t indexTableAbsoluteOffset() const { return mIndexOffset; }
    uint64_t bodyAbsoluteOffset() const { return mBodyOffset; }

    /// Both cursors back to their start.
    void rewind();
    /// Moves the body's cursor to a position of the essence stream, as index entries give it.
    void gotoBodyRelativePosition(uint64_t streamOffset);

    /** The next packet of the body, fill included; null at its end. A packet that is longer than the file, as in one
     *  that is still being written, is returned too: only reading it fails. The hint has no effect. */
    std::unique_ptr<KLV::Packet> nextBodyKLV(uint64_t hint = 0);

    /** The next index-table segment, null behind the last. Throws `InvalidFormat` when something else stands between
     *  them or a packet crosses the end of the index. */
    std::unique_ptr<KLV::Packet> nextIndexTableSegmentsKLV() { return nextIndexTableSegmentsKLV(mIndexCursor); }
    /// The same with a cursor of the caller's own, which begins empty.
    std::unique_ptr<KLV::Packet> nextIndexTableSegmentsKLV(std::optional<uint64_t>& cursor);

    /** For callers that read the index packet by packet from the reader's `klvReader`: whether that source has reached
     *  the body, the next partition or the random index pack. */
    bool atEndOfIndexTable() const;

    /** Hands out each packet of the header metadata, as far as the file goes. Some writers put packets of their own
     *  among them, whose keys are no labels of any register: those are passed over. */
    void forEachMetadataPacket(const std::function<void(KLV::Packet&)>& visit);
    /// Every set of the header metadata, read afresh; null when the partition has none.
    std::shared_ptr<Metadata::PartitionMetadata> headerMetadata();

    Partition(const Partition&) = delete;
    Partition& operator=(const Partition&) = delete;

private:
    friend class Reader;
    Partition(Reader& reader, uint64_t offset, KLV::Packet& pack);

    Reader& mReader;
    KLV::Key mPackKey;
    Packs::PartitionPack mPack;
    uint64_t mOffset;
    uint64_t mMetadataOffset;
    uint64_t mIndexOffset;
    uint64_t mBodyOffset;
    std::optional<uint64_t> mIndexCursor; // empty: at the start
    uint64_t mBodyCursor;
};

/** The partitions of one file.
 *
 *  They belong to the reader, one object for each, and live as long as it does. "None" is null. Partitions are found
 *  from the random index pack, when one is loaded, else backwards from the footer, else by a walk over the essence,
 *  which remembers what it found. Opening reads a few small pieces, however long the file is.
 *
 *  One thread at a time uses a reader with its partitions and packets: they share the source's position. */
class Reader {
public:
    /** Throws nothing for a file that is no MXF: it has no header partition. The dictionary serves the header metadata
     *  and may be null when nobody asks for them. The block size has no effect. */
    Reader(std::shared_ptr<DataIO::RandomAccessDataSource> source, std::shared_ptr<const MetaMetadata::Dictionary>,
           uint32_t blockSize);
    virtual ~Reader();
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    Partition* headerPartition();
    Partition* footerPartition();
    Partition* nextPartition(const Partition& after);
    /** The next one with essence of this body. One that begins behind `streamOffset` of the essence may stay unfound,
     *  when that saves a walk. */
    Partition* nextPartition(const Partition& after, uint32_t bodySID, uint64_t streamOffset = UINT64_MAX);
    /// The next one with index-table segments of this index.
    Partition* nextIndexPartition(const Partition& after, uint32_t indexSID);
    Partition* previousPartition(const Partition& before);
    /// The last partition with metadata that the writer closed; the header partition when there is none.
    Partition* backwardFirstPartitionWithFinalMetadata();

    /// Loads the random index pack at the end of the file; false when there is none or its entries are wrong.
    bool loadRIP();
    /// Takes this pack in place of the file's. Refuses an empty one, which then stays with the caller.
    bool loadRIP(std::unique_ptr<Packs::RandomIndexPack>& pack);
    /// The loaded pack, with offsets of the file; null before `loadRIP` answered true.
    const Packs::RandomIndexPack* rip() const { return mRIP.get(); }

    /// Whether all partitions can be found without a walk over the essence.
    bool hasPartitionList() { return mRIP || findPartitionsFromFooter(); }

    /// Reads packets from the reader's own source, wherever that stands.
    KLV::Reader& klvReader() { return mKLVReader; }
    const std::shared_ptr<DataIO::RandomAccessDataSource>& dataSource() const { return mSource; }

    /** The header of the packet at this place of the file; the source then stands at its value. None where the data end
     *  and where a writer has only reserved space, filled with zeros. Throws `InvalidFormat` for anything else.
     *  `foreignKeysUpTo` as in `KLV::readHeader`. */
    std::optional<KLV::Header> headerAt(uint64_t offset, uint64_t foreignKeysUpTo = 0);
    bool keyStandsAt(uint64_t offset, const KLV::Key& key);
    /** Whether an index-table segment, `length` bytes from its key on, is worth reading: false when an earlier
     * partition holds it too, and when the index is so long that the essence has no room for the edit units. */
    bool isCredibleSegment(const Partition& partition, uint64_t offset, uint64_t length);
    /// The partition whose pack stands at this place of the file.
    Partition* partitionAt(uint64_t offset);

protected:
    /// The last one in the file's last bytes.
    Partition* searchBackwards(uint64_t searchBytes);
    /// The footer that the header partition names now: the file may have been finished since it was opened.
    Partition* namedFooter();
    /// The partition at an offset that the file gives, which does not count what stands before the header partition.
    Partition* partitionAtFileOffset(uint64_t offset);

private:
    friend class Partition;

    /** A walk over a body that looks for the next partition. It goes on where it stopped: it was told to, or the file
     *  may have grown. */
    struct BodyWalk {
        uint64_t cursor;
        uint64_t found = 0;
    };

    bool goTo(uint64_t offset);
    bool findPartitionsFromFooter();
    Partition* nextPartitionWithin(const Partition& after, uint64_t walkUpTo);
    Partition* walkToNextPartition(const Partition& after, uint64_t upTo);
    uint64_t walkBody(uint64_t& cursor, uint64_t unitSize, uint64_t upTo);
    uint64_t constantUnitSize(Partition& partition, uint32_t bodySID);

    std::shared_ptr<DataIO::RandomAccessDataSource> mSource;
    std::shared_ptr<const MetaMetadata::Dictionary> mDictionary;
    KLV::Reader mKLVReader;
    uint64_t mRunIn = 0;
    Partition* mHeader = nullptr;
    std::unique_ptr<Packs::RandomIndexPack> mRIP;
    std::map<uint64_t, std::unique_ptr<Partition>> mPartitions;
    bool mAllPartitionsKnown = false;
    uint64_t mSizeWithoutFooter = 0;
    std::map<uint64_t, BodyWalk> mWalks;
    /// By their offset, with the partition that was read first.
    std::unordered_map<uint64_t, const Partition*> mIndexSegments;
    uint64_t mIndexSize = 0;               // bytes of all of them
    uint64_t mCredibleIndexSize = 1 << 20; // so much is always read, and more from a file that is larger
};

class Reader2 : public Reader {
public:
    using Reader::Reader;

    /// Takes an offset that a random index pack or a partition pack gives.
    Partition* partitionAtOffset(uint64_t offset);
    /// The last one that the loaded pack lists; without a pack, the last one in the file's last 4,194,304 bytes.
    Partition* lastPartition();
    /// The last one in the file's last bytes, whatever pack is loaded.
    Partition* lastPartition(uint64_t searchBytes);

protected:
    /// The footer that the header partition names now: the file may have been finished since it was opened.
    Partition* lastPartitionFromHeaderFooterOffset() { return namedFooter(); }
};

} // namespace MXFIO
} // namespace MSDK::Pro

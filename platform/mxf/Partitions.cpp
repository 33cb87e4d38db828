/*
 * Finds the partitions of a file and hands out the index and body packets in them. `partitionAt`
 * creates each partition on first request and keeps it by its absolute offset; the ways of
 * navigating end there. Steps forward use the random index pack when one is loaded, else the chain
 * of packs back from the footer, else a walk over the body. The header partition comes first,
 * since its place gives the run-in that is added to offsets from packs. Everything shares one
 * source, so its position counts only until the next read or seek.
 */
#include "mxf/Partitions.h"

#include "mxf/Exceptions.h"
#include "mxf/IndexTables.h"

#include <algorithm>
#include <utility>

namespace MSDK::Pro::MXFIO {

namespace {

// Sums that grow too large stop at this value. `goTo` refuses it, so such an offset ends a search
// like any place outside the file.
constexpr uint64_t kNowhere = INT64_MAX;
constexpr uint64_t kLongestRunIn = 65'536;
constexpr uint64_t kUsualSearch = 4'194'304;

/// Counts in a damaged file may lead beyond all offsets.
uint64_t beyond(uint64_t offset, uint64_t count) { return count > kNowhere - offset ? kNowhere : offset + count; }

// The random index pack stands behind the last partition without a pack of its own before it, so
// it ends a body too.
bool endsBody(const KLV::Key& key) { return Packs::isPartitionPack(key) || Packs::isRandomIndexPack(key); }

/// Where partition packs may stand in the bytes, in order.
std::vector<uint64_t> packCandidates(const std::vector<uint8_t>& bytes) {
    // The prefix stops before the version byte, so the search meets packs of any register version;
    // `isPartitionPack` then decides on the whole key.
    constexpr KLV::Key kAnyPack("06.0e.2b.34.02.05.01");
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const std::string_view prefix(reinterpret_cast<const char*>(kAnyPack.data()), kAnyPack.size());
    std::vector<uint64_t> found;
    // A match counts only with all 16 bytes of its key in the buffer: in 20 bytes, one at 4 can be
    // tested, one at 5 cannot.
    for (size_t at = text.find(prefix); at != text.npos && at + KLV::Key::kSize <= text.size();
         at = text.find(prefix, at + 1))
        if (Packs::isPartitionPack(KLV::Key(std::span(&bytes[at], KLV::Key::kSize)))) found.push_back(at);
    return found;
}

} // namespace

Partition::Partition(Reader& reader, uint64_t offset, KLV::Packet& pack)
    : mReader(reader), mPackKey(pack.key()), mPack(pack), mOffset(offset) {
    // Decoding the pack has consumed part of its value, so the position plus what remains gives
    // its end.
    mMetadataOffset = pack.value().absoluteOffset() + pack.value().remaining();
    // Header metadata are counted from behind the fill that aligns them.
    const auto next = reader.headerAt(mMetadataOffset);
    // `headerAt` leaves the source at the first byte of the value, so adding the length leads
    // behind the fill.
    if (next && KLV::isFill(next->key)) mMetadataOffset = reader.mSource->absoluteOffset() + next->valueLength;
    // The three areas follow each other: metadata at 512 with 16,384 bytes put the index at
    // 16,896, and 4,096 bytes of index put the body at 20,992.
    mIndexOffset = beyond(mMetadataOffset, mPack.headerByteCount());
    mBodyOffset = beyond(mIndexOffset, mPack.indexByteCount());
    rewind();
}

void Partition::rewind() {
    mIndexCursor.reset();
    mBodyCursor = mBodyOffset;
}

// Turns a position in the body's stream into one in the file. If the pack's body offset is 1,000
// and the body starts at 20,992, stream position 1,500 becomes 21,492. A packet has to begin
// there, because `nextBodyKLV` reads a key at the cursor.
void Partition::gotoBodyRelativePosition(uint64_t streamOffset) {
    // What lies in an earlier partition is not to be found here.
    mBodyCursor = streamOffset < mPack.bodyOffset() ? kNowhere : beyond(mBodyOffset, streamOffset - mPack.bodyOffset());
}

std::unique_ptr<KLV::Packet> Partition::nextBodyKLV(uint64_t) {
    const auto header = mReader.headerAt(mBodyCursor);
    if (!header || endsBody(header->key)) return nullptr;
    // The cursor moves on before the packet is handed out, so the next call works whether or not
    // the caller reads the value. At the end it stays, and a later call looks at the same place
    // again.
    mBodyCursor = mReader.mSource->absoluteOffset() + header->valueLength;
    return std::make_unique<KLV::Packet>(header->key, header->lengthFieldSize, header->valueLength, mReader.mSource);
}

// The caller holds the cursor, so several passes over one index do not disturb each other. An
// empty cursor starts at the first byte of the index. Fill is passed over; another foreign key, or
// a segment that reaches into the body, throws InvalidFormat.
std::unique_ptr<KLV::Packet> Partition::nextIndexTableSegmentsKLV(std::optional<uint64_t>& cursor) {
    uint64_t next = cursor.value_or(mIndexOffset);
    while (next < mBodyOffset) {
        const auto header = mReader.headerAt(next);
        if (!header) return nullptr;
        const uint64_t end = mReader.mSource->absoluteOffset() + header->valueLength;
        if (!KLV::isFill(header->key)) {
            if (!IndexTables::isIndexTableSegment(header->key) || end > mBodyOffset)
                throw Exceptions::InvalidFormat("the index of a partition holds something else");
            // Set before the test below, so a segment that is turned down is not offered again and
            // the loop goes on behind it.
            cursor = end;
            auto packet = std::make_unique<KLV::Packet>(header->key, header->lengthFieldSize, header->valueLength,
                                                        mReader.mSource);
            if (mReader.isCredibleSegment(*this, next, end - next)) return packet;
        }
        next = end;
    }
    return nullptr;
}

bool Partition::atEndOfIndexTable() const {
    // Looking ahead moves the shared source. Its position is restored before the return, so
    // reading continues where it was.
    const uint64_t position = mReader.mSource->absoluteOffset();
    uint64_t next = mReader.mKLVReader.nextOffset();
    bool end = false;
    try {
        // The reader passes over fill, and so it may reach the body from within the index.
        while (next < mBodyOffset) {
            const auto header = mReader.headerAt(next);
            // A partition pack inside the counted index bytes also ends the index, as does a place
            // without a header.
            end = !header || endsBody(header->key);
            if (end || !KLV::isFill(header->key)) break;
            next = mReader.mSource->absoluteOffset() + header->valueLength;
        }
    } catch (const Exceptions::InvalidFormat&) {
        end = true;
    }
    mReader.mSource->seek(position);
    // The second condition holds when only fill was left, and when the reader stood in the body
    // already.
    return end || next >= mBodyOffset;
}

// `source` is empty after the move, so the KLV reader is built from the member, which has to be
// declared before it.
Reader::Reader(std::shared_ptr<DataIO::RandomAccessDataSource> source,
               std::shared_ptr<const MetaMetadata::Dictionary> dictionary, uint32_t)
    : mSource(std::move(source)), mDictionary(std::move(dictionary)), mKLVReader(mSource) {}

Reader::~Reader() = default;

// On success the source stands at the first byte of the value, and callers take the packet's end
// from there. A place outside the file or a header that is cut off gives none; other bytes that
// form no header throw InvalidFormat.
std::optional<KLV::Header> Reader::headerAt(uint64_t offset, uint64_t foreignKeysUpTo) {
    if (!goTo(offset)) return std::nullopt;
    try {
        return KLV::readHeader(*mSource, foreignKeysUpTo);
    } catch (const Exceptions::NotEnoughData&) {
        return std::nullopt;
    } catch (const Exceptions::InvalidFormat&) {
        // One key is exempt from the error and counts as the end, so a walk stops there quietly.
        // The test seeks to `offset` again, because the failed read has moved the source.
        if (keyStandsAt(offset, KLV::Key(std::array<uint8_t, KLV::Key::kSize>{}))) return std::nullopt;
        throw;
    }
}

/// False for a place that no file has: damaged ones name many.
bool Reader::goTo(uint64_t offset) {
    if (offset >= kNowhere / 2) return false;
    mSource->seek(offset);
    return mSource->absoluteOffset() == offset;
}

// Too few bytes at the end of the file count as no match. The source is left behind the bytes that
// were read.
bool Reader::keyStandsAt(uint64_t offset, const KLV::Key& key) {
    uint8_t bytes[KLV::Key::kSize];
    return goTo(offset) && mSource->read(bytes, sizeof bytes) == sizeof bytes && KLV::Key(bytes) == key;
}

// Keeps a running total of index bytes and accepts segments while it is at most a third of the
// file: 300 MB for a file of 900 MB. This bounds what damaged byte counts can make a reader load.
bool Reader::isCredibleSegment(const Partition& partition, uint64_t offset, uint64_t length) {
    // Even the smallest edit unit is longer than this many of its entries.
    constexpr uint64_t kEntriesOfUnit = 2;
    // The first partition to present a segment owns it. Reading it again adds nothing to the
    // total, and another partition whose index area overlaps it is refused.
    const auto [segment, isNew] = mIndexSegments.try_emplace(offset, &partition);
    if (isNew) mIndexSize += length;
    if (segment->second != &partition) return false;
    if (mIndexSize <= mCredibleIndexSize) return true;
    // Only now: to ask for each segment takes time.
    const uint64_t size = mSource->absoluteOffset() + mSource->remaining();
    // Measured anew only when the total passes the known limit, which lets the limit grow with the
    // file but not shrink.
    mCredibleIndexSize = std::max(mCredibleIndexSize, size / (1 + kEntriesOfUnit));
    return mIndexSize <= mCredibleIndexSize;
}

// Takes an absolute offset. Only successes are kept, so a place that gave null is tried again on
// the next call, by when the file may have grown.
Partition* Reader::partitionAt(uint64_t offset) {
    if (const auto known = mPartitions.find(offset); known != mPartitions.end()) return known->second.get();
    try {
        const auto header = headerAt(offset);
        if (!header || !Packs::isPartitionPack(header->key)) return nullptr;
        KLV::Packet packet(header->key, header->lengthFieldSize, header->valueLength, *mSource);
        // The constructor also reads the header behind the pack. If that is malformed, the whole
        // place counts as no partition.
        std::unique_ptr<Partition> partition(new Partition(*this, offset, packet));
        return mPartitions.emplace(offset, std::move(partition)).first->second.get();
    } catch (const Exceptions::InvalidFormat&) {
        return nullptr;
    } catch (const Exceptions::NotEnoughData&) {
        return nullptr;
    }
}

Partition* Reader::partitionAtFileOffset(uint64_t offset) {
    // `headerPartition` has to run first, since it sets the run-in. With a run-in of 1,000, offset
    // 50,000 in a pack means 51,000 in the file.
    return headerPartition() ? partitionAt(beyond(mRunIn, offset)) : nullptr;
}

Partition* Reader::headerPartition() {
    const auto take = [this](uint64_t offset) {
        Partition* const partition = partitionAt(offset);
        if (!partition || partition->pack().partitionKind() != Packs::PartitionPack::header) return false;
        mHeader = partition;
        mRunIn = offset;
        return true;
    };
    if (mHeader || take(0)) return mHeader;
    // One key longer than the run-in, so that a pack starting at byte 65,536 is still found whole.
    std::vector<uint8_t> start(kLongestRunIn + KLV::Key::kSize);
    mSource->seek(0);
    start.resize(mSource->read(start.data(), start.size()));
    // Stops at the first candidate that `take` accepts. The result is in `mHeader`; without one it
    // stays null and the next call searches again.
    std::ranges::any_of(packCandidates(start), take);
    return mHeader;
}

Partition* Reader::namedFooter() {
    if (!headerPartition()) return nullptr;
    const auto header = headerAt(mHeader->mOffset);
    if (!header) return nullptr;
    // The pack is read from the file again instead of from the kept partition, so a footer offset
    // that a writer has filled in since is seen.
    KLV::Packet packet(header->key, header->lengthFieldSize, header->valueLength, *mSource);
    const uint64_t offset = Packs::PartitionPack(packet).footerPartition();
    Partition* const footer = offset != 0 ? partitionAtFileOffset(offset) : nullptr;
    return footer && footer->pack().partitionKind() == Packs::PartitionPack::footer ? footer : nullptr;
}

Partition* Reader::footerPartition() {
    if (Partition* const footer = namedFooter()) return footer;
    // `loadRIP` accepts no empty pack, so there is a last entry to step back to.
    Partition* const last = mRIP ? partitionAt(std::prev(mRIP->offsetIndexedEnd())->first) : nullptr;
    return last && last->pack().partitionKind() == Packs::PartitionPack::footer ? last : nullptr;
}

Partition* Reader::nextPartition(const Partition& after) { return nextPartitionWithin(after, UINT64_MAX); }

Partition* Reader::nextPartitionWithin(const Partition& after, uint64_t walkUpTo) {
    if (mRIP) {
        const auto& listed = mRIP->offsetIndexedMap();
        // Listed places where no partition can be read are passed over. The list is final here:
        // behind its last entry the result is null, without a walk.
        for (auto entry = listed.upper_bound(after.mOffset); entry != listed.end(); ++entry)
            if (Partition* const partition = partitionAt(entry->first)) return partition;
        return nullptr;
    }
    if (!findPartitionsFromFooter()) return walkToNextPartition(after, walkUpTo);
    // The chain from the footer has put its partitions into the map, so the next key is the next
    // partition.
    const auto next = mPartitions.upper_bound(after.mOffset);
    return next != mPartitions.end() ? next->second.get() : nullptr;
}

Partition* Reader::nextPartition(const Partition& after, uint32_t bodySID, uint64_t streamOffset) {
    const uint64_t start = after.pack().bodyOffset();
    const bool endsEarly = streamOffset != UINT64_MAX && after.pack().bodySID() == bodySID && start <= streamOffset;
    // When `after` may itself hold the wanted position, the walk ends there. With a body offset of
    // 1,000 at 20,992 in the file, position 1,500 stops it at 21,492; null then means only that no
    // pack was met up to that point.
    const uint64_t walkUpTo = endsEarly ? beyond(after.mBodyOffset, streamOffset - start) : UINT64_MAX;
    Partition* next = nextPartitionWithin(after, walkUpTo);
    while (next && next->pack().bodySID() != bodySID) next = nextPartition(*next);
    return next;
}

Partition* Reader::nextIndexPartition(const Partition& after, uint32_t indexSID) {
    Partition* next = nextPartition(after);
    // A pack may name the index stream without holding any index bytes; such partitions are
    // skipped.
    while (next && (next->pack().indexSID() != indexSID || next->pack().indexByteCount() == 0))
        next = nextPartition(*next);
    return next;
}

Partition* Reader::previousPartition(const Partition& before) {
    if (&before == mHeader) return nullptr;
    if (mRIP) {
        const auto& listed = mRIP->offsetIndexedMap();
        // The step back happens inside the loop, so the first entry is examined too and the
        // iterator does not pass it.
        for (auto entry = listed.lower_bound(before.mOffset); entry != listed.begin();)
            if (Partition* const partition = partitionAt((--entry)->first)) return partition;
        return nullptr;
    }
    const uint64_t offset = beyond(mRunIn, before.pack().previousPartition());
    // Only a smaller offset is followed. This ends the chain even when damaged packs point
    // forwards or at themselves.
    return offset < before.mOffset ? partitionAt(offset) : nullptr;
}

Partition* Reader::backwardFirstPartitionWithFinalMetadata() {
    const auto hasFinalMetadata = [](const Partition& partition) {
        return partition.pack().isClosed() && partition.pack().headerByteCount() > 0;
    };
    // This call also looks for the header partition, on which the lines below rely.
    Partition* last = footerPartition();
    if (last && hasFinalMetadata(*last)) return last;
    // Metadata that the writer closed are the same everywhere: a long file needs no look at each partition.
    if (!mHeader || hasFinalMetadata(*mHeader)) return mHeader;
    // Without a footer the way back starts at the last pack in the final 4 MiB. If nothing on it
    // is closed with metadata, the header partition is returned though its own are still open.
    if (!last) last = searchBackwards(kUsualSearch);
    while (last && !hasFinalMetadata(*last)) last = previousPartition(*last);
    return last ? last : mHeader;
}

Partition* Reader::searchBackwards(uint64_t searchBytes) {
    constexpr uint64_t kBlock = 256 << 10;
    if (!headerPartition()) return nullptr;
    mSource->seek(0);
    const uint64_t size = mSource->remaining();
    // For a file shorter than the search this is 0, not a negative number wrapped around.
    const uint64_t first = size - std::min(size, searchBytes);
    std::vector<uint8_t> block;
    for (uint64_t end = size; end > first;) {
        // A file of 1,000,000 bytes is read from 737,856 first; the next block ends there, plus 15
        // bytes.
        const uint64_t start = end - std::min(end - first, kBlock);
        // A key may cross the border to the block behind.
        block.resize(std::min(end + KLV::Key::kSize - 1, size) - start);
        mSource->seek(start);
        block.resize(mSource->read(block.data(), block.size()));
        const std::vector<uint64_t> candidates = packCandidates(block);
        // Candidates are in ascending order, so the last is tried first; `partitionAt` turns down
        // bytes that only look like a pack.
        for (auto at = candidates.rbegin(); at != candidates.rend(); ++at)
            if (Partition* const partition = partitionAt(start + *at)) return partition;
        end = start;
    }
    return nullptr;
}

bool Reader::findPartitionsFromFooter() {
    if (mAllPartitionsKnown) return true;
    // Only a file that has grown can have got a footer.
    const uint64_t size = mSource->absoluteOffset() + mSource->remaining();
    if (size == mSizeWithoutFooter) return false;
    // Each step back also puts the partition it finds into `mPartitions`, which is what the caller
    // needs.
    Partition* partition = namedFooter();
    while (partition && partition != mHeader) partition = previousPartition(*partition);
    // Only a chain that reaches the header is complete. One that breaks leaves null, and is not
    // tried again until the size of the file changes.
    mAllPartitionsKnown = partition != nullptr;
    mSizeWithoutFooter = size;
    return mAllPartitionsKnown;
}

Partition* Reader::walkToNextPartition(const Partition& after, uint64_t upTo) {
    // Each partition keeps its own walk, so a later call resumes at the cursor. An offset of 0
    // means nothing found yet; it cannot be a real result, because the next pack lies behind
    // `after`.
    BodyWalk& walk = mWalks.try_emplace(after.mOffset, BodyWalk{after.mBodyOffset}).first->second;
    if (walk.found == 0 && walk.cursor <= upTo && headerAt(walk.cursor)) {
        const uint32_t bodySID = after.pack().bodySID();
        // `after` is in the map already, so this yields the same partition, but not const, as
        // reading its index requires. If its index gives no size, that of the header partition is
        // asked.
        uint64_t unitSize = constantUnitSize(*partitionAt(after.mOffset), bodySID);
        if (unitSize == 0 && headerPartition()) unitSize = constantUnitSize(*mHeader, bodySID);
        walk.found = walkBody(walk.cursor, unitSize, upTo);
        const Partition* const next = walk.found ? partitionAt(walk.found) : nullptr;
        // A pack reached by leaps has to name `after` as its predecessor. Any other offset means a
        // pack may lie between, so the body is walked again packet by packet.
        if (next && unitSize != 0 && beyond(mRunIn, next->pack().previousPartition()) != after.mOffset) {
            // The leaps may have missed one.
            walk.cursor = after.mBodyOffset;
            walk.found = walkBody(walk.cursor, 0, UINT64_MAX);
        }
    }
    return walk.found ? partitionAt(walk.found) : nullptr;
}

/** Moves the cursor over packets to the next partition pack and returns its offset, or 0 where the file or its
 *  partitions end, and behind `upTo`. When all edit units have the same size it leaps over many at once. */
uint64_t Reader::walkBody(uint64_t& cursor, uint64_t unitSize, uint64_t upTo) {
    // Partitions between smaller units could shift them by whole units, unseen by a leap.
    constexpr uint64_t kSmallestUnit = 64 << 10;
    constexpr uint64_t kLeap = 61;
    if (unitSize < kSmallestUnit) unitSize = 0;
    std::optional<KLV::Key> first;
    uint64_t failures = 0;
    while (cursor <= upTo) {
        const auto header = headerAt(cursor);
        if (!header) break;
        if (Packs::isPartitionPack(header->key)) return cursor;
        if (Packs::isRandomIndexPack(header->key)) return 0;
        const uint64_t end = mSource->absoluteOffset() + header->valueLength;
        // The first key that is not fill serves as the mark to look for one leap ahead.
        if (!first && !KLV::isFill(header->key)) first = header->key;
        if (unitSize != 0 && first == header->key) {
            // With units of 100,000 bytes and the cursor at 20,992, this looks at 6,120,992. The
            // same key there moves the cursor over 61 units at the price of one read.
            const uint64_t ahead = beyond(cursor, kLeap * unitSize);
            if (keyStandsAt(ahead, *first)) {
                cursor = ahead;
                failures = 0;
                continue;
            }
            // Each failed look costs a read. After 62 in a row the leaps are given up for the rest
            // of this call; a success starts the count again.
            if (++failures > kLeap) unitSize = 0;
        }
        cursor = end;
    }
    return 0;
}

/// What the partition's first index-table segments say of this body; 0 when its edit units differ in size.
uint64_t Reader::constantUnitSize(Partition& partition, uint32_t bodySID) {
    std::optional<uint64_t> cursor;
    try {
        while (const auto packet = partition.nextIndexTableSegmentsKLV(cursor)) {
            const IndexTables::IndexTableSegment segment(*packet);
            // A segment of another body, or one without a constant size, ends the search with 0.
            // One of duration 1 is passed over and the next decides.
            const bool isOurs = segment.bodySID() && *segment.bodySID() == bodySID && segment.editUnitByteCount();
            // The first edit unit may have a size and a segment of its own.
            if (!isOurs || segment.duration() != 1) return isOurs ? segment.editUnitByteCount()->value() : 0;
        }
    } catch (const Exceptions::IOError&) {
        // A source that fails must not look like an index without a constant size.
        throw;
    } catch (const Exceptions::BaseException&) {
        // An index that cannot be read only costs the leaps.
    }
    return 0;
}

bool Reader::loadRIP() {
    constexpr uint64_t kLengthSize = 4;
    // Even an empty partition has a pack of this size.
    constexpr uint64_t kSmallestPartition = 100;
    constexpr uint64_t kSmallestEntry = 12;
    if (!headerPartition()) return false;
    mSource->seek(0);
    const uint64_t size = mSource->remaining();
    if (size < kLengthSize) return false;
    mSource->seek(size - kLengthSize);
    try {
        const uint64_t length = DataIO::readNumber(*mSource, kLengthSize);
        if (length > size) return false;
        // The last 4 bytes of the file give the length of the whole pack: in 10,000 bytes, a
        // length of 60 puts its key at 9,940.
        const uint64_t offset = size - length;
        const auto header = headerAt(offset);
        if (!header || !Packs::isRandomIndexPack(header->key)) return false;
        KLV::Packet packet(header->key, header->lengthFieldSize, header->valueLength, *mSource);
        // The list must not be longer than the file has room for. A length of 60 at offset 9,940
        // allows 5 entries against 101; at offset 200 it would be 5 against 4, and the pack is
        // refused.
        if (packet.klvLength() != length || length / kSmallestEntry > offset / kSmallestPartition + 2) return false;
        auto pack = std::make_unique<Packs::RandomIndexPack>(packet);
        // The last listed partition has to exist. This is tested before the shift by the run-in,
        // while the offsets still count from the header partition.
        const bool sound = pack->size() != 0 && partitionAtFileOffset(std::prev(pack->offsetIndexedEnd())->first);
        return sound && loadRIP(pack);
    } catch (const Exceptions::NotEnoughData&) {
        return false;
    } catch (const Exceptions::InvalidFormat&) {
        return false;
    }
}

// Takes the pack over only when it returns true; an empty one is refused because other methods
// step back from the end of the list.
bool Reader::loadRIP(std::unique_ptr<Packs::RandomIndexPack>& pack) {
    if (!pack || pack->size() == 0) return false;
    if (headerPartition() && mRunIn != 0) {
        // Offsets are keys of a map and cannot be changed in place, so the pack is built anew.
        // From here on its entries are absolute and go to `partitionAt` directly.
        auto shifted = std::make_unique<Packs::RandomIndexPack>();
        for (const auto& [bodySID, offset] : pack->sidIndexedMap()) shifted->add(bodySID, beyond(mRunIn, offset));
        pack = std::move(shifted);
    }
    mRIP = std::move(pack);
    return true;
}

// Where a run-in makes both readings possible, a partition at the absolute offset wins.
Partition* Reader2::partitionAtOffset(uint64_t offset) {
    // Loaded packs list places in the file, partition packs count from the header partition.
    Partition* const partition = partitionAt(offset);
    return partition ? partition : partitionAtFileOffset(offset);
}

Partition* Reader2::lastPartition() {
    // With a random index pack its last entry decides, even if that gives null. Without one only
    // the final 4 MiB are searched, so a longer last partition is not found.
    return rip() ? partitionAt(std::prev(rip()->offsetIndexedEnd())->first) : lastPartition(kUsualSearch);
}

Partition* Reader2::lastPartition(uint64_t searchBytes) { return searchBackwards(searchBytes); }

} // namespace MSDK::Pro::MXFIO

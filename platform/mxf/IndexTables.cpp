/*
 * Reads, edits and writes index-table segments and finds the one that covers a position. A segment
 * is parsed item by item from its packet, with its arrays read in pieces; for writing, one layout
 * computation fixes all sizes before the first byte goes out. The table owns the segments, orders
 * them by start position and tells each one, as it is added, where its essence begins in the
 * stream. Its public operations take a lock; the helpers that work inside them rely on it being
 * held.
 */
#include "mxf/IndexTables.h"

#include "mxf/Exceptions.h"

#include <algorithm>

namespace MSDK::Pro::IndexTables {

namespace {

constexpr KLV::Key kSegmentKey("06.0e.2b.34.02.53.01.01.0d.01.02.01.01.10.01.00");

enum Tag : uint16_t {
    kEditUnitByteCount = 0x3F05,
    kIndexSID = 0x3F06,
    kBodySID = 0x3F07,
    kSliceCount = 0x3F08,
    kDeltaEntryArray = 0x3F09,
    kIndexEntryArray = 0x3F0A,
    kIndexEditRate = 0x3F0B,
    kIndexStartPosition = 0x3F0C,
    kIndexDuration = 0x3F0D,
    kPosTableCount = 0x3F0E,
    kInstanceUID = 0x3C0A,
};

// Two bytes of tag and two of length.
constexpr uint64_t kItemHeader = 4;
// The count and the entry size, four bytes each.
constexpr uint64_t kArrayHeader = 8;
// One byte of position-table index, one of slice, four of delta.
constexpr uint64_t kDeltaEntrySize = 6;
// Three single bytes and the 8-byte stream offset; slice offsets and positions come on top.
constexpr uint64_t kIndexEntrySize = 11;

template <class Entries>
auto& entryAt(Entries& entries, uint64_t i) {
    // Turns a bad entry number into an exception, for reading as well as before inserting or
    // erasing.
    if (i >= entries.size())
        throw Exceptions::InvalidIndexSegment("the segment has no entry " + std::to_string(i) + ", only " +
                                              std::to_string(entries.size()));
    return entries[i];
}

template <class T>
void insertAt(std::vector<T>& entries, uint64_t i, T entry) {
    // The number just behind the last entry appends; a larger one throws in the check below and
    // changes nothing.
    if (i == entries.size()) return entries.push_back(std::move(entry));
    entryAt(entries, i);
    entries.insert(entries.begin() + static_cast<ptrdiff_t>(i), std::move(entry));
}

void writeArrayHeader(DataIO::DataSink& sink, Tag tag, uint64_t count, uint64_t entrySize) {
    DataIO::writeNumber(sink, tag, 2);
    // Long arrays overflow the field; readers go by count and entry size.
    DataIO::writeNumber(sink, kArrayHeader + count * entrySize, 2);
    DataIO::writeNumber(sink, count, 4);
    DataIO::writeNumber(sink, entrySize, 4);
}

} // namespace

bool isIndexTableSegment(const KLV::Key& key) { return key == kSegmentKey; }

IndexEntry::IndexEntry(DataIO::BoundedDataSource& source, uint32_t sliceCount, uint32_t posTableCount) {
    // In one piece: an hour has 90,000 entries.
    std::array<uint8_t, kIndexEntrySize + 4 * UINT8_MAX> bytes;
    // Keeps the read within the buffer, which has room for 255 slices.
    sliceCount = std::min<uint32_t>(sliceCount, UINT8_MAX);
    DataIO::readExactly(source, bytes.data(), kIndexEntrySize + 4 * sliceCount);
    const uint8_t* next = bytes.data();
    // Big-endian, with as many bytes as the member's type has, so the types of the members fix the
    // format.
    const auto take = [&next]<class T>(T& number) {
        uint64_t bits = 0;
        for (size_t i = 0; i < sizeof(T); ++i) bits = bits << 8 | *next++;
        number = static_cast<T>(bits);
    };
    take(mTemporalOffset);
    take(mKeyFrameOffset);
    take(mFlags);
    take(mStreamOffset);
    std::array<uint32_t, UINT8_MAX> slices;
    for (uint32_t i = 0; i < sliceCount; ++i) take(slices[i]);
    sliceOffsets({slices.data(), sliceCount});
    // Positions follow the slices in the source. Entries without them need no overflow block from
    // here.
    for (uint32_t i = 0; i < posTableCount; ++i) overflow().posTable.emplace_back(source);
}

// Written out because the overflow block has a single owner: a copy needs a block of its own.
IndexEntry::IndexEntry(const IndexEntry& other)
    : mTemporalOffset(other.mTemporalOffset),
      mKeyFrameOffset(other.mKeyFrameOffset),
      mFlags(other.mFlags),
      mSliceCount(other.mSliceCount),
      mSlices(other.mSlices),
      mStreamOffset(other.mStreamOffset),
      mOverflow(other.mOverflow ? std::make_unique<Overflow>(*other.mOverflow) : nullptr) {}

// The copy is complete before this entry changes, so assigning an entry to itself does no harm.
IndexEntry& IndexEntry::operator=(const IndexEntry& other) { return *this = IndexEntry(other); }

IndexEntry::Overflow& IndexEntry::overflow() {
    if (!mOverflow) mOverflow = std::make_unique<Overflow>();
    return *mOverflow;
}

std::span<const uint32_t> IndexEntry::sliceOffsets() const {
    // The block exists whenever the count is above the inline limit, because the setter fills it
    // in the same case.
    if (mSliceCount > kInlineSlices) return mOverflow->slices;
    return {mSlices.data(), mSliceCount};
}

void IndexEntry::sliceOffsets(std::span<const uint32_t> offsets) {
    if (offsets.size() > UINT8_MAX) throw Exceptions::InvalidIndexSegment("an entry has too many slices");
    // The count alone decides which storage is valid; slices left in the block from a longer list
    // are no longer looked at.
    mSliceCount = static_cast<uint8_t>(offsets.size());
    if (offsets.size() > kInlineSlices)
        overflow().slices.assign(offsets.begin(), offsets.end());
    else
        std::ranges::copy(offsets, mSlices.begin());
}

std::span<const Types::Rational> IndexEntry::posTable() const {
    return mOverflow ? std::span<const Types::Rational>(mOverflow->posTable) : std::span<const Types::Rational>();
}

void IndexEntry::posTable(std::span<const Types::Rational> positions) {
    // Clearing what is already empty should not allocate a block.
    if (positions.empty() && !mOverflow) return;
    overflow().posTable.assign(positions.begin(), positions.end());
}

// Members are initialised in the order in which the class declares them, so that order has to
// match the bytes: index, slice, delta.
DeltaEntry::DeltaEntry(DataIO::BoundedDataSource& source)
    : mPosTableIndex(static_cast<int8_t>(DataIO::readNumber(source, 1))),
      mSlice(static_cast<uint8_t>(DataIO::readNumber(source, 1))),
      mElementDelta(static_cast<uint32_t>(DataIO::readNumber(source, 4))) {}

const DeltaEntry& DeltaEntryArray::at(uint64_t i) const { return entryAt(mEntries, i); }

IndexTableSegment::IndexTableSegment(uint8_t lengthFieldSize, const Types::UUID& instanceUID)
    : mLengthFieldSize(lengthFieldSize), mInstanceUID(instanceUID) {}

// Items may come in different orders, but the slice and position counts affect an index entry
// array only when they stand before it. Items that are absent stay empty, which later keeps them
// out of the written segment.
IndexTableSegment::IndexTableSegment(KLV::Packet& packet, SegmentListener*) : mLengthFieldSize(packet.berLength()) {
    KLV::Value& value = packet.value();
    value.rewind();
    const auto take = [&]<class T>(std::optional<T>& item, uint64_t length) {
        // Checked before the item reads its bytes, because a wrong size would shift all items
        // behind it.
        if (length != T::kSize) throw Exceptions::InvalidIndexSegment("an item of an index segment has a wrong size");
        item.emplace(value);
    };
    // Some writers leave a few bytes behind the last item.
    while (value.remaining() >= kItemHeader) {
        const auto [tag, length] = KLV::readItemHeader(value);
        switch (tag) {
        case kInstanceUID:
            take(mInstanceUID, length);
            break;
        case kIndexEditRate:
            take(mEditRate, length);
            break;
        case kIndexStartPosition:
            take(mStartPosition, length);
            break;
        case kIndexDuration:
            take(mDuration, length);
            break;
        case kEditUnitByteCount:
            take(mEditUnitByteCount, length);
            break;
        case kIndexSID:
            take(mIndexSID, length);
            break;
        case kBodySID:
            take(mBodySID, length);
            break;
        case kSliceCount:
            take(mSliceCount, length);
            break;
        case kPosTableCount:
            take(mPosTableCount, length);
            break;
        case kDeltaEntryArray:
            readDeltaEntries(value, length);
            break;
        case kIndexEntryArray:
            readIndexEntries(value, length);
            break;
        default:
            // Unknown items are passed over by their length, so the next tag is found.
            value.skip(length);
        }
    }
}

void readEntries(KLV::Value& value, uint64_t count, uint64_t distance, uint64_t size,
                 const std::function<void(DataIO::BoundedDataSource&)>& take) {
    constexpr uint64_t kLargestDistance = 4096; // with all slices and positions that an entry can have
    constexpr uint64_t kPiece = 1024;
    // The last entry needs only its own `size`, not the full distance: 3 entries of 11 bytes at a
    // distance of 15 take 2 * 15 + 11 = 41.
    if (count != 0 && (count - 1) * distance + size > value.remaining())
        throw Exceptions::NotEnoughData("the data end within an array of " + std::to_string(count) + " entries");
    // The largest real entry has 11 + 4 * 255 + 8 * 255 = 3071 bytes, below the limit. A distance
    // under `size` would make entries overlap.
    if (distance < size || distance > kLargestDistance)
        throw Exceptions::InvalidIndexSegment("an index has entries of " + std::to_string(distance) + " bytes");
    // In pieces: long clips have hundreds of thousands of entries, damaged files claim any number.
    for (uint64_t done = 0; done < count;) {
        const uint64_t entries = std::min(count - done, kPiece);
        const std::vector<uint8_t> bytes = DataIO::readBytes(value, (entries - 1) * distance + size);
        // The piece ends with the bytes of its last entry. What fills up the distance is skipped,
        // so that the next piece begins at an entry.
        value.skip(distance - size);
        done += entries;
        // A full piece of 1,024 entries with nothing but zeros ends the array: neither it nor what
        // follows is handed out. Entries of earlier pieces stay, and shorter pieces are not
        // tested.
        if (entries == kPiece && std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; })) {
            // `done` already includes this piece, so only the entries behind it are skipped.
            value.skip((count - done) * distance);
            return;
        }
        for (uint64_t i = 0; i < entries; ++i) {
            // The source ends after `size` bytes, so extra bytes of wider entries are not seen by
            // `take`.
            DataIO::Memory::MemoryDataSource entry(bytes.data() + i * distance, size);
            take(entry);
        }
    }
}

namespace {

/** Reads an array whose entries take at least `entrySize` bytes each and hands them to `take`, one by one. The array
 *  is as long as its count and entry size say, because the 16-bit length of long arrays overflows. */
void readArray(KLV::Value& value, uint64_t length, uint64_t entrySize,
               const std::function<void(DataIO::BoundedDataSource&)>& take) {
    const uint64_t count = DataIO::readNumber(value, 4);
    // An entry size that is too small, even 0, is raised to the least that an entry needs. This
    // also keeps the division below from failing.
    const uint64_t distance = std::max(entrySize, DataIO::readNumber(value, 4));
    // Dividing avoids the product of two numbers from the file.
    if (count > value.remaining() / distance)
        throw Exceptions::InvalidIndexSegment("an array of " + std::to_string(count) +
                                              " entries is longer than its index segment");
    readEntries(value, count, distance, entrySize, take);
    const uint64_t read = kArrayHeader + count * distance;
    // Only a length beyond the entries is followed. With 6,000 entries of 11 bytes the true 66,008
    // is stored as 472, which is less than was read, so nothing is skipped.
    if (length > read) value.skip(length - read);
}

} // namespace

void IndexTableSegment::readDeltaEntries(KLV::Value& value, uint64_t length) {
    readArray(value, length, kDeltaEntrySize,
              [this](DataIO::BoundedDataSource& entry) { mDeltaEntries.mEntries.emplace_back(entry); });
}

void IndexTableSegment::readIndexEntries(KLV::Value& value, uint64_t length) {
    // A count that was not read before the array is taken as 0.
    const uint32_t slices = mSliceCount ? mSliceCount->value() : 0;
    const uint32_t positions = mPosTableCount ? mPosTableCount->value() : 0;
    // With 2 slices and 1 position an entry takes 11 + 8 + 8 = 27 bytes.
    readArray(value, length, kIndexEntrySize + 4 * slices + 8 * positions,
              [&](DataIO::BoundedDataSource& entry) { mEntries.emplace_back(entry, slices, positions); });
}

const IndexEntry& IndexTableSegment::indexEntry(uint64_t i) const { return entryAt(mEntries, i); }

void IndexTableSegment::addIndexEntry(uint64_t i, IndexEntry entry) { insertAt(mEntries, i, std::move(entry)); }

void IndexTableSegment::removeIndexEntry(uint64_t i) {
    // Throws for a number outside the segment, before an iterator to it is formed.
    entryAt(mEntries, i);
    mEntries.erase(mEntries.begin() + static_cast<ptrdiff_t>(i));
}

void IndexTableSegment::addDeltaEntry(uint64_t i, const DeltaEntry& entry) {
    insertAt(mDeltaEntries.mEntries, i, entry);
}

uint64_t IndexTableSegment::duration() const {
    if (mDuration && *mDuration > 0) return static_cast<uint64_t>(*mDuration);
    // Without a positive duration, a segment with a fixed unit size has no end, and one without
    // that size covers nothing.
    return mEditUnitByteCount && *mEditUnitByteCount != 0 ? kEndless : 0;
}

// Finds the offset by multiplication, for units of one size. When the table has set where the
// segment begins, counting starts there: from 5000 at position 10 with units of 1000, position 12
// is at 7000. Otherwise all units from 0 on are taken to have this size, which puts it at 12000.
// No answer comes without a size, for a position before the first, or when the offset would exceed
// INT64_MAX.
std::optional<uint64_t> IndexTableSegment::constantStreamOffset(int64_t position) const {
    const uint64_t size = mEditUnitByteCount ? mEditUnitByteCount->value() : 0;
    const uint64_t before = mStreamStart.value_or(0);
    const int64_t first = mStreamStart ? start() : 0;
    if (size == 0 || position < first || before > INT64_MAX) return std::nullopt;
    const uint64_t units = static_cast<uint64_t>(position) - static_cast<uint64_t>(first);
    return units > (INT64_MAX - before) / size ? std::nullopt : std::optional(before + units * size);
}

// Sizes on which the announced length and the written bytes have to agree; both users get them
// from `layout()`.
struct IndexTableSegment::Layout {
    uint64_t slices = 0;
    uint64_t positions = 0;
    uint64_t entrySize = 0;
    uint64_t valueLength = 0;
    uint8_t lengthFieldSize = 0;
};

IndexTableSegment::Layout IndexTableSegment::layout() const {
    Layout layout;
    // Entries may have been added without the count that tells their slices.
    for (const IndexEntry& entry : mEntries) {
        // Entries are written equally wide, so the one with the most slices or positions sets the
        // size for all.
        layout.slices = std::max<uint64_t>(layout.slices, entry.sliceOffsets().size());
        layout.positions = std::max<uint64_t>(layout.positions, entry.posTable().size());
    }
    if (mSliceCount) layout.slices = std::max<uint64_t>(layout.slices, mSliceCount->value());
    if (mPosTableCount) layout.positions = std::max<uint64_t>(layout.positions, mPosTableCount->value());
    layout.entrySize = kIndexEntrySize + 4 * layout.slices + 8 * layout.positions;

    const auto add = [&](bool present, uint64_t size) {
        if (present) layout.valueLength += kItemHeader + size;
    };
    add(mInstanceUID.has_value(), Types::UUID::kSize);
    add(mEditRate.has_value(), Types::Rational::kSize);
    add(mStartPosition.has_value(), Types::Position::kSize);
    add(mDuration.has_value(), Types::Length::kSize);
    add(mEditUnitByteCount.has_value(), Types::UInt32::kSize);
    add(mIndexSID.has_value(), Types::UInt32::kSize);
    add(mBodySID.has_value(), Types::UInt32::kSize);
    // The count is also written when only the entries show it, because a reader could not split
    // them without it.
    add(mSliceCount || layout.slices, Types::UInt8::kSize);
    add(mPosTableCount || layout.positions, Types::UInt8::kSize);
    add(deltaEntryCount() != 0, kArrayHeader + deltaEntryCount() * kDeltaEntrySize);
    add(indexEntryCount() != 0, kArrayHeader + indexEntryCount() * layout.entrySize);

    // The length field of the packet that was read is kept, within the valid 1 to 9 bytes, and
    // grows only if the value no longer fits.
    layout.lengthFieldSize = std::clamp<uint8_t>(mLengthFieldSize, 1, 9);
    const auto fits = [&] {
        // One byte holds 7 bits; longer fields lose their first byte, so n bytes hold 8 * (n - 1).
        // A value of 300 bytes needs three, since two reach only 255.
        const uint32_t bits = layout.lengthFieldSize == 1 ? 7 : 8 * (layout.lengthFieldSize - 1);
        // Nine bytes hold any 64-bit length, which ends the loop, and a shift by 64 would be
        // undefined.
        return bits >= 64 || layout.valueLength >> bits == 0;
    };
    while (!fits()) ++layout.lengthFieldSize;
    return layout;
}

uint64_t IndexTableSegment::serializedSize() const {
    const Layout layout = this->layout();
    return KLV::Key::kSize + layout.lengthFieldSize + layout.valueLength;
}

void IndexTableSegment::serialize(DataIO::DataSink& sink) const {
    const Layout layout = this->layout();
    KLV::writeHeader(sink, {kSegmentKey, layout.lengthFieldSize, layout.valueLength});
    const auto write = [&]<class T>(Tag tag, const std::optional<T>& item) {
        if (!item) return;
        DataIO::writeNumber(sink, tag, 2);
        DataIO::writeNumber(sink, T::kSize, 2);
        item->serialize(sink);
    };
    // Uses the count from the layout, not the stored one, so that it matches the entries as
    // written.
    const auto countOf = [](const std::optional<Types::UInt8>& item, uint64_t count) {
        return item || count ? std::optional<Types::UInt8>(static_cast<uint8_t>(count)) : std::nullopt;
    };
    write(kInstanceUID, mInstanceUID);
    write(kIndexEditRate, mEditRate);
    write(kIndexStartPosition, mStartPosition);
    write(kIndexDuration, mDuration);
    write(kEditUnitByteCount, mEditUnitByteCount);
    write(kIndexSID, mIndexSID);
    write(kBodySID, mBodySID);
    // Both counts go out before the entries, because the parser needs them to tell the size of an
    // entry.
    write(kSliceCount, countOf(mSliceCount, layout.slices));
    write(kPosTableCount, countOf(mPosTableCount, layout.positions));

    if (deltaEntryCount() != 0) writeArrayHeader(sink, kDeltaEntryArray, deltaEntryCount(), kDeltaEntrySize);
    for (const DeltaEntry& entry : mDeltaEntries.mEntries) {
        DataIO::writeNumber(sink, static_cast<uint8_t>(entry.posTableIndex()), 1);
        DataIO::writeNumber(sink, entry.slice(), 1);
        DataIO::writeNumber(sink, entry.elementDelta(), 4);
    }

    if (indexEntryCount() != 0) writeArrayHeader(sink, kIndexEntryArray, indexEntryCount(), layout.entrySize);
    if (indexEntryCount() == 0) return;
    // In one piece: long clips have hundreds of thousands of them.
    std::vector<uint8_t> bytes(indexEntryCount() * layout.entrySize);
    uint8_t* next = bytes.data();
    // Big-endian, as wide as the argument's type: changing the type of a getter would change the
    // format.
    const auto put = [&next](std::integral auto number) {
        const auto bits = static_cast<uint64_t>(number);
        for (size_t shift = 8 * sizeof number; shift != 0;) *next++ = static_cast<uint8_t>(bits >> (shift -= 8));
    };
    for (const IndexEntry& entry : mEntries) {
        put(entry.temporalOffset());
        put(entry.keyFrameOffset());
        put(entry.flags());
        put(entry.streamOffset());
        const auto slices = entry.sliceOffsets();
        // Missing slices are filled with 0. The expression keeps the 32-bit type of the slices, so
        // four bytes are written either way.
        for (uint64_t i = 0; i < layout.slices; ++i) put(i < slices.size() ? slices[i] : 0);
        const auto positions = entry.posTable();
        for (uint64_t i = 0; i < layout.positions; ++i) {
            const Types::Rational position = i < positions.size() ? positions[i] : Types::Rational();
            put(position.numerator());
            put(position.denominator());
        }
    }
    sink.write(bytes.data(), bytes.size());
}

namespace {

/// Positions from the segment's start on; it must not be later.
bool covers(const IndexTableSegment& segment, int64_t position) {
    // Compares the distance from the start, because start plus duration could overflow for an
    // endless segment. From 100 on with 50 units, position 149 is covered and 150 is not.
    return static_cast<uint64_t>(position) - static_cast<uint64_t>(segment.start()) < segment.duration();
}

} // namespace

void IndexTable::add(std::unique_ptr<IndexTableSegment> segment, bool checkOverlap) {
    const int64_t start = segment->start();
    std::lock_guard lock(mMutex);
    if (checkOverlap) {
        const auto next = mByStart.lower_bound(start);
        // Two cases make an overlap: an earlier segment covers the new start, or the new one
        // reaches the next start. `find` would take the lock a second time here.
        if (findLocked(start) || (next != mByStart.end() && covers(*segment, next->first)))
            throw Exceptions::InvalidIndexSegment("an index segment overlaps another one");
    }
    // Worked out once, from the segments that the table holds at this moment; one added later in
    // front of it does not change the value.
    segment->mStreamStart = endBefore(*segment);
    mLongest = std::max(mLongest, segment->duration());
    const auto [entry, added] = mByStart.try_emplace(start, segment.get());
    // Of two segments with the same start the longer one is found. The other stays owned by the
    // table, so pointers handed out earlier remain valid.
    if (!added && segment->duration() > entry->second->duration()) entry->second = segment.get();
    mSegments.push_back(std::move(segment));
}

/** Where the segments before this one end, which may differ in size from it. Those that are not in the table are taken
 *  to have its own size. */
std::optional<uint64_t> IndexTable::endBefore(const IndexTableSegment& segment) const {
    const uint64_t size = segment.mEditUnitByteCount ? segment.mEditUnitByteCount->value() : 0;
    if (size == 0) return std::nullopt;
    // Gives the first segment that starts here or later, so the one before it starts strictly
    // earlier.
    const auto next = mByStart.lower_bound(segment.start());
    if (next == mByStart.begin()) return std::nullopt;
    const IndexTableSegment& before = *std::prev(next)->second;
    const uint64_t distance = static_cast<uint64_t>(segment.start()) - static_cast<uint64_t>(before.start());
    // Units that the earlier segment really covers; the rest of the distance is a gap.
    const uint64_t units = std::min(distance, before.duration());
    if (units == 0) return std::nullopt;
    // Counts on from the last entry, whose unit and the gap get this segment's size. With 10 units
    // from 0, the last at 9000, and a start at 12 with size 1000, this is 9000 + 3 * 1000 = 12000.
    if (before.indexEntryCount() != 0) return before.mEntries.back().streamOffset() + (distance - units + 1) * size;
    const auto last = before.constantStreamOffset(before.start() + static_cast<int64_t>(units - 1));
    // The last unit has the earlier segment's size, the gap this one's: 10 units of 500 and a gap
    // of 2 units of 1000 give 4500 + 500 + 2000 = 7000.
    return last ? std::optional(*last + *before.mEditUnitByteCount + (distance - units) * size) : std::nullopt;
}

const IndexTableSegment* IndexTable::find(int64_t position) const {
    std::lock_guard lock(mMutex);
    return findLocked(position);
}

// Expects the caller to hold the lock. The search begins at the last segment that does not start
// after the position and goes back, because a long segment can reach beyond later, shorter ones.
const IndexTableSegment* IndexTable::findLocked(int64_t position) const {
    for (auto next = mByStart.upper_bound(position); next != mByStart.begin();) {
        const auto& [start, segment] = *--next;
        if (covers(*segment, position)) return segment;
        // No segment is longer than `mLongest`, and those further back start even earlier, so none
        // of them can reach the position.
        if (static_cast<uint64_t>(position) - static_cast<uint64_t>(start) >= mLongest) break;
    }
    return nullptr;
}

uint64_t IndexTable::size() const {
    std::lock_guard lock(mMutex);
    // Segments that share a start count once.
    return mByStart.size();
}

std::vector<const IndexTableSegment*> IndexTable::segments() const {
    std::lock_guard lock(mMutex);
    std::vector<const IndexTableSegment*> segments;
    // Ordered by start. The pointers still belong to the table.
    for (const auto& [start, segment] : mByStart) segments.push_back(segment);
    return segments;
}

const IndexTableSegment* IndexTable::first() const {
    std::lock_guard lock(mMutex);
    return mByStart.empty() ? nullptr : mByStart.begin()->second;
}

const IndexTableSegment* IndexTable::last() const {
    std::lock_guard lock(mMutex);
    const IndexTableSegment* last = nullptr;
    for (const auto& [start, segment] : mByStart) {
        // The footer may repeat the index in longer pieces: one of them ends behind others that begin later.
        const bool isWithinLast = last && last->duration() != IndexTableSegment::kEndless && covers(*last, start) &&
                                  segment->duration() < last->duration() - static_cast<uint64_t>(start - last->start());
        // A segment that ends inside the current one is passed over: after one of 100 units from
        // 0, one of 25 from 50 is ignored, while one of 50 from there ends level and takes its
        // place.
        if (!isWithinLast) last = segment;
    }
    return last;
}

} // namespace MSDK::Pro::IndexTables

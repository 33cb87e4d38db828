/*
 * Tells where the edit units of one body begin in the file and how many there are. A search takes
 * a place that a walk has recorded, or turns what the index says into a file offset by way of the
 * body's partitions, or walks from packet to packet until the key of a unit's first packet comes
 * again. Partitions and index segments are read on demand and kept in each `EditUnits`, while
 * recorded places lie in the shared `WalkedUnits` under its mutex. `walkOn` gives up that lock
 * while it reads, so its callers must look at the places anew afterwards.
 */
#include "mxf/EditUnits.h"

#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"

#include <algorithm>

namespace MSDK::Pro::MXFIO {

bool WalkedUnits::isCounted() {
    const std::scoped_lock lock(mMutex);
    return std::ranges::any_of(mBodies, [](const auto& body) { return body.second.isCounted; });
}

// The lock in the comma expression lasts until `mBodies[bodySID]` has found or made its entry. The
// reference stays good afterwards, because a map does not move its entries when others are added;
// what it refers to still needs the lock.
EditUnits::EditUnits(std::shared_ptr<Reader> reader, uint32_t bodySID, uint32_t indexSID,
                     std::shared_ptr<ContentStorageProfile> profile, std::shared_ptr<WalkedUnits> walked)
    : mReader(std::move(reader)),
      mBodySID(bodySID),
      mIndexSID(indexSID),
      mProfile(std::move(profile)),
      mIndex(indexSID, bodySID),
      mWalked(walked ? std::move(walked) : std::make_shared<WalkedUnits>()),
      mWalkedBody((std::scoped_lock(mWalked->mMutex), mWalked->mBodies[bodySID])) {
    if (!mReader->rip()) mReader->loadRIP();
    mHasPartitionList = mReader->hasPartitionList();
    Partition* const header = mReader->headerPartition();
    if (!header || bodySID == 0) return;
    Partition* const first = header->pack().bodySID() == bodySID ? header : mReader->nextPartition(*header, bodySID);
    if (first) mBodies.push_back(first);
}

void EditUnits::readIndexOf(Partition& partition) {
    if (partition.pack().indexByteCount() == 0 || !mIndexesRead.insert(&partition).second) return;
    try {
        std::optional<uint64_t> cursor;
        while (const auto packet = partition.nextIndexTableSegmentsKLV(cursor)) {
            auto segment = std::make_unique<IndexTables::IndexTableSegment>(*packet);
            // The body's number decides where the segment gives one, otherwise the index's number.
            // A segment with neither is left out.
            const bool isOurs = segment->bodySID() ? *segment->bodySID() == mBodySID
                                                   : segment->indexSID() && *segment->indexSID() == mIndexSID;
            if (isOurs) mIndex.add(std::move(segment), false);
        }
    } catch (const Exceptions::IOError&) {
        // After a failed read the partition may be tried again. Other errors, caught below, leave
        // it marked as read, so a damaged index is not parsed a second time.
        mIndexesRead.erase(&partition);
        throw;
    } catch (const Exceptions::BaseException&) {
        // What the index does not tell, the walk finds.
    }
}

const IndexTables::IndexTableSegment* EditUnits::segmentOf(uint64_t unit) {
    for (;;) {
        if (const auto* segment = mIndex.find(static_cast<int64_t>(unit))) return segment;
        // Without a list the next partition costs a walk, which then finds the unit as well.
        Partition* const next = !mLastIndexPartition ? mReader->headerPartition()
                                : mHasPartitionList  ? mReader->nextPartition(*mLastIndexPartition)
                                                     : nullptr;
        if (!next) return nullptr;
        // Comes before the step to `next`: when it throws, `mLastIndexPartition` still names the
        // partition before, and the next call tries this one again.
        readIndexOf(*next);
        mLastIndexPartition = next;
    }
}

std::optional<Templates::Rational<int32_t>> EditUnits::indexRate() {
    // Called for its effect: it reads indexes until a segment covers unit 0 or no partition is
    // left, so that `first` has something to look at.
    segmentOf(0);
    const auto* const segment = mIndex.first();
    if (!segment || !segment->indexEditRate()) return std::nullopt;
    return Templates::Rational<int32_t>(*segment->indexEditRate());
}

std::optional<EditUnits::IndexedUnit> EditUnits::indexed(uint64_t unit) {
    const auto* const segment = segmentOf(unit);
    if (!segment) return std::nullopt;
    if (const uint64_t size = segment->editUnitByteCount() ? segment->editUnitByteCount()->value() : 0; size != 0) {
        const auto streamOffset = segment->constantStreamOffset(static_cast<int64_t>(unit));
        return streamOffset ? std::optional(IndexedUnit{*streamOffset, size, nullptr}) : std::nullopt;
    }

    // Some writers give each field an entry.
    const uint64_t entriesPerUnit = std::max<uint64_t>(segment->indexEntryCount() / segment->duration(), 1);
    // With 50 entries for 25 units there are 2 per unit: unit 103 of a segment that starts at 100
    // has entry 6, and its size runs to entry 8.
    const uint64_t i = (unit - static_cast<uint64_t>(segment->start())) * entriesPerUnit;
    if (i >= segment->indexEntryCount()) return std::nullopt;
    const IndexTables::IndexEntry& entry = segment->indexEntry(i);
    uint64_t size = 0;
    if (i + entriesPerUnit < segment->indexEntryCount()) {
        const uint64_t next = segment->indexEntry(i + entriesPerUnit).streamOffset();
        size = next > entry.streamOffset() ? next - entry.streamOffset() : 0;
    }
    return IndexedUnit{entry.streamOffset(), size, &entry};
}

/// In the file; none when the body ends before.
std::optional<uint64_t> EditUnits::placeOf(const IndexedUnit& unit) {
    if (mBodies.empty()) return std::nullopt;
    const auto startsInTime = [&](const Partition* body) { return body->pack().bodyOffset() <= unit.streamOffset; };
    // Adds partitions until one begins behind the unit or there are no more. The binary search
    // below needs them in this order.
    while (startsInTime(mBodies.back())) {
        Partition* const next = mReader->nextPartition(*mBodies.back(), mBodySID);
        if (!next) break;
        mBodies.push_back(next);
    }
    const auto behindHolder = std::ranges::partition_point(mBodies, startsInTime);
    if (behindHolder == mBodies.begin()) return std::nullopt;
    const Partition& holder = **std::prev(behindHolder);
    // With partitions that begin at stream offsets 0, 5000 and 9000, offset 6000 lies in the
    // second; if its essence starts at 7200 in the file, the unit is at 7200 + 1000 = 8200.
    const uint64_t offset = holder.bodyAbsoluteOffset() + (unit.streamOffset - holder.pack().bodyOffset());
    // Units of one size have no last entry: the next partition tells where they end.
    const Partition* const behind = unit.entry ? nullptr : mReader->nextPartition(holder);
    if (behind && offset >= behind->partitionAbsoluteOffset()) return std::nullopt;
    return offset;
}

/** Adds the parameter sets in the first unit, when the index leaves them out: then another unit, behind it, does not
 *  begin where it should. */
void EditUnits::addUncountedBytes(IndexedUnit& unit) {
    // `opensAt` compares with the key that `firstElement` stores. Without one nothing matches, and
    // the offset stays as it is.
    if (!mUncountedBytes && !mOpeningKey) firstElement();
    const auto opensAt = [&](uint64_t streamOffset) {
        const auto offset = placeOf({streamOffset, unit.size, nullptr});
        try {
            const auto element = offset ? elementAt(*offset) : std::nullopt;
            return element && element->header.key == mOpeningKey;
        } catch (const Exceptions::InvalidFormat&) {
            return false; // no packet begins there
        }
    };
    // Zero goes first, so an index that leaves nothing out is not shifted. The first hit is kept
    // for later units; when neither fits, the next call tries again.
    for (const uint64_t bytes : {uint64_t{0}, IndexTables::kParameterSetBytes})
        if (!mUncountedBytes && opensAt(unit.streamOffset + bytes)) mUncountedBytes = bytes;
    unit.streamOffset += mUncountedBytes.value_or(0);
}

std::optional<EditUnits::Place> EditUnits::find(uint64_t unit) {
    // More of the index needs no look. Nor does any of it where the way to a partition is a walk, too.
    const bool isIndexed = mHasPartitionList && mIndex.find(static_cast<int64_t>(unit));
    const auto walked = isIndexed ? std::nullopt : walkedPlaceOf(unit);
    if (walked) return Place{*walked};
    if (auto known = indexed(unit)) {
        // Unit 0 begins where the stream does, and entries give each unit its own offset, so
        // neither case is shifted.
        if (!known->entry && unit > 0) addUncountedBytes(*known);
        const auto offset = placeOf(*known);
        return offset ? std::optional(Place{*offset, known->entry}) : std::nullopt;
    }
    const auto offset = walkTo(unit);
    return offset ? std::optional(Place{*offset}) : std::nullopt;
}

std::optional<uint64_t> EditUnits::bodyStart() const {
    return mBodies.empty() ? std::nullopt : std::optional(mBodies.front()->bodyAbsoluteOffset());
}

std::optional<EditUnits::Element> EditUnits::firstElement() {
    const auto start = bodyStart();
    const auto first = start ? elementAt(*start) : std::nullopt;
    if (first) mOpeningKey = first->header.key;
    return first;
}

std::optional<EditUnits::Element> EditUnits::elementAt(uint64_t offset) {
    auto element = nextElement(offset);
    // `remaining` counts from where the search left the source, so no other read may come between.
    if (element) element->written = mReader->dataSource()->remaining();
    return element;
}

std::optional<EditUnits::Element> EditUnits::nextElement(uint64_t offset) {
    while (const auto header = mReader->headerAt(offset)) {
        if (Packs::isRandomIndexPack(header->key)) break;
        if (Packs::isPartitionPack(header->key)) {
            Partition* next = mReader->partitionAt(offset);
            // Read even when the partition holds another body, since segments for this one may lie
            // there.
            if (next) readIndexOf(*next);
            if (next && next->pack().bodySID() != mBodySID) next = mReader->nextPartition(*next, mBodySID);
            // Essence that does not lie ahead would send the loop round without end.
            if (!next || next->bodyAbsoluteOffset() <= offset) break;
            readIndexOf(*next);
            offset = next->bodyAbsoluteOffset();
            continue;
        }
        const Element element{*header, offset, 0};
        if (!KLV::isFill(header->key)) return element;
        offset = element.end();
    }
    return std::nullopt;
}

// With entries, a first unit of 1000 bytes and a value of 1200 mean that the value holds more than
// one unit. With one size for all, 1200 may still be the first unit with its extra bytes, so it
// takes 2000.
bool EditUnits::isClipWrapped(const Element& element) {
    const auto unit = indexed(0);
    if (!unit || unit->size == 0) return false;
    // One size for all leaves out what only the first one has.
    return unit->entry ? element.header.valueLength > unit->size : element.header.valueLength >= 2 * unit->size;
}

// The packet at `offset` serves as the mark: in a row of picture, sound, sound, picture it leads
// to the second picture. So `offset` must be the start of a unit.
std::optional<uint64_t> EditUnits::nextUnitBehind(uint64_t offset) {
    const auto first = nextElement(offset);
    if (!first) return std::nullopt;
    auto next = nextElement(first->end());
    while (next && next->header.key != first->header.key) next = nextElement(next->end());
    return next ? std::optional(next->offset) : std::nullopt;
}

/// Of those that have entries; none when they have one size.
std::optional<uint64_t> EditUnits::lastIndexed() const {
    const auto* const last = mIndex.last();
    const bool hasEntries = last && last->indexEntryCount() != 0 && last->start() >= 0 && last->duration() < INT64_MAX;
    if (!hasEntries) return std::nullopt;
    // A segment that starts at 100 and lasts 25 ends with unit 124. Duration 0 counts as 1.
    return static_cast<uint64_t>(last->start()) + std::max<uint64_t>(last->duration(), 1) - 1;
}

/// The one that comes to this unit. The first one begins at the last unit that the index knows.
WalkedUnits::Walks::value_type* EditUnits::findWalk(uint64_t unit) {
    auto& walks = mWalkedBody.walks;
    if (const auto behind = walks.upper_bound(unit); behind != walks.begin()) return &*std::prev(behind);
    const auto last = lastIndexed();
    std::optional<uint64_t> place;
    if (last) {
        if (const auto known = indexed(*last)) place = placeOf(*known);
    } else if (const auto element = firstElement()) {
        place = element->offset;
    }
    const uint64_t first = last.value_or(0);
    // A new walk starts with one place, that of its first unit. For a unit before that one the
    // answer is null, since walks go forward.
    return place && first <= unit ? &*walks.try_emplace(first, 1, *place).first : nullptr;
}

/// Begins another walk at the last unit of the last partition with an index, in a file whose partitions are known.
void EditUnits::startBehindIndex() {
    const auto* const list = mReader->rip();
    Partition* partition = list ? mReader->partitionAt(std::prev(list->offsetIndexedEnd())->first) : nullptr;
    // Goes on from where `partition` stands, so the second search looks for the essence from the
    // index's partition backwards.
    const auto goBackTo = [&](auto isWanted) {
        while (partition && !isWanted(partition->pack())) partition = mReader->previousPartition(*partition);
        return partition != nullptr;
    };
    if (!firstElement() ||
        !goBackTo([&](const auto& pack) { return pack.indexSID() == mIndexSID && pack.indexByteCount() != 0; }))
        return;
    readIndexOf(*partition);
    const auto last = lastIndexed();
    const auto known = last ? indexed(*last) : std::nullopt;
    if (!known || !goBackTo([&](const auto& pack) {
            return pack.bodySID() == mBodySID && pack.bodyOffset() <= known->streamOffset;
        }))
        return;
    // The same sum as in `placeOf`, which would first have to collect the body's partitions up to
    // here.
    const uint64_t offset = partition->bodyAbsoluteOffset() + (known->streamOffset - partition->pack().bodyOffset());
    // Some writers leave open, while they record, where the essence of a partition begins.
    if (mReader->keyStandsAt(offset, *mOpeningKey)) mWalkedBody.walks.try_emplace(*last, 1, offset);
}

bool EditUnits::walkOn(std::vector<uint64_t>& places, std::unique_lock<std::mutex>& lock) {
    // A copy, since another thread may add to the vector while the lock is open.
    const uint64_t last = places.back();
    lock.unlock(); // others need not wait for slow storage
    const auto next = nextUnitBehind(last);
    lock.lock();
    // Another thread may have added this place in the meantime. Then it is not added twice, and
    // the caller finds the vector longer all the same.
    if (next && places.back() == last) places.push_back(*next);
    return next.has_value();
}

/// What the profile knows of the size of all units; 0 when nothing.
uint64_t EditUnits::constantSize(const std::vector<uint64_t>& places) const {
    uint64_t size = 0;
    bool isConstant = false;
    if (!mProfile) return 0;
    if (mProfile->editUnitByteCount(mBodySID, &size) == ContentStorageProfile::known) return size;
    if (mProfile->constantEditUnitSize(mBodySID, &isConstant) != ContentStorageProfile::known || !isConstant) return 0;
    return places.size() > 1 ? places[1] - places[0] : 0;
}

std::optional<uint64_t> EditUnits::walkedPlaceOf(uint64_t unit) {
    const std::scoped_lock lock(mWalked->mMutex);
    const auto behind = mWalkedBody.walks.upper_bound(unit);
    if (behind == mWalkedBody.walks.begin()) return std::nullopt;
    const auto& [first, places] = *std::prev(behind);
    // A walk from unit 100 with 5 places covers 100 to 104: unit 103 is `places[3]`, and 105 is
    // not known yet.
    return unit - first < places.size() ? std::optional(places[unit - first]) : std::nullopt;
}

std::optional<uint64_t> EditUnits::walkTo(uint64_t unit) {
    std::unique_lock lock(mWalked->mMutex);
    auto* const walk = findWalk(unit);
    if (!walk) return std::nullopt;
    auto& [first, places] = *walk;
    while (unit - first >= places.size()) {
        // From 10 places that begin at unit 0 it is 14 - 0 - 9 = 5 units on to unit 14.
        const uint64_t ahead = unit - first - (places.size() - 1);
        if (const uint64_t size = constantSize(places); size != 0 && ahead < INT64_MAX / size) {
            // The leap counts if the key of the last known unit stands there too; otherwise the
            // walk takes one step and tries again. Its target is not recorded, because `places`
            // must have no gaps: a position in it stands for a unit number.
            const auto last = mReader->headerAt(places.back());
            const uint64_t offset = places.back() + ahead * size;
            if (last && mReader->keyStandsAt(offset, last->key)) return offset;
        }
        if (!walkOn(places, lock)) return std::nullopt;
    }
    return places[unit - first];
}

std::optional<uint64_t> EditUnits::count(std::chrono::milliseconds most) {
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    std::unique_lock lock(mWalked->mMutex);
    // The first walk comes first: it leads to all that the index at the start of the file leaves out.
    if (Partition* const header = mReader->headerPartition()) readIndexOf(*header);
    // Makes the first walk before one near the end of the file, so that units between the two can
    // still be reached. `findWalk` is then asked again, because the count follows the last walk.
    if (findWalk(INT64_MAX) && !mWalkedBody.isCounted) startBehindIndex();
    auto* const walk = findWalk(INT64_MAX);
    if (!walk) return 0;
    try {
        // One step precedes the look at the clock, so repeated calls get ahead even when `most` is
        // 0.
        while (walkOn(walk->second, lock)) {
            if (Clock::now() - start <= most) continue;
            if (!mWalkedBody.isCounted) return std::nullopt;
            break; // at least as many as the last time
        }
        mWalkedBody.isCounted = true;
    } catch (const Exceptions::BaseException&) {
        lock.lock(); // free while it read. Nothing can be found behind the damage
    }
    // A walk from unit 100 with 25 places has come to unit 124, which makes 125 units.
    return walk->first + walk->second.size();
}

} // namespace MSDK::Pro::MXFIO

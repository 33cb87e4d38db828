/*
 * Builds the index table of one body and adds to it as the file grows. Refresh opens the file and
 * either builds the table, from the cache or from the index segments of the partitions, or reads
 * the partitions that are not yet in mSearchedPartitions. A segment that passes IsOfThisBody is
 * adjusted and then added to the table, which AddSegment creates for the first one. What the first
 * segment shows about field entries holds for the later ones.
 */
#include "Index/IndexTable.h"

#include "Codecs/DebugDatabaseFlag.h"
#include "CustomFileDataSource.h"
#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/PartitionScanner.h"
#include "HSX/ReadWatch.h"
#include "Index/IndexSegmentReader.h"
#include "Index/SegmentEntries.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/Threads.h"

#include <iterator>

namespace Zarquin {

using namespace MSDK::Pro;
using IndexTables::IndexEntry;
using IndexTables::IndexTableSegment;
using zelcore::threads::ScopedLock;

namespace {

constexpr uint8_t kBothPredictions = IndexEntry::kForwardPrediction | IndexEntry::kBackwardPrediction;
/// The flags that the first pictures of an open GOP get.
constexpr uint8_t kLeadingPictureFlags = 0x13;

// Two fields of a frame are told by entries with the same stream and key frame offsets. 24 such
// entries with a duration of 12 count as pairs; with a duration of 24 they don't. The check for
// more than 3 entries comes first, as isPair(2) looks at entry 3.
bool HasEntryForEachField(const IndexTableSegment& segment) {
    const auto isPair = [&](uint64_t i) {
        const IndexEntry &first = segment.indexEntry(i), &second = segment.indexEntry(i + 1);
        return first.streamOffset() == second.streamOffset() && first.keyFrameOffset() == second.keyFrameOffset();
    };
    const int64_t frames = segment.indexDuration() ? segment.indexDuration()->value() : 0;
    // Where the duration counts fields too, positions do so everywhere.
    const bool hasMoreEntries = static_cast<int64_t>(segment.indexEntryCount()) > frames;
    return segment.indexEntryCount() > 3 && hasMoreEntries && isPair(0) && isPair(2);
}

} // namespace

// Keeps the first entry of each pair: entry 24 with a key frame offset of -24 becomes frame 12
// with -12. Start position and duration pass unchanged, since they count frames already.
std::unique_ptr<IndexTable::Segment> IndexTable::CollapseFieldIndexEntries(const Segment& segment, bool isFirst) {
    auto collapsed = std::make_unique<Segment>(uint8_t{4});
    collapsed->indexStartPosition(segment.indexStartPosition());
    collapsed->indexEditRate(segment.indexEditRate());
    collapsed->indexDuration(segment.indexDuration());
    collapsed->bodySID(segment.bodySID());
    collapsed->indexSID(segment.indexSID());

    const auto isBidirectional = [&](uint64_t i) {
        return i < segment.indexEntryCount() && (segment.indexEntry(i).flags() & kBothPredictions) == kBothPredictions;
    };
    // Entries 2 and 4 are the first fields of frames 1 and 2, which get the flags below. This is
    // done for the first segment of a table alone.
    const bool beginsWithOpenGOP = isFirst && isBidirectional(2) && isBidirectional(4);
    const uint64_t frames = segment.indexDuration() ? segment.indexDuration()->value() : 0;
    // Ends at the shorter of the two: a duration of 5 with 7 entries gives frames 0 to 3, from
    // entries 0, 2, 4 and 6.
    for (uint64_t frame = 0; frame < frames && 2 * frame < segment.indexEntryCount(); ++frame) {
        const Entry& old = segment.indexEntry(2 * frame);
        Entry entry = old;
        entry.keyFrameOffset(static_cast<int8_t>(old.keyFrameOffset() / 2));
        entry.temporalOffset(static_cast<int8_t>(old.temporalOffset() / 2));
        if (beginsWithOpenGOP && (frame == 1 || frame == 2)) entry.flags(kLeadingPictureFlags);
        ZEL_TRACE(kTraceCategory, 8,
                  "old entry at index: " << 2 * frame << ", KF offset: " << +old.keyFrameOffset()
                                         << ", temporal offset: " << +old.temporalOffset() << ", new values: " << frame
                                         << ", " << +entry.keyFrameOffset() << ", " << +entry.temporalOffset());
        collapsed->addIndexEntry(frame, entry);
    }
    return collapsed;
}

void IndexTable::Refresh() {
    ScopedLock lock(mMutex, "IndexTable::Refresh");
    const auto source = CreateCustomFileDataSource(mFilePath, CustomReader::kBlockSize);
    const auto reader = std::make_shared<CustomReader>(source, nullptr);
    // Where the file's own pack can't be loaded, the partitions that the scanner has published so
    // far take its place.
    if (!reader->loadRIP() && mPartitionScanner) {
        auto pack = mPartitionScanner->BuildRandomIndexPack();
        reader->loadRIP(pack);
    }
    if (mPartitionScanner && !reader->rip() && mReader && !mReader->rip() && !mDataSource->HasFailed()) {
        // Only a walk over the essence finds the partitions: the reader that began it goes on with what is new.
        mDataSource->Close();
        mDataSource->Reopen();
    } else {
        mDataSource = source; // only now: requests need one that knows the partitions
        mReader = reader;
    }
    const HSX::ReadWatch reads;
    if (!mSDKIndexTable)
        BuildIndexTable(*mReader);
    else if (mPartitionScanner && !mSpeculative)
        ReadNewSegments();
    UpdateDuration();
    if (!mSavedToCache) SaveIndexTable();
    // Closed before the check that may throw, so that a failed read does not leave the file open.
    mDataSource->Close();
    ThrowOnFailedRead(reads);
}

void IndexTable::ReopenFile() {
    ScopedLock lock(mMutex, "IndexTable::ReopenFile");
    if (mDataSource) mDataSource->Reopen();
}

void IndexTable::CloseFile() {
    ScopedLock lock(mMutex, "IndexTable::CloseFile");
    if (mDataSource) mDataSource->Close();
    // Drops the group's header parser but not the order found so far. The parser is built anew
    // from the start of the group if more pictures are needed.
    if (mGroupBeingRead) mGroupBeingRead->StopReading();
}

void IndexTable::BuildIndexTable(CustomReader& reader) {
    // Refresh holds the mutex already, so it has to be one that a thread can lock twice.
    ScopedLock lock(mMutex);
    // Before the index is read: that of a file which changes meanwhile must not be found for the changed one.
    mCacheKeys = GetCacheKeys();
    mSearchedPartitions.clear();
    if (!mSpeculative && LoadIndexTable()) {
        // It holds what these partitions have.
        if (reader.rip())
            for (const auto& [offset, bodySID] : reader.rip()->offsetIndexedMap()) mSearchedPartitions.insert(offset);
        return;
    }
    ZEL_PROFILE("Zarquin::IndexTable::BuildIndexTable", kProfilingVolume);
    const HSX::ReadWatch reads;
    auto table = ReadSegments(reader);
    // Comes before the table is set, so that one with gaps from failed reads is not used and the
    // next refresh builds again.
    ThrowOnFailedRead(reads);
    mSDKIndexTable.Set(std::move(table));
    if (mIndexWalkStalled) return;
    UpdateDuration();
    SaveIndexTable();
    if (GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "MXFDumpFullTableToConsole", false)) {
        if (reader.rip()) DumpRandomIndexPack(*reader.rip());
        DumpFullTable(reader);
    }
}

// Null if no segment was found. A damaged file yields the segments before the damage, while I/O
// errors go on to the caller.
std::shared_ptr<IndexTable::SegmentTable> IndexTable::ReadSegments(CustomReader& reader) {
    std::shared_ptr<SegmentTable> table;
    try {
        for (Partition* partition = reader.headerPartition(); partition && !mIndexWalkStalled;
             partition = reader.nextPartition(*partition)) {
            // With speculative indexing the walk ends once two or more segments are there.
            if (mSpeculative && table && table->size() > 1) break;
            const Packs::PartitionPack& pack = partition->pack();
            // Segments of several bodies make it hard to guess where one lies.
            if (mSpeculative && pack.partitionKind() == pack.body && pack.bodySID() != mBodySID) {
                ZEL_TRACE(kTraceCategory, 5,
                          "Encountered bodySID " << pack.bodySID() << ", was expecting bodySID " << mBodySID
                                                 << ".  Disabling speculative indexing for this clip.");
                mSpeculative = false;
            }
            ReadSegmentsOfPartition(reader, partition->partitionAbsoluteOffset(), table);
        }
    } catch (const Exceptions::IOError&) {
        throw;
    } catch (const Exceptions::BaseException&) {
        // Nothing can be found behind the damage, now or later.
    }
    return table;
}

void IndexTable::ReadNewSegments() {
    auto table = mSDKIndexTable.Get();
    if (!mReader->rip()) return;
    // The table exists here, so the steps for a first segment are not taken again.
    for (const auto& [offset, bodySID] : mReader->rip()->offsetIndexedMap())
        if (!mSearchedPartitions.contains(offset)) ReadSegmentsOfPartition(*mReader, offset, table);
}

const IndexTable::Segment* IndexTable::ReadSegmentsOfPartition(CustomReader& reader, uint64_t partitionOffset,
                                                               std::shared_ptr<SegmentTable>& table) {
    const Segment* last = nullptr;
    if (Partition* partition = reader.partitionAtOffset(partitionOffset)) {
        IndexSegmentReader segments(reader, *partition, "BuildIndexTable");
        while (auto segment = segments.Next())
            if (IsOfThisBody(*segment)) last = AcceptSegment(std::move(segment), partitionOffset, table);
        if (segments.IsUnlisted()) mHasIndexThatMOGCannotRead = true;
        if (segments.IsStalled()) mIndexWalkStalled = true;
    }
    // The last partition of a growing file may still get its index.
    const bool isLastOne = reader.rip() && std::prev(reader.rip()->offsetIndexedEnd())->first == partitionOffset;
    // With partitions at 0, 1000 and 5000, the one at 5000 stays out of the set while it has no
    // segment and is read again at the next refresh; those at 0 and 1000 are noted either way.
    if (last || !isLastOne) mSearchedPartitions.insert(partitionOffset);
    return last;
}

// A segment without a start position is accepted, one without a body SID is not; AddSegment relies
// on the SID being there.
bool IndexTable::IsOfThisBody(const Segment& segment) const {
    const bool isDamaged = segment.indexStartPosition() && *segment.indexStartPosition() < 0;
    return segment.bodySID() && *segment.bodySID() == mBodySID && !isDamaged;
}

const IndexTable::Segment* IndexTable::AcceptSegment(std::unique_ptr<Segment> segment, uint64_t partitionOffset,
                                                     std::shared_ptr<SegmentTable>& table) {
    // Looked at before the adjustment, which may drop the second entries, and before AddSegment
    // creates the table: a null table marks the first segment.
    if (!table) mHasEntryForEachField = HasEntryForEachField(*segment);
    segment = AdjustSegment(std::move(segment), !table);
    const int64_t duration = segment->indexDuration() ? segment->indexDuration()->value() : 0;
    if (mEditUnitsPerIndexSegment == 0 && duration > 0) mEditUnitsPerIndexSegment = duration;
    // If a UID comes up again, the partition noted first stays.
    if (segment->instanceUID()) mSegmentPartitions.try_emplace(*segment->instanceUID(), partitionOffset);
    return AddSegment(table, std::move(segment));
}

std::unique_ptr<IndexTable::Segment> IndexTable::AdjustSegment(std::unique_ptr<Segment> segment, bool isFirst) const {
    if (mFixLastEntryTemporalOffset) FixLastEntryTemporalOffset(*segment);
    return mHasEntryForEachField ? CollapseFieldIndexEntries(*segment, isFirst) : std::move(segment);
}

// The table takes over the segment; the returned pointer is valid as long as the table keeps it.
const IndexTable::Segment* IndexTable::AddSegment(std::shared_ptr<SegmentTable>& table,
                                                  std::unique_ptr<Segment> segment) {
    const uint32_t indexSID = segment->indexSID() ? segment->indexSID()->value() : 0;
    if (!table) table = std::make_shared<SegmentTable>(indexSID, segment->bodySID()->value());
    NoteWhatIsLeftOut(*segment);
    const Segment* added = segment.get();
    table->add(std::move(segment), false);
    return added;
}

// Changes the last entry if both its offsets are 0, by removing it and adding a changed copy under
// the same number. The early return for a segment without entries keeps `last` from wrapping
// around.
void IndexTable::FixLastEntryTemporalOffset(Segment& segment) {
    if (segment.indexEntryCount() == 0) return;
    const uint64_t last = segment.indexEntryCount() - 1;
    Entry entry = segment.indexEntry(last);
    if (entry.temporalOffset() != 0 || entry.keyFrameOffset() != 0) return;
    entry.temporalOffset(1);
    segment.removeIndexEntry(last);
    segment.addIndexEntry(last, entry);
}

} // namespace Zarquin

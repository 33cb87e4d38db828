#include "Index/IndexTable.h"

#include "FileModel/CustomReader.h"
#include "Index/SegmentEntries.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/Threads.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using zelcore::threads::ScopedLock;

namespace {

constexpr uint64_t kNowhere = UINT64_MAX;

using OffsetMap = Packs::RandomIndexPack::OffsetMap;

/// Stops at the first and the last one.
OffsetMap::const_iterator Move(const OffsetMap& partitions, OffsetMap::const_iterator place, int64_t steps) {
    for (; steps > 0 && std::next(place) != partitions.end(); --steps) ++place;
    for (; steps < 0 && place != partitions.begin(); ++steps) --place;
    return place;
}

} // namespace

std::shared_ptr<const IndexTable::Segment> IndexTable::SearchPartitionsForSegment(int64_t storedPosition) {
    ZEL_PROFILE("Zarquin::IndexTable::SearchPartitionsForSegment", kProfilingVolume);
    ScopedLock lock(mMutex);
    auto table = mSDKIndexTable.Get();
    try {
        // Another thread may have read the segment in the meantime.
        if (table->find(storedPosition) || SearchPartitions(table, storedPosition))
            return {table, table->find(storedPosition)};
    } catch (const Exceptions::BaseException& exception) {
        ZEL_TRACE(kTraceCategory, 5,
                  "Zarquin caught the following exception during IndexTable::SearchPartitionsForSegment(): "
                      << exception.what());
    }
    return nullptr;
}

bool IndexTable::SearchPartitions(std::shared_ptr<SegmentTable>& table, int64_t storedPosition) {
    if (mEditUnitsPerIndexSegment <= 0) return false;
    if (!mReader->rip()) throw Exceptions::InvalidFormat("empty rip", "IndexTable", __LINE__);
    const OffsetMap& partitions = mReader->rip()->offsetIndexedMap();
    const auto isSearched = [&](uint64_t offset) { return mSearchedPartitions.contains(offset); };
    if (mSearchedPartitions.size() >= partitions.size()) return false;

    // Segments mostly have one length and lie behind their essence, which begins in the second partition.
    auto next = Move(partitions, partitions.begin(), storedPosition / mEditUnitsPerIndexSegment + 2);
    while (!isSearched(next->first)) {
        const Segment* last = ReadSegmentsOfPartition(*mReader, next->first, table);
        if (table->find(storedPosition)) return true;
        if (!last) break;
        const SegmentEntries read(*last);
        const int64_t distance = storedPosition - read.GetStart();
        next =
            Move(partitions, next, distance / std::max<int64_t>(read.GetEnd() - read.GetStart(), 1) - (distance < 0));
    }
    // Segments of different lengths have led astray.
    return std::ranges::any_of(partitions, [&](const auto& partition) {
        return !isSearched(partition.first) && ReadSegmentsOfPartition(*mReader, partition.first, table) &&
               table->find(storedPosition);
    });
}

IndexTable::Partition* IndexTable::LocatePartition(CustomReader& reader, const Segment& segment,
                                                   uint64_t& elementStreamOffset) {
    ZEL_PROFILE("Zarquin::IndexTable::LocatePartition", kProfilingVolume);
    ScopedLock lock(mMutex);
    if (!mReader->rip()) return nullptr;
    Partition* const partition = FindPartitionOfSegment(reader, segment, elementStreamOffset);
    return partition ? partition : FindPartitionOfOffset(reader, elementStreamOffset);
}

/// Looks where the segment came from: it usually lies behind the essence that it indexes.
IndexTable::Partition* IndexTable::FindPartitionOfSegment(CustomReader& reader, const Segment& segment,
                                                          uint64_t& streamOffset) {
    const Types::UUID* uid = segment.instanceUID();
    const auto known = uid ? mSegmentPartitions.find(*uid) : mSegmentPartitions.end();
    if (known == mSegmentPartitions.end()) return nullptr;
    const OffsetMap& partitions = mReader->rip()->offsetIndexedMap();
    const auto own = partitions.find(known->second);
    if (own == partitions.end()) return nullptr;

    const uint64_t firstUnit = GetElementStreamOffset(segment, SegmentEntries(segment).GetStart());
    Partition* partition = nullptr;
    for (const auto& place : {Move(partitions, own, -1), own})
        if (IsExpectedPartition(reader, partition, place->first, firstUnit, streamOffset)) return partition;
    return nullptr;
}

IndexTable::Partition* IndexTable::FindPartitionOfOffset(CustomReader& reader, uint64_t& streamOffset) {
    const auto [first, last] = mReader->rip()->sidIndexedMap().equal_range(mBodySID);
    const auto behind = std::partition_point(first, last, [&](const auto& entry) {
        const Partition* partition = reader.partitionAtOffset(entry.second);
        return partition && partition->pack().bodyOffset() <= streamOffset;
    });
    Partition* partition = nullptr;
    const bool isFound =
        behind != first && IsExpectedPartition(reader, partition, std::prev(behind)->second, kNowhere, streamOffset);
    return isFound ? partition : nullptr;
}

bool IndexTable::IsExpectedPartition(CustomReader& reader, Partition*& partition, uint64_t partitionOffset,
                                     uint64_t expectedBodyOffset, uint64_t& streamOffset) {
    partition = reader.partitionAtOffset(partitionOffset);
    if (!partition || partition->pack().bodySID() != mBodySID) return false;
    const Packs::PartitionPack& pack = partition->pack();
    const auto first = mReader->rip()->sidIndexedMap().lower_bound(mBodySID);
    const bool isFirst = first == mReader->rip()->sidIndexedMap().end() || first->second == partitionOffset;
    const bool isOpen = pack.bodyOffset() == 0 && !pack.isComplete() && !isFirst;
    const uint64_t begin = isOpen ? expectedBodyOffset : pack.bodyOffset();
    if (streamOffset < begin) return false;

    const Partition* next = GetPartitionAfterOffset(reader, partitionOffset);
    const uint64_t end = next ? next->partitionAbsoluteOffset() : kNowhere;
    if (end - std::min(end, partition->bodyAbsoluteOffset()) <= streamOffset - begin) return false;
    streamOffset = streamOffset - begin + pack.bodyOffset();
    return true;
}

IndexTable::Partition* IndexTable::GetPartitionAfterOffset(CustomReader& reader, uint64_t offset) {
    const OffsetMap& partitions = mReader->rip()->offsetIndexedMap();
    const auto next = partitions.upper_bound(offset);
    return next != partitions.end() ? reader.partitionAtOffset(next->first) : nullptr;
}

} // namespace Zarquin

#include "Index/IndexTable.h"

#include "CustomFileDataSource.h"
#include "FileModel/CustomReader.h"
#include "FileModel/PartitionScanner.h"
#include "Index/IndexSegmentReader.h"
#include "Index/SegmentEntries.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Threads.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using zelcore::threads::ScopedLock;

namespace {

/// How many of the last pictures may be stored behind the end of the index.
constexpr int64_t kReorderedAtEnd = 6;

} // namespace

int64_t IndexTable::GetDuration() {
    if (mDuration == 0) UpdateDuration();
    return mDuration;
}

void IndexTable::UpdateDuration() {
    try {
        if (mSpeculative)
            GetDurationFromLastPartition();
        else
            GetDurationFromIndexTable();
    } catch (const Exceptions::BaseException& exception) {
        ZEL_TRACE(kTraceCategory, 5,
                  "Zarquin caught the following exception during IndexTable::GetDuration(): "
                      << exception.what() << "\r\ncurrent duration: " << mDuration);
    }
}

void IndexTable::GetDurationFromIndexTable() {
    const auto table = mSDKIndexTable.Get();
    if (const Segment* last = table ? table->last() : nullptr) SetDuration(*last);
}

void IndexTable::GetDurationFromLastPartition() {
    ScopedLock lock(mMutex, "IndexTable::GetDuration");
    if (!mReader) return;
    if (const auto last = FindLastSegmentInFile()) SetDuration(*last);
    ZEL_TRACE(kTraceCategory, 6, "GetDuration(): " << mDuration << " frames");
}

std::unique_ptr<IndexTable::Segment> IndexTable::FindLastSegmentInFile() {
    Partition* partition = nullptr;
    if (mPartitionScanner) {
        const auto last = mPartitionScanner->GetLastPartition();
        if (!last) return nullptr;
        ZEL_TRACE(kTraceCategory, 6,
                  "GetDuration(): Current last partition offset in partition scanner: 0x" << std::hex
                                                                                          << last->mThisPartition);
        partition = mReader->partitionAtOffset(last->mThisPartition);
    } else if ((partition = mReader->lastPartition())) {
        ZEL_TRACE(
            kTraceCategory, 6,
            "No partition scanner in play, last partition per reader object: " << partition->partitionAbsoluteOffset());
    }
    if (!partition) return nullptr;

    auto segment = ReadLastSegment(*partition);
    if (!segment && mReader->headerPartition()) segment = ReadLastSegment(*mReader->headerPartition());
    for (partition = mReader->lastPartition(); partition && !segment;) {
        partition = mReader->previousPartition(*partition);
        if (partition) segment = ReadLastSegment(*partition);
    }
    return segment;
}

/// The one that reaches farthest: some writers repeat the first ones behind the others.
std::unique_ptr<IndexTable::Segment> IndexTable::ReadLastSegment(Partition& partition) const {
    std::unique_ptr<Segment> last;
    IndexSegmentReader segments(*mReader, partition, "GetDuration");
    while (auto segment = segments.Next()) {
        if (!IsOfThisBody(*segment)) continue;
        const SegmentEntries entries(*segment);
        ZEL_TRACE(kTraceCategory, 6,
                  "GetDuration(): Index table segment from last located partition:  position: "
                      << entries.GetStart() << ", duration: " << entries.GetEnd() - entries.GetStart());
        if (!last || SegmentEntries(*last).GetEnd() <= entries.GetEnd()) last = std::move(segment);
    }
    return last ? AdjustSegment(std::move(last), false) : nullptr;
}

void IndexTable::SetDuration(const Segment& segment) {
    SegmentEntries entries(segment);
    const int64_t end =
        entries.GetEnd() != INT64_MAX ? entries.GetEnd() : CountEditUnits(entries.GetEditUnitByteCount());
    int64_t duration = end;
    for (int64_t place = end - 1; place >= std::max(entries.GetStart(), end - kReorderedAtEnd); --place) {
        const Entry* entry = entries.Find(place);
        if (entry && entry->temporalOffset() >= end - place) duration = place;
    }
    if (duration <= 0) return;
    mIndexTableTotalEntryCount = end;
    mDuration = duration;
}

/// Edit units of one size need no entries, and their count is left out: the essence tells it.
int64_t IndexTable::CountEditUnits(uint32_t editUnitByteCount) {
    ScopedLock lock(mMutex);
    const Partition* last = nullptr;
    for (const Partition* next = mReader->headerPartition(); next; next = mReader->nextPartition(*next))
        if (next->pack().bodySID() == mBodySID) last = next;
    if (!last || editUnitByteCount == 0) return 0;
    const Partition* behind = mReader->nextPartition(*last);
    mDataSource->Reopen();
    const uint64_t end = behind ? behind->partitionAbsoluteOffset() : mDataSource->GetFileSize();
    const uint64_t size = end - std::min(end, last->bodyAbsoluteOffset());
    return static_cast<int64_t>((last->pack().bodyOffset() + size) / editUnitByteCount);
}

int64_t IndexTable::GetTotalEditUnitCount() {
    const auto table = mSDKIndexTable.Get();
    uint64_t count = 0; // damaged files give any numbers
    if (table)
        for (const Segment* segment : table->segments())
            if (segment->indexDuration()) count += std::max<int64_t>(*segment->indexDuration(), 0);
    return static_cast<int64_t>(count);
}

} // namespace Zarquin

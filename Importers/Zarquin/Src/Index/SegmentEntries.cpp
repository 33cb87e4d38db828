#include "Index/SegmentEntries.h"

#include <algorithm>

namespace Zarquin {

SegmentEntries::SegmentEntries(const Segment& segment)
    : mSegment(&segment),
      mStart(segment.indexStartPosition() ? segment.indexStartPosition()->value() : 0),
      mEditUnitByteCount(segment.editUnitByteCount() ? segment.editUnitByteCount()->value() : 0) {
    const int64_t duration = std::max<int64_t>(segment.indexDuration() ? segment.indexDuration()->value() : 0, 0);
    const bool isEndless = duration == 0 && mEditUnitByteCount != 0;
    // Damaged files give any number.
    const bool isBeyond = duration > INT64_MAX - std::max<int64_t>(mStart, 0);
    mEnd = isEndless || isBeyond ? INT64_MAX : mStart + duration;
}

const SegmentEntries::Entry* SegmentEntries::Find(int64_t position) {
    if (!Covers(position)) return nullptr;
    const uint64_t i = static_cast<uint64_t>(position) - static_cast<uint64_t>(mStart);
    if (i < mSegment->indexEntryCount()) return &mSegment->indexEntry(i);
    const auto streamOffset = mSegment->constantStreamOffset(position);
    if (!streamOffset) return nullptr;
    mComputed.flags(Entry::kRandomAccess);
    mComputed.streamOffset(*streamOffset);
    return &mComputed;
}

} // namespace Zarquin

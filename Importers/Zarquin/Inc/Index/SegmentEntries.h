#pragma once

#include "mxf/IndexTables.h"

#include <cstdint>

namespace Zarquin {

/** The entries of one index-table segment, by stored position. Where the edit units have a constant size, and no
 *  entries, they are computed. The segment must outlive the object. */
class SegmentEntries {
public:
    using Segment = MSDK::Pro::IndexTables::IndexTableSegment;
    using Entry = MSDK::Pro::IndexTables::IndexEntry;

    explicit SegmentEntries(const Segment& segment);

    /// The first position, and the one behind the last; INT64_MAX when the segment covers all that follows.
    int64_t GetStart() const { return mStart; }
    int64_t GetEnd() const { return mEnd; }
    bool Covers(int64_t position) const { return position >= mStart && position < mEnd; }
    /// Null outside of the segment and where it lacks entries. Valid until the next call.
    const Entry* Find(int64_t position);

    /// Bytes of each edit unit; 0 when they differ.
    uint32_t GetEditUnitByteCount() const { return mEditUnitByteCount; }

private:
    const Segment* mSegment;
    int64_t mStart;
    int64_t mEnd;
    uint32_t mEditUnitByteCount;
    Entry mComputed;
};

} // namespace Zarquin

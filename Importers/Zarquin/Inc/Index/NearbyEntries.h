#pragma once

#include "Index/IndexTable.h"
#include "Index/SegmentEntries.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace Zarquin {

/// Entries that lie close together, with one search for each segment.
class IndexTable::NearbyEntries {
public:
    explicit NearbyEntries(IndexTable& table) : mTable(table) {}

    /// Null where the index has none. Valid until the next call.
    const Entry* Find(int64_t storedPosition) {
        if (!mEntries || !mEntries->Covers(storedPosition)) {
            mEntries.reset();
            mSegment = mTable.FindSegment(storedPosition);
            if (!mSegment) return nullptr;
            mEntries.emplace(*mSegment);
        }
        return mEntries->Find(storedPosition);
    }

    /// The stored position of the picture shown at a place of the file; none where the index ends.
    std::optional<int64_t> FindStoredPosition(int64_t place) {
        const Entry* entry = Find(place);
        return entry ? std::optional(place + mTable.GetTemporalOffset(place, *entry)) : std::nullopt;
    }

    /// The first position behind the segment of the last entry that was found.
    int64_t GetSegmentEnd() const { return mEntries->GetEnd(); }

private:
    IndexTable& mTable;
    std::shared_ptr<const Segment> mSegment;
    std::optional<SegmentEntries> mEntries;
};

} // namespace Zarquin

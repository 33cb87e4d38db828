#pragma once

#include "zelcore/Json.h"

#include <cstddef>
#include <cstdint>
#include <string>

/** The file that keeps a copy of a frame index: a block with a JSON record, and behind it the segments as MXF
 *  packets. */
namespace Zarquin {

/// The record at the start of the file.
struct IndexTableCacheState {
    static constexpr uint32_t kCurrentVersion = 4;

    uint32_t mVersion = kCurrentVersion;
    int64_t mOffsetInShot = 0;
    int64_t mDuration = 0;
    int64_t mIndexTableTotalEntryCount = 0;
    bool mHasIndexThatMOGCannotRead = false;
    int64_t mEditUnitsPerIndexSegment = 0;
};

/// Bytes of the block that holds the record, filled up with zeros.
constexpr size_t GetStateRecordSize() { return 384; }
/// Bytes to reserve for the segments.
constexpr size_t EstimateSerializedSize(size_t segmentCount) { return segmentCount * 2415; }

zelcore::serialization::Variant MakeCacheStateObject(const IndexTableCacheState& state);
std::string GetCacheStateJSONText(const IndexTableCacheState& state);
/** Reads the record at the start of the text; what follows it does not matter. Missing numbers are 0.
 *  Throws std::runtime_error for text that is no JSON, std::bad_cast for values of a wrong type. */
IndexTableCacheState ParseCacheState(const char* text, size_t length);

} // namespace Zarquin

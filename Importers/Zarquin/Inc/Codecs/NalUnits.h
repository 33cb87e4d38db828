#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace zelcore::allocator {
class RecycledMemory;
}

/** The NAL units of H.264 and HEVC frames as MXF files hold them: each behind a start code 00 00 01 or 00 00 00 01.
 *
 *  H.264 listings keep slices, SEI, parameter sets, delimiters and filler. A unit of another kind counts as part of
 *  the one before it. HEVC listings keep all. A start code in the last five bytes is not found. */
namespace Zarquin {

enum AvcNalType : uint8_t {
    kAvcSlice = 1,
    kAvcIdrSlice = 5,
    kAvcSei = 6,
    kAvcSps = 7,
    kAvcPps = 8,
    kAvcDelimiter = 9,
    kAvcFiller = 12,
};
constexpr uint8_t kHevcSps = 33;

/// An H.264 unit in the caller's bytes, from its header byte to its last byte.
struct AvcNalUnit {
    const uint8_t* start;
    const uint8_t* end; ///< the last byte, not the one behind it
    uint8_t type;
    uint32_t startCodeLength;
};

/// A unit by its place in the buffer. `length` counts header and payload, without the start code.
struct NalUnitRecord {
    uint64_t startCodeOffset;
    uint64_t length;
    uint64_t startCodeLength;
    uint8_t type;
};

/// The first 00 00 01 that lies whole in the range, or `end`.
const uint8_t* FindStartCode(const uint8_t* begin, const uint8_t* end);
/// Whether a start code of 3 or 4 bytes stands there.
bool MatchStartCode(const uint8_t* bytes, uint64_t& length);
bool IsKeptAvcNalType(uint8_t type);

/// False when the buffer holds no unit that is kept.
bool FindNalUnits(uint64_t size, const uint8_t* data, std::vector<AvcNalUnit>& units);
void ListNalUnits(std::vector<NalUnitRecord>& units, const uint8_t* data, uint64_t size, bool hevc);

/// Whether the buffer holds a sequence parameter set.
bool ContainsSps(const uint8_t* data, uint64_t size, bool avc);
bool ContainsHevcSps(const uint8_t* data, uint64_t size);
void CountParameterSets(const std::vector<AvcNalUnit>& units, uint8_t& spsCount, uint8_t& ppsCount);
/// Bytes from the first unit's header to the end of the last parameter set; 0 without units.
int64_t GetParameterSetSpan(const std::vector<AvcNalUnit>& units);

/** The same frame with a 4-byte big-endian length in place of each start code, as hardware decoders want it. When all
 *  start codes have 4 bytes, the buffer itself is rewritten and returned, so the caller must hold its only live use;
 *  else it stays as it was and a new one is returned. Bytes before the first start code are dropped. */
std::shared_ptr<zelcore::allocator::RecycledMemory>
ConvertAnnexBToLengthPrefixedNALs(std::shared_ptr<zelcore::allocator::RecycledMemory> buffer, bool hevc);

/** Writes the AVC decoder configuration record (ISO/IEC 14496-15) of the parameter sets in the buffer. False for HEVC,
 *  without parameter sets that fit the record's fields, or when `capacity` is too small. */
bool BuildAvcConfigurationRecord(bool hevc, uint64_t size, const uint8_t* data, uint64_t capacity, uint8_t* out,
                                 uint64_t& outLength);

} // namespace Zarquin

/*
 * Finds the NAL units of an Annex B stream by their start codes and turns them into lists,
 * length-prefixed data or an AVC configuration record. ForEachStartCode walks the bytes,
 * ListNalUnits makes records of offsets and lengths from it, and the other functions build on
 * those. The pointers in an AvcNalUnit lead into the caller's buffer, which has to outlive them.
 */
#include "Codecs/NalUnits.h"

#include "zelcore/Memory.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace Zarquin {

using zelcore::allocator::RecycledMemory;

namespace {

constexpr uint32_t kLengthSize = 4;

/// Calls `visit(offset, length of the start code, header byte)` for each start code before the last five bytes.
template <class Visitor>
void ForEachStartCode(const uint8_t* data, uint64_t size, Visitor visit) {
    constexpr uint64_t kUnscanned = 5;
    if (!data || size <= kUnscanned) return;
    const uint8_t* const end = data + size - kUnscanned;
    const uint8_t* from = data;
    while (from < end) {
        // A start code of four bytes that begins right before the end is still wanted: it shows a byte later.
        const uint8_t* start = FindStartCode(from, end + 3);
        // A zero right before makes the start code four bytes long. The test against `from`
        // prevents a read before the buffer and keeps the previous unit's header byte from being
        // taken for that zero.
        if (start > from && start[-1] == 0) --start;
        uint64_t length = 0;
        if (start >= end || !MatchStartCode(start, length)) return;
        visit(static_cast<uint64_t>(start - data), length, start[length]);
        from = start + length + 1;
    }
}

void WriteBigEndian(uint8_t* out, uint32_t value, uint32_t bytes) {
    // With four bytes, 300 becomes 00 00 01 2C. `bytes` may be at most 4, or the shift would reach
    // the width of `value`.
    for (uint32_t i = 0; i < bytes; ++i) out[i] = static_cast<uint8_t>(value >> 8 * (bytes - 1 - i));
}

bool IsParameterSet(const AvcNalUnit& unit) { return unit.type == kAvcSps || unit.type == kAvcPps; }

uint64_t LengthOf(const AvcNalUnit& unit) { return static_cast<uint64_t>(unit.end - unit.start) + 1; }

} // namespace

const uint8_t* FindStartCode(const uint8_t* begin, const uint8_t* end) {
    // The ones are rarer than the zeros, and `memchr` skips whole vectors of other bytes.
    for (const uint8_t* p = begin + 2; p < end; ++p) {
        p = static_cast<const uint8_t*>(std::memchr(p, 1, static_cast<size_t>(end - p)));
        if (!p) break;
        if (p[-1] == 0 && p[-2] == 0) return p - 2;
    }
    return end;
}

bool MatchStartCode(const uint8_t* bytes, uint64_t& length) {
    if (bytes[0] != 0 || bytes[1] != 0) return false;
    const bool isLong = bytes[2] == 0;
    if (bytes[isLong ? 3 : 2] != 1) return false;
    length = isLong ? 4 : 3;
    return true;
}

bool IsKeptAvcNalType(uint8_t type) {
    switch (type) {
    case kAvcSlice:
    case kAvcIdrSlice:
    case kAvcSei:
    case kAvcSps:
    case kAvcPps:
    case kAvcDelimiter:
    case kAvcFiller:
        return true;
    default:
        return false;
    }
}

bool FindNalUnits(uint64_t size, const uint8_t* data, std::vector<AvcNalUnit>& units) {
    std::vector<NalUnitRecord> records;
    ListNalUnits(records, data, size, false);
    units.clear();
    units.reserve(records.size());
    for (const NalUnitRecord& record : records) {
        const uint8_t* start = data + record.startCodeOffset + record.startCodeLength;
        // `end` is the last byte of the unit, not the one after it, so LengthOf adds one.
        units.push_back({start, start + record.length - 1, record.type, static_cast<uint32_t>(record.startCodeLength)});
    }
    return !units.empty();
}

void ListNalUnits(std::vector<NalUnitRecord>& units, const uint8_t* data, uint64_t size, bool hevc) {
    units.clear();
    ForEachStartCode(data, size, [&](uint64_t offset, uint64_t length, uint8_t header) {
        const uint8_t type = hevc ? header >> 1 & 0x3F : header & 0x1F;
        if (hevc || IsKeptAvcNalType(type)) units.push_back({offset, 0, length, type});
    });
    uint64_t end = size;
    // Lengths are filled from the back because a unit ends where the next listed start code
    // begins. With 100 bytes and start codes of 4 bytes at 0 and 3 bytes at 40, the last unit gets
    // 100 - 40 - 3 = 57 and the first 40 - 0 - 4 = 36.
    for (auto unit = units.rbegin(); unit != units.rend(); ++unit) {
        unit->length = end - unit->startCodeOffset - unit->startCodeLength;
        end = unit->startCodeOffset;
    }
}

bool ContainsSps(const uint8_t* data, uint64_t size, bool avc) {
    std::vector<NalUnitRecord> units;
    ListNalUnits(units, data, size, !avc);
    return std::ranges::find(units, avc ? uint8_t{kAvcSps} : kHevcSps, &NalUnitRecord::type) != units.end();
}

bool ContainsHevcSps(const uint8_t* data, uint64_t size) { return ContainsSps(data, size, false); }

void CountParameterSets(const std::vector<AvcNalUnit>& units, uint8_t& spsCount, uint8_t& ppsCount) {
    spsCount = static_cast<uint8_t>(std::ranges::count(units, kAvcSps, &AvcNalUnit::type));
    ppsCount = static_cast<uint8_t>(std::ranges::count(units, kAvcPps, &AvcNalUnit::type));
}

// Counts from the first unit's header to the end of the last parameter set, with the start codes
// and other units in between. Without a parameter set it is the length of the first unit.
int64_t GetParameterSetSpan(const std::vector<AvcNalUnit>& units) {
    if (units.empty()) return 0;
    const auto last = std::find_if(units.rbegin(), units.rend(), IsParameterSet);
    const AvcNalUnit& lastCounted = last == units.rend() ? units.front() : *last;
    return lastCounted.end - units.front().start + 1;
}

std::shared_ptr<RecycledMemory> ConvertAnnexBToLengthPrefixedNALs(std::shared_ptr<RecycledMemory> buffer, bool hevc) {
    std::vector<NalUnitRecord> units;
    if (buffer) ListNalUnits(units, buffer->GetData(), buffer->GetSize(), hevc);
    // Without a listed unit the caller gets its own pointer back, even a null one.
    if (units.empty()) return buffer;

    uint64_t newSize = 0;
    for (const NalUnitRecord& unit : units) newSize += kLengthSize + unit.length;
    // Start codes have 3 or 4 bytes and the listed units fill the buffer from offset 0, so equal
    // sizes mean that all have 4. The prefixes then overwrite them in the caller's buffer. Units
    // of 10 and 20 bytes behind codes of 3 and 4 bytes take 37 bytes but need 38, so they go to a
    // new buffer.
    const bool sameLayout = units.front().startCodeOffset == 0 && newSize == buffer->GetSize();
    const auto result = sameLayout ? buffer : RecycledMemory::Create(newSize);
    uint8_t* out = result->GetData();
    for (const NalUnitRecord& unit : units) {
        WriteBigEndian(out, static_cast<uint32_t>(unit.length), kLengthSize);
        const uint8_t* bytes = buffer->GetData() + unit.startCodeOffset + unit.startCodeLength;
        if (!sameLayout) std::memcpy(out + kLengthSize, bytes, unit.length);
        out += kLengthSize + unit.length;
    }
    return result;
}

// On failure `outLength` is 0 and `out` is left as it was, since the record is built aside and
// copied only once it is known to fit.
bool BuildAvcConfigurationRecord(bool hevc, uint64_t size, const uint8_t* data, uint64_t capacity, uint8_t* out,
                                 uint64_t& outLength) {
    constexpr int64_t kMaximumSpsCount = 31, kMaximumPpsCount = 255;
    constexpr uint64_t kMaximumUnitLength = std::numeric_limits<uint16_t>::max();
    outLength = 0;
    std::vector<AvcNalUnit> units;
    if (hevc || !out || !FindNalUnits(size, data, units)) return false;

    const auto firstSps = std::ranges::find(units, kAvcSps, &AvcNalUnit::type);
    const int64_t spsCount = std::ranges::count(units, kAvcSps, &AvcNalUnit::type);
    const int64_t ppsCount = std::ranges::count(units, kAvcPps, &AvcNalUnit::type);
    // The record has five bits for the SPS count and eight for the PPS count. The first SPS needs
    // four bytes because its bytes 1 to 3 are copied below.
    if (spsCount < 1 || spsCount > kMaximumSpsCount || ppsCount > kMaximumPpsCount || LengthOf(*firstSps) < 4)
        return false;

    // 0xFF holds six set reserved bits and a length size minus one of 3, which agrees with
    // kLengthSize.
    std::vector<uint8_t> record = {1, firstSps->start[1], firstSps->start[2], firstSps->start[3], 0xFF};
    const auto append = [&](AvcNalType type) {
        for (const AvcNalUnit& unit : units) {
            if (unit.type != type) continue;
            const uint64_t length = LengthOf(unit);
            if (length > kMaximumUnitLength) return false;
            record.push_back(static_cast<uint8_t>(length >> 8));
            record.push_back(static_cast<uint8_t>(length));
            record.insert(record.end(), unit.start, unit.end + 1);
        }
        return true;
    };
    record.push_back(static_cast<uint8_t>(0xE0 | spsCount));
    if (!append(kAvcSps)) return false;
    record.push_back(static_cast<uint8_t>(ppsCount));
    if (!append(kAvcPps) || record.size() > capacity) return false;

    std::ranges::copy(record, out);
    outLength = record.size();
    return true;
}

} // namespace Zarquin

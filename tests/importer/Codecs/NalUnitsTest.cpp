/*
 * Checks the search for NAL units in Annex B frames and what is built on it: the conversion of
 * start codes to length prefixes and the AVC decoder configuration record. Most tests compare with
 * bytes written out by hand, and one compares random data with a simple search. Convert runs the
 * conversion on a recycled buffer and tells whether the result is that same buffer.
 */
#include "Codecs/NalUnits.h"

#include "zelcore/Memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

namespace NalUnitsTest {
using namespace Zarquin;
using zelcore::allocator::RecycledMemory;

namespace {

using Bytes = std::vector<uint8_t>;

/// Delimiter, SPS, a unit that is not listed, PPS, slice.
const Bytes kFrame = {0,    0, 0, 1, 0x09, 0x10, 0, 0, 0, 1,    0x67, 100, 0, 40, 0xAC, 0, 0, 1, 0x6E,
                      0x55, 0, 0, 1, 0x68, 0xEE, 0, 0, 1, 0x65, 0x88, 1,   2, 3,  4,    5, 6, 7, 8};

// The conversion may work in the given buffer or return a new one, which comparing the pointers
// tells. If it returns a new one, the given buffer must still hold the old frame.
Bytes Convert(const Bytes& frame, bool hevc, bool& inPlace) {
    const auto buffer = RecycledMemory::Create(frame.size());
    std::ranges::copy(frame, buffer->GetData());
    const auto result = ConvertAnnexBToLengthPrefixedNALs(buffer, hevc);
    inPlace = result == buffer;
    if (!inPlace) {
        EXPECT_EQ(std::memcmp(buffer->GetData(), frame.data(), frame.size()), 0);
    }
    return {result->GetData(), result->GetData() + result->GetSize()};
}

} // namespace

TEST(NalUnits, ListsUnitsWithTheirEnds) {
    std::vector<AvcNalUnit> units;
    ASSERT_TRUE(FindNalUnits(kFrame.size(), kFrame.data(), units));
    const struct {
        uint8_t type;
        // Offsets of the header byte and of the last byte, both inclusive. The SPS reaches to 19,
        // not 14, because the unit with header 0x6E is not listed and counts as part of it.
        ptrdiff_t start, end;
    } expected[] = {{kAvcDelimiter, 4, 5}, {kAvcSps, 10, 19}, {kAvcPps, 23, 24}, {kAvcIdrSlice, 28, 37}};
    ASSERT_EQ(units.size(), std::size(expected));
    for (size_t i = 0; i < units.size(); ++i) {
        EXPECT_EQ(units[i].type, expected[i].type);
        EXPECT_EQ(units[i].start - kFrame.data(), expected[i].start);
        EXPECT_EQ(units[i].end - kFrame.data(), expected[i].end);
    }
    // From the first unit, here the delimiter, to the end of the PPS: 24 - 4 + 1 = 21 bytes.
    EXPECT_EQ(GetParameterSetSpan(units), 21);
    EXPECT_TRUE(ContainsSps(kFrame.data(), kFrame.size(), true));
    // Read as an HEVC header, 0x67 has type (0x67 >> 1) & 63 = 51, not the 33 of an SPS.
    EXPECT_FALSE(ContainsHevcSps(kFrame.data(), kFrame.size()));
}

TEST(NalUnits, FindsTheSameStartCodesAsAPlainSearch) {
    std::mt19937 random(1);
    // Half of the entries are zero, so start codes and near misses are frequent even in data of at
    // most 23 bytes.
    constexpr uint8_t kAlphabet[] = {0, 0, 0, 0, 1, 1, 2, 0x67};
    for (int round = 0; round < 20000; ++round) {
        Bytes data(random() % 24);
        for (uint8_t& byte : data) byte = kAlphabet[random() % std::size(kAlphabet)];
        data.shrink_to_fit();

        std::vector<uint64_t> expected;
        // A start code counts only if at least six bytes remain from its first zero on.
        for (size_t i = 0; i + 5 < data.size(); ++i) {
            const size_t length = data[i] || data[i + 1]                 ? 0
                                  : data[i + 2] == 1                     ? 3
                                  : data[i + 2] == 0 && data[i + 3] == 1 ? 4
                                                                         : 0;
            if (length == 0) continue;
            expected.push_back(i);
            // Together with the loop's own step this passes the start code and the header byte:
            // after 0, 0, 1 at 0 the search goes on at 4.
            i += length;
        }
        std::vector<NalUnitRecord> units;
        ListNalUnits(units, data.data(), data.size(), true);
        std::vector<uint64_t> found;
        for (const auto& unit : units) found.push_back(unit.startCodeOffset);
        ASSERT_EQ(found, expected) << testing::PrintToString(data);
    }
}

TEST(NalUnits, PutsLengthsInThePlaceOfStartCodes) {
    // A start code of four bytes has room for a length of four, so the buffer can be kept. One of
    // three bytes makes 15 bytes into 16 and needs a new buffer, as does dropping leading bytes.
    // The length leaves itself out: 0x65 and five bytes give 6. Without a start code the bytes
    // stay as they are.
    const struct {
        const char* name;
        Bytes frame, expected;
        bool inPlace;
    } cases[] = {
        {"long start codes only",
         {0, 0, 0, 1, 0x09, 0x10, 0, 0, 0, 1, 0x65, 1, 2, 3, 4, 5},
         {0, 0, 0, 2, 0x09, 0x10, 0, 0, 0, 6, 0x65, 1, 2, 3, 4, 5},
         true},
        {"a short one makes the frame longer",
         {0, 0, 0, 1, 0x09, 0x10, 0, 0, 1, 0x65, 1, 2, 3, 4, 5},
         {0, 0, 0, 2, 0x09, 0x10, 0, 0, 0, 6, 0x65, 1, 2, 3, 4, 5},
         false},
        {"bytes before the first start code are dropped",
         {7, 0, 0, 0, 1, 0x65, 1, 2, 3, 4, 5},
         {0, 0, 0, 6, 0x65, 1, 2, 3, 4, 5},
         false},
        {"nothing to convert", {1, 2, 3}, {1, 2, 3}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        bool inPlace = false;
        EXPECT_EQ(Convert(c.frame, false, inPlace), c.expected);
        EXPECT_EQ(inPlace, c.inPlace);
    }
}

TEST(NalUnits, BuildsADecoderConfigurationRecord) {
    const Bytes frame = {0, 0, 0, 1, 0x67, 100, 0, 40, 0xAC, 0, 0, 1, 0x68, 0xEE, 0, 0, 1, 0x65, 1, 2, 3, 4, 5};
    // Version 1, three bytes copied from the SPS, 0xFF for lengths of four bytes, 0xE1 for one
    // SPS, then its length 5 and bytes, and one PPS with length 2: 18 bytes in all.
    const Bytes expected = {1, 100, 0, 40, 0xFF, 0xE1, 0, 5, 0x67, 100, 0, 40, 0xAC, 1, 0, 2, 0x68, 0xEE};
    Bytes record(64);
    uint64_t length = 0;
    ASSERT_TRUE(BuildAvcConfigurationRecord(false, frame.size(), frame.data(), record.size(), record.data(), length));
    record.resize(length);
    EXPECT_EQ(record, expected);

    // One byte less than the 18 needed must be refused.
    EXPECT_FALSE(
        BuildAvcConfigurationRecord(false, frame.size(), frame.data(), expected.size() - 1, record.data(), length));
    // This SPS ends after 0x67, 100, so it lacks the compatibility and level bytes that the record
    // copies. The capacity of 18 is enough and cannot be the cause of the refusal.
    const Bytes shortSps = {0, 0, 1, 0x67, 100, 0, 0, 1, 0x68, 1, 2, 3, 4, 5};
    EXPECT_FALSE(BuildAvcConfigurationRecord(false, shortSps.size(), shortSps.data(), 18, record.data(), length));
}
} // namespace NalUnitsTest

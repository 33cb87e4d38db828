/*
 * Checks the parser for index table segments against the library's own one and against values
 * built by hand. Parse wraps bytes in a packet and gives the segment; the helpers build arrays and
 * entries, including ones whose declared size differs from what their content needs. Good input
 * must give the same fields as the library, and bad input an InvalidIndexSegment whose text names
 * the item.
 */
#include "Index/CustomIndexTableSegment.h"

#include "mxf/Exceptions.h"
#include "mxf/testing/MxfFile.h"

#include <gtest/gtest.h>

namespace CustomIndexTableSegmentTest {
using namespace mxf_testing;
using Zarquin::CustomIndexTableSegment;
namespace Pro = MSDK::Pro;

namespace {

constexpr KLV::Key kSegmentKey("06.0e.2b.34.02.53.01.01.0d.01.02.01.01.10.01.00");

// The source and the packet end with this function, so the segment must have taken over all it
// needs from them.
CustomIndexTableSegment Parse(const Bytes& value) {
    Pro::DataIO::Memory::MemoryDataSource source(value.data(), value.size());
    KLV::Packet packet(kSegmentKey, 4, value.size(), source);
    return CustomIndexTableSegment(packet);
}

/// Count, size and bytes of an array; its item says nothing of its length.
Bytes Array(uint16_t tag, uint32_t count, uint32_t entrySize, const Bytes& entries) {
    // The parser has to find the end from count and size: two entries of 11 bytes take 8 + 22
    // bytes behind the item's head.
    return Item(tag, {}) + Number(count, 4) + Number(entrySize, 4) + entries;
}

// An entry without slices and positions: 1 + 1 + 1 + 8 = 11 bytes.
Bytes Entry(int temporalOffset, uint64_t streamOffset) {
    return Number(static_cast<uint8_t>(temporalOffset), 1) + Number(0, 1) + Number(0x80, 1) + Number(streamOffset, 8);
}

// One slice adds 4 bytes to an entry and one position 8, which makes the 15 and 23 bytes of the
// cases below.
const Bytes kSlices = Item(0x3F08, {1}), kPositions = Item(0x3F0E, {1});

} // namespace

TEST(CustomIndexTableSegment, ReadsWhatTheLibraryWrites) {
    const IndexSegment written{.editRate = {30000, 1001},
                               .start = 250,
                               .duration = 2,
                               .editUnitByteCount = 77,
                               .indexSID = 3,
                               .bodySID = 4,
                               .deltas = {{-1, 0, 0}, {0, 1, 512}},
                               .entries = {{1, -2, 0x33, 1000, {600, 700}, {Types::Rational(1, 2)}},
                                           {-1, 0, 0xC0, 2000, {800, 900}, {Types::Rational(3, 4)}}},
                               .items = Item(0x3F0F, Bytes(8))};
    const Bytes packet = written.Serialize();
    // Skips the key (16 bytes) and the length (4), since Parse takes the value alone.
    const CustomIndexTableSegment segment = Parse({packet.begin() + 20, packet.end()});
    Pro::DataIO::Memory::MemoryDataSource source(packet.data(), packet.size());
    const Pro::IndexTables::IndexTableSegment expected(*KLV::Reader(source).nextKLV());
    // The two parsers do not give the same UID here, so the comparison below has to begin behind
    // it.
    EXPECT_NE(*segment.instanceUID(), *expected.instanceUID());

    const auto serialize = [](const Pro::IndexTables::IndexTableSegment& segment) {
        Pro::DataIO::Memory::MemoryDataSink sink(segment.serializedSize());
        segment.serialize(sink);
        // Key 16, length 4, tag and length of the item 4, and the UID itself 16.
        constexpr size_t kBehindInstanceUID = 40;
        return Bytes(sink.bytes() + kBehindInstanceUID, sink.bytes() + sink.length());
    };
    EXPECT_EQ(serialize(segment), serialize(expected));
    EXPECT_EQ(segment.indexEntry(1).sliceOffsets()[1], 900u);
    EXPECT_EQ(segment.indexEntry(1).posTable()[0], Types::Rational(3, 4));
}

TEST(CustomIndexTableSegment, ReadsEntriesOfTheirDeclaredSize) {
    struct Case {
        const char* name;
        Bytes value;
    };
    // A size of 0 counts as the plain 11 bytes. Where the slice count follows the array, or
    // entries are longer than known, the declared size alone leads to the second entry.
    const Case cases[] = {
        {"plain", Array(0x3F0A, 2, 11, Entry(1, 5) + Entry(2, 6))},
        {"no size", Array(0x3F0A, 2, 0, Entry(1, 5) + Entry(2, 6))},
        {"before their slice count", Array(0x3F0A, 2, 15, Entry(1, 5) + Bytes(4) + Entry(2, 6) + Bytes(4)) + kSlices},
        {"slices and positions",
         kSlices + kPositions + Array(0x3F0A, 2, 23, Entry(1, 5) + Bytes(12) + Entry(2, 6) + Bytes(12))},
        {"longer than known", Array(0x3F0A, 2, 30, Entry(1, 5) + Bytes(19) + Entry(2, 6) + Bytes(19))},
    };
    for (const Case& test : cases) {
        // The body SID behind the array is read correctly only if the parser stopped exactly at
        // the array's end.
        const auto segment = Parse(test.value + Item(0x3F07, Number(9, 4)));
        ASSERT_EQ(segment.indexEntryCount(), 2u) << test.name;
        EXPECT_EQ(segment.indexEntry(1).temporalOffset(), 2) << test.name;
        EXPECT_EQ(segment.indexEntry(1).streamOffset(), 6u) << test.name;
        EXPECT_EQ(*segment.bodySID(), 9u) << test.name;
    }
    // An empty value is no error, and an item that is absent gives a null pointer.
    EXPECT_EQ(Parse({}).bodySID(), nullptr);
}

TEST(CustomIndexTableSegment, SaysWhatIsWrong) {
    struct Case {
        Bytes value;
        const char* text;
    };
    const Bytes sound = Item(0x3F07, Number(1, 4));
    // Three bytes are too few for a tag and a length. The items after that have the wrong size for
    // their type. The first array claims 3 * 6 = 18 bytes and has 12. In the second the product of
    // count and size would be 1 in 32 bits, so it must be computed in a wider type to be refused.
    const Case cases[] = {
        {sound + Bytes(3), "error while parsing local tag in index table segment, bytes remaining: 3"},
        {Item(0x3C0A, Bytes(4)), "invalid instance UID"},
        {Item(0x3F0B, Bytes(4)), "invalid index edit rate"},
        {Item(0x3F0C, Bytes(4)), "invalid start position"},
        {Item(0x3F0D, Bytes(4)), "invalid index duration"},
        {Item(0x3F05, Bytes(8)), "invalid edit unit byte count"},
        {Item(0x3F06, Bytes(8)), "invalid index SID"},
        {Item(0x3F07, Bytes(8)), "invalid body SID"},
        {Item(0x3F08, Bytes(2)), "invalid slice count"},
        {Item(0x3F0E, Bytes(2)), "invalid posTableCount"},
        {Array(0x3F09, 3, 6, Bytes(12)), "the data end "},
        {Array(0x3F0A, UINT32_MAX, UINT32_MAX, Bytes(20)), "the data end "},
    };
    for (const Case& test : cases) {
        try {
            Parse(test.value);
            ADD_FAILURE() << test.text;
        } catch (const Pro::Exceptions::InvalidIndexSegment& exception) {
            // Compares only the beginning, because some messages go on with details. An exception
            // of another type is not caught and fails the test.
            EXPECT_TRUE(std::string_view(exception.what()).starts_with(test.text)) << exception.what();
        }
    }
}
} // namespace CustomIndexTableSegmentTest

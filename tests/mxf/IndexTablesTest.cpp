/*
 * Checks index table segments and the table that collects them. Segments are compared with the
 * real places of pictures in clips, written to bytes and parsed again, damaged on purpose, and
 * looked up by position. Segment() makes segments without entries for the lookups, while
 * Serialized() and Parsed() form the round trip that the tests of writing and of damage share. The
 * last test lets one thread add segments while two others search the same table.
 */
#include "mxf/IndexTables.h"

#include "Reference.h"
#include "mxf/Exceptions.h"
#include "mxf/Partitions.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <thread>

namespace IndexTablesTest {
using namespace MSDK::Pro;
using IndexTables::IndexTableSegment;

namespace {

std::unique_ptr<IndexTableSegment> Segment(int64_t start, int64_t duration) {
    auto segment = std::make_unique<IndexTableSegment>(uint8_t{4});
    const Types::Position position(start);
    const Types::Length length(duration);
    segment->indexStartPosition(&position);
    segment->indexDuration(&length);
    return segment;
}

/// The table of all segments for the clip's only body.
std::unique_ptr<IndexTables::IndexTable> TableOf(MXFIO::Reader& reader) {
    auto table = std::make_unique<IndexTables::IndexTable>(2, 1);
    reader.loadRIP();
    for (MXFIO::Partition* partition = reader.headerPartition(); partition;
         partition = reader.nextPartition(*partition))
        while (const auto packet = partition->nextIndexTableSegmentsKLV())
            table->add(std::make_unique<IndexTableSegment>(*packet), true);
    return table;
}

/// The partition whose essence holds this place of the file.
const MXFIO::Partition* PartitionOf(MXFIO::Reader& reader, int64_t position) {
    const MXFIO::Partition* holder = nullptr;
    // The partitions are walked in file order, so the last one that starts at or before the
    // position wins. Those with a BodySID of 0 hold no essence and are left out. The result is
    // null if the position lies before all essence.
    for (const MXFIO::Partition* next = reader.headerPartition(); next; next = reader.nextPartition(*next))
        if (next->pack().bodySID() != 0 && next->bodyAbsoluteOffset() <= static_cast<uint64_t>(position)) holder = next;
    return holder;
}

std::vector<uint8_t> Serialized(const IndexTableSegment& segment) {
    DataIO::Memory::MemoryDataSink sink(segment.serializedSize());
    segment.serialize(sink);
    // The sink was made with the size foretold, so a wrong serializedSize() shows here.
    EXPECT_EQ(sink.length(), segment.serializedSize());
    return {sink.bytes(), sink.bytes() + sink.length()};
}

// The source is gone when this returns, so the segment must have taken over all it needs while it
// was built.
std::unique_ptr<IndexTableSegment> Parsed(const std::vector<uint8_t>& bytes) {
    DataIO::Memory::MemoryDataSource source(bytes.data(), bytes.size());
    return std::make_unique<IndexTableSegment>(*KLV::Reader(source).nextKLV());
}

} // namespace

TEST(MxfIndexTables, EntriesTellWhereEachPictureLies) {
    for (const char* clip : {"h264-long.mxf", "mpeg2-ntsc.mxf", "prores.mxf"}) {
        const std::string path = test_support::Clip(clip);
        MXFIO::Reader reader(std::make_shared<DataIO::File::FileDataSource>(path), nullptr, 0);
        const auto table = TableOf(reader);
        // Counts the packets of stream 0 in the order of the file, the order in which the entries
        // are expected.
        int64_t frame = 0;
        for (const reference::EssencePacket& packet : reference::EssenceOf(path).packets) {
            if (packet.stream != 0) continue;
            const IndexTableSegment* segment = table->find(frame);
            ASSERT_NE(segment, nullptr) << clip << frame;
            const auto& entry = segment->indexEntry(frame - *segment->indexStartPosition());
            const MXFIO::Partition* const body = PartitionOf(reader, packet.position);
            // Turns a place in the file into an offset in the essence stream, which runs on across
            // partitions. If a partition's essence starts at 10,000 in the file and at 4,000 in
            // the stream, a packet at 10,500 has the offset 4,500.
            const uint64_t stream = packet.position - body->bodyAbsoluteOffset() + body->pack().bodyOffset();
            // A system item of one sector may stand before each picture.
            EXPECT_LE(entry.streamOffset(), stream) << clip << frame;
            EXPECT_GE(entry.streamOffset() + 512, stream) << clip << frame;
            // Either of these two bits marks a picture that needs others to be decoded, so both
            // are clear for key frames alone.
            EXPECT_EQ((entry.flags() & 0x30) == 0, packet.keyFrame) << clip << frame;
            ++frame;
        }
        // The frame number is now one past the last picture, and the table must end there too.
        EXPECT_EQ(table->find(frame), nullptr) << clip;
    }
}

TEST(MxfIndexTables, SegmentsAreWrittenAndReadBack) {
    // An entry takes 11 bytes, 4 more for each of the five slice offsets and 8 for the one
    // position: 39 in all. 90,000 of them make 3,510,000 bytes, where a 16-bit length ends at
    // 65,535.
    auto segment = Segment(1000, 90'000);
    const Types::UInt8 slices(5), positions(1);
    segment->sliceCount(&slices);
    segment->posTableCount(&positions);
    segment->addDeltaEntry(0, {});
    for (uint32_t i = 0; i < 90'000; ++i) {
        IndexTables::IndexEntry entry;
        // Runs from -3 to 3. The subtraction is unsigned and wraps for remainders below 3, and the
        // cast brings the negative number back.
        entry.temporalOffset(static_cast<int8_t>(i % 7 - 3));
        // The last offset is 8,999,900,000, which doesn't fit in 32 bits.
        entry.streamOffset(i * 100'000ull);
        const uint32_t offsets[] = {i, i + 1, i + 2, i + 3, i + 4};
        entry.sliceOffsets(offsets);
        const Types::Rational place(static_cast<int32_t>(i), 3);
        entry.posTable({&place, 1});
        segment->addIndexEntry(i, entry);
    }
    // More than the array's 16-bit length can tell, and than its usual length field holds.
    const std::vector<uint8_t> bytes = Serialized(*segment);
    const auto read = Parsed(bytes);
    EXPECT_EQ(*read->instanceUID(), *segment->instanceUID());
    EXPECT_EQ(read->indexEntryCount(), 90'000u);
    EXPECT_EQ(read->indexEntry(89'999).temporalOffset(), 89'999 % 7 - 3);
    EXPECT_EQ(read->indexEntry(89'999).sliceOffsets()[4], 90'003u);
    EXPECT_EQ(read->indexEntry(89'999).posTable()[0], Types::Rational(89'999, 3));
    // Comparing all bytes also covers the entries and fields not looked at one by one above.
    EXPECT_EQ(Serialized(*read), bytes);

    EXPECT_THROW(read->indexEntry(90'000), Exceptions::InvalidIndexSegment);
    EXPECT_THROW(read->removeIndexEntry(90'000), Exceptions::InvalidIndexSegment);
    EXPECT_THROW(read->deltaEntry(1), Exceptions::InvalidIndexSegment);
}

TEST(MxfIndexTables, DamagedSegmentsAreRefused) {
    auto segment = Segment(0, 2);
    segment->addIndexEntry(0, {});
    segment->addIndexEntry(1, {});
    const std::vector<uint8_t> sound = Serialized(*segment);
    // The array of entries ends the segment: a count of 4 bytes, the entry size of 4 bytes, then
    // two entries of 11. The count thus starts 30 bytes before the end, and the entry size 4 bytes
    // after it.
    const size_t countAt = sound.size() - 2 * 11 - 8;
    const auto changed = [&](size_t at, uint8_t value) {
        std::vector<uint8_t> bytes = sound;
        bytes[at] = value;
        return bytes;
    };
    EXPECT_EQ(Parsed(sound)->indexEntryCount(), 2u);
    EXPECT_THROW(Parsed(changed(countAt, 0xFF)), Exceptions::InvalidIndexSegment) << "count";
    EXPECT_THROW(Parsed(changed(countAt + 4, 0xFF)), Exceptions::InvalidIndexSegment) << "entry size";
    // The key and the length field take 20 bytes. The first item follows with 2 bytes of tag and 2
    // of length, so offset 3 is the low byte of that length, 16 in a sound segment.
    EXPECT_THROW(Parsed(changed(20 + 3, 15)), Exceptions::InvalidIndexSegment) << "size of the InstanceUID";
    EXPECT_THROW(Parsed({sound.begin(), sound.end() - 1}), Exceptions::NotEnoughData);
}

TEST(MxfIndexTables, SegmentsAreFoundByPosition) {
    IndexTables::IndexTable table(2, 1);
    table.add(Segment(0, 100), false);
    const IndexTableSegment* const early = table.find(0);
    table.add(Segment(100, 10), false);
    table.add(Segment(200, 50), false);
    // A segment covers its start but not its end: the one from 100 with 10 units holds 100 to 109.
    // 110 already falls in the gap before 200.
    const struct {
        int64_t position;
        int64_t start; // -1: none
    } kCases[] = {{-1, -1}, {0, 0}, {99, 0}, {100, 100}, {109, 100}, {110, -1}, {199, -1}, {249, 200}, {250, -1}};
    for (const auto& c : kCases) {
        const IndexTableSegment* found = table.find(c.position);
        EXPECT_EQ(found ? found->indexStartPosition()->value() : -1, c.start) << c.position;
    }

    // The footer often repeats a segment that was still short in the body.
    table.add(Segment(100, 5), false);
    // The shorter repeat covers 100 to 104 and must not push out the longer one. The next, up to
    // 199, takes its place, so the table still has three segments.
    EXPECT_NE(table.find(109), nullptr);
    table.add(Segment(100, 100), false);
    EXPECT_NE(table.find(199), nullptr);
    EXPECT_EQ(table.size(), 3u);
    // The same object as before all the additions, so pointers handed out by find() outlast
    // changes to other segments.
    EXPECT_EQ(table.find(0), early);
    EXPECT_EQ(table.last(), table.find(200));
    table.add(Segment(0, 250), false);
    EXPECT_EQ(table.last(), table.find(200));
    table.add(Segment(0, 260), false);
    // What counts is the end, not the start: the segment from 0 now reaches 260, beyond the 250 of
    // the one that starts at 200.
    EXPECT_EQ(table.last(), table.find(259));

    // Both overlap what is there under another start: 150 lies within 100 to 199, and -5 to 0
    // reaches into the segment from 0.
    EXPECT_THROW(table.add(Segment(150, 1), true), Exceptions::InvalidIndexSegment);
    EXPECT_THROW(table.add(Segment(-5, 6), true), Exceptions::InvalidIndexSegment);

    // With a constant size of edit units, a duration of 0 means no end, so even the largest
    // position belongs to this segment.
    auto constant = Segment(260, 0);
    const Types::UInt32 size(1000);
    constant->editUnitByteCount(&size);
    table.add(std::move(constant), true);
    EXPECT_EQ(table.find(INT64_MAX), table.last());
}

TEST(MxfIndexTableThreads, OneAddsWhileOthersFind) {
    constexpr int64_t kSegments = 500;
    IndexTables::IndexTable table(2, 1);
    const auto find = [&] {
        for (int round = 0; round < 20; ++round)
            for (int64_t i = 0; i < kSegments; ++i)
                if (const IndexTableSegment* segment = table.find(i * 10 + 5)) {
                    EXPECT_EQ(*segment->indexStartPosition(), i * 10);
                }
    };
    std::thread first(find), second(find);
    for (int64_t i = 0; i < kSegments; ++i) table.add(Segment(i * 10, 10), false);
    first.join();
    second.join();
    EXPECT_EQ(table.segments().size(), size_t{kSegments});
}
} // namespace IndexTablesTest

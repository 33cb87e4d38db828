/*
 * Holds the partition and packet readers to two yardsticks: what libavformat reports for finished
 * clips, and files that the test writer lays out with known contents. PartitionsOf turns the
 * partitions a reader finds into plain reference values, so whole lists compare at once. Readers
 * with a loaded random index pack, without one, and over a file that is cut short or still being
 * written must agree on the same partitions. Other tests bound the work of a search and feed in
 * lengths that the reader has to doubt.
 */
#include "mxf/Partitions.h"

#include "Reference.h"
#include "mxf/Exceptions.h"
#include "mxf/IndexTables.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

namespace PartitionsTest {
using namespace MSDK::Pro;

namespace {

// Several body partitions; essence in the header partition; one element for the whole clip; sound alone.
constexpr const char* kLayouts[] = {"h264-long.mxf", "mpeg2-ntsc.mxf",   "prores.mxf",      "dnxhd.mxf",
                                    "imx50.mxf",     "opatom-video.mxf", "opatom-audio.mxf"};

// Every call opens the file anew, so two readers over one path have separate read positions.
std::shared_ptr<DataIO::File::FileDataSource> Open(const std::string& path) {
    return std::make_shared<DataIO::File::FileDataSource>(path);
}

// Follows nextPartition from the header partition until it gives null, so a reader without a
// header partition yields an empty list. The values are filled in by position and must keep the
// field order of reference::Partition. The first is the absolute offset; the previous and footer
// offsets are taken as the pack states them.
std::vector<reference::Partition> PartitionsOf(MXFIO::Reader& reader) {
    std::vector<reference::Partition> found;
    for (const MXFIO::Partition* partition = reader.headerPartition(); partition;
         partition = reader.nextPartition(*partition)) {
        const Packs::PartitionPack& pack = partition->pack();
        found.push_back({partition->partitionAbsoluteOffset(), pack.previousPartition(), pack.footerPartition(),
                         pack.indexSID(), pack.bodySID()});
    }
    return found;
}

} // namespace

// Reads the clip packet by packet and then looks up each packet that libavformat reported. The
// check goes one way only: the reader may find more, since libavformat does not report all
// packets.
TEST(MxfPackets, AreWhereAnotherDemuxerFindsThem) {
    for (const char* clip : kLayouts) {
        const std::string path = test_support::Clip(clip);
        std::set<reference::Packet> ours;
        const auto source = Open(path);
        KLV::Reader reader(source);
        uint64_t end = 0;
        while (!source->endOfStream()) {
            const auto packet = reader.nextKLV();
            // A packet may not start before the previous one has ended.
            EXPECT_GE(packet->keyAbsoluteOffset(), end) << clip;
            // klvLength() spans key, length field and value, while length() below is the value
            // alone, which is what reference::Packet holds.
            end = packet->keyAbsoluteOffset() + packet->klvLength();
            ours.insert({packet->keyAbsoluteOffset(), packet->length()});
            packet->value().discard();
        }
        // The last packet has to end exactly with the file, so a reader that stops early fails
        // here.
        EXPECT_EQ(end, std::filesystem::file_size(path)) << clip;

        for (const reference::Packet& packet : reference::StructureOf(path).packets) {
            // A packet with a fill key passes whether or not the reader returned it. The source is
            // the one the reader used; moving it does no harm now that the reading loop is over.
            source->seek(packet.offset);
            EXPECT_TRUE(KLV::isFill(KLV::readHeader(*source).key) || ours.contains(packet)) << clip << packet.offset;
        }
    }
}

TEST(MxfPartitions, AreTheSameWithoutRandomIndexPackAndFooter) {
    const test_support::TemporaryFolder folder;
    for (const char* clip : kLayouts) {
        const std::string path = test_support::Clip(clip);
        auto expected = reference::StructureOf(path).partitions;
        // One partition is dropped from this list further down, and back() is called on what is
        // left, so there must be two at least.
        ASSERT_GE(expected.size(), 2u);

        MXFIO::Reader2 listed(Open(path), nullptr, 0);
        ASSERT_TRUE(listed.loadRIP()) << clip;
        EXPECT_EQ(listed.rip()->size(), expected.size()) << clip;
        EXPECT_EQ(PartitionsOf(listed), expected) << clip;
        EXPECT_EQ(listed.lastPartition()->partitionAbsoluteOffset(), expected.back().offset) << clip;

        // Without loadRIP this reader has to find the partitions from the packs themselves.
        MXFIO::Reader2 chained(Open(path), nullptr, 0);
        EXPECT_EQ(PartitionsOf(chained), expected) << clip;
        EXPECT_EQ(chained.lastPartition()->partitionAbsoluteOffset(), expected.back().offset) << clip;
        // Compares pointers: asked by either way, the reader must hand out the same object.
        EXPECT_EQ(chained.footerPartition(), chained.lastPartition()) << clip;

        const std::string cut = folder / clip;
        std::filesystem::copy_file(path, cut);
        // Cutting at the offset of the last partition removes it and all that follows, the random
        // index pack included. With partitions at 0, A and B the copy is B bytes long and only 0
        // and A are expected.
        std::filesystem::resize_file(cut, expected.back().offset);
        expected.pop_back();
        MXFIO::Reader2 walked(Open(cut), nullptr, 0);
        EXPECT_FALSE(walked.loadRIP()) << clip;
        // The remaining packs are unchanged and may still name a footer offset, but nothing stands
        // there any more.
        EXPECT_EQ(walked.footerPartition(), nullptr) << clip;
        EXPECT_EQ(PartitionsOf(walked), expected) << clip;
        EXPECT_EQ(walked.lastPartition(UINT64_MAX)->partitionAbsoluteOffset(), expected.back().offset) << clip;
    }
}

// Puts 1000 bytes before the header partition. Four edit units at two per partition give two body
// partitions, which with header and footer make the four expected.
TEST(MxfPartitions, OffsetsCountWhatStandsBeforeTheHeader) {
    const test_support::TemporaryFolder folder;
    constexpr uint64_t kRunIn = 1000;
    mxf_testing::ClipOptions options;
    options.file.runIn = mxf_testing::Bytes(kRunIn, 0xAA);
    options.editUnitsPerPartition = 2;
    mxf_testing::WriteOP1a(folder / "clip.mxf", std::vector<mxf_testing::AccessUnit>(4, mxf_testing::Bytes(100)), {},
                           options);
    MXFIO::Reader2 chained(Open(folder / "clip.mxf"), nullptr, 0), listed(Open(folder / "clip.mxf"), nullptr, 0);
    ASSERT_TRUE(listed.loadRIP());
    const auto partitions = PartitionsOf(chained);
    EXPECT_EQ(partitions.size(), 4u);
    // Offsets are counted from the start of the file, so the header partition is at 1000 and not
    // at 0.
    EXPECT_EQ(partitions.front().offset, kRunIn);
    EXPECT_EQ(PartitionsOf(listed), partitions);
    EXPECT_EQ(listed.rip()->offsetIndexedBegin()->first, kRunIn);
    // Both what a random index pack lists and what a partition pack says.
    EXPECT_EQ(chained.partitionAtOffset(partitions[1].offset),
              chained.partitionAtOffset(partitions[1].offset - kRunIn));
}

// Reads a file while it grows, to show that an answer of "no more partitions" is not final. The
// derived Reader makes the footer lookup callable from the test.
TEST(MxfPartitions, OfAFileThatIsFinishedWhileItIsOpen) {
    // The test writer's file is open at the same time, as a recorder's would be.
    struct Reader : MXFIO::Reader2 {
        using Reader2::lastPartitionFromHeaderFooterOffset;
        using Reader2::Reader2;
    };
    const test_support::TemporaryFolder folder;
    const std::vector<mxf_testing::AccessUnit> frames(10, mxf_testing::Bytes(1000));
    mxf_testing::ClipOptions options;
    options.editUnitsPerPartition = 5;
    mxf_testing::OP1aWriter writer(folder / "clip.mxf", {}, options);
    // Ten frames at five per partition fill two body partitions, so with the header there are
    // three.
    writer.Append(frames);

    Reader reader(Open(folder / "clip.mxf"), nullptr, 0);
    EXPECT_FALSE(reader.loadRIP());
    auto empty = std::make_unique<Packs::RandomIndexPack>();
    // When loading fails, the caller keeps the pack it passed in.
    EXPECT_FALSE(reader.loadRIP(empty));
    EXPECT_NE(empty, nullptr);
    EXPECT_EQ(reader.lastPartitionFromHeaderFooterOffset(), nullptr);
    EXPECT_EQ(PartitionsOf(reader).size(), 3u);

    writer.Append(frames);
    // The same reader has already reached the end once and must look again: two more body
    // partitions make five.
    EXPECT_EQ(PartitionsOf(reader).size(), 5u);
    writer.Finish();
    // Before Finish the same call gave null. The assertion also guards the pointer that the next
    // line follows.
    ASSERT_NE(reader.lastPartitionFromHeaderFooterOffset(), nullptr);
    EXPECT_EQ(reader.lastPartitionFromHeaderFooterOffset()->pack().partitionKind(), Packs::PartitionPack::footer);
    EXPECT_EQ(PartitionsOf(reader).size(), 6u);
}

// Counts seeks while the reader looks for a second partition behind 500 edit units of equal size.
// Stopping at each of them would take about 500 seeks, so a limit of 300 holds only if the reader
// uses the index in the header partition to jump ahead.
TEST(MxfPartitions, EditUnitsOfOneSizeAreLeaptOver) {
    struct CountingSource : DataIO::File::FileDataSource {
        using FileDataSource::FileDataSource;
        uint64_t seek(uint64_t offset) override { return ++seeks, FileDataSource::seek(offset); }
        uint64_t seeks = 0;
    };
    const test_support::TemporaryFolder folder;
    mxf_testing::ClipOptions options;
    options.index = mxf_testing::IndexPlace::header;
    options.essenceInHeaderPartition = true;
    mxf_testing::OP1aWriter writer(folder / "clip.mxf", {}, options);
    writer.Append(std::vector<mxf_testing::AccessUnit>(500, mxf_testing::Bytes(70'000)));

    const auto source = std::make_shared<CountingSource>(folder / "clip.mxf");
    MXFIO::Reader2 reader(source, nullptr, 0);
    // The writer is still open and has written no further partition, so the search must get past
    // all the essence and come back with null.
    EXPECT_EQ(reader.nextPartition(*reader.headerPartition()), nullptr);
    EXPECT_LT(source->seeks, 300u);
}

// Two index segments are followed either by a picture packet, where the index simply ends, or by a
// foreign packet that the partition pack claims as part of the index, which is an error.
TEST(MxfPartitions, IndexSegmentsAreListedOrWalkedTo) {
    const test_support::TemporaryFolder folder;
    const mxf_testing::IndexSegment segment{.duration = 1, .entries = {{}}};
    const KLV::Key picture("06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.00");
    const KLV::Key foreign("06.0e.2b.34.02.53.01.01.0e.01.02.03.04.05.06.07");
    for (bool isForeign : {false, true}) {
        mxf_testing::MxfFile file(folder / "clip.mxf", {.kagSize = 64});
        file.StartPartition({.kind = mxf_testing::PartitionKind::header, .bodySID = 1, .indexSID = 129});
        file.WriteIndex(segment);
        file.WriteIndex(segment);
        file.Write(mxf_testing::Packet(isForeign ? foreign : picture, mxf_testing::Bytes(5000)));
        file.Finish(false);
        if (isForeign) {
            // The pack says that the index goes on over what follows.
            std::fstream bytes(folder / "clip.mxf");
            // Skips the 16-byte key, the 4-byte length and 40 bytes of the pack's value to reach
            // the 8-byte index byte count, then its byte 6. That byte weighs 256, so 0x40 adds
            // 16384 bytes. The stream closes with this block, which gets the change into the file
            // before the reader opens it.
            bytes.seekp(16 + 4 + 40 + 6);
            bytes.write("\x40", 1);
        }
        MXFIO::Reader2 reader(Open(folder / "clip.mxf"), nullptr, 0);
        MXFIO::Partition& partition = *reader.headerPartition();
        EXPECT_NE(partition.nextIndexTableSegmentsKLV(), nullptr);
        EXPECT_NE(partition.nextIndexTableSegmentsKLV(), nullptr);
        if (isForeign)
            EXPECT_THROW(partition.nextIndexTableSegmentsKLV(), Exceptions::InvalidFormat);
        else
            EXPECT_EQ(partition.nextIndexTableSegmentsKLV(), nullptr);
        // The walk below relies on a correct index byte count, which the foreign case lacks.
        if (isForeign) continue;

        // The end of the index table is judged by the position of the data source, which the KLV
        // reader shares, so it must first stand at the table's start.
        reader.dataSource()->seek(partition.indexTableAbsoluteOffset());
        int segments = 0;
        for (; !partition.atEndOfIndexTable(); ++segments) reader.klvReader().nextKLV();
        EXPECT_EQ(segments, 2);
    }
}

// Gives the reader packets and counts too large to be taken at their word: a 40 MiB packet under
// the preface key, and an index that claims more edit units than the essence could hold.
TEST(MxfPartitions, DoNotBelieveEveryLength) {
    using namespace mxf_testing;
    const test_support::TemporaryFolder folder;
    {
        mxf_testing::Metadata metadata;
        const KLV::Key preface = metadata.Add("Preface").Key();
        metadata.AddPackets(Packet(preface, Bytes(40 << 20), 9));
        metadata.Add("Identification");
        MxfFile file(folder / "metadata.mxf");
        file.StartPartition({.kind = PartitionKind::header});
        file.WriteMetadata(metadata);
        MXFIO::Reader2 reader(Open(folder / "metadata.mxf"), nullptr, 0);
        int packets = 0;
        reader.headerPartition()->forEachMetadataPacket([&](KLV::Packet&) { ++packets; });
        // The huge packet is passed over without ending the walk, so the set added after it is
        // still counted.
        EXPECT_EQ(packets, 3) << "primer pack and two sets";
    }
    constexpr int64_t kEntries = 100000;
    for (const bool isWritten : {true, false})
        for (const bool hasRoom : {true, false}) {
            IndexSegment index{.duration = kEntries};
            for (uint64_t i = 0; i < kEntries; ++i)
                index.entries.push_back(isWritten ? IndexEntry{.streamOffset = i} : IndexEntry{.flags = 0});
            MxfFile file(folder / "clip.mxf");
            file.StartPartition({.kind = PartitionKind::header, .bodySID = 1, .indexSID = 129});
            file.WriteIndex(index);
            // For 100000 edit units, 4 MiB leaves about 42 bytes each and 1 MiB about 10. Only the
            // first is accepted as room enough; otherwise no segment is returned.
            file.Write(Packet(ClipOptions().pictureKey, Bytes((hasRoom ? 4 : 1) << 20), 9));
            MXFIO::Reader2 reader(Open(folder / "clip.mxf"), nullptr, 0);
            const auto packet = reader.headerPartition()->nextIndexTableSegmentsKLV();
            ASSERT_EQ(packet != nullptr, hasRoom) << "in the essence, for so many edit units";
            if (!packet) continue;
            // Entries with rising stream offsets count in full, while those made with nothing but
            // flags of 0 are reported as no entries at all.
            EXPECT_EQ(IndexTables::IndexTableSegment(*packet).indexEntryCount(), isWritten ? kEntries : 0);
        }
}
} // namespace PartitionsTest

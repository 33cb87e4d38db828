/*
 * Tests how essence is found and read, mostly by comparing it with what a reference demuxer gives
 * for the same clip. OpenFile loads the partitions and the metadata, Essence makes a storage
 * reader for a container, and the element reader taken from it hands out edit units in order or
 * after a seek. The tests share the convention that a record without packet, or empty bytes from
 * Next, means the end, and that a seek to the first unit behind the end returns false. Clips
 * written on the spot cover layouts such as missing indexes, unfinished files and tracks without
 * numbers.
 */
#include "mxf/EssenceReaders.h"

#include "Reference.h"
#include "mxf/EditUnits.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <set>

namespace EssenceReadersTest {
using namespace MSDK::Pro;
using Record = MXFIO::EssenceReader::ElementEditUnit;
namespace Structural = Metadata::Structural;

namespace {

/** Counts what is asked of a file. */
struct CountingSource : DataIO::File::FileDataSource {
    using FileDataSource::FileDataSource;
    // Has to note the blocks before the read, which moves the offset. Ten bytes at offset 65530
    // touch the blocks 0 and 1, because they reach to 65540 and block 1 begins at 65536.
    uint64_t read(void* buffer, uint64_t size) override {
        constexpr uint64_t kBlock = 64 << 10;
        for (uint64_t block = absoluteOffset() / kBlock; block * kBlock < absoluteOffset() + size; ++block)
            blocks.insert(block);
        ++reads;
        return FileDataSource::read(buffer, size);
    }
    // Counts calls, however small, whereas blocks tells how many different places of the file were
    // visited.
    uint64_t reads = 0;
    std::set<uint64_t> blocks; // that were touched
};

/** A file with its metadata. */
struct OpenFile {
    // The partitions must be known before the metadata can be looked for. Unfinished files are
    // opened this way as well, so the search has to find metadata without a footer.
    explicit OpenFile(const std::string& path)
        : source(std::make_shared<CountingSource>(path)),
          reader(std::make_shared<MXFIO::Reader2>(source, mxf_testing::Definitions(), 0)) {
        reader->loadRIP();
        metadata = reader->backwardFirstPartitionWithFinalMetadata()->headerMetadata();
        preface = Structural::findPreface(*metadata);
    }

    const Structural::EssenceContainerData& Container(uint32_t i = 0) const {
        return *preface->contentStorage()->essenceContainerData(i);
    }
    // Many tests take an element reader from the temporary returned here, so an element reader has
    // to keep working after its storage reader is gone.
    MXFIO::ContentStorageReader Essence(std::shared_ptr<MXFIO::ContentStorageProfile> profile = nullptr) const {
        return {reader, Container(), true, true, std::move(profile)};
    }

    // Declared before reader, which is constructed from it.
    std::shared_ptr<CountingSource> source;
    std::shared_ptr<MXFIO::Reader2> reader;
    std::shared_ptr<Metadata::PartitionMetadata> metadata;
    // Points into metadata, which is therefore kept for as long as this struct.
    Structural::Preface* preface;
};

// A missing packet and a packet without value both give empty bytes. Tests that must tell them
// apart look at the record itself.
std::vector<uint8_t> BytesOf(Record& record) {
    std::vector<uint8_t> bytes(record.packet ? record.packet->length() : 0);
    if (record.packet) record.packet->value().readValue(bytes.data(), bytes.size());
    return bytes;
}

// Moves the reader on by one edit unit. At the end the fresh record stays without packet, so the
// result is empty.
std::vector<uint8_t> Next(MXFIO::ElementReader& reader) {
    Record record;
    reader.nextEditUnit(0, record);
    return BytesOf(record);
}

/// The packets of one stream, one behind the other.
std::vector<uint8_t> AllBytes(const reference::Essence& essence, int stream) {
    std::vector<uint8_t> all;
    for (const auto& packet : essence.packets)
        if (packet.stream == stream) all.insert(all.end(), packet.bytes.begin(), packet.bytes.end());
    return all;
}

using Rate = Templates::Rational<int32_t>;

// Relies on the pictures being the first stream of the demuxer.
Rate PictureRate(const reference::Essence& essence) {
    return {essence.streams[0].rateNumerator, essence.streams[0].rateDenominator};
}

/// The samples of a D-10 sound element, as the demuxer hands them out: 16 of the 32 bits of four channels of eight.
std::vector<uint8_t> SamplesOf(const std::vector<uint8_t>& element) {
    std::vector<uint8_t> samples;
    // The first four bytes of the element are skipped, and an incomplete word at the end is
    // dropped.
    for (size_t word = 0; 4 + 4 * word + 4 <= element.size(); ++word) {
        const uint8_t* const bytes = &element[4 + 4 * word];
        // Takes the bits 12 to 27 of a little-endian word. The bytes 00 D0 BC 0A give 0xD, 0xBC0
        // and 0xA000, together 0xABCD.
        const uint32_t sample = (bytes[1] >> 4 | bytes[2] << 4 | bytes[3] << 12) & 0xFFFF;
        // Words come in groups of eight, one for each channel. The first four are kept and stored
        // with the low byte first.
        if (word % 8 < 4) samples.insert(samples.end(), {uint8_t(sample), uint8_t(sample >> 8)});
    }
    return samples;
}

} // namespace

// Reads each track from start to end, then tries the end itself, then jumps backwards. The jumps
// also show that a reader which has run out can be used again.
TEST(MxfEssence, EveryEditUnitOfEveryClipIsWhatAnotherDemuxerReads) {
    // No clip of one element for all, whose packets the demuxer cuts as it likes.
    for (const char* clip : {"mpeg2-open.mxf", "mpeg2-closed.mxf", "mpeg2-ntsc.mxf", "h264-long.mxf", "avci100.mxf",
                             "dnxhd.mxf", "dnxhr-hq.mxf", "dnxhr-444.mxf", "prores.mxf", "prores4444.mxf",
                             "jpeg2000.mxf", "dv25.mxf", "dv50.mxf", "dv100.mxf", "imx50.mxf"}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        const OpenFile file(path);
        MXFIO::ContentStorageReader essence = file.Essence();
        const reference::Essence expected = reference::EssenceOf(path);
        for (size_t stream = 0; stream < expected.streams.size(); ++stream) {
            const auto& track = expected.streams[stream];
            std::vector<const reference::EssencePacket*> packets;
            for (const auto& packet : expected.packets)
                if (packet.stream == int(stream)) packets.push_back(&packet);

            const auto reader = essence.elementReader(track.trackID, 0, -1, PictureRate(expected));
            ASSERT_NE(reader, nullptr) << track.trackID;
            // The assertion leaves just this lambda, so after a missing packet the loops go on
            // with the next index.
            const auto check = [&](size_t i) {
                Record record;
                reader->nextEditUnit(0, record);
                ASSERT_NE(record.packet, nullptr) << i;
                // Comparing positions too catches a reader that returns equal bytes from another
                // place, as pictures without change would allow.
                EXPECT_EQ(record.packet->keyAbsoluteOffset(), packets[i]->position) << i;
                const std::vector<uint8_t> bytes = BytesOf(record);
                // The demuxer unpacks the sound of this clip into plain samples, while the reader
                // returns the element as stored, so it is converted before the comparison.
                const bool isD10Sound = !track.video && std::string_view(clip) == "imx50.mxf";
                EXPECT_TRUE((isD10Sound ? SamplesOf(bytes) : bytes) == packets[i]->bytes) << i;
            };
            for (size_t i = 0; i < packets.size(); ++i) check(i);
            Record record;
            reader->nextEditUnit(0, record);
            EXPECT_EQ(record.packet, nullptr);
            // The number of packets is the first index behind the end.
            EXPECT_FALSE(reader->seek(packets.size()));
            // Goes from the back to the front: of 30 packets it visits 23, 12 and 1.
            for (size_t i = 7; i < packets.size(); i += 11) {
                EXPECT_TRUE(reader->seek(packets.size() - i)) << i;
                check(packets.size() - i);
            }
        }
    }
}

// Such a file has one element around all its edit units, so the pictures must be cut out of it,
// while the sound can be handed over in one piece.
TEST(MxfEssence, OneElementForTheWholeClip) {
    const std::string pictures = test_support::Clip("opatom-video.mxf");
    const OpenFile picture(pictures);
    const auto frames = picture.Essence().elementReader(0, 0, -1, {25, 1});
    const reference::Essence expected = reference::EssenceOf(pictures);
    for (const auto& packet : expected.packets) EXPECT_TRUE(Next(*frames) == packet.bytes);
    EXPECT_TRUE(Next(*frames).empty());
    EXPECT_FALSE(frames->seek(expected.packets.size()));
    // The refused seek before must not spoil the reader for this one.
    EXPECT_TRUE(frames->seek(7));
    EXPECT_TRUE(Next(*frames) == expected.packets[7].bytes);

    // Sound comes at once, from the sample on.
    const std::string sounds = test_support::Clip("opatom-audio.mxf");
    const std::vector<uint8_t> samples = AllBytes(reference::EssenceOf(sounds), 0);
    const OpenFile sound(sounds);
    const auto all = sound.Essence().elementReader(0, 0, 48000, {48000, 1});
    EXPECT_TRUE(Next(*all) == samples);
    EXPECT_TRUE(Next(*all).empty());
    EXPECT_TRUE(all->seek(1000));
    // A sample has two bytes here, so sample 1000 begins at byte 2000, and the rest of the clip
    // follows in one read.
    EXPECT_TRUE(Next(*all) == std::vector<uint8_t>(samples.begin() + 2000, samples.end()));
    // Half the number of bytes is the number of samples, thus the first sample that does not
    // exist.
    EXPECT_FALSE(all->seek(samples.size() / 2));
}

TEST(MxfEssence, FirstPictureOfAClipMayHoldParameterSets) {
    const test_support::TemporaryFolder folder;
    // The first picture is 512 bytes longer than the others, so neither its size nor that of the
    // second holds for all. The different fill bytes tell which picture a read returned.
    const std::vector<mxf_testing::AccessUnit> frames = {mxf_testing::Bytes(3512, 1), mxf_testing::Bytes(3000, 2),
                                                         mxf_testing::Bytes(3000, 3)};
    mxf_testing::WriteOPAtom(folder / "clip.mxf", frames);
    const OpenFile file(folder / "clip.mxf");
    const auto reader = file.Essence().elementReader(0, 0, -1, {25, 1});
    for (const auto& frame : frames) EXPECT_TRUE(Next(*reader) == frame.bytes);
}

// Nine pictures of 10 to 18 bytes lie in a single element, indexed by three segments of three
// entries. A reader that knew just one segment would lose its way at the fourth picture.
TEST(MxfEssence, ClipCutBySeveralIndexSegments) {
    using mxf_testing::Bytes;
    const test_support::TemporaryFolder folder;
    mxf_testing::Metadata metadata;
    // This ID in both the container and the source package is what links them.
    const Types::UMID32 package = Types::UMID32::generate();
    mxf_testing::Set& container = metadata.Add("EssenceContainerData");
    // The stream IDs must be those given to the partitions below: 1 for the essence and 129 for
    // the index.
    container.Put("LinkedPackageUID", package).Put("BodySID", 1).Put("IndexSID", 129);
    mxf_testing::Set& sequence = metadata.Add("Sequence").Put("DataDefinition", Structural::DataDefinitionULs::picture);
    mxf_testing::Set& track = metadata.Add("TimelineTrack").Put("TrackID", 1).Put("Sequence", sequence);
    mxf_testing::Set& source = metadata.Add("SourcePackage").Put("PackageUID", package).Put("Tracks", {&track});
    mxf_testing::Set& storage = metadata.Add("ContentStorage").Put("Packages", {&source});
    storage.Put("EssenceContainerData", {&container});
    metadata.Add("Preface").Put("ContentStorage", storage);

    constexpr uint8_t kFrames = 9, kSegment = 3;
    Bytes essence;
    std::vector<mxf_testing::IndexSegment> segments;
    for (uint8_t i = 0; i < kFrames; ++i) {
        if (i % kSegment == 0) segments.push_back({.start = i, .duration = kSegment});
        // Taken before the picture is added, so it is where the picture begins, counted from the
        // start of the value. The fourth has 10 + 11 + 12 = 33. The last begins at 108 and has no
        // entry behind it, so its 18 bytes end with the element at 126.
        segments.back().entries.push_back({.streamOffset = essence.size()});
        essence.insert(essence.end(), 10 + i, i);
    }
    mxf_testing::MxfFile writer(folder / "clip.mxf");
    writer.StartPartition({.kind = mxf_testing::PartitionKind::header});
    writer.WriteMetadata(metadata);
    writer.StartPartition({.bodySID = 1});
    writer.Write(mxf_testing::Packet(KLV::Key("06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.01"), essence, 9));
    writer.StartPartition({.kind = mxf_testing::PartitionKind::footer, .indexSID = 129});
    for (const auto& segment : segments) writer.WriteIndex(segment);
    // The writer lives on to the end of the test, so the file has to be finished explicitly before
    // it is opened.
    writer.Finish();

    const OpenFile file(folder / "clip.mxf");
    const auto reader = file.Essence().elementReader(0, 0, -1, {25, 1});
    for (uint8_t i = 0; i < kFrames; ++i) EXPECT_EQ(Next(*reader), Bytes(10 + i, i));
    EXPECT_TRUE(Next(*reader).empty());
}

// Asks for sound at the sample rate although it is stored in edit units of the picture rate, so a
// seek can lead into the middle of an element.
TEST(MxfEssence, SoundIsFoundBySampleAlsoWhenItLiesWithThePictures) {
    constexpr int kStream = 1;
    for (const char* clip : {"h264-long.mxf", "mpeg2-ntsc.mxf"}) {
        const std::string path = test_support::Clip(clip);
        const reference::Essence essence = reference::EssenceOf(path);
        const std::vector<uint8_t> samples = AllBytes(essence, kStream);
        const OpenFile file(path);
        const auto reader = file.Essence().elementReader(essence.streams[kStream].trackID, 0, -1, {48000, 1});
        // Bytes per sample of all channels: the size of the sound divided by its length in
        // samples. For 100 packets of two streams at 25 pictures a second that length is 48000 *
        // 100 / 2 / 25 = 96000, and 192000 bytes would make 2.
        const size_t block = samples.size() / (48000 * essence.packets.size() / essence.streams.size() /
                                               PictureRate(essence).numerator() * PictureRate(essence).denominator());
        // At 30000/1001 pictures a second, one lasts 1601.6 samples. So 1601 and 1602, 3203 and
        // 3204, and 8007 and 8008 lie around the borders of edit units, the last pair after
        // exactly five.
        for (size_t sample : {0, 1, 1600, 1601, 1602, 3203, 3204, 8007, 8008, 12345, 50000}) {
            EXPECT_TRUE(reader->seek(sample)) << clip << sample;
            std::vector<uint8_t> read = Next(*reader);
            // The first read may be short, as it starts at the sample and ends with its edit unit.
            // The second shows that the next unit joins on without gap or overlap.
            const std::vector<uint8_t> next = Next(*reader);
            read.insert(read.end(), next.begin(), next.end());
            ASSERT_GT(read.size(), 1600 * block) << clip << sample;
            EXPECT_TRUE(std::equal(read.begin(), read.end(), samples.begin() + sample * block)) << clip << sample;
        }
    }
}

// Cuts a copy shorter and shorter and expects the pictures that are still complete, then the end,
// without an exception for the one that was cut.
TEST(MxfEssence, UnfinishedFilesGiveEveryWholeEditUnit) {
    const test_support::TemporaryFolder folder;
    for (const char* clip : {"h264-long.mxf", "dnxhr-444.mxf"}) {
        const std::string path = test_support::Clip(clip);
        const reference::Essence essence = reference::EssenceOf(path);
        const std::string cut = folder / clip;
        std::filesystem::copy_file(path, cut);
        // The first cut takes one byte, each later one a fifth of what is left: 500000 is followed
        // by 400000 and 320000. The same copy is used throughout, which works because the sizes
        // only fall.
        for (uint64_t size = std::filesystem::file_size(path) - 1; size > 200'000; size = size * 4 / 5) {
            std::filesystem::resize_file(cut, size);
            // Opened anew for each size, and closed at the end of the round before the file is
            // resized again.
            const OpenFile file(cut);
            const auto reader = file.Essence().elementReader(essence.streams[0].trackID, 0, -1, PictureRate(essence));
            for (const auto& packet : essence.packets) {
                constexpr uint64_t kHeader = 20;
                if (packet.stream != 0) continue;
                // The position is that of the key, so 20 bytes of key and length come before the
                // value. A packet at 1000 with 500 bytes is whole in a file of 1520 bytes, but not
                // in one of 1519.
                const bool isWhole = packet.position + kHeader + packet.bytes.size() <= size;
                EXPECT_TRUE(Next(*reader) == (isWhole ? packet.bytes : std::vector<uint8_t>())) << clip << size;
                // The first incomplete picture must read as the end, and nothing behind it is
                // asked for.
                if (!isWhole) break;
            }
        }
    }
}

// Two pictures with two sound tracks are written and the file is never finished. Then the last
// sound is removed, so that the file ends in the fill behind the element before it, once complete
// and once cut by ten bytes.
TEST(MxfEssence, UnfinishedFilesMayEndInFill) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    mxf_testing::ClipOptions options;
    options.file.kagSize = 512;
    mxf_testing::OP1aWriter writer(path, {{}, {}}, options);
    const std::vector<mxf_testing::AccessUnit> pictures(2, mxf_testing::Bytes(100));
    writer.Append(pictures);
    // A sound element has 1920 samples of two bytes, 3840 in all. With its 20 bytes of key and
    // length that is 3860, which the grid of 512 rounds up to 4096.
    const uint64_t size = std::filesystem::file_size(path) - 4096; // without the last sound
    for (const uint64_t lacking : {0, 10}) {
        std::filesystem::resize_file(path, size - lacking);
        const OpenFile file(path);
        const auto* const package = file.Container().linkedPackage();
        // The last track is the one whose second element was cut away, so it has one edit unit
        // left.
        const uint32_t sound = *package->track(package->tracksCount() - 1)->trackID();
        const auto reader = file.Essence().elementReader(sound, 0, -1, {25, 1});
        EXPECT_EQ(Next(*reader).size(), 3840);
        EXPECT_EQ(Next(*reader).size(), 0);
    }
}

// Reads all tracks through one reader, which must return the packets in the order in which they
// lie in the file.
TEST(MxfEssence, ElementsOfAllTracksInFileOrder) {
    for (const char* clip : {"mpeg2-ntsc.mxf", "dnxhd.mxf"}) {
        const std::string path = test_support::Clip(clip);
        const reference::Essence expected = reference::EssenceOf(path);
        const Rate rate = PictureRate(expected);
        const OpenFile file(path);
        // The primary package may be absent, and then the first package of the storage is taken.
        // If that is of another kind, the cast gives null and the assertion below stops the test.
        const auto* const package = dynamic_cast<Structural::MaterialPackage*>(
            file.preface->primaryPackage() ? file.preface->primaryPackage()
                                           : file.preface->contentStorage()->package(0));
        ASSERT_NE(package, nullptr);
        MXFIO::EssenceReader reader(file.reader, *file.preface, *package, true, true, nullptr);
        EXPECT_EQ(reader.essenceTrackCount(), expected.streams.size());

        // Each edit unit has one packet of each stream, so 100 packets of two streams make 50
        // units.
        const int64_t units = expected.packets.size() / expected.streams.size();
        // The duration is in seconds: 50 units at 30000/1001 last 50 * 1001 / 30000.
        EXPECT_EQ(reader.duration(), Templates::Rational<int64_t>(units * rate.denominator(), rate.numerator()));
        const auto expect = [&](size_t i) {
            Record record;
            reader.nextElementEditUnit(0, record);
            ASSERT_NE(record.packet, nullptr) << clip << i;
            EXPECT_EQ(record.packet->keyAbsoluteOffset(), expected.packets[i].position) << clip << i;
            // With two streams the packets 0 and 1 belong to unit 0, and 2 and 3 to unit 1.
            EXPECT_EQ(record.editUnitFromStart, i / expected.streams.size()) << clip << i;
        };
        for (size_t i = 0; i < expected.packets.size(); ++i) expect(i);
        Record record;
        reader.nextElementEditUnit(0, record);
        EXPECT_EQ(record.packet, nullptr);
        // A seek leads to the first element of the unit, whichever track it belongs to: with two
        // streams, unit 3 begins with packet 6.
        for (int64_t unit = 0; unit < units; ++unit) {
            EXPECT_TRUE(reader.seek({unit * rate.denominator(), rate.numerator()})) << clip << unit;
            expect(unit * expected.streams.size());
        }
        // The end itself is already outside, and so is a time before the start.
        EXPECT_FALSE(reader.seek({units * rate.denominator(), rate.numerator()}));
        EXPECT_FALSE(reader.seek({-1, 25}));
    }
}

TEST(MxfEssence, WhereverTheIndexLies) {
    using mxf_testing::IndexPlace;
    const test_support::TemporaryFolder folder;
    std::vector<mxf_testing::AccessUnit> equal, different;
    // The second list has sizes from 500 to 1100 bytes that repeat after seven pictures, so no
    // single size leads to the right place.
    for (uint8_t i = 0; i < 20; ++i) {
        equal.push_back(mxf_testing::Bytes(1000, i));
        different.push_back(mxf_testing::Bytes(500 + 100 * (i % 7), i));
    }
    const struct {
        const char* name;
        IndexPlace index;
        // A reference, so both lists have to outlive the cases.
        const std::vector<mxf_testing::AccessUnit>& frames;
        uint32_t editUnitsPerPartition;
        bool essenceInHeaderPartition;
        uint32_t kagSize;
    } kCases[] = {
        {"index behind the essence", IndexPlace::following, different, 3, false, 1},
        {"index in the footer", IndexPlace::footer, different, 7, false, 512},
        {"one size, index in the header", IndexPlace::header, equal, 0, true, 512},
        {"one size, index in the header, several bodies", IndexPlace::header, equal, 6, false, 256},
        {"no index", IndexPlace::none, different, 4, false, 512},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        mxf_testing::ClipOptions options;
        options.index = c.index;
        options.editUnitsPerPartition = c.editUnitsPerPartition;
        options.essenceInHeaderPartition = c.essenceInHeaderPartition;
        options.file.kagSize = c.kagSize;
        options.systemItem = true;
        mxf_testing::WriteOP1a(folder / "clip.mxf", c.frames, {{.channels = 2}}, options);
        const OpenFile file(folder / "clip.mxf");
        // The track is asked for by its four-byte number here, not by its ID.
        const auto pictures = file.Essence().elementReader(0x15010500, 0, -1, {25, 1});
        ASSERT_NE(pictures, nullptr);
        for (const auto& frame : c.frames) EXPECT_TRUE(Next(*pictures) == frame.bytes);
        EXPECT_TRUE(Next(*pictures).empty());
        // Jumps both ways over the borders of partitions: 12 and 6 begin one when they hold 3 or 6
        // units, 7 begins one when they hold 7, and 19 is the last picture.
        for (int i : {19, 0, 7, 6, 12, 5}) {
            EXPECT_TRUE(pictures->seek(i)) << i;
            EXPECT_TRUE(Next(*pictures) == c.frames[i].bytes) << i;
        }
        EXPECT_FALSE(pictures->seek(20));
    }
}

// Pictures and sounds lie in three containers of their own, so each reader has to pass over the
// partitions of the other two.
TEST(MxfEssence, PartitionForEveryEditUnitOfEveryTrack) {
    const test_support::TemporaryFolder folder;
    const std::vector<mxf_testing::AccessUnit> frames = {mxf_testing::Bytes(10, 1), mxf_testing::Bytes(20, 2),
                                                         mxf_testing::Bytes(30, 3)};
    mxf_testing::WriteOP1b(folder / "clip.mxf", frames, {{.channels = 1}, {.channels = 2}});
    const OpenFile file(folder / "clip.mxf");
    // Container 0 has the pictures, and the number of the others equals their channels. At 25
    // pictures a second a unit has 1920 samples of two bytes, so 3840 bytes for container 1 and
    // 7680 for container 2.
    for (uint32_t container = 0; container < 3; ++container) {
        MXFIO::ContentStorageReader essence(file.reader, file.Container(container), true, true, nullptr);
        const auto reader = essence.elementReader(0, 0, -1, {25, 1});
        for (const auto& frame : frames)
            EXPECT_EQ(Next(*reader).size(), container ? 1920 * 2 * container : frame.bytes.size()) << container;
        EXPECT_TRUE(Next(*reader).empty());
        EXPECT_TRUE(reader->seek(1));
        EXPECT_EQ(Next(*reader).size(), container ? 1920 * 2 * container : 20u) << container;
    }
}

// The index has six entries for three frames, so the entries of frame 1 are the third and the
// fourth. Taking one entry for each frame would find frame 0 twice.
TEST(MxfEssence, IndexWithAnEntryForEachField) {
    const test_support::TemporaryFolder folder;
    const KLV::Key picture("06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.00");
    mxf_testing::IndexSegment index{.duration = 3};
    mxf_testing::MxfFile writer(folder / "clip.mxf");
    writer.StartPartition({.kind = mxf_testing::PartitionKind::header, .bodySID = 1});
    for (int frame = 0; frame < 3; ++frame) {
        // Must come before the packet is written, so that both entries hold the place where it
        // begins.
        index.entries.insert(index.entries.end(), 2, {.streamOffset = writer.StreamOffset()});
        writer.Write(mxf_testing::Packet(picture, mxf_testing::Bytes(100 + frame)));
    }
    writer.StartPartition({.kind = mxf_testing::PartitionKind::footer, .indexSID = 129});
    writer.WriteIndex(index);
    writer.Finish();

    const auto source = std::make_shared<DataIO::File::FileDataSource>(folder / "clip.mxf");
    // No metadata was written, so the edit units are found by the stream IDs alone, and no
    // dictionary is needed.
    MXFIO::EditUnits units(std::make_shared<MXFIO::Reader>(source, nullptr, 0), 1, 129, nullptr);
    // The lengths 100, 101 and 102 tell which frame was found.
    for (uint64_t frame = 0; frame < 3; ++frame)
        EXPECT_EQ(units.elementAt(units.find(frame).value().offset)->header.valueLength, 100 + frame);
    // There are more than three entries, but the duration of three frames sets the limit.
    EXPECT_FALSE(units.find(3));
}

// The file grows while it is counted, and each count uses a new reader. A count that runs out of
// time gives no number at first, but the next one goes on from there.
TEST(MxfEssence, CountingGoesOnWhereTheLastReaderEnded) {
    using namespace std::chrono_literals;
    const test_support::TemporaryFolder folder;
    mxf_testing::OP1aWriter writer(folder / "clip.mxf", {{}});
    // Adds two edit units whose pictures differ in size, so the size of one does not tell where
    // the next begins.
    const auto append = [&](size_t size) {
        const std::vector<mxf_testing::AccessUnit> pictures = {mxf_testing::Bytes(size), mxf_testing::Bytes(2 * size)};
        writer.Append(pictures);
    };
    append(100), append(50);
    // Holds the progress between the counts, as the source and the edit units are made anew each
    // time and see the file at its present length.
    const auto walked = std::make_shared<MXFIO::WalkedUnits>();
    const auto count = [&](std::chrono::milliseconds most) {
        const auto source = std::make_shared<DataIO::File::FileDataSource>(folder / "clip.mxf");
        MXFIO::EditUnits units(std::make_shared<MXFIO::Reader>(source, nullptr, 0), 1, 129, nullptr, walked);
        return units.count(most);
    };
    // A negative limit is over at once, yet each call gets one step further, or repeated counting
    // would never end. After these three calls the four units are known, and the next call can say
    // so.
    for (int found = 2; found <= 4; ++found) EXPECT_FALSE(count(-1ms)) << "out of time";
    EXPECT_EQ(count(-1ms), 4) << "nothing is left to be found";
    append(10);
    // There are six units now. Since a complete count was given before, a call without time
    // answers with the five it has got to instead of with nothing.
    EXPECT_EQ(count(-1ms), 5) << "never fewer than before";
    EXPECT_EQ(count(1h), 6);
}

// With all track numbers at 0 the elements can no longer be matched by number, so the first sound
// track has to get the first sound element and the second the next.
TEST(MxfEssence, TracksWithoutNumberGoByKindAndOrder) {
    const test_support::TemporaryFolder folder;
    mxf_testing::ClipOptions options;
    options.adjust = [](mxf_testing::Metadata& metadata) { metadata.PutEverywhere("TrackNumber", 0); };
    mxf_testing::WriteOP1a(folder / "clip.mxf", {mxf_testing::Bytes(10), mxf_testing::Bytes(20)},
                           {{.channels = 1}, {.channels = 2}}, options);
    const OpenFile file(folder / "clip.mxf");
    const auto* const package = file.Container().linkedPackage();
    std::vector<size_t> sizes;
    // Tracks for which there is no reader are passed over. The sizes then show the order: the
    // picture of 10 bytes, one channel with 3840 and two channels with 7680.
    for (uint32_t i = 0; i < package->tracksCount(); ++i)
        if (const auto reader = file.Essence().elementReader(*package->track(i)->trackID(), 0, -1, {25, 1}))
            sizes.push_back(Next(*reader).size());
    EXPECT_EQ(sizes, (std::vector<size_t>{10, 3840, 7680}));
}

TEST(MxfEssence, EditUnitsWithoutElementOfTheTrack) {
    const test_support::TemporaryFolder folder;
    mxf_testing::ClipOptions options;
    options.anc = {mxf_testing::AncValue({{.words = {0x61, 0x01, 0x02}}})};
    // Only every other edit unit has the packet behind the picture, which the data track calls its own.
    options.behindPicture = [](uint32_t unit) {
        const KLV::Key key("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.09");
        // The units 0 and 2 get packets of 1 and 3 bytes, the units 1 and 3 get none.
        return unit % 2 ? mxf_testing::Bytes() : mxf_testing::Packet(key, mxf_testing::Bytes(unit + 1));
    };
    options.adjust = [](mxf_testing::Metadata& metadata) {
        // Gives the number to one timeline track after the other until there is no further one,
        // which shows as an exception and ends the loop. The number is the last four bytes of the
        // key above.
        for (uint32_t i = 0; i < 10; ++i) try {
                mxf_testing::Set& track = metadata.Get("TimelineTrack", i);
                track.Put("TrackNumber", 0x17010209);
            } catch (const std::exception&) {
                return;
            }
    };
    mxf_testing::WriteOP1a(folder / "clip.mxf", std::vector<mxf_testing::AccessUnit>(4, mxf_testing::Bytes(100)), {},
                           options);
    const OpenFile file(folder / "clip.mxf");
    const auto reader = file.Essence().elementReader(0x17010209, 0, -1, {25, 1});
    EXPECT_EQ(Next(*reader).size(), 1u);
    // A unit without the element throws instead of reading as the end. The reader moves on all the
    // same, so the next call returns unit 2.
    EXPECT_THROW(Next(*reader), Exceptions::KeyNotFound);
    EXPECT_EQ(Next(*reader).size(), 3u);
    EXPECT_TRUE(reader->seek(3));
    EXPECT_THROW(Next(*reader), Exceptions::KeyNotFound);
    // The exception for the last unit also moved the reader on, and now it is at the end.
    EXPECT_TRUE(Next(*reader).empty());
    // A number that no track has gives no reader at all, unlike a track with gaps.
    EXPECT_EQ(file.Essence().elementReader(0x99, 0, -1, {25, 1}), nullptr);
}

// Without an index the file does not say that its pictures have one size. The profile says so,
// which allows a direct jump, and it also declares timecode to be essence and is asked to make
// readers.
TEST(MxfEssence, ProfilesTellWhatTheFileDoesNot) {
    struct Profile : MXFIO::ContentStorageProfile, MXFIO::CustomElementReaderFactory {
        KnowledgeStatus constantEditUnitSize(uint64_t, bool* constant) override { return *constant = true, known; }
        KnowledgeStatus isEssenceDataDefinition(const Types::UniversalLabel& definition,
                                                bool* isEssence) const override {
            // For other definitions the value of the caller is left alone, so the usual answer
            // stands.
            if (definition == Structural::DataDefinitionULs::timecode12MInactive) *isEssence = true;
            return known;
        }
        CustomElementReaderFactory* customElementReaderFactory() override { return this; }
        void MakeElementReader(std::unique_ptr<MXFIO::ElementReader>&, uint32_t number, int32_t rate,
                               int32_t) override {
            // Notes the request and leaves the pointer untouched. The timecode track thus ends up
            // without a reader, while the pictures get the built-in one.
            made = {number, rate};
        }
        std::pair<uint32_t, int32_t> made;
    };
    const test_support::TemporaryFolder folder;
    constexpr uint32_t kFrames = 2000;
    std::vector<mxf_testing::AccessUnit> frames(kFrames, mxf_testing::Bytes(100));
    // The last picture alone differs, in its last byte, so a jump to any other place would be
    // noticed.
    frames[kFrames - 1].bytes.back() = 7;
    mxf_testing::ClipOptions options;
    options.index = mxf_testing::IndexPlace::none;
    options.adjust = [](mxf_testing::Metadata& metadata) { metadata["TimelineTrack"].Put("TrackNumber", 5); };
    mxf_testing::WriteOP1a(folder / "clip.mxf", frames, {}, options);

    const OpenFile file(folder / "clip.mxf");
    const auto profile = std::make_shared<Profile>();
    MXFIO::ContentStorageReader essence = file.Essence(profile);
    const auto* const package = file.Container().linkedPackage();
    const auto* const timecode = package->track(0);
    EXPECT_EQ(essence.elementReader(*timecode->trackID(), 0, -1, {25, 1}), nullptr);
    EXPECT_EQ(profile->made.second, 25);

    const auto reader = essence.elementReader(*package->track(1)->trackID(), 0, -1, {25, 1});
    // Opening the file has already caused reads, so just those of the seek are counted.
    const uint64_t before = file.source->reads;
    EXPECT_TRUE(reader->seek(kFrames - 1));
    EXPECT_LT(file.source->reads - before, 100u) << "no walk over all frames";
    EXPECT_TRUE(Next(*reader) == frames.back().bytes);
}

// 5000 pictures in partitions of 25 make 200 partitions, and reading the first picture must not
// visit them all.
TEST(MxfEssence, LongFilesOpenWithAFewLooks) {
    const test_support::TemporaryFolder folder;
    mxf_testing::ClipOptions options;
    options.editUnitsPerPartition = 25;
    const std::vector<mxf_testing::AccessUnit> frames(5000, mxf_testing::Bytes(99));
    mxf_testing::WriteOP1a(folder / "clip.mxf", frames, {{.channels = 1}}, options);
    // The blocks are counted from here on, including those for opening, so any further read before
    // the last check would add to them.
    const OpenFile file(folder / "clip.mxf");
    // Makes sure that the file really has that many partitions, without which the limit below
    // would prove little.
    ASSERT_GT(file.reader->rip()->size(), 200u);
    EXPECT_EQ(Next(*file.Essence().elementReader(2, 0, -1, {25, 1})).size(), 99u);
    // Header, end of the file, footer, first essence, its index in the partition behind.
    EXPECT_LE(file.source->blocks.size(), 5u);
}
} // namespace EssenceReadersTest

/*
 * Tests the readers for ancillary data, VBI lines and Dolby metadata, which share the
 * CustomPacketReader interface. Each test writes a clip of four pictures, opens it as a
 * MediaFileDescriptor and lets Find or Create look for a fitting track. The packets are then read
 * by edit unit, in mixed order, and for ancillary data also one after another. Where no fitting
 * track exists, the answer must be a null reader.
 */
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "Readers/AncPacketReader.h"
#include "Readers/DolbyMetadataReader.h"
#include "Readers/VbiPacketReader.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <future>

namespace PacketReadersTest {
using namespace Zarquin;
using namespace mxf_testing;
using test_support::TemporaryFolder;

namespace {

// Has its first 15 bytes in common with two of the packet keys in
// DolbyMetadataStandBehindThePicture. Only the last byte differs.
constexpr UniversalLabel kDolbyDefinition("06.0e.2b.34.01.02.01.05.0e.09.06.07.01.01.01.00");

const std::vector<AccessUnit> kPictures(4, Bytes(1000));

std::shared_ptr<MediaFileDescriptor> OpenFile(const std::string& path) {
    auto file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), 0);
    EXPECT_TRUE(file->OpenFile(true));
    VideoFormatInfo format;
    // The duration is set by hand to the number of pictures, since the clip is opened here without
    // the code that would otherwise fill in the format.
    format.mDuration = static_cast<int64_t>(kPictures.size());
    file->SetVideoFormatInfo(format);
    return file;
}

// A missing packet and a packet with an empty value both give no bytes, so tests that must tell
// them apart need to look at the packet itself.
Bytes ValueOf(MSDK::Pro::KLV::Packet* packet) {
    Bytes bytes(packet ? packet->length() : 0);
    if (packet) packet->value().readValue(bytes.data(), bytes.size());
    return bytes;
}

Bytes Read(CustomPacketReader& reader, uint64_t editUnit) {
    std::unique_ptr<MSDK::Pro::KLV::Packet> packet;
    // The bytes are copied out within this one expression, while the packet still exists.
    return ValueOf(reader.ReadPacket(packet, editUnit).get());
}

std::vector<Bytes> MakeValues(uint8_t identifier) {
    std::vector<Bytes> values;
    // The last two words carry the number of the picture, so a packet of the wrong picture is
    // noticed.
    for (uint8_t i = 0; i < kPictures.size(); ++i) values.push_back(AncValue({{.words = {identifier, 1, 2, i, i}}}));
    return values;
}

/// Makes a reader while a picture is being read, through the same position in the file.
template <class Reader>
std::unique_ptr<Reader> MakeBesidePicture(const std::shared_ptr<MediaFileDescriptor>& file) {
    // The lock stands for a picture read in progress. Create runs on another thread and must still
    // be waiting after 50 ms, which shows that it takes the same mutex. The lock has to go before
    // get(), or both sides would wait forever.
    zelcore::threads::ScopedLock picture(*file->mMutex, "picture");
    auto reader = std::async(std::launch::async, [&] { return Reader::Create(file); });
    EXPECT_EQ(reader.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    picture.Unlock();
    return reader.get();
}

/// A data track whose packets stand behind the pictures.
void AddDolbyTrack(Metadata& metadata) {
    metadata["SourcePackage"].Append(
        "Tracks", metadata.Add("TimelineTrack")
                      .Put("TrackID", 77)
                      .Put("TrackNumber", 0x7700)
                      .Put("EditRate", Types::Rational(25, 1))
                      .Put("Sequence", metadata.Add("Sequence").Put("DataDefinition", kDolbyDefinition)));
}

} // namespace

TEST(PacketReaders, AncillaryDataOfEachPicture) {
    const TemporaryFolder folder;
    const std::vector<Bytes> values = MakeValues(0x61);
    WriteOP1a(folder / "anc.mxf", kPictures, {{}}, {.anc = values});
    const auto file = OpenFile(folder / "anc.mxf");
    const auto reader = ANCPacketReader::Find(file, [](ANCPacketReader&) { return true; });
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetDuration(), 4);
    EXPECT_EQ(reader->GetEditRate().numerator(), 25);
    file->CloseFile(); // it reads through a handle of its own
    // The order jumps forward and back, so no read may rely on where the last one ended. Edit unit
    // 4 lies behind the last picture and gives nothing.
    for (const size_t i : {2, 0, 3, 1}) EXPECT_EQ(Read(*reader, i), values[i]) << i;
    EXPECT_TRUE(Read(*reader, 4).empty());

    ANCPacketReader::ElementEditUnit record;
    reader->Reset();
    for (const Bytes& value : values) {
        // With -1 each call goes on from the last packet, and a fifth call finds the end. A number
        // instead of -1 looks at that edit unit, even after the end was reached.
        ASSERT_TRUE(reader->ReadNextPacket(record, -1));
        EXPECT_EQ(ValueOf(record.packet.get()), value);
    }
    EXPECT_FALSE(reader->ReadNextPacket(record, -1));
    EXPECT_TRUE(reader->ReadNextPacket(record, 2));
    EXPECT_EQ(record.editUnitFromStart, 2u);

    // A track that the caller's function turns down is no match, so Find comes back with nothing.
    EXPECT_EQ(ANCPacketReader::Find(file, [](ANCPacketReader&) { return false; }), nullptr);
    EXPECT_EQ(ANCPacketReader::Create(file, 0, nullptr), nullptr);
    EXPECT_EQ(VBIPacketReader::Create(file), nullptr) << "the data are of another kind";
}

TEST(PacketReaders, PicturesWithoutAncillaryDataArePassedOver) {
    const TemporaryFolder folder;
    // Each picture does have ancillary data, but under a key that is not the one the track names
    // below.
    ClipOptions options{.anc = MakeValues(0x61)};
    // The track's own element comes with the last picture only.
    options.behindPicture = [](uint32_t editUnit) {
        const KLV::Key key("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.09");
        return editUnit == 3 ? Packet(key, Bytes(5, 7)) : Bytes();
    };
    // 0x17010209 are the last four bytes of the key above. The reader must go by this number,
    // which is why edit unit 0 reads as empty although it holds an ancillary packet.
    options.adjust = [](Metadata& metadata) { metadata.PutEverywhere("TrackNumber", 0x17010209); };
    WriteOP1a(folder / "anc.mxf", kPictures, {}, options);
    const auto reader = ANCPacketReader::Find(OpenFile(folder / "anc.mxf"), [](ANCPacketReader&) { return true; });
    ASSERT_TRUE(reader);
    EXPECT_TRUE(Read(*reader, 0).empty());
    EXPECT_EQ(Read(*reader, 3), Bytes(5, 7));

    reader->Reset();
    ANCPacketReader::ElementEditUnit record;
    // One call has to pass over edit units 0 to 2 and report 3 as the place of the packet.
    EXPECT_TRUE(reader->ReadNextPacket(record, -1));
    EXPECT_EQ(record.editUnitFromStart, 3u);
    EXPECT_FALSE(reader->ReadNextPacket(record, 0)) << "a look at one place stays there";
}

TEST(PacketReaders, VbiLinesOfEachPicture) {
    const TemporaryFolder folder;
    const std::vector<Bytes> values = MakeValues(9);
    WriteOP1a(folder / "vbi.mxf", kPictures, {{}}, {.vbi = values});
    const auto file = OpenFile(folder / "vbi.mxf");
    const auto reader = MakeBesidePicture<VBIPacketReader>(file);
    ASSERT_TRUE(reader);
    for (const size_t i : {2, 0, 3, 1}) EXPECT_EQ(Read(*reader, i), values[i]) << i;
    EXPECT_TRUE(Read(*reader, 4).empty());
    // Even with a function that accepts every track, VBI lines must not be taken for ancillary
    // data.
    EXPECT_EQ(ANCPacketReader::Find(file, [](ANCPacketReader&) { return true; }), nullptr);
}

TEST(PacketReaders, DolbyMetadataStandBehindThePicture) {
    const TemporaryFolder folder;
    ClipOptions options;
    options.adjust = AddDolbyTrack;
    options.behindPicture = [](uint32_t editUnit) {
        // The first two keys differ only in their last byte, and both are expected to be read. The
        // third differs in byte 15 and must be ignored.
        constexpr KLV::Key kKeys[] = {KLV::Key("06.0e.2b.34.01.02.01.05.0e.09.06.07.01.01.01.01"),
                                      KLV::Key("06.0e.2b.34.01.02.01.05.0e.09.06.07.01.01.01.ff"),
                                      KLV::Key("06.0e.2b.34.01.02.01.05.0e.09.06.07.01.01.02.01")};
        return editUnit < 3 ? Packet(kKeys[editUnit], Bytes(20, static_cast<uint8_t>(editUnit))) : Bytes();
    };
    WriteOP1a(folder / "dolby.mxf", kPictures, {}, options);
    const auto file = OpenFile(folder / "dolby.mxf");
    const auto reader = MakeBesidePicture<DolbyMetadataReader>(file);
    ASSERT_TRUE(reader);
    // Indexed by edit unit. Unit 2 has a packet with a foreign key, unit 3 has none, and unit 4
    // lies behind the clip.
    const Bytes expected[] = {Bytes(20, 0), Bytes(20, 1), {}, {}, {}};
    // Unit 1 is read again at the end, after several misses, so a miss must not spoil later reads.
    for (const size_t i : {1, 4, 0, 3, 2, 1}) EXPECT_EQ(Read(*reader, i), expected[i]) << i;

    // With a Dolby track but no material package the clip is broken, and Create throws. A clip
    // that just has no such track is an ordinary case and gives a null reader.
    options.adjust = [](Metadata& metadata) {
        AddDolbyTrack(metadata);
        metadata.Remove(metadata["MaterialPackage"]);
    };
    WriteOP1a(folder / "bare.mxf", kPictures, {}, options);
    EXPECT_THROW(DolbyMetadataReader::Create(OpenFile(folder / "bare.mxf")), MSDK::Pro::Exceptions::Assertion);
    WriteOP1a(folder / "none.mxf", kPictures);
    EXPECT_EQ(DolbyMetadataReader::Create(OpenFile(folder / "none.mxf")), nullptr);
}
} // namespace PacketReadersTest

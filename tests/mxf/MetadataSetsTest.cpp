/*
 * Checks how the sets of header metadata are loaded, linked, changed and written back. Load()
 * takes the primer pack first, because the tags of items get their meaning from it, and then hands
 * each set to the metadata object. Serialized() writes that object out, and SetsOf() cuts bytes
 * into keys and values so that two headers can be compared. The input comes from the headers of
 * real clips, from headers built by the testing helpers, and from damaged copies.
 */
#include "mxf/MetadataSets.h"

#include "mxf/Exceptions.h"
#include "mxf/Partitions.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfFile.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <random>

namespace MetadataSetsTest {
using namespace MSDK::Pro;
using namespace MSDK::Pro::Metadata::Structural;
using Metadata::PartitionMetadata;
using mxf_testing::Bytes;
using mxf_testing::Number;
using mxf_testing::operator+;

namespace {

/// Loads every set behind the first primer pack.
std::shared_ptr<PartitionMetadata> Load(const Bytes& packets) {
    DataIO::Memory::MemoryDataSource source(packets.data(), packets.size());
    KLV::Reader reader(source);
    // Stays null until a primer pack turns up. Sets before it are passed over, and callers get
    // null if there is none.
    std::shared_ptr<PartitionMetadata> metadata;
    while (!source.endOfStream()) {
        const auto packet = reader.nextKLV();
        if (metadata && KLV::isMetadataSet(packet->key()))
            metadata->load(*packet);
        else if (!metadata && Packs::isPrimerPack(packet->key()))
            metadata = std::make_shared<PartitionMetadata>(std::make_shared<Metadata::PartitionDictionary>(
                mxf_testing::Definitions(), std::make_unique<Packs::PrimerPack>(*packet)));
        // Needed for packets that were not loaded, and harmless for the others: the reader must
        // stand at the next key.
        packet->value().discard();
    }
    return metadata;
}

Bytes Serialized(const PartitionMetadata& metadata) {
    DataIO::Memory::MemoryDataSink sink(metadata.serializedSize());
    metadata.serialize(sink);
    EXPECT_EQ(sink.length(), metadata.serializedSize());
    return {sink.bytes(), sink.bytes() + sink.length()};
}

/// Primer pack, sets and fill of a file's header partition.
Bytes HeaderOf(const std::string& clip) {
    const auto source = std::make_shared<DataIO::File::FileDataSource>(test_support::Clip(clip));
    MXFIO::Reader reader(source, mxf_testing::Definitions(), 1 << 16);
    const MXFIO::Partition& header = *reader.headerPartition();
    // The header metadata ends where the index table starts, so its size leads back to its first
    // byte.
    source->seek(header.indexTableAbsoluteOffset() - header.pack().headerByteCount());
    return DataIO::readBytes(*source, header.pack().headerByteCount());
}

/// Keys and values of the sets.
std::vector<std::pair<std::u16string, Bytes>> SetsOf(const Bytes& packets) {
    DataIO::Memory::MemoryDataSource source(packets.data(), packets.size());
    KLV::Reader reader(source);
    std::vector<std::pair<std::u16string, Bytes>> sets;
    while (!source.endOfStream()) {
        const auto packet = reader.nextKLV();
        // The primer pack and fill are left out, so a comparison is about the sets and their order
        // alone.
        if (KLV::isMetadataSet(packet->key()))
            sets.emplace_back(packet->key().toString(), DataIO::readBytes(packet->value(), packet->length()));
        packet->value().discard();
    }
    return sets;
}

} // namespace

TEST(MetadataSets, AreKnownWhollyAndWrittenBackAsTheyWere) {
    // Takes whatever clips lie in the directory, so a new one is checked without a change here.
    for (const auto& clip : std::filesystem::directory_iterator(std::filesystem::path(test_support::Clip("")))) {
        if (clip.path().extension() != ".mxf") continue;
        SCOPED_TRACE(clip.path().filename());
        const Bytes header = HeaderOf(clip.path().filename());
        const auto metadata = Load(header);
        // Each set must have a definition, and so must each of its items. Otherwise the comparison
        // below could succeed with data that was merely carried along.
        for (const auto& set : metadata->sets()) {
            EXPECT_TRUE(set->metaMetadataSet()) << Utils::wstringToString(set->key().toString());
            EXPECT_EQ(set->unknownItemCount(), 0u) << Utils::wstringToString(set->key().toString());
        }
        EXPECT_EQ(SetsOf(Serialized(*metadata)), SetsOf(header));
    }
}

TEST(MetadataSets, LiveWithOddItems) {
    constexpr Types::UniversalLabel kFrameSize("a0.24.00.60.94.eb.75.cb.ce.2a.ca.50.51.ab.11.d3");
    mxf_testing::Metadata header;
    header.Add("CDCIEssenceDescriptor")
        .PutItem(0x3203, Number(1280, 4))       // its tag is missing in the primer pack
        .PutBytes("StoredHeight", Number(7, 3)) // of the wrong size
        .PutItem(kFrameSize, Number(0x1234, 4)) // nobody defined it
        .PutItem(0x0999, Number(5, 1))          // nor this one, which has no label either
        .PutBytes("Locators", Number(1u << 31, 4) + Number(16, 4))
        .Put("ComponentDepth", 10);
    // The sizes and counts above are wrong on purpose. The array of locators claims 2^31 elements
    // of 16 bytes and has none, which must neither throw nor allocate for them.
    const auto metadata = Load(header.Serialize());
    const auto* descriptor = dynamic_cast<CDCIEssenceDescriptor*>(metadata->sets().at(0).get());
    ASSERT_TRUE(descriptor);

    // The tag is found although the primer pack lacks it, so known tags do not depend on the
    // primer.
    EXPECT_EQ(*descriptor->storedWidth(), 1280u);
    EXPECT_EQ(*descriptor->componentDepth(), 10u);
    // A value of the wrong size counts as absent for the typed getter, but its bytes are kept and
    // can be had as an unknown value.
    EXPECT_FALSE(descriptor->storedHeight());
    EXPECT_EQ(descriptor->valueOf<Types::Unknown>(StructuralMetadataULs::storedHeight)->bytes(), Number(7, 3));
    EXPECT_EQ(descriptor->locatorsCount(), 0u);
    // Just the two items without a definition. The one of the wrong size is defined and doesn't
    // count here.
    ASSERT_EQ(descriptor->unknownItemCount(), 2u);
    EXPECT_EQ(descriptor->unknownItem(0).tag(), *metadata->partitionDictionary()->primer().find(kFrameSize));
    EXPECT_EQ(descriptor->unknownItem(0).value()->bytes(), Number(0x1234, 4));
    EXPECT_EQ(descriptor->unknownItem(1).tag().value(), 0x0999);
    // Once written, the metadata must stay as it is: reading it and writing it again gives the
    // same sets.
    EXPECT_EQ(SetsOf(Serialized(*Load(Serialized(*metadata)))), SetsOf(Serialized(*metadata)));
}

TEST(MetadataSets, OfOtherMakersAreTheSameSets) {
    mxf_testing::Metadata header;
    // Lengths of items in BER form, and a version of the register that is not ours.
    header.Add(KLV::Key("06.0e.2b.34.02.13.01.7f.0d.01.01.01.01.01.30.00")).Put("CompanyName", u"Camera Maker");
    const Bytes packets = header.Serialize();
    const auto metadata = Load(packets);
    // The key searched for is the library's own, with another byte 5 and byte 7 than the one in
    // the file. The lookup has to pass over both.
    const auto found = metadata->find(StructuralMetadataKeys::identification);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(dynamic_cast<Identification&>(*found[0]).companyName()->value(), u"Camera Maker");
    EXPECT_EQ(SetsOf(Serialized(*Load(Serialized(*metadata)))), SetsOf(Serialized(*metadata)));
}

TEST(MetadataSets, ReferToWhatWasLoaded) {
    mxf_testing::Metadata header;
    auto& tape = header.Add("TapeDescriptor");
    // The references are wrong in kind on purpose: the descriptor is a tape and the track's
    // sequence is a package. Both must read as null, not as an object of the wrong class.
    auto& package = header.Add("SourcePackage").Put("Descriptor", tape);
    auto& track = header.Add("TimelineTrack").Put("Sequence", package); // no sequence
    package.Put("Tracks", {&track, &track, &tape, &track});
    // A preface with the InstanceUID of the track, placed behind it.
    header.AddPackets(mxf_testing::Packet(StructuralMetadataKeys::preface,
                                          mxf_testing::Item(0x3c0a, mxf_testing::ToBytes(track.UID()))));
    const auto metadata = Load(header.Serialize());

    const auto* loaded = dynamic_cast<SourcePackage*>(metadata->find(package.UID()));
    EXPECT_FALSE(loaded->descriptor()) << "a tape has no file descriptor";
    // Four references name two sets, the track and the tape. The tape is no track but keeps its
    // place, so index 1 gives null and index 2 is already past the end.
    ASSERT_EQ(loaded->tracksCount(), 2u) << "each counts once";
    EXPECT_EQ(loaded->track(0), metadata->find(track.UID()));
    EXPECT_FALSE(loaded->track(0)->sequence());
    EXPECT_FALSE(loaded->track(1)) << "no track";
    EXPECT_FALSE(loaded->track(2)) << "out of range";
    EXPECT_FALSE(findPreface(metadata)) << "the first set of an InstanceUID counts";
}

TEST(MetadataSets, ChangesAreWrittenWithTagsOfTheirOwn) {
    mxf_testing::Metadata header;
    header.Add("MPEG2VideoDescriptor").Put("StoredWidth", 1920);
    const auto metadata = Load(header.Serialize());
    auto& descriptor = dynamic_cast<MPEG2VideoDescriptor&>(*metadata->sets().at(0));
    // The setters take pointers because null has a meaning: it removes the item, as the stored
    // width shows.
    const Types::UInt32 height = 1080, bitRate = 50'000'000;
    descriptor.storedWidth(nullptr);
    descriptor.storedHeight(&height); // has a fixed tag
    descriptor.bitRate(&bitRate);     // has not

    // Only a reload proves the tags: the bit rate can be found again only if the primer pack
    // written with the set tells what its new tag means.
    const auto reloaded = Load(Serialized(*metadata));
    const auto& changed = dynamic_cast<MPEG2VideoDescriptor&>(*reloaded->sets().at(0));
    EXPECT_FALSE(changed.storedWidth());
    EXPECT_EQ(*changed.storedHeight(), height);
    EXPECT_EQ(*changed.bitRate(), bitRate);
}

TEST(MetadataSets, DamageEndsInExceptions) {
    const Bytes header = HeaderOf("jpeg2000.mxf");
    // Writing is tried too, since damaged metadata may load well and fail only then. Null, when no
    // primer pack was reached, is a valid end. Other exceptions than the library's escape and fail
    // the test.
    const auto load = [](const Bytes& bytes) {
        try {
            if (const auto metadata = Load(bytes)) Serialized(*metadata);
        } catch (const Exceptions::BaseException&) {
        }
    };
    // Cuts the header at each length from 0 up to one byte less than the whole.
    for (size_t size = 0; size < header.size(); ++size) load(Bytes(header.begin(), header.begin() + size));

    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 1000; ++round) {
        Bytes damaged = header;
        // One to eight bytes are changed, by the number of the round. The same place may be hit
        // twice.
        for (int changes = 1 + round % 8; changes > 0; --changes) damaged[random() % damaged.size()] = random();
        load(damaged);
    }

    // A set of the right length whose item is not.
    const Bytes set =
        mxf_testing::Packet(StructuralMetadataKeys::preface, Number(0x3c0a, 2) + Number(17, 2) + Bytes(16));
    mxf_testing::Metadata tooLong;
    // Load() ignores sets before a primer pack, so without this one the broken set would not be
    // read at all.
    tooLong.AddPrimer();
    tooLong.AddPackets(set);
    // The item claims 17 bytes where 16 are left in the set. The packet's own length is right, so
    // the error has to come from the item.
    EXPECT_THROW(Load(tooLong.Serialize()), Exceptions::InvalidLength);
}
} // namespace MetadataSetsTest

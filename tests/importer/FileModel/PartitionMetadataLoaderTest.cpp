/*
 * Checks which sets of a header partition are loaded and how the loader treats primer packs,
 * foreign packets, damage and files cut short. The tests write metadata into a temporary file or
 * take a clip, open it with a CustomReader and hand its header partition to the loader. Results
 * are compared by count or by the instance UIDs in their order. The last test asks in the same way
 * whether the first identification names ARRI.
 */
#include "FileModel/PartitionMetadataLoader.h"

#include "CustomFileDataSource.h"
#include "FileModel/CustomReader.h"
#include "HSX/File.h"
#include "MetadataDictionaries.h"
#include "importer/support/HeaderMetadata.h"
#include "mxf/Exceptions.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

namespace PartitionMetadataLoaderTest {
using namespace Zarquin;
using MSDK::Pro::Metadata::PartitionMetadata;
using mxf_testing::Metadata;

namespace {

constexpr MSDK::Pro::KLV::Key kDolbySet("06.0e.2b.34.02.53.01.05.0e.09.06.07.01.01.01.03");

std::shared_ptr<PartitionMetadata> Load(const std::string& file) {
    const std::u16string path = HSX::FromSystemPath(file);
    const auto source = std::make_shared<MXFUtils::CustomFileDataSource>(path, 65536);
    const auto reader = std::make_shared<CustomReader>(source, MXFUtils::GetDictionary());
    return LoadPartitionMetadata(reader->headerPartition(), path, nullptr);
}

// The return value is computed before the folder is destroyed, so the file still exists while it
// is loaded.
std::shared_ptr<PartitionMetadata> Load(const Metadata& metadata) {
    const test_support::TemporaryFolder folder;
    mxf_testing::MxfFile file(folder / "header.mxf");
    file.StartPartition({.kind = mxf_testing::PartitionKind::header});
    file.WriteMetadata(metadata);
    return Load(folder / "header.mxf");
}

// Keeps the order of the sets, so that comparing two results also finds sets that changed places.
std::vector<std::u16string> GetSets(const std::shared_ptr<PartitionMetadata>& metadata) {
    std::vector<std::u16string> sets;
    for (const auto& set : metadata->sets()) sets.push_back(set->instanceUID()->toString());
    return sets;
}

} // namespace

TEST(PartitionMetadataLoader, LoadsWhatTheImporterUnderstands) {
    for (const char* clip : {"mpeg2-ntsc.mxf", "jpeg2000.mxf", "imx50.mxf", "opatom-audio.mxf"}) {
        const std::string path = test_support::Clip(clip);
        EXPECT_EQ(GetSets(Load(path)), GetSets(test_support::ReadHeaderMetadata(path))) << clip;
    }

    Metadata metadata;
    metadata.Add("Preface");
    metadata.Add("SourceClip");
    metadata.Add("TextLocator");
    metadata.Add(kDolbySet);
    metadata.Add("DMFramework");
    metadata.Add(MSDK::Pro::KLV::Key("06.0e.2b.34.02.53.01.01.0e.7f.7f.7f.01.01.01.01"));
    // Six sets are written. The four up to kDolbySet stay, while DMFramework and the set with the
    // made-up key are dropped.
    const auto loaded = Load(metadata);
    EXPECT_EQ(loaded->sets().size(), 4u) << "the last two are not asked for";
    EXPECT_EQ(loaded->find(kDolbySet).size(), 1u);
}

TEST(PartitionMetadataLoader, TheFirstPrimerPackBegins) {
    Metadata metadata;
    metadata.Add("Identification");
    metadata.AddPrimer();
    metadata.Add("Preface");
    metadata.AddPrimer();
    metadata.Add("SourceClip");
    // Identification stands before the first primer pack and is left out. The second primer pack
    // does not start the collection anew, or SourceClip alone would remain.
    EXPECT_EQ(Load(metadata)->sets().size(), 2u);

    Metadata noPrimer;
    noPrimer.AddPackets(mxf_testing::Fill(100));
    noPrimer.Add("Preface");
    noPrimer.AddPrimer();
    // The only set stands before the primer pack. The result is empty but not null, unlike that
    // for a missing partition below.
    EXPECT_EQ(Load(noPrimer)->sets().size(), 0u);
    EXPECT_EQ(LoadPartitionMetadata(nullptr, u"", nullptr), nullptr);
}

TEST(PartitionMetadataLoader, PacketsOfForeignKeysArePassedOver) {
    using mxf_testing::operator+;
    const MSDK::Pro::KLV::Key kForeign("80.53.08.00.36.21.08.04.b3.b3.98.a5.1c.90.11.d4");
    const auto makeMetadata = [](const mxf_testing::Bytes& foreign) {
        Metadata metadata;
        metadata.Add("Preface");
        metadata.AddPackets(foreign);
        metadata.Add("SourceClip");
        return metadata;
    };
    mxf_testing::Bytes packet = mxf_testing::Packet(kForeign, mxf_testing::Bytes(96, 7));
    // Two foreign packets in a row are skipped, and SourceClip behind them is still found.
    EXPECT_EQ(Load(makeMetadata(packet + packet))->sets().size(), 2u);
    packet[17] = 0x7F; // a length that leads out of the metadata: this is damage
    EXPECT_THROW(Load(makeMetadata(packet)), MSDK::Pro::Exceptions::InvalidFormat);
}

TEST(PartitionMetadataLoader, ShortFilesGiveWhatTheyHave) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "short.mxf";
    std::ifstream clip(test_support::Clip("dnxhd.mxf"), std::ios::binary);
    std::string header(8192, '\0');
    clip.read(header.data(), static_cast<std::streamsize>(header.size()));

    size_t most = 0;
    // Tries 125 lengths from 192 to 8128 bytes. A longer piece must never give fewer sets than a
    // shorter one, and no length may make the loader throw.
    for (size_t size = 192; size < header.size(); size += 64) {
        std::ofstream(path, std::ios::binary) << header.substr(0, size);
        const auto metadata = Load(path);
        const size_t sets = metadata ? metadata->sets().size() : 0;
        EXPECT_GE(sets, most) << size;
        most = sets;
    }
    // Without this a loader that finds nothing would pass, since 0 is never less than 0.
    EXPECT_GT(most, 10u);
}

TEST(PartitionMetadataLoader, ArriIsKnownByTheFirstIdentification) {
    // The name may stand anywhere in the text and in any case, but in one piece. An ARRI in the
    // second identification does not count, and having no identification gives false.
    const std::pair<std::vector<const char16_t*>, bool> cases[] = {
        {{u"xArRi Cine"}, true}, {{u"ARR I"}, false}, {{u"Other", u"ARRI"}, false}, {{}, false}};
    for (const auto& [companies, expected] : cases) {
        Metadata metadata;
        // These pointers are kept while more sets are added, so Metadata must not move its sets in
        // memory.
        std::vector<const mxf_testing::Set*> writers;
        for (const char16_t* company : companies)
            writers.push_back(&metadata.Add("Identification").Put("CompanyName", company));
        metadata.Add("Preface").Put("Identifications", writers);

        const test_support::TemporaryFolder folder;
        mxf_testing::MxfFile file(folder / "header.mxf");
        file.StartPartition({.kind = mxf_testing::PartitionKind::header});
        file.WriteMetadata(metadata);
        const auto source =
            std::make_shared<MXFUtils::CustomFileDataSource>(HSX::FromSystemPath(folder / "header.mxf"), 65536);
        CustomReader reader(source, MXFUtils::GetDictionary());
        EXPECT_EQ(IsVendorARRI(reader.headerPartition()), expected);
    }
    EXPECT_FALSE(IsVendorARRI(nullptr));
}
} // namespace PartitionMetadataLoaderTest

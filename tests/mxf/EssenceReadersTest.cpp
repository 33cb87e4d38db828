#include "mxf/EssenceReaders.h"

#include "Reference.h"
#include "mxf/Dictionary.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <filesystem>

using namespace MSDK::Pro;
using Record = MXFIO::EssenceReader::ElementEditUnit;
namespace Structural = Metadata::Structural;

namespace {

/// A file with its metadata.
struct OpenFile {
    explicit OpenFile(const std::string& path)
        : reader(
              std::make_shared<MXFIO::Reader2>(std::make_shared<DataIO::File::FileDataSource>(path), Dictionary(), 0)),
          metadata(reader->backwardFirstPartitionWithFinalMetadata()->headerMetadata()),
          preface(Structural::findPreface(*metadata)) {}

    static std::shared_ptr<const MetaMetadata::Dictionary> Dictionary() {
        static const auto dictionary = [] {
            auto loaded = std::make_shared<MetaMetadata::Dictionary>();
            const std::string path = test_support::BuildFolder() + "/dictionaries/mxf_file.bin";
            MetaMetadata::Loading::BinaryLoader().load(Utils::stringToWstring(path), *loaded);
            return loaded;
        }();
        return dictionary;
    }

    const Structural::EssenceContainerData& Container(uint32_t i = 0) const {
        return *preface->contentStorage()->essenceContainerData(i);
    }
    MXFIO::ContentStorageReader Essence() const { return {reader, Container(), true, true, nullptr}; }

    std::shared_ptr<MXFIO::Reader2> reader;
    std::shared_ptr<Metadata::PartitionMetadata> metadata;
    Structural::Preface* preface;
};

std::vector<uint8_t> BytesOf(Record& record) {
    std::vector<uint8_t> bytes(record.packet ? record.packet->length() : 0);
    if (record.packet) record.packet->value().readValue(bytes.data(), bytes.size());
    return bytes;
}

/// The samples of a D-10 sound element, as the demuxer hands them out: 16 of the 32 bits of four channels of eight.
std::vector<uint8_t> SamplesOf(const std::vector<uint8_t>& element) {
    std::vector<uint8_t> samples;
    for (size_t word = 0; 4 + 4 * word + 4 <= element.size(); ++word) {
        const uint8_t* const bytes = &element[4 + 4 * word];
        const uint32_t sample = (bytes[1] >> 4 | bytes[2] << 4 | bytes[3] << 12) & 0xFFFF;
        if (word % 8 < 4) samples.insert(samples.end(), {uint8_t(sample), uint8_t(sample >> 8)});
    }
    return samples;
}

} // namespace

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
        const Templates::Rational<int32_t> rate(expected.streams[0].rateNumerator, expected.streams[0].rateDenominator);
        for (size_t stream = 0; stream < expected.streams.size(); ++stream) {
            const auto& track = expected.streams[stream];
            std::vector<const reference::EssencePacket*> packets;
            for (const auto& packet : expected.packets)
                if (packet.stream == int(stream)) packets.push_back(&packet);

            const auto reader = essence.elementReader(track.trackID, 0, -1, rate);
            ASSERT_NE(reader, nullptr) << track.trackID;
            const auto check = [&](size_t i) {
                Record record;
                reader->nextEditUnit(0, record);
                ASSERT_NE(record.packet, nullptr) << i;
                EXPECT_EQ(record.packet->keyAbsoluteOffset(), packets[i]->position) << i;
                const std::vector<uint8_t> bytes = BytesOf(record);
                const bool isD10Sound = !track.video && std::string_view(clip) == "imx50.mxf";
                EXPECT_TRUE((isD10Sound ? SamplesOf(bytes) : bytes) == packets[i]->bytes) << i;
            };
            for (size_t i = 0; i < packets.size(); ++i) check(i);
            Record record;
            reader->nextEditUnit(0, record);
            EXPECT_EQ(record.packet, nullptr);
            EXPECT_FALSE(reader->seek(packets.size()));
            for (size_t i = 7; i < packets.size(); i += 11) {
                EXPECT_TRUE(reader->seek(packets.size() - i)) << i;
                check(packets.size() - i);
            }
        }
    }
}

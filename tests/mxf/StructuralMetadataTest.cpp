/*
 * Compares the header metadata of MXF clips, read through the typed metadata classes, with what
 * libavformat says about the same files. The first test goes from the preface to the content
 * storage, on to the file package and its tracks, and pairs each essence track with a stream.
 * Identifiers are brought to one spelling by PlainText and Tag before they are compared. The
 * second test writes its own clip for a descriptor that the other clips cannot supply.
 */
#include "mxf/StructuralMetadata.h"

#include "mxf/Partitions.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavformat/avformat.h>
}

namespace StructuralMetadataTest {
using namespace MSDK::Pro;
using namespace MSDK::Pro::Metadata::Structural;

namespace {

// The reader ends with this function; the shared pointer keeps the metadata alive for the caller.
std::shared_ptr<Metadata::PartitionMetadata> LoadHeader(const std::string& path) {
    MXFIO::Reader reader(std::make_shared<DataIO::File::FileDataSource>(path), mxf_testing::Definitions(), 1 << 16);
    return reader.headerPartition()->headerMetadata();
}

/// "060a2b34..." as libavformat writes it.
std::string PlainText(const Types::BaseType& identifier) {
    std::string text = Utils::wstringToString(identifier.toString());
    std::erase(text, '.');
    return text;
}

// Drops a leading "0x" and lowers the case, so that the result can equal PlainText. A tag that is
// absent gives an empty string, which then fails the comparison instead of crashing.
std::string Tag(const AVDictionary* tags, const char* name) {
    const AVDictionaryEntry* entry = av_dict_get(tags, name, nullptr, 0);
    std::string text = entry ? entry->value : "";
    if (text.starts_with("0x")) text.erase(0, 2);
    for (char& c : text) c = static_cast<char>(std::tolower(c));
    return text;
}

// A package with a single descriptor returns it whatever the track. With a multiple descriptor,
// the file descriptor linked to the track is searched for; descriptors without a link are passed
// over, and null means that none matched.
const GenericDescriptor* DescriptorOf(const SourcePackage& package, uint32_t trackID) {
    const auto* multiple = dynamic_cast<const MultipleDescriptor*>(package.descriptor());
    if (!multiple) return package.descriptor();
    for (uint32_t i = 0; i < multiple->subDescriptorsCount(); ++i) {
        const auto* file = dynamic_cast<const FileDescriptor*>(multiple->subDescriptor(i));
        if (file && file->linkedTrackID() && *file->linkedTrackID() == trackID) return file;
    }
    return nullptr;
}

// Checks duration, data definition and format of one track. The assertions in here leave only this
// function, so the caller goes on with its next track.
void ExpectSameEssence(const AVStream& stream, const TimelineTrack& track, const GenericDescriptor* descriptor) {
    const AVCodecParameters& parameters = *stream.codecpar;
    const AVRational rate{track.editRate()->numerator(), track.editRate()->denominator()};
    // The track counts its duration in edit units, each lasting the inverse of the edit rate. At
    // 25/1, 50 units last 2 seconds, which is 50 in a time base of 1/25.
    EXPECT_EQ(av_rescale_q(*track.sequence()->duration(), av_inv_q(rate), stream.time_base), stream.duration);
    if (parameters.codec_type == AVMEDIA_TYPE_VIDEO) {
        const auto* picture = dynamic_cast<const GenericPictureEssenceDescriptor*>(descriptor);
        ASSERT_TRUE(picture);
        EXPECT_EQ(*track.sequence()->dataDefinition(), DataDefinitionULs::picture);
        EXPECT_EQ(*picture->displayWidth(), static_cast<uint32_t>(parameters.width));
        // Compares by value, so 50/2 would equal 25/1.
        EXPECT_EQ(av_cmp_q(rate, stream.r_frame_rate), 0);
        return;
    }
    const auto* sound = dynamic_cast<const GenericSoundEssenceDescriptor*>(descriptor);
    ASSERT_TRUE(sound);
    EXPECT_EQ(*track.sequence()->dataDefinition(), DataDefinitionULs::audio);
    EXPECT_EQ(sound->audioSamplingRate()->numerator(), parameters.sample_rate);
    EXPECT_EQ(*sound->channelCount(), static_cast<uint32_t>(parameters.ch_layout.nb_channels));
    EXPECT_EQ(*sound->quantizationBits(), static_cast<uint32_t>(parameters.bits_per_coded_sample));
}

} // namespace

TEST(StructuralMetadata, TellsWhatAnotherDemuxerFinds) {
    for (const char* clip : {"mpeg2-ntsc.mxf", "h264-long.mxf", "dnxhd.mxf", "prores.mxf", "jpeg2000.mxf", "dv25.mxf",
                             "imx50.mxf", "opatom-video.mxf", "opatom-audio.mxf"}) {
        SCOPED_TRACE(clip);
        AVFormatContext* file = nullptr;
        ASSERT_EQ(avformat_open_input(&file, test_support::Clip(clip).c_str(), nullptr, nullptr), 0);
        // Fills in stream parameters that opening the file alone may leave unset, so it must come
        // before the comparisons.
        ASSERT_GE(avformat_find_stream_info(file, nullptr), 0);

        const auto metadata = LoadHeader(test_support::Clip(clip));
        const Preface& preface = *findPreface(metadata);
        const Identification& identification = *preface.identification(0);
        EXPECT_EQ(Utils::wstringToString(identification.productName()->value()),
                  av_dict_get(file->metadata, "product_name", nullptr, 0)->value);
        const ContentStorage& storage = *preface.contentStorage();
        EXPECT_EQ(PlainText(*storage.package(0)->packageUID()), Tag(file->metadata, "material_package_umid"));

        const EssenceContainerData& container = *storage.essenceContainerData(0);
        const auto* package = dynamic_cast<SourcePackage*>(container.linkedPackage());
        ASSERT_TRUE(package);
        // The lookup by package identifier must lead back to the very same object, hence the
        // comparison of addresses.
        EXPECT_EQ(storage.essenceContainerDataFor(*package->packageUID()), &container);
        uint32_t essenceTracks = 0;
        for (uint32_t i = 0; i < package->tracksCount(); ++i) {
            // A cast to a reference throws when the track is of another kind, which fails the
            // test.
            const auto& track = dynamic_cast<const TimelineTrack&>(*package->track(i));
            if (*track.trackNumber() == 0) continue; // timecode
            // The stream index advances only for tracks with a track number, so a skipped track
            // does not shift the pairing.
            const AVStream& stream = *file->streams[essenceTracks++];
            EXPECT_EQ(PlainText(*package->packageUID()), Tag(stream.metadata, "file_package_umid"));
            EXPECT_EQ(*track.trackID(), static_cast<uint32_t>(stream.id));
            ExpectSameEssence(stream, track, DescriptorOf(*package, *track.trackID()));
        }
        // No stream may be left without a track.
        EXPECT_EQ(essenceTracks, file->nb_streams);
        avformat_close_input(&file);
    }
}
// ffmpeg writes no such descriptor.
TEST(StructuralMetadata, KnowsTheComponentsOfJPEG2000) {
    using mxf_testing::Number;
    using mxf_testing::operator+;
    // Adds a sub-descriptor for two components. The sizing is an array: count 2, item size 3, then
    // the items 0b 01 01 and 0b 02 01. The picture descriptor's list names the preface first,
    // which is no sub-descriptor, so the real one stands at index 1.
    const auto describe = [](mxf_testing::Metadata& metadata) {
        const auto& description =
            metadata.Add("JPEG2000PictureSubDescriptor")
                .Put("Csiz", 2)
                .PutBytes("PictureComponentSizing", Number(2, 4) + Number(3, 4) + Number(0x0b0101'0b0201, 6));
        metadata["CDCIEssenceDescriptor"]
            .Put("SubDescriptors", {&metadata["Preface"]})
            .Append("SubDescriptors", description);
    };
    const test_support::TemporaryFolder folder;
    mxf_testing::WriteOP1a(folder / "clip.mxf", {mxf_testing::Bytes(100)}, {}, {.adjust = describe});

    const auto metadata = LoadHeader(folder / "clip.mxf");
    const auto pictures = metadata->find(StructuralMetadataKeys::cdciEssenceDescriptor);
    // Guards the access to the first element below.
    ASSERT_EQ(pictures.size(), 1u);
    const auto& picture = dynamic_cast<CDCIEssenceDescriptor&>(*pictures[0]);
    ASSERT_EQ(picture.linkedSubDescriptorsCount(), 2u);
    const auto* description = dynamic_cast<JPEG2000PictureSubDescriptor*>(picture.linkedSubDescriptor(1));
    ASSERT_TRUE(description);
    EXPECT_EQ(*description->componentCount(), 2u);
    // The stored value is the bit depth less one: 0x0b is 11.
    EXPECT_EQ(description->ssiz(1), 11); // 12 bits
    // Components count from 0, so 2 is past the end and gives 0.
    EXPECT_EQ(description->ssiz(2), 0);
}
} // namespace StructuralMetadataTest

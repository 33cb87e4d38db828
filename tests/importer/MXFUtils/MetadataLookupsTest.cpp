/*
 * Checks searches through MXF header metadata in two ways: on real clips against ffprobe, and on
 * small sets of metadata built by hand. The latter follow one path: AddTrack and similar helpers
 * fill a Metadata object, LoadPackages ties the packages to a content storage and a preface, and
 * LoadMetadata turns them into the objects that the lookups take. Sets are passed on by pointer or
 * reference while they are built, so the references that Add returns must stay valid as more sets
 * are added. Track lookups that find nothing return null, which the tests turn into 0 where they
 * compare track numbers.
 */
#include "MetadataLookups.h"

#include "FileModel/MXFSupport.h"
#include "importer/support/HeaderMetadata.h"
#include "support/Ffprobe.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

namespace MetadataLookupsTest {
using namespace MXFUtils;
namespace Types = MSDK::Pro::Types;
using MSDK::Pro::Utils::wstringToString;
using mxf_testing::Metadata;
using mxf_testing::Set;
using test_support::LoadMetadata;
using Types::Rational;
using Types::UniversalLabel;

namespace {

// These two count as picture and sound beside the current definitions, but kStrictPictureTrack
// does not accept the picture one, as track 5 below shows.
constexpr UniversalLabel kLegacyPicture("80.7d.00.60.08.14.3e.6f.6f.3c.8c.e1.6c.ef.11.d2");
constexpr UniversalLabel kLegacySound("80.7d.00.60.08.14.3e.6f.78.e1.eb.e1.6c.ef.11.d2");
namespace Definitions = Structural::DataDefinitionULs;

/// "0x060A2B..." of ffprobe as the library writes it: "06.0a.2b...".
std::string DottedUmid(const std::string& text) {
    std::string dotted;
    // Starts behind "0x" and takes two digits at a time; a single last digit would be left out.
    for (size_t i = 2; i + 1 < text.size(); i += 2) {
        if (!dotted.empty()) dotted += '.';
        dotted += static_cast<char>(std::tolower(text[i]));
        dotted += static_cast<char>(std::tolower(text[i + 1]));
    }
    return dotted;
}

/// Frames before a timecode. With drop frame, two numbers are left out in each minute but every tenth.
int64_t CountFrames(const std::string& timecode, int64_t base) {
    int hours = 0, minutes = 0, seconds = 0, frames = 0;
    char separator = 0;
    std::sscanf(timecode.c_str(), "%d:%d:%d%c%d", &hours, &minutes, &seconds, &separator, &frames);
    minutes += 60 * hours;
    // The separator alone tells drop frame. With base 30, 01:00:00;00 is 108000 - 2 * (60 - 6) =
    // 107892, and 00:01:00;02 is 1802 - 2 = 1800, the frame right after 00:00:59;29.
    return (60 * minutes + seconds) * base + frames - (separator == ';' ? 2 * (minutes - minutes / 10) : 0);
}

// Written as a fraction, like ffprobe's r_frame_rate, so that 30000/1001 is compared without
// rounding.
std::string ToText(const Rational& rate) {
    return std::to_string(rate.numerator()) + "/" + std::to_string(rate.denominator());
}

/// Adds a track whose sequence has this data definition.
const Set& AddTrack(Metadata& metadata, const char* kind, uint32_t id, const UniversalLabel& definition,
                    Rational rate = {25, 1}) {
    const Set& sequence = metadata.Add("Sequence").Put("DataDefinition", definition);
    Set& track = metadata.Add(kind).Put("TrackID", id).Put("Sequence", sequence);
    // A static track gets no edit rate. The comparison goes through std::string, as two char
    // pointers would compare addresses.
    if (kind == std::string("TimelineTrack")) track.Put("EditRate", rate);
    return track;
}

/// The material package may be null; the source package gets an essence container.
std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> LoadPackages(Metadata& metadata, Set& source,
                                                                     Set* material = nullptr) {
    // The same UID goes into the package and into the container data; it is what links the two.
    const Types::UMID32 uid = Types::UMID32::generate();
    std::vector<const Set*> packages = {&source.Put("PackageUID", uid)};
    if (material) packages.push_back(material);
    const Set& container = metadata.Add("EssenceContainerData").Put("LinkedPackageUID", uid);
    const Set& storage = metadata.Add("ContentStorage")
                             .Put("Packages", packages)
                             .Put("EssenceContainerData", std::vector<const Set*>{&container});
    metadata.Add("Preface").Put("ContentStorage", storage);
    return LoadMetadata(metadata);
}

} // namespace

TEST(MetadataLookups, AgreeWithFfprobe) {
    for (const char* clip :
         {"mpeg2-ntsc.mxf", "dnxhd.mxf", "prores.mxf", "imx50.mxf", "opatom-video.mxf", "opatom-audio.mxf"}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        const auto metadata = test_support::ReadHeaderMetadata(path);
        const Structural::Preface* preface = Structural::findPreface(metadata);
        const nlohmann::json probed = test_support::Ffprobe(path);
        const nlohmann::json& tags = probed["format"]["tags"];

        // The lookups are compared with each stream of ffprobe in turn, and what the loop gathers
        // tells what the lookups on the whole file must answer behind it.
        bool hasPicture = false, hasSound = false;
        uint64_t soundBitRate = 0;
        for (const nlohmann::json& stream : probed["streams"]) {
            const auto* container = GetFirstEssenceContainerData(preface);
            EXPECT_EQ(wstringToString(Zarquin::GetLinkedPackageName(container)),
                      DottedUmid(stream["tags"]["file_package_umid"]));
            if (stream["codec_type"] == "video") {
                hasPicture = true;
                ASSERT_TRUE(FindPictureTrack(preface));
                EXPECT_EQ(ToText(*FindPictureTrack(preface)->editRate()), stream["r_frame_rate"].get<std::string>());
                EXPECT_EQ(FindPictureDescriptor(metadata)->storedWidth()->value(), stream["width"]);
            } else {
                hasSound = true;
                // Summed over the sound streams, since GetAudioBitRate answers for the whole file.
                soundBitRate += std::stoul(stream["bit_rate"].get<std::string>());
                // With `true` any descriptor will do, so no track needs to have the number 0.
                EXPECT_EQ(FindSoundDescriptor(metadata, 0, true)->channelCount()->value(), stream["channels"]);
            }
        }
        EXPECT_EQ(FindPictureTrack(preface) != nullptr, hasPicture);
        EXPECT_EQ(MetadataLacksSoundDescriptor(metadata), !hasSound);
        // 0 is picture with sound, 1 picture only, 2 sound only.
        EXPECT_EQ(ClassifyMetadataEssence(metadata), hasPicture && hasSound ? 0u : hasPicture ? 1u : 2u);
        EXPECT_EQ(GetAudioBitRate(metadata), soundBitRate);
        EXPECT_FALSE(IsArriRawFile(preface));
        EXPECT_EQ(wstringToString(FindMaterialPackage(preface)->packageUID()->toString()),
                  DottedUmid(tags["material_package_umid"]));

        Rational rate;
        const Structural::TimecodeComponent* timecode = FindClipTimecodeComponent(metadata, rate);
        ASSERT_TRUE(timecode);
        // A clip without a timecode tag is expected to start at 0.
        EXPECT_EQ(timecode->startTimecode()->value(),
                  CountFrames(tags.value("timecode", "00:00:00:00"), timecode->roundedTimecodeBase()->value()));
    }
}

TEST(MetadataLookups, TracksAreFoundByWhatTheyCarry) {
    Metadata metadata;
    // The track numbers follow the order of the tracks, and wrong candidates stand before the
    // right ones: a static and a timecode track come first, the legacy labels before the current
    // ones, and a data track has a sampling rate as its edit rate.
    Set& package = metadata.Add("SourcePackage");
    package.Put("Tracks", {&AddTrack(metadata, "StaticTrack", 1, Definitions::descriptiveMetadata),
                           &AddTrack(metadata, "TimelineTrack", 2, Definitions::timecode12MInactive),
                           &AddTrack(metadata, "TimelineTrack", 3, kLegacySound),
                           &AddTrack(metadata, "TimelineTrack", 4, Definitions::data, {48000, 1}),
                           &AddTrack(metadata, "TimelineTrack", 5, kLegacyPicture),
                           &AddTrack(metadata, "TimelineTrack", 6, Definitions::picture),
                           &AddTrack(metadata, "TimelineTrack", 7, Definitions::audio)});
    const auto loaded = LoadPackages(metadata, package);
    const Structural::Preface* preface = Structural::findPreface(loaded);
    const Structural::EssenceContainerData* container = GetFirstEssenceContainerData(preface);
    const Structural::GenericPackage* source = container->linkedPackage();

    // Track numbers start at 1 here, so 0 stands for no track.
    const auto id = [](const Structural::TimelineTrack* track) { return track ? track->trackID()->value() : 0; };
    EXPECT_EQ(id(FindPictureTrack(preface)), 5u);
    // The legacy picture, 5, comes before 6 and is taken; the strict kind passes over it. The
    // first essence track is 3, the legacy sound.
    EXPECT_EQ(id(FindPackageTrack(source, kPictureTrack)), 5u);
    EXPECT_EQ(id(FindPackageTrack(source, kEssenceTrack)), 3u);
    EXPECT_EQ(id(FindPackageTrack(source, 2)), 0u);
    EXPECT_EQ(id(FindPackageTrack(source, kStrictPictureTrack)), 6u);
    EXPECT_EQ(id(FindDataTrack(source)), 4u);

    // Asks for ten places, more than there are tracks, and keeps the numbers that are found; kind
    // 3 answers with track 7, the last, at each place.
    const auto idsOfKind = [&](uint32_t kind) {
        std::vector<uint32_t> ids;
        for (uint32_t i = 0; i < 10; ++i)
            if (const auto* track = Zarquin::FindTrackOfLinkedPackage(i, container, kind)) ids.push_back(id(track));
        return ids;
    };
    EXPECT_EQ(idsOfKind(0), (std::vector<uint32_t>{3, 4, 7})) << "sound, also by its sampling rate";
    EXPECT_EQ(idsOfKind(1), std::vector<uint32_t>());
    EXPECT_EQ(idsOfKind(2), (std::vector<uint32_t>{3, 5, 6, 7})) << "all essence";
    EXPECT_EQ(idsOfKind(3), std::vector<uint32_t>(10, 7));

    EXPECT_EQ(FindPictureTrack(nullptr), nullptr);
    EXPECT_EQ(FindDataTrack(nullptr), nullptr);
}

TEST(MetadataLookups, SoundDescriptorsBelongToTracks) {
    Metadata metadata;
    const auto addSound = [&](uint32_t trackID, Rational rate) {
        return &metadata.Add("WaveAudioEssenceDescriptor")
                    .Put("LinkedTrackID", trackID)
                    .Put("ChannelCount", 1)
                    .Put("QuantizationBits", 24)
                    .Put("AudioSamplingRate", rate);
    };
    const std::vector<const Set*> sounds = {addSound(2, {48000, 1}), addSound(3, {48000, 1}), addSound(4, {48000, 0})};
    Set& package = metadata.Add("SourcePackage");
    package.Put("Descriptor", metadata.Add("MultipleDescriptor").Put("SubDescriptorUIDs", sounds));
    const auto loaded = LoadPackages(metadata, package);

    const auto track = [&](uint32_t trackID, bool any) {
        const auto* sound = FindSoundDescriptor(loaded, trackID, any);
        return sound ? sound->linkedTrackID()->value() : 0;
    };
    // Without `any` only the linked track counts, so track 1 gets nothing; with it the first
    // descriptor stands in, that of track 2.
    EXPECT_EQ(track(3, false), 3u);
    EXPECT_EQ(track(1, false), 0u);
    EXPECT_EQ(track(1, true), 2u);
    EXPECT_EQ(ClassifyMetadataEssence(loaded), 2u);
    // Two descriptors of one channel, 48000 samples and 24 bits give 2304000; the third, with the
    // rate 48000/0, adds nothing.
    EXPECT_EQ(GetAudioBitRate(loaded), 2u * 48000 * 24) << "a rate without denominator counts nothing";
}

TEST(MetadataLookups, ArriRawIsDeclaredByTheContainerLabels) {
    const UniversalLabel multiple("06.0e.2b.34.04.01.01.03.0d.01.03.01.02.7f.01.00");
    const UniversalLabel first("06.0e.2b.34.04.01.01.0d.0f.01.02.01.01.01.01.00");
    const UniversalLabel second("06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22.02.00");
    // The label `multiple` alone declares nothing, and its place before or behind the other label
    // does not matter.
    const std::pair<std::vector<UniversalLabel>, uint32_t> cases[] = {
        {{first}, 1}, {{second}, 2}, {{multiple, second}, 2}, {{multiple}, 0}, {{second, multiple}, 2}, {{}, 0},
    };
    for (const auto& [labels, expected] : cases) {
        Metadata metadata;
        metadata.Add("Preface").Put("EssenceContainers", labels);
        // Starts at a value that no case expects, so that a 0 must come from the call.
        uint32_t kind = 9;
        EXPECT_EQ(FindArriRawEssenceContainer(Structural::findPreface(LoadMetadata(metadata)), &kind), expected != 0);
        EXPECT_EQ(kind, expected);
    }
}

TEST(MetadataLookups, ClipsTellWhereTheyComeFrom) {
    Metadata metadata;
    // Makes a track whose sequence holds one source clip; the clips differ in rate and start, not
    // in the package UID.
    const auto clipTrack = [&](Rational rate, int64_t start) {
        Set& clip = metadata.Add("SourceClip").Put("StartPosition", start).Put("SourcePackageID", Types::UMID32());
        Set& sequence = metadata.Add("Sequence").Put("DataDefinition", Definitions::picture);
        sequence.Put("StructuralComponents", std::vector<const Set*>{&clip});
        return &metadata.Add("TimelineTrack").Put("EditRate", rate).Put("Sequence", sequence);
    };
    Set& material = metadata.Add("MaterialPackage");
    material.Put("Tracks", std::vector<const Set*>{clipTrack({48000, 1}, 0), clipTrack({24, 1}, 0)});
    Set& source = metadata.Add("SourcePackage");
    // The first track has no clip in its sequence, so the search must go on to the second to find
    // 900 and 30000/1001.
    source.Put("Tracks", std::vector<const Set*>{&AddTrack(metadata, "TimelineTrack", 1, Definitions::picture),
                                                 clipTrack({30000, 1001}, 900)});
    const auto loaded = LoadPackages(metadata, source, &material);

    Rational rate;
    ASSERT_TRUE(GetSourcePackageStartPosition(loaded, rate));
    EXPECT_EQ(GetSourcePackageStartPosition(loaded, rate)->value(), 900);
    EXPECT_EQ(ToText(rate), "30000/1001");
    EXPECT_EQ(FindClipTimecodeComponent(loaded, rate), nullptr);

    int32_t numerator = 0, denominator = 0;
    EXPECT_TRUE(Zarquin::GetMaterialPackageEditRate(loaded, numerator, denominator));
    EXPECT_EQ(numerator, 24) << "a sampling rate is no frame rate";
    // Equal UIDs are not merged: the clips share one UID, and still two come back.
    EXPECT_EQ(Zarquin::GetSourceClipPackageUIDs(Structural::findPreface(loaded)).size(), 2u);
}
} // namespace MetadataLookupsTest

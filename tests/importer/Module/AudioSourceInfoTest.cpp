/*
 * Tests what the importer tells about the sound of an MXF clip: length, channels, sample size,
 * layout and coding. Most tests write a small clip into a temporary folder, some altering its
 * metadata on the way, then have SoundImporter examine it and compare the TrackAudioInfo. Others
 * take stored clips and measure the answer against ffprobe or the list of host reports. That list
 * is shared by the whole process, so it has to be cleared before each opening.
 */
#include "FileModel/WideStringPair.h"
#include "HSX/File.h"
#include "host/HostReports.h"
#include "importer/support/SoundFiles.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/Ffprobe.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <ctime>
#include <functional>

namespace AudioSourceInfoTest {
using namespace Zarquin;
using namespace mxf_testing;
using test_support::OpenSound;
using test_support::SoundImporter;

namespace {

std::vector<AccessUnit> MakePictures(size_t count) { return std::vector<AccessUnit>(count, Bytes(500)); }

TEST(AudioSourceInfo, AgreesWithFfprobe) {
    for (const char* clip :
         {"mpeg2-ntsc.mxf", "avci100.mxf", "prores.mxf", "dv50.mxf", "imx50.mxf", "opatom-audio.mxf"}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        const auto info = OpenSound(path)->mTrackAudioInfo.Get();
        const auto probe = test_support::Ffprobe(path);
        // The info describes the sound of the clip as a whole, yet it is held against each audio
        // stream. A clip therefore fits into this list only if all its audio streams have the same
        // format and length as the whole.
        for (const auto& stream : probe["streams"]) {
            if (stream["codec_type"] != "audio") continue;
            EXPECT_EQ(info->mNumChannels, stream["channels"]);
            // ffprobe writes the sample rate and the duration as strings but channels and bits as
            // numbers, hence the different comparisons.
            EXPECT_EQ(std::to_string(info->mSampleRate), stream["sample_rate"].get<std::string>());
            EXPECT_EQ(info->mBitsPerSample, stream["bits_per_sample"]);
            EXPECT_NEAR(static_cast<double>(info->mDurationInSamples) / info->mSampleRate,
                        std::stod(stream["duration"].get<std::string>()), 0.0001);
        }
    }
}

TEST(AudioSourceInfo, TellsLengthsAndLayout) {
    struct Case {
        const char* name;
        std::vector<SoundTrack> sound;
        ClipOptions options;
        // Both count samples. The length of an edit unit is rounded down, the duration only at its
        // end: at 29.97 six units of 1601.6 make 9609, not 6 * 1601 = 9606.
        int64_t duration, editUnitLength;
        uint32_t channels, bits, type;
        // Where each edit unit starts, in samples; empty if all units have the same whole length,
        // such as 1920 at 25 per second.
        std::vector<uint32_t> cadence{};
    };
    const auto change = [](const char* property, auto value) {
        // Copies the property and the value, because the returned function runs inside WriteOP1a,
        // after this call has ended.
        return [=](Metadata& metadata) { metadata["WaveAudioEssenceDescriptor"].Put(property, value); };
    };
    // An edit unit has 48000 * 1001 / 30000 = 1601.6 samples, and each entry is a multiple of that
    // rounded to the nearest: 3203.2 gives 3203, 4804.8 gives 4805. Five units make 8008, a whole
    // number, so the pattern can repeat from there.
    const std::vector<uint32_t> kNtsc = {0, 1602, 3203, 4805, 6406, 8008};
    // Tracks are joined if they share the sampling rate and the bytes per sample: 2 + 1 channels
    // at 48000 make 3, while the track at 44100 is left out. Samples of 20 and 24 bits both take 3
    // bytes, so they join and count as 24. A track that cannot be read is passed over, even if it
    // comes first. A-law has 8 bits in the file but is told as 16. With no usable track at all,
    // the answer is no channels, an edit unit of 1 and type 15.
    const Case cases[] = {
        {"25", {{}}, {.duration = 250}, 480000, 1920, 1, 16, 3},
        {"29.97", {{.bits = 24}}, {.editRate = {30000, 1001}}, 9609, 1601, 1, 24, 4, kNtsc},
        {"59.94", {{.bits = 32}}, {.editRate = {60000, 1001}}, 4804, 800, 1, 32, 5, {0, 801, 1602, 2402, 3203, 4004}},
        {"119.88", {{}}, {.editRate = {120000, 1001}}, 2402, 400, 1, 16, 3, {0, 400, 801, 1201, 1602, 2002}},
        {"open duration", {{}}, {.duration = -1}, 160160, 1920, 1, 16, 3},
        {"another sampling rate", {{.channels = 2}, {}, {.sampleRate = 44100}}, {}, 11520, 1920, 3, 16, 3},
        {"another size", {{.channels = 2}, {.bits = 24}}, {}, 11520, 1920, 2, 16, 3},
        {"20 bits in 3 bytes", {{.channels = 2, .bits = 20}, {.bits = 24}}, {}, 11520, 1920, 3, 24, 4},
        {"one that nobody reads", {{.bits = 8}, {.channels = 2}}, {}, 11520, 1920, 2, 16, 3},
        {"A-law", {{.bits = 8, .coding = SoundCoding::aLaw}}, {}, 11520, 1920, 1, 16, 3},
        {"no channels", {{}}, {.adjust = change("ChannelCount", 0)}, 0, 1, 0, 0, 15},
        {"damaged channels", {{}, {}}, {.adjust = change("ChannelCount", 0x7FFFFFFF)}, 11520, 1920, 1, 16, 3},
        {"DV",
         {{}},
         {.adjust = change("EssenceContainer", UniversalLabel("06.0e.2b.34.04.01.01.09.0d.01.03.01.02.02.7f.01"))},
         0,
         1,
         0,
         0,
         15},
    };
    const test_support::TemporaryFolder folder;
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        const std::string path = folder / (std::string(row.name) + ".mxf");
        WriteOP1a(path, MakePictures(6), row.sound, row.options);
        // Matters only to the row with an open duration: 100 frames of 1001/30000 s at 48000
        // samples per second give 160160. The other rows show that a length known from the file
        // wins over it.
        const SoundImporter::VideoTiming timing{30000, 1001, 100};
        const auto info = OpenSound(path, 0, timing)->mTrackAudioInfo.Get();
        EXPECT_EQ(info->mDurationInSamples, row.duration);
        EXPECT_EQ(info->mSamplesPerEditUnit, row.editUnitLength);
        EXPECT_EQ(info->mNumChannels, row.channels);
        EXPECT_EQ(info->mBitsPerSample, row.bits);
        EXPECT_EQ(info->mSampleType, row.type);
        EXPECT_EQ(info->mCadence, row.cadence);
    }
}

// Calls GetAudioSourceInfo directly because the result code matters here. A missing sample size
// counts as unsupported sound, whereas a missing rate or container list counts as missing
// metadata; the sample type is 15 in each of these cases.
TEST(AudioSourceInfo, RefusesWhatNobodyReads) {
    constexpr const char* kSound = "WaveAudioEssenceDescriptor";
    const UniversalLabel bigEndianContainer("06.0e.2b.34.04.01.01.07.0d.01.13.01.01.04.01.00");
    const UniversalLabel bigEndianCompression("06.0e.2b.34.04.01.01.07.04.02.02.01.7e.00.00.00");
    // Differs from bigEndianCompression in a single byte, 7f instead of 7e, so a comparison of the
    // first bytes alone would take it for big-endian.
    const UniversalLabel otherCompression("06.0e.2b.34.04.01.01.07.04.02.02.01.7f.00.00.00");
    struct Case {
        const char* name;
        std::function<void(Metadata&)> adjust;
        int32_t result;
        uint32_t type;
    };
    // The compression label decides. Big-endian sound is recognised even in the usual container,
    // and the big-endian container does not help a compression that is unknown.
    const Case cases[] = {
        {"8 bits", [&](Metadata& m) { m[kSound].Put("QuantizationBits", 8); }, host::kUnsupported, 15},
        {"no bits", [&](Metadata& m) { m[kSound].Remove("QuantizationBits"); }, host::kUnsupported, 15},
        {"no rate", [&](Metadata& m) { m[kSound].Remove("SampleRate"); }, host::kNoMetadata, 15},
        {"no containers", [&](Metadata& m) { m["Preface"].Remove("EssenceContainers"); }, host::kNoMetadata, 15},
        {"big-endian",
         [&](Metadata& m) {
             m[kSound].Put("EssenceContainer", bigEndianContainer).Put("SoundEssenceCompression", bigEndianCompression);
         },
         host::kNoError, 8},
        {"big-endian in the usual container",
         [&](Metadata& m) { m[kSound].Put("SoundEssenceCompression", bigEndianCompression); }, host::kNoError, 8},
        {"unknown",
         [&](Metadata& m) {
             m[kSound].Put("EssenceContainer", bigEndianContainer).Put("SoundEssenceCompression", otherCompression);
         },
         host::kUnsupported, 15},
    };
    const test_support::TemporaryFolder folder;
    for (const Case& row : cases) {
        const std::string path = folder / (std::string(row.name) + ".mxf");
        WriteOP1a(path, MakePictures(6), {{}}, {.adjust = row.adjust});
        const auto file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), 0);
        // A new info for each row, so that no sample type is left over from the row before.
        TrackAudioInfo info;
        EXPECT_EQ(SoundImporter().GetAudioSourceInfo(file, nullptr, info, nullptr, {}, nullptr), row.result)
            << row.name;
        EXPECT_EQ(info.mSampleType, row.type) << row.name;
    }
    TrackAudioInfo info;
    // A file that does not exist has a result code of its own, unlike one whose sound cannot be
    // used.
    const auto missing = std::make_shared<MediaFileDescriptor>(u"/missing.mxf", 0);
    EXPECT_EQ(SoundImporter().GetAudioSourceInfo(missing, nullptr, info, nullptr, {}, nullptr), host::kNoSegments);
}

// Adds 2000 tracks, each with a descriptor linked by its TrackID. Searching all descriptors for
// each track would take up to 2000 * 2000 = 4,000,000 comparisons, and the time limit is there to
// catch such growth.
TEST(AudioSourceInfo, ThousandsOfTracksCostLittle) {
    const test_support::TemporaryFolder folder;
    const auto addTracks = [](Metadata& metadata) {
        // These point to sets that Add has returned, so the earlier sets must stay where they are
        // while thousands more are added.
        std::vector<const Set*> tracks, descriptors;
        for (uint32_t id = 100; id < 2100; ++id) {
            const Set& sequence = metadata.Add("Sequence")
                                      .Put("DataDefinition", MSDK::Pro::Metadata::Structural::DataDefinitionULs::audio)
                                      .Put("Duration", id); // no two are alike
            tracks.push_back(&metadata.Add("TimelineTrack").Put("TrackID", id).Put("Sequence", sequence));
            descriptors.push_back(&metadata.Add("GenericSoundEssenceDescriptor")
                                       .Put("LinkedTrackID", id)
                                       .Put("SampleRate", Types::Rational(25, 1))
                                       .Put("AudioSamplingRate", Types::Rational(48000, 1))
                                       .Put("ChannelCount", 1)
                                       .Put("QuantizationBits", 16));
        }
        metadata["SourcePackage"]
            .Put("Tracks", tracks)
            .Put("Descriptor", metadata.Add("MultipleDescriptor").Put("SubDescriptorUIDs", descriptors));
    };
    WriteOP1a(folder / "clip.mxf", MakePictures(2), {{}}, {.adjust = addTracks});
    const auto file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(folder / "clip.mxf"), 0);
    TrackAudioInfo info;
    WideStringPair startTimecode;
    // std::clock counts processor time, so waiting for the disk or for other processes should
    // weigh little against the limit.
    const std::clock_t start = std::clock();
    // Passing startTimecode makes the call look for the timecode too, so that search falls under
    // the same limit.
    EXPECT_EQ(SoundImporter().GetAudioSourceInfo(file, nullptr, info, &startTimecode, {}, nullptr), host::kNoError);
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 3);
    EXPECT_EQ(info.mNumChannels, 1u);
    EXPECT_EQ(startTimecode.mTimecode, u"00:00:00:00");
}

TEST(AudioSourceInfo, ManySmallElementsAreNoRun) {
    const test_support::TemporaryFolder folder;
    // Each edit unit is one sample long.
    WriteOP1a(folder / "clip.mxf", MakePictures(50), {{}}, {.editRate = {48000, 1}});
    const auto file = OpenSound(folder / "clip.mxf");
    // Each sample sits in an element of its own, with a key and a length in between. There is no
    // unbroken run of samples to read directly, and the offset has to stay 0.
    EXPECT_EQ(file->mTrackAudioInfo->mTracks[0].mDirectReadOffset, 0u);
    std::vector<int32_t> expected;
    // Sample i of the written clip has the value i in 16 bits; as a 32-bit sample it moves to the
    // upper half, so sample 7 becomes 7 * 65536 = 458752. Reading 23 samples from 7 on ends with
    // 29 and crosses 23 elements.
    for (int32_t i = 7; i < 30; ++i) expected.push_back(i * 65536);
    EXPECT_EQ(test_support::ReadSound(*file, 7, 23), expected);
}

// Opens one and the same clip with different flags, so the coding told to the host has to follow
// the flags and not the file alone.
TEST(AudioSourceInfo, TheHostLearnsTheCoding) {
    const std::string path = test_support::Clip("imx50.mxf");
    // Adding 0u turns the enumerators into unsigned numbers; the pairs of the list must all have
    // one type for the loop to compile.
    for (const auto& [flags, coding] : {std::pair{0u, 0x50434D20u},
                                        {EssenceDescriptor::kImx + 0u, 0x41455333u},
                                        {EssenceDescriptor::kProxy + 0u, 0x414C4157u}}) {
        // Without this, reports of earlier openings would still be in the list and the count of 1
        // below would not hold.
        host::HostReports::Instance().Clear();
        OpenSound(path, flags);
        const auto reports = host::HostReports::Instance().GetUsage();
        // Stops the test here if there is no report, because the next lines access the first one.
        ASSERT_EQ(reports.size(), 1u);
        EXPECT_EQ(std::get<uint32_t>(reports[0].value), coding);
        EXPECT_EQ(reports[0].path, HSX::FromSystemPath(path));
    }
}

} // namespace
} // namespace AudioSourceInfoTest

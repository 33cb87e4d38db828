/*
 * Reads sound through MediaFileDescriptor and compares it with a reference, sample by sample. A
 * test takes a clip or writes one with noise or counted samples, opens it with OpenSound() and
 * hands it to ExpectSound(), which reads blocks of several sizes and compares them with Cut() of
 * the whole. The reference comes from ffmpeg, or is worked out by the test. Samples are 32-bit
 * values with the channels side by side, and shorter ones fill the upper bits.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "FileModel/OperationalPatterns.h"
#include "HSX/File.h"
#include "importer/support/SoundFiles.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegSound.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <random>
#include <thread>

namespace MediaFileAudioReadsTest {
using namespace Zarquin;
using namespace mxf_testing;
using test_support::OpenSound;
using test_support::ReadSound;
using test_support::SoundImporter;

namespace {

// Start and count are in samples per channel, and both ends are held within the data. With 2
// channels and 10 values, 5 samples from place 3 on are the values 6 to 9, not 6 to 15. This is
// also what ReadSound() has to give at the end of a file.
std::vector<int32_t> Cut(const std::vector<int32_t>& samples, uint32_t channels, size_t start, size_t count) {
    const size_t first = std::min(start * channels, samples.size());
    const size_t last = std::min(first + count * channels, samples.size());
    return {samples.begin() + first, samples.begin() + last};
}

/// From odd places on, and in blocks of every size.
void ExpectSound(MediaFileDescriptor& file, const std::vector<int32_t>& expected, uint32_t channels) {
    ASSERT_EQ(file.mTrackAudioInfo->mNumChannels, channels);
    const size_t frames = expected.size() / channels;
    ASSERT_GT(frames, 0u);
    // The stated duration may be off by one, as edit units need not hold a whole number of
    // samples.
    EXPECT_NEAR(file.mTrackAudioInfo->mDurationInSamples, frames, 1);
    std::minstd_rand random;
    // The last count reads the whole sound at once. Starting at the last sample checks that a
    // block reaching past the end comes back short. The generator has a fixed seed, so a failure
    // can be repeated.
    for (const size_t count : {size_t{1}, size_t{777}, size_t{1920}, size_t{5000}, frames})
        for (const size_t start : {size_t{0}, random() % frames, frames - 1})
            ASSERT_EQ(ReadSound(file, start, count), Cut(expected, channels, start, count))
                << count << " from " << start;
}

// The size is also the seed, so a size gives the same bytes each time. The lowest bits of the
// generator are left out.
Bytes MakeNoise(size_t size) {
    std::minstd_rand random(size);
    Bytes bytes(size);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random() >> 8);
    return bytes;
}

TEST(MediaFileAudioReads, SamplesAreThoseThatFfmpegDecodes) {
    struct Case {
        const char* clip;
        // Goes to OpenSound() as it is; only the IMX clip sets one.
        uint32_t streamFlags = 0;
    };
    for (const auto& [clip, flags] : {Case{"mpeg2-ntsc.mxf"},
                                      {"mpeg2-closed.mxf"},
                                      {"avci100.mxf"},
                                      {"dnxhd.mxf"},
                                      {"prores.mxf"},
                                      {"dv25.mxf"},
                                      {"opatom-audio.mxf"},
                                      {"imx50.mxf", EssenceDescriptor::kImx}}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        const auto sound = test_support::DecodeSoundWithFfmpeg(path);
        ExpectSound(*OpenSound(path, flags), sound.samples, sound.channels);
    }
}

TEST(MediaFileAudioReads, ChannelsOfAllTracksLieSideBySide) {
    struct Case {
        std::vector<uint32_t> tracks;
        uint32_t bits;
        Types::Rational editRate;
    };
    // Covers one track and many, tracks of unequal width, and rates at which edit units hold
    // differing numbers of samples. The channels of the first track come first, then those of the
    // next.
    for (const Case& layout : {Case{{1}, 24, {25, 1}},
                               {{1, 1}, 16, {30000, 1001}},
                               {{2, 1}, 24, {60000, 1001}},
                               {{2, 2}, 24, {24000, 1001}},
                               {{5}, 24, {25, 1}},
                               {{1, 1, 1, 1, 1, 1, 1, 1}, 24, {30000, 1001}},
                               {{8, 3}, 16, {50, 1}},
                               {std::vector<uint32_t>(16, 1), 24, {25, 1}},
                               {{16}, 32, {25, 1}}}) {
        SCOPED_TRACE(layout.tracks.size() * 100 + layout.tracks[0]);
        const test_support::TemporaryFolder folder;
        // 2002 is the most an edit unit holds among these rates: 48000 samples per second at
        // 24000/1001 make 48000 * 1001 / 24000. So the noise lasts for all 12 edit units in every
        // layout.
        constexpr uint32_t kEditUnits = 12, kMostSamples = 2002;
        std::vector<SoundTrack> tracks;
        for (const uint32_t channels : layout.tracks)
            tracks.push_back({.channels = channels,
                              .bits = layout.bits,
                              .samples = MakeNoise(size_t{kEditUnits} * kMostSamples * channels * layout.bits / 8)});
        WriteOP1a(folder / "clip.mxf", std::vector<AccessUnit>(kEditUnits, Bytes(500)), tracks,
                  {.editRate = layout.editRate});
        const auto sound = test_support::DecodeSoundWithFfmpeg(folder / "clip.mxf");
        ExpectSound(*OpenSound(folder / "clip.mxf"), sound.samples, sound.channels);
    }
}

TEST(MediaFileAudioReads, ALawIsDecoded) {
    const test_support::TemporaryFolder folder;
    for (const uint32_t channels : {1, 3}) {
        const std::string path = folder / (std::to_string(channels) + ".mxf");
        // The coding is named in the descriptor by its label, as the bits per sample alone do not
        // tell A-law from plain samples.
        const auto nameCoding = [](Metadata& metadata) {
            metadata["GenericSoundEssenceDescriptor"].Put(
                "SoundEssenceCompression", UniversalLabel("06.0e.2b.34.04.01.01.03.04.02.02.02.03.01.01.00"));
        };
        // At 30000/1001 an edit unit takes 1601.6 samples, so 1602 bytes for each channel are
        // enough for all twelve.
        WriteOP1a(path, std::vector<AccessUnit>(12, Bytes(500)),
                  {{.channels = channels,
                    .bits = 8,
                    .coding = SoundCoding::aLaw,
                    .samples = MakeNoise(12 * 1602 * channels)}},
                  {.editRate = {30000, 1001}, .adjust = nameCoding});
        ExpectSound(*OpenSound(path), test_support::DecodeSoundWithFfmpeg(path).samples, channels);
    }
}

TEST(MediaFileAudioReads, SamplesAreTakenOutOfAES3Words) {
    const test_support::TemporaryFolder folder;
    // 1920 samples are one edit unit at 25 pictures and 48000 samples per second.
    constexpr uint32_t kEditUnits = 7, kFrames = kEditUnits * 1920;
    for (const uint32_t bits : {16, 24})
        for (const std::vector<uint32_t>& tracks : {std::vector<uint32_t>{8}, {2}, {4, 3}}) {
            SCOPED_TRACE(tracks[0] * 100 + bits);
            std::vector<SoundTrack> sound;
            for (const uint32_t channels : tracks)
                sound.push_back({.channels = channels,
                                 .bits = bits,
                                 .coding = SoundCoding::aes3,
                                 .samples = MakeNoise(size_t{kFrames} * channels * bits / 8)});
            // Worked out here from the noise that went into the file: for each sample time, all
            // channels of the first track and then those of the second.
            std::vector<int32_t> expected;
            for (size_t frame = 0; frame < kFrames; ++frame)
                for (const SoundTrack& track : sound)
                    for (size_t i = frame * track.channels; i < (frame + 1) * track.channels; ++i) {
                        // The bytes go to the upper end of a little-endian 32-bit value. With 24
                        // bits they start at byte 1 and the lowest byte stays 0; with 16 bits they
                        // start at byte 2.
                        int32_t& sample = expected.emplace_back(0);
                        std::memcpy(reinterpret_cast<uint8_t*>(&sample) + 4 - bits / 8, &track.samples[i * bits / 8],
                                    bits / 8);
                    }
            WriteOP1a(folder / "clip.mxf", std::vector<AccessUnit>(kEditUnits, Bytes(500)), sound);
            const auto file = OpenSound(folder / "clip.mxf", EssenceDescriptor::kImx);
            ExpectSound(*file, expected, file->mTrackAudioInfo->mNumChannels);
        }
}

// Opened with the same flag as the AES3 clips, but the samples are plain. The flag alone must not
// lead to their being unpacked from AES3 words.
TEST(MediaFileAudioReads, PicturesOfD10MayHavePlainSamplesBesideThem) {
    const test_support::TemporaryFolder folder;
    WriteOP1a(folder / "clip.mxf", std::vector<AccessUnit>(4, Bytes(500)), {{.bits = 24}, {.bits = 24}},
              {.pictureContainer = container::kD10});
    const auto sound = test_support::DecodeSoundWithFfmpeg(folder / "clip.mxf");
    ExpectSound(*OpenSound(folder / "clip.mxf", EssenceDescriptor::kImx), sound.samples, sound.channels);
}

/// What the test writer counts, in one channel of 16 bits.
std::vector<int32_t> Count(uint32_t first, uint32_t count) {
    std::vector<int32_t> samples;
    // The shift keeps the lower 16 bits only, so the count starts again at 0 after 65535, just as
    // 16-bit samples do.
    for (uint32_t i = first; i < first + count; ++i) samples.push_back(static_cast<int32_t>(i << 16));
    return samples;
}

// When an edit unit comes to a fraction of samples, the elements differ in length, and the reader
// must find where each one begins. The cases differ in the rates, in the way the fraction is
// rounded, in the pattern, and in whether the sound tracks count in pictures or in samples.
TEST(MediaFileAudioReads, EditUnitsMayHoldNoWholeNumberOfSamples) {
    constexpr double kNearest = 0.5, kDown = 0, kUp = 0.99999, kCutOut = 0.3;
    const struct {
        uint32_t sampleRate;
        Types::Rational editRate;
        double carry = kNearest;
        bool isOp1b = false, isCountedInSamples = false;
    } cases[] = {{44100, {24, 1}},
                 {44100, {24, 1}, kDown},
                 {44100, {24, 1}, kNearest, true},
                 {44100, {24000, 1001}},
                 {32000, {30000, 1001}, kUp},
                 {88200, {30000, 1001}, kUp},
                 {11025, {60000, 1001}},
                 {48000, {30000, 1001}, kCutOut},
                 {48000, {30000, 1000}},
                 {48000, {30000, 1001}, kNearest, false, true},
                 {48000, {30000, 1001}, kNearest, true, true}};
    const test_support::TemporaryFolder folder;
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.sampleRate << " at " << test.editRate.numerator() << ", "
                                        << test.carry);
        constexpr uint32_t kEditUnits = 120;
        const std::vector<AccessUnit> pictures(kEditUnits, Bytes(10));
        const std::vector<SoundTrack> sound{{.sampleRate = test.sampleRate, .carry = test.carry}};
        const double samples = double(test.sampleRate) * test.editRate.denominator() / test.editRate.numerator();
        // The same carry as the writer gets, so both agree on the total. For 44100 at 24000/1001
        // an edit unit has 1839.3375 samples; 120 of them make 220720.5, and with a carry of 0.5
        // the file holds 220721.
        const auto stored = static_cast<uint32_t>(kEditUnits * samples + test.carry);
        ClipOptions options{.editRate = test.editRate};
        // Rate and duration are changed together, since a duration is counted in units of the edit
        // rate: 192192 samples instead of 120 pictures for 48000 at 30000/1001.
        if (test.isCountedInSamples)
            options.adjust = [&](Metadata& metadata) {
                // That of the sound and that which plays it come last.
                for (const uint32_t track : {test.isOp1b ? 5 : 4, test.isOp1b ? 6 : 5}) {
                    metadata.Get("TimelineTrack", track).Put("EditRate", Types::Rational(test.sampleRate, 1));
                    metadata.Get("Sequence", track).Put("Duration", stored);
                }
            };
        (test.isOp1b ? WriteOP1b(folder / "clip.mxf", pictures, sound, options)
                     : WriteOP1a(folder / "clip.mxf", pictures, sound, options));
        // The picture's rate and duration are passed in, as the sound tracks may state a rate of
        // their own.
        const auto file =
            OpenSound(folder / "clip.mxf", 0,
                      {static_cast<uint32_t>(test.editRate.numerator()),
                       static_cast<uint32_t>(test.editRate.denominator()), kEditUnits, test.isOp1b ? kOp1b : kOp1a});
        EXPECT_GT(file->mTrackAudioInfo->mSamplesPerEditUnit, 1) << "all elements before a sample are walked through";
        ExpectSound(*file, Count(0, stored), 1);
    }
}

// The sound of the first track begins at edit unit 4, that of the second at 1. With 1601.6 samples
// in each unit these are samples 6406 and 1602, to the nearest one. The clip is 9 - 4 = 5 units
// long, which makes 8008 samples.
TEST(MediaFileAudioReads, EachTrackBeginsAtItsOwnOrigin) {
    const test_support::TemporaryFolder folder;
    // The tracks of the material package, which says how long the clip is, have the odd numbers from 3 on.
    const auto shiftSecondSound = [](Metadata& metadata) { metadata.Get("TimelineTrack", 6).Put("Origin", 1); };
    WriteOP1a(folder / "clip.mxf", std::vector<AccessUnit>(9, Bytes(500)), {{}, {}},
              {.editRate = {30000, 1001}, .origin = 4, .adjust = shiftSecondSound});
    std::vector<int32_t> expected;
    // Two channels side by side, each counting from its own beginning.
    for (uint32_t i = 0; i < 8008; ++i) expected.insert(expected.end(), {Count(6406 + i, 1)[0], Count(1602 + i, 1)[0]});
    const auto file = OpenSound(folder / "clip.mxf");
    EXPECT_EQ(file->mTrackAudioInfo->mDurationInSamples, 8008);
    EXPECT_EQ(ReadSound(*file, 0, 8008), expected);
}

TEST(MediaFileAudioReads, OneElementForTheClipMayBeCountedInPictures) {
    const test_support::TemporaryFolder folder;
    const auto countInPictures = [](Metadata& metadata) {
        for (uint32_t track = 0; track < 4; ++track)
            metadata.Get("TimelineTrack", track).Put("EditRate", Types::Rational(30000, 1001));
    };
    // The whole sound is one element, though the tracks count in pictures. Of 29 pictures the
    // origin takes 4, and the 25 left make 40040 samples.
    WriteOPAtom(folder / "clip.mxf", SoundTrack{}, {.origin = 4, .duration = 29, .adjust = countInPictures});
    const auto file = OpenSound(folder / "clip.mxf");
    EXPECT_EQ(file->mTrackAudioInfo->mDurationInSamples, 25 * 8008 / 5);
    // Origin 4 is sample 6406. A start of 3204 leads to sample 9610, where picture 6 begins, and
    // 4000 lies within a picture.
    for (const uint32_t start : {0, 3204, 4000}) EXPECT_EQ(ReadSound(*file, start, 2000), Count(6406 + start, 2000));
}

TEST(MediaFileAudioReads, SoundWithoutADurationIsAsLongAsTheFileHoldsIt) {
    const test_support::TemporaryFolder folder;
    WriteOP1a(folder / "frames.mxf", std::vector<AccessUnit>(7, Bytes()), {{}},
              {.pictureDescriptor = "", .editRate = {30000, 1001}, .duration = -1});
    ExpectSound(*OpenSound(folder / "frames.mxf"), Count(0, 11211), 1);
    WriteOPAtom(folder / "clip.mxf", SoundTrack{}, {.duration = -1});
    ExpectSound(*OpenSound(folder / "clip.mxf"), Count(0, 48000), 1);
}

TEST(MediaFileAudioReads, SoundFilesAreReadInOneRun) {
    const test_support::TemporaryFolder folder;
    for (const uint32_t channels : {1, 2, 5}) {
        const std::string path = folder / (std::to_string(channels) + ".mxf");
        // Three bytes for each sample of each channel, so 100'000 samples per channel whatever
        // their number.
        WriteOPAtom(path, SoundTrack{.channels = channels, .bits = 24, .samples = MakeNoise(3 * channels * 100'000)});
        const auto file = OpenSound(path);
        // A set offset and the full count mean that the samples can be read straight from one
        // place, without looking for elements.
        EXPECT_NE(file->mTrackAudioInfo->mTracks[0].mDirectReadOffset, 0u);
        EXPECT_EQ(file->mTrackAudioInfo->mTracks[0].mDirectReadSamples, 100'000);
        ExpectSound(*file, test_support::DecodeSoundWithFfmpeg(path).samples, channels);
    }
}

// In OP1b the tracks lie in partitions of their own, so one block of sound has to be gathered from
// several places. Each track has 10 edit units of 1920 samples, at 2 channels of 2 bytes.
TEST(MediaFileAudioReads, PartitionsOfEachTrackAreWoven) {
    const test_support::TemporaryFolder folder;
    WriteOP1b(
        folder / "clip.mxf", std::vector<AccessUnit>(10, Bytes(500)),
        {{.channels = 2, .samples = MakeNoise(10 * 1920 * 4)}, {.channels = 2, .samples = MakeNoise(10 * 1920 * 4)}});
    const auto file = OpenSound(folder / "clip.mxf", 0, {.mOPKind = kOp1b});
    EXPECT_EQ(file->mTrackAudioInfo->mOp1bSamplesPerEditUnit, 1920u);
    const auto sound = test_support::DecodeSoundWithFfmpeg(folder / "clip.mxf");
    ExpectSound(*file, sound.samples, sound.channels);
}

// The settings choose other ways to read the same file, with threads among them, and none may
// change a sample.
TEST(MediaFileAudioReadsThreads, OtherWaysGiveTheSameSamples) {
    const test_support::TemporaryFolder folder;
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    for (const uint32_t channels : {1, 2}) {
        std::vector<SoundTrack> tracks;
        // The number of the track is added to the size and thereby to the seed, so tracks hold
        // different noise and a mix-up would show.
        for (uint32_t i = 0; i < 4; ++i)
            tracks.push_back({.channels = channels, .bits = 24, .samples = MakeNoise(channels * 3 * 25 * 1920 + i)});
        WriteOP1a(folder / "clip.mxf", std::vector<AccessUnit>(25, Bytes(5000)), tracks,
                  {.firstSoundElement = channels - 1, .index = IndexPlace::header});
        const auto sound = test_support::DecodeSoundWithFfmpeg(folder / "clip.mxf");
        for (const std::vector<const char*>& keys :
             {std::vector{"Zarquin.AudioExperiment"},
              {"Zarquin.AudioExperiment", "Zarquin.AudioExperiment.EnableThreadedInterleave"},
              {"Zarquin.EnableAsyncAudioReader"}}) {
            SCOPED_TRACE(testing::Message() << keys.back() << ", channels: " << channels);
            // Set before the file is opened and kept until all reads are done. A failed assertion
            // in ExpectSound() leaves only that function, so the settings are removed in any case.
            for (const char* key : keys) settings.SetEntry(key, "true");
            ExpectSound(*OpenSound(folder / "clip.mxf"), sound.samples, sound.channels);
            for (const char* key : keys) settings.RemoveEntry(key);
        }
    }
}

TEST(MediaFileAudioReadsThreads, PicturesAreReadMeanwhile) {
    const std::string path = test_support::Clip("dnxhd.mxf");
    const auto sound = test_support::DecodeSoundWithFfmpeg(path);
    const auto packets = test_support::ReadFfmpegStream(path, SIZE_MAX).packets;
    const auto file = OpenSound(path);
    // Declared last, so the threads are joined before the file and the references they use are
    // destroyed.
    std::vector<std::jthread> threads;
    // Both threads read blocks of 1000 samples, shifted by 500 against each other, so they work on
    // overlapping parts of the same descriptor.
    for (uint32_t first : {0, 500})
        threads.emplace_back([&, first] {
            for (uint32_t start = first; start < 48000; start += 1000)
                ASSERT_EQ(ReadSound(*file, start, 1000), Cut(sound.samples, 2, start, 1000));
        });
    // Every picture is compared with ffmpeg's packet while the sound is being read, so a reading
    // position shared between the two would show up as wrong bytes.
    threads.emplace_back([&] {
        for (size_t frame = 0; frame < packets.size(); ++frame) {
            uint64_t size = 0, offset = 0;
            ASSERT_EQ(file->GetFrameInfo(frame, size, offset), 0);
            Bytes bytes(size);
            ASSERT_EQ(file->RawMediaRead(bytes.data(), size, offset), 0);
            ASSERT_EQ(bytes, packets[frame]);
        }
    });
}

TEST(MediaFileAudioReads, ADamagedTrackIsSilent) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    WriteOP1a(path, std::vector<AccessUnit>(3, Bytes(500)),
              {{.samples = MakeNoise(3 * 1602 * 2)}, {.samples = MakeNoise(3 * 1602 * 2)}},
              {.editRate = {30000, 1001}});
    auto expected = test_support::DecodeSoundWithFfmpeg(path).samples;
    // The reference was decoded before the damage. Each track has one channel, so the even places
    // belong to the first track, which must come out as zeros while the second stays as it was.
    for (size_t i = 0; i < expected.size(); i += 2) expected[i] = 0;

    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    // The second half of the element key of the first sound track. The length is given because the
    // key ends with a zero byte.
    const std::string_view key("\x0d\x01\x03\x01\x16\x02\x01\x00", 8);
    size_t elements = 0;
    // Only the last byte of each key changes, so the elements keep their places and lengths but no
    // longer belong to a known track.
    for (size_t i = bytes.find(key); i != std::string::npos; i = bytes.find(key, i + 1), ++elements)
        file.seekp(i + key.size() - 1).put(0x55);
    // Writes the changes out before the reader opens the file.
    file.close();
    // One element for each of the 3 edit units; otherwise the noise itself had matched the key, or
    // nothing was damaged.
    ASSERT_EQ(elements, 3u);

    // Samples 100 to 4099 reach into all three edit units, which begin at about 0, 1602 and 3203.
    EXPECT_EQ(ReadSound(*OpenSound(path), 100, 4000), Cut(expected, 2, 100, 4000));
}

} // namespace
} // namespace MediaFileAudioReadsTest

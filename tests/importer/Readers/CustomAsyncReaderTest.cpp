/*
 * Tests the two readers that fetch pictures and sound through an HSX::AsyncFileReader, next to the
 * CustomReader that Open gives them. Much of what is expected comes from ffmpeg: PacketsOf gives
 * its packets, Join strings them together, and Part cuts out the range that one Fetch call should
 * have given. Clips written on the spot cover a larger first picture and several tracks of one
 * channel. The last tests take a file that opens late, a clip that must be refused, and one
 * asynchronous file shared by several threads.
 */
#include "Readers/CustomAsyncReader.h"

#include "HSX/AsyncFileReader.h"
#include "HSX/File.h"
#include "ReaderTests.h"
#include "mxf/Exceptions.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <thread>

namespace CustomAsyncReaderTest {
using namespace Zarquin;
using namespace reader_tests;

namespace {

std::shared_ptr<HSX::AsyncFileReader> OpenAsync(const std::string& path) {
    auto file = std::make_shared<HSX::AsyncFileReader>();
    EXPECT_EQ(file->Open(HSX::FromSystemPath(path)), 0);
    return file;
}

/// What one call gives, without the room that it did not fill.
Bytes Fetch(CustomAsyncAudioReader& reader, uint64_t editUnit, uint64_t offset, uint32_t count, uint32_t blockSize,
            uint32_t frameSize, int32_t expected = 0) {
    Bytes bytes(size_t{count} * frameSize);
    // Starts at 99 so that a call that leaves the count alone is noticed. A failing call has to
    // set it to 0, or the result would not be empty as AFailureDoesNotLast expects.
    uint32_t read = 99;
    reader.seek(editUnit);
    EXPECT_EQ(reader.FetchAudio(count, blockSize, offset, bytes.data(), read), expected);
    bytes.resize(read * frameSize);
    return bytes;
}

Bytes Join(const std::vector<Bytes>& packets) {
    Bytes all;
    for (const Bytes& packet : packets) all.insert(all.end(), packet.begin(), packet.end());
    return all;
}

// Stops at the end of the bytes, as a short read does. Of 10 bytes, first 8 and count 5 give 2
// bytes, and first 12 gives none: it is pulled back to 10, because the subtraction would otherwise
// wrap around.
Bytes Part(const Bytes& bytes, size_t first, size_t count) {
    first = std::min(first, bytes.size());
    return {bytes.begin() + first, bytes.begin() + first + std::min(count, bytes.size() - first)};
}

} // namespace

TEST(CustomAsyncReader, PicturesAndSoundAreWhatFfmpegReads) {
    for (const char* clip : {"avci100.mxf", "dnxhd.mxf", "dnxhr-hq.mxf"}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        CustomAsyncVideoReader video(Open(path), OpenAsync(path));
        ExpectEditUnits(video, PacketsOf(path, 0));

        const std::vector<Bytes> packets = PacketsOf(path, 1);
        const Bytes samples = Join(packets);
        // Takes the sound of each clip to be 48000 sample frames long, so a clip of another length
        // needs another way to find the frame size.
        const uint32_t frameSize = samples.size() / 48000;
        const uint32_t editUnit = packets[0].size() / frameSize;
        CustomAsyncAudioReader audio(Open(path), OpenAsync(path));
        struct Case {
            uint64_t editUnit, offset;
            uint32_t count;
        };
        // The fourth case starts on the last sample frame of unit 3 and ends with the last one of
        // unit 4. The case with offset 48000 starts right behind the sound and must give nothing,
        // and the last one asks for no sample frames at all.
        const Case cases[] = {{0, 0, 1},       {0, 0, 48000},  {3, 7, 5000},     {3, editUnit - 1, editUnit + 1},
                              {2, 9999, 1234}, {20, 0, 65536}, {0, 48000, 1000}, {5, 0, 0}};
        for (const auto& [first, offset, count] : cases)
            EXPECT_TRUE(Fetch(audio, first, offset, count, frameSize, frameSize) ==
                        Part(samples, (first * editUnit + offset) * frameSize, size_t{count} * frameSize))
                << first << " " << offset << " " << count;
    }
}

TEST(CustomAsyncReader, ParameterSetsStandBeforeTheFirstPictureOnly) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    // Only the first picture differs in size, by 512 bytes. It must come whole, and the two behind
    // it must still be found.
    const std::vector<Bytes> pictures = {Bytes(5512, 1), Bytes(5000, 2), Bytes(5000, 3)};
    mxf_testing::WriteOP1a(path, {pictures.begin(), pictures.end()}, {{.channels = 1}},
                           {.systemItem = true, .index = mxf_testing::IndexPlace::header});
    CustomAsyncVideoReader video(Open(path), OpenAsync(path));
    ExpectEditUnits(video, pictures);
    CustomAsyncAudioReader audio(Open(path), OpenAsync(path));
    // One call for three edit units of 1920 sample frames, so the reader has to join the sound of
    // separate packets.
    EXPECT_TRUE(Fetch(audio, 0, 0, 3 * 1920, 2, 2) == Join(PacketsOf(path, 1)));
}

TEST(CustomAsyncReader, ChannelsOfSeveralTracksInterleave) {
    // Edit units of 1602 and 1601 sample frames have one size, because fill aligns them.
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    std::vector<mxf_testing::SoundTrack> tracks(3, {.channels = 1, .bits = 24});
    // Each sample tells where it belongs: the two low bytes hold its number, which stays below
    // 65536, and the high byte holds the track. 16016 sample frames are ten edit units of 1601.6
    // on average.
    for (uint8_t track = 0; track < 3; ++track)
        for (uint32_t i = 0; i < 16016; ++i)
            tracks[track].samples.insert(tracks[track].samples.end(), {uint8_t(i), uint8_t(i >> 8), track});
    mxf_testing::ClipOptions options{
        .editRate = {30000, 1001}, .file = {.kagSize = 512}, .index = mxf_testing::IndexPlace::header};
    mxf_testing::WriteOP1a(path, {10, mxf_testing::AccessUnit(Bytes(5000))}, tracks, options);
    // Units 0 to 2 hold 1602, 1601 and 1602 sample frames, so unit 3 starts at 4805. A frame has
    // one block of 3 bytes for each of the three tracks.
    constexpr uint32_t kBlock = 3, kFrame = 9, kFirstFrameOfUnit3 = 4805;

    CustomAsyncAudioReader audio(Open(path), OpenAsync(path));
    const Bytes samples = Fetch(audio, 3, 5, 9000, kBlock, kFrame);
    ASSERT_EQ(samples.size(), 9000u * kFrame);
    for (uint32_t i = 0; i < 9000; ++i)
        for (uint32_t track = 0; track < 3; ++track) {
            // The first sample frame read is 4805 + 5 = 4810. For track 1 its bytes are ca 12 01,
            // which is 4810 | 1 << 16 = 70346.
            const uint8_t* const sample = &samples[i * kFrame + track * kBlock];
            ASSERT_EQ(sample[0] | sample[1] << 8 | sample[2] << 16, int((kFirstFrameOfUnit3 + 5 + i) | track << 16));
        }
}

TEST(CustomAsyncReader, AFailureDoesNotLast) {
    const std::string path = test_support::Clip("dnxhd.mxf");
    const auto file = std::make_shared<HSX::AsyncFileReader>();
    // Both readers are made while the shared file is not open yet. Making them must work, and only
    // reading may fail.
    CustomAsyncVideoReader video(Open(path), file);
    CustomAsyncAudioReader audio(Open(path), file);
    EXPECT_TRUE(Next(video).empty());
    EXPECT_TRUE(Fetch(audio, 0, 0, 100, 4, 4, -1).empty());

    // The same file object is opened now, and the same readers must go on with it, so neither may
    // remember the earlier failure.
    EXPECT_EQ(file->Open(HSX::FromSystemPath(path)), 0);
    EXPECT_FALSE(Next(video).empty());
    EXPECT_EQ(Fetch(audio, 0, 0, 100, 4, 4).size(), 400u);
}

TEST(CustomAsyncReader, NeedsAConstantSizeInTheHeaderPartition) {
    const std::string path = test_support::Clip("h264-long.mxf");
    // The constructor itself has to throw, so that no reader exists for a clip whose edit units
    // differ in size.
    EXPECT_THROW(CustomAsyncVideoReader(Open(path), OpenAsync(path)), MSDK::Pro::Exceptions::InvalidIndexSegment);
}

TEST(CustomAsyncReaderThreads, ReadersShareOneFile) {
    const std::string path = test_support::Clip("dnxhr-hq.mxf");
    const std::vector<Bytes> pictures = PacketsOf(path, 0);
    const Bytes samples = Join(PacketsOf(path, 1));
    const auto file = OpenAsync(path);
    // Stands behind everything that the threads use by reference. It is destroyed first, and each
    // std::jthread joins then, so the pictures, the samples and the file outlive the threads.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&] {
            // Each thread opens a CustomReader of its own; only the asynchronous file is shared.
            CustomAsyncVideoReader video(Open(path), file);
            ExpectEditUnits(video, pictures);
        });
        threads.emplace_back([&] {
            CustomAsyncAudioReader audio(Open(path), file);
            for (int round = 0; round < 10; ++round) EXPECT_TRUE(Fetch(audio, 0, 0, 48000, 4, 4) == samples);
        });
    }
}
} // namespace CustomAsyncReaderTest

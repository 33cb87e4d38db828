/*
 * Reads sound through the importer and compares it sample by sample with what FFmpeg decodes or
 * with what the test has written itself. OpenClip opens and describes a clip, and ReadAudio asks
 * for samples by channel and interleaves them for comparison. WriteClipOfSeveralFiles makes a clip
 * whose channels lie in files of their own, which the tests then shorten, move away, delete or
 * leave unfinished. The rule behind most checks is that lost sound becomes silence in its own
 * channel, while the others and later reads stay right.
 */
#include "Audio/AudioHandler.h"
#include "Clips/ParentMediaContainer.h"
#include "HSX/File.h"
#include "importer/support/Footage.h"
#include "importer/support/HostedClip.h"
#include "importer/support/SoundFiles.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/DebugEntry.h"
#include "support/FailingReads.h"
#include "support/FfmpegSound.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <fstream>
#include <list>
#include <random>
#include <sys/resource.h>
#include <unistd.h>

namespace ReadAudioTest {
using namespace Zarquin;
using namespace mxf_testing;
using test_support::HostedImporter;
using test_support::SoundImporter;

namespace {

struct OpenClip : test_support::HostedClip {
    // The flag has to be in the record before the description, which is why it is set between the
    // two calls.
    OpenClip(const HostedImporter& host, const std::string& file) : HostedClip(host, file) {
        EXPECT_EQ(Open(), host::kNoError);
        information->dropGrowingStatus = 1; // a file without its end is not waited for
        EXPECT_EQ(DescribeAgain(), host::kNoError);
    }
};

/// Interleaved.
std::vector<float> ReadAudio(const OpenClip& clip, int64_t start, uint32_t count) {
    const uint32_t channels = clip.information->audioChannels;
    // The 7 is no possible sample, so a place the importer leaves unwritten shows up and is not
    // mistaken for silence.
    std::vector<std::vector<float>> arrays(channels, std::vector<float>(count, 7.f));
    std::vector<float*> pointers;
    for (auto& array : arrays) pointers.push_back(array.data());
    // One array for each channel, count samples long. A start of -1 asks for what follows the last
    // read.
    host::AudioRequestRecord request{start, count, pointers.data(), nullptr};
    EXPECT_EQ(clip.Ask(25, request), host::kNoError);
    std::vector<float> samples;
    for (uint32_t i = 0; i < count; ++i)
        for (const auto& array : arrays) samples.push_back(array[i]);
    return samples;
}

TEST(ReadAudio, TheHostGetsTheSamplesOfTheFile) {
    const HostedImporter importer;
    for (const char* name : {"mpeg2-ntsc.mxf", "prores.mxf", "dnxhd.mxf", "imx50.mxf", "opatom-audio.mxf"}) {
        SCOPED_TRACE(name);
        const auto sound = test_support::DecodeSoundWithFfmpeg(test_support::Clip(name));
        const OpenClip clip(importer, test_support::Clip(name));
        ASSERT_EQ(clip.information->audioChannels, sound.channels);
        const size_t frames = sound.samples.size() / sound.channels;
        EXPECT_NEAR(clip.information->audioDuration, frames, 1);

        // Not seeded, so each run tries the same places.
        std::minstd_rand random;
        for (const uint32_t count : {1u, 801u, 30'000u, 70'000u}) {
            const size_t start = random() % frames;
            std::vector<float> expected;
            // FFmpeg's samples are 32-bit integers here, and 2^-31 scales them to -1..1. Reads
            // that reach beyond the end expect zeros there.
            for (size_t i = start * sound.channels; i < (start + count) * sound.channels; ++i)
                expected.push_back(i < sound.samples.size() ? static_cast<float>(sound.samples[i]) * 0x1p-31f : 0.f);
            ASSERT_EQ(ReadAudio(clip, static_cast<int64_t>(start), count), expected) << count << " from " << start;
        }
    }
}

constexpr int kSoundFiles = 4;
constexpr uint32_t kSamplesOfFile = 48000;

std::string SoundFile(const test_support::TemporaryFolder& folder, int i) {
    return folder / ("sound" + std::to_string(i) + ".mxf");
}

/// A file of pictures, "pictures.mxf", and those of its sound. Sample n of file i is 1000 * i + n. The first one may
/// lack some at its end.
void WriteClipOfSeveralFiles(const test_support::TemporaryFolder& folder, uint32_t lacking = 0) {
    std::vector<std::string> soundFiles;
    for (int i = 0; i < kSoundFiles; ++i) {
        SoundTrack track{.samples = Bytes(2 * kSamplesOfFile)};
        for (uint32_t n = 0; n < kSamplesOfFile; ++n) {
            // The cast wraps: sample 40000 of file 0 is stored as 40000 - 65536 = -25536. Expected
            // values are made with the same cast.
            const auto sample = static_cast<int16_t>(1000 * i + n);
            std::memcpy(&track.samples[2 * n], &sample, 2);
        }
        // With lacking = 2 the first file ends after 47998 samples; the other three keep all
        // 48000.
        if (i == 0) track.samples.resize(2 * (kSamplesOfFile - lacking));
        soundFiles.push_back(SoundFile(folder, i));
        WriteOPAtom(soundFiles.back(), track);
    }
    std::vector<AccessUnit> units;
    for (Bytes& packet : test_support::ReadFfmpegStream(test_support::Clip("opatom-video.mxf"), SIZE_MAX).packets)
        units.emplace_back(std::move(packet));
    // Written last, since its metadata takes over the tracks of the sound files, which must all be
    // listed by then.
    WriteOPAtom(folder / "pictures.mxf", units,
                {.pictureCoding = coding::kDNxHD,
                 .pictureContainer = container::kVC3Frames,
                 .adjust = [&](Metadata& metadata) { test_support::TakeTracksOf(soundFiles, metadata); }});
}

void ExpectSoundOfSeveralFiles(const OpenClip& clip, int start, int count) {
    ASSERT_EQ(clip.information->audioChannels, uint32_t{kSoundFiles});
    EXPECT_EQ(clip.information->audioDuration, kSamplesOfFile);
    std::vector<float> expected;
    for (int i = start; i < start + count; ++i)
        for (int file = 0; file < kSoundFiles; ++file)
            expected.push_back(static_cast<int16_t>(1000 * file + i) / 32768.f);
    EXPECT_EQ(ReadAudio(clip, start, count), expected);
}

TEST(ReadAudio, SoundFilesOfAClipAreItsChannels) {
    const HostedImporter importer;
    const test_support::TemporaryFolder folder;
    WriteClipOfSeveralFiles(folder);
    // Samples 12345 to 32344 stay below 32767 in file 0 but wrap in the others, so negative values
    // are compared as well.
    ExpectSoundOfSeveralFiles(OpenClip(importer, folder / "pictures.mxf"), 12345, 20000);
}

TEST(ReadAudio, AShorterSoundFileEndsInSilence) {
    const HostedImporter importer;
    const test_support::TemporaryFolder folder;
    WriteClipOfSeveralFiles(folder, 2);
    const OpenClip clip(importer, folder / "pictures.mxf");
    // The missing samples do not shorten the clip.
    EXPECT_EQ(clip.information->audioDuration, kSamplesOfFile);
    const std::vector<float> end = ReadAudio(clip, kSamplesOfFile - 4, 4);
    ASSERT_EQ(end.size(), 4u * kSoundFiles);
    for (uint32_t i = 0; i < 4; ++i) {
        const auto sample = static_cast<int16_t>(kSamplesOfFile - 4 + i);
        // The read begins at 47996, so its first two samples are in the short file and the last
        // two, 47998 and 47999, are not.
        EXPECT_EQ(end[i * kSoundFiles], i < 2 ? sample / 32768.f : 0.f);
        EXPECT_EQ(end[i * kSoundFiles + 1], static_cast<int16_t>(sample + 1000) / 32768.f);
    }
}

TEST(ReadAudio, OthersPlayOnWhereASoundFileWasCutOff) {
    const HostedImporter importer;
    const test_support::TemporaryFolder folder;
    WriteClipOfSeveralFiles(folder);
    // Takes away the second half, and with it the samples near the end that are read below.
    std::filesystem::resize_file(SoundFile(folder, 0), std::filesystem::file_size(SoundFile(folder, 0)) / 2);
    const OpenClip clip(importer, folder / "pictures.mxf");
    const std::vector<float> end = ReadAudio(clip, kSamplesOfFile - 4, 4);
    ASSERT_EQ(end.size(), 4u * kSoundFiles);
    // Samples are interleaved by file: end[0] is the file that was cut, end[1] its untouched
    // neighbour at the same time.
    EXPECT_EQ(end[0], 0);
    EXPECT_EQ(end[1], static_cast<int16_t>(kSamplesOfFile - 4 + 1000) / 32768.f);
}

/// While it lives the process can open so many files and no more.
class FreeHandles {
public:
    // A new handle gets the lowest free number, so the last one taken marks the limit. If 0 to 9
    // are in use and count is 2, then 10 and 11 are taken and the limit becomes 12. Closing them
    // leaves just these two free. The count must be at least 1, and the hard limit stays, or the
    // old one could not be restored.
    explicit FreeHandles(int count) {
        getrlimit(RLIMIT_NOFILE, &mBefore);
        std::vector<int> taken;
        for (int i = 0; i < count; ++i) taken.push_back(dup(STDOUT_FILENO));
        const rlimit limit{static_cast<rlim_t>(taken.back()) + 1, mBefore.rlim_max};
        for (const int handle : taken) close(handle);
        setrlimit(RLIMIT_NOFILE, &limit);
    }
    ~FreeHandles() { setrlimit(RLIMIT_NOFILE, &mBefore); }

private:
    rlimit mBefore;
};

TEST(ReadAudio, OthersPlayOnWhereASoundFileIsGone) {
    const HostedImporter importer;
    const test_support::TemporaryFolder folder;
    WriteClipOfSeveralFiles(folder);
    OpenClip clip(importer, folder / "pictures.mxf");
    // Closes the sound files. On an open handle a renamed file would still be readable, and its
    // absence would go unnoticed.
    EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
    const auto expect = [&](std::array<float, kSoundFiles> samples) {
        for (float& sample : samples) sample /= 32768;
        EXPECT_EQ(ReadAudio(clip, 100, 1), std::vector(samples.begin(), samples.end()));
    };
    std::filesystem::rename(SoundFile(folder, 1), folder / "away");
    // Sample 100 of file i is 1000 * i + 100; the file that is gone gives 0 in its place.
    expect({100, 0, 2100, 3100});
    EXPECT_EQ(clip.Open(), host::kNoError);
    expect({100, 0, 2100, 3100});
    std::filesystem::rename(folder / "away", SoundFile(folder, 1));
    // The file is found again by the next read, with no Open in between.
    expect({100, 1100, 2100, 3100});

    EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
    {
        // Two handles are too few for four sound files. A file that is there but cannot be opened
        // must make the read fail, unlike one that is gone, since silence would hide a passing
        // trouble. The scope ends before the next read, which has to succeed again.
        const FreeHandles two(2);
        EXPECT_THROW(clip.ReadSound(0, 1), std::runtime_error) << "the other files are there";
    }
    expect({100, 1100, 2100, 3100});

    EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
    for (int i = 0; i < kSoundFiles; ++i) std::filesystem::remove(SoundFile(folder, i));
    EXPECT_EQ(clip.Open(), host::kNoError) << "for its pictures";
    // With one file missing the rest plays on, but with none left the read is an error and not
    // silence.
    EXPECT_THROW(clip.ReadSound(0, 1), std::runtime_error);
}

TEST(ReadAudio, SoundFilesMayStillBeWritten) {
    const HostedImporter importer;
    const test_support::TemporaryFolder folder;
    WriteClipOfSeveralFiles(folder);
    constexpr int kWritten = 30000;
    std::vector<std::string> finished;
    for (int i = 0; i < kSoundFiles; ++i) {
        std::ifstream file(SoundFile(folder, i), std::ios::binary);
        finished.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
        // Until the end is known, every duration is -1, and some writers leave the length of the element at 0.
        std::string bytes = finished.back().substr(0, finished.back().size() - 2 * (kSamplesOfFile - kWritten));
        // The patterns contain zero bytes, so their length is given; otherwise the strings would
        // end at the first zero.
        const std::string duration("\0\0\0\0\0\0\xbb\x80", 8), length("\0\0\0\0\0\x01\x77\0", 8);
        for (size_t at; (at = bytes.find(duration)) != std::string::npos;) bytes.replace(at, 8, 8, '\xff');
        // Only files 1 and 3 lose their length, so both kinds of unfinished file are in one clip.
        // Should the pattern not be found, replace throws and the test stops.
        if (i % 2) bytes.replace(bytes.find(length), 8, 8, '\0');
        std::ofstream(SoundFile(folder, i), std::ios::binary) << bytes;
    }
    OpenClip clip(importer, folder / "pictures.mxf");
    // Ends at sample 30000. The 36000 bytes cut off include whatever followed the sound, so at
    // least that many samples are left.
    ExpectSoundOfSeveralFiles(clip, 12345, kWritten - 12345);

    // The files are completed while the clip is open, and describing it again in the same instance
    // has to be enough to hear the rest.
    for (int i = 0; i < kSoundFiles; ++i) std::ofstream(SoundFile(folder, i), std::ios::binary) << finished[i];
    ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
    ExpectSoundOfSeveralFiles(clip, 0, kSamplesOfFile);
}

TEST(ReadAudio, AFailedReadIsSilenceThatNobodyKeeps) {
    const HostedImporter importer;
    const test_support::TemporaryFolder folder;
    WriteClipOfSeveralFiles(folder);
    test_support::Footage footage("dnxhr-narrow.mxf", 3);
    footage.options.index = IndexPlace::header;
    OP1aWriter writer(folder / "whole.mxf", {{}, {}}, footage.options);
    for (int i = 0; i < 16; ++i) writer.Append(footage.units); // more than one block of samples
    writer.Finish();
    struct Case {
        const char* clip;
        std::vector<const char*> settings{};
    };
    for (const Case& test :
         {Case{"pictures.mxf"},
          {"whole.mxf"},
          {"whole.mxf", {"Zarquin.AudioExperiment"}},
          {"whole.mxf", {"Zarquin.AudioExperiment", "Zarquin.AudioExperiment.EnableThreadedInterleave"}},
          {"whole.mxf", {"Zarquin.EnableAsyncAudioReader"}}}) {
        SCOPED_TRACE(testing::Message() << test.clip << test.settings.size());
        std::list<test_support::DebugEntry> settings;
        for (const char* key : test.settings) settings.emplace_back(key, "true");
        constexpr uint32_t kCount = 10'000;
        // What is right comes from a clip of its own, read before anything fails.
        const auto all = ReadAudio(OpenClip(importer, folder / test.clip), 0, 3 * kCount);
        const size_t channels = all.size() / (3 * kCount);
        bool hasFailed = true;
        // Each round lets a later read fail, until one ends before its failure was reached; then
        // every read of the request has had its turn.
        for (uint32_t read = 1; hasFailed; ++read) {
            // The host keeps blocks by where they start.
            const uint32_t start = 10 * read;
            const auto expected = [&](uint32_t first) {
                return std::vector(&all[first * channels], &all[(first + kCount) * channels]);
            };
            // Opened before the failures begin, so that only reads for the sound are counted.
            const OpenClip clip(importer, folder / test.clip);
            {
                const test_support::FailingReads failing(read);
                const auto heard = ReadAudio(clip, start, kCount), whole = expected(start);
                hasFailed = failing.HaveBegun();
                // A sample is either right or zero, and zero is excused only if a read has failed.
                // Anything else would be noise.
                for (size_t i = 0; i < heard.size(); ++i)
                    ASSERT_TRUE(heard[i] == whole[i] || (heard[i] == 0 && hasFailed)) << i << " at read " << read;
            }
            // The position has moved on although the read before may have failed.
            ASSERT_EQ(ReadAudio(clip, -1, kCount), expected(start + kCount)) << "behind read " << read;
            // The same place is now heard in full, first by this clip and then by a new one: the
            // silence was stored for neither.
            ASSERT_EQ(ReadAudio(clip, start, kCount), expected(start)) << "after read " << read;
            ASSERT_EQ(ReadAudio(OpenClip(importer, folder / test.clip), start, kCount), expected(start)) << read;
        }
    }
}

TEST(ReadAudio, ReadsGoOnAndEndInSilence) {
    const HostedImporter importer;
    const OpenClip clip(importer, test_support::Clip("dnxhd.mxf"));
    const auto all = ReadAudio(clip, 0, 48000);
    // The end is written as the last element plus one, because for last = 48000 the index 96000
    // would lie outside the vector.
    const auto cut = [&](size_t first, size_t last) { return std::vector(&all[2 * first], &all[2 * last - 1] + 1); };
    EXPECT_EQ(ReadAudio(clip, 1000, 500), cut(1000, 1500));
    // Goes on at 1500, where the read before ended, and leaves 500 samples for the next one.
    EXPECT_EQ(ReadAudio(clip, -1, 46000), cut(1500, 47500));
    auto expected = cut(47500, 48000);
    // Of the 700 samples asked for 500 are left; resize fills the other 200 with zeros for both
    // channels.
    expected.resize(2 * 700);
    EXPECT_EQ(ReadAudio(clip, -1, 700), expected);

    float left = 0, right = 0;
    float* channels[] = {&left, &right};
    host::AudioRequestRecord request{-1, 1, channels, nullptr};
    // A read that begins behind the end gets this code, whereas one that merely runs over it
    // succeeds with silence.
    EXPECT_EQ(clip.Ask(25, request), host::kPastEndOfAudio);
}

TEST(ReadAudio, StereoHasLeftAndRight) {
    const HostedImporter importer;
    struct Case {
        const char* clip;
        uint32_t first, second;
    };
    for (const Case& row : {Case{"prores.mxf", 100, 101}, {"dnxhd.mxf", 0, 0}, {"imx50.mxf", 0, 0}}) {
        const OpenClip clip(importer, test_support::Clip(row.clip));
        host::ChannelLabelsRecord record{};
        EXPECT_EQ(clip.Ask(64, record), host::kNoError);
        EXPECT_EQ(record.labels[0], row.first) << row.clip;
        EXPECT_EQ(record.labels[1], row.second) << row.clip;
    }
}

TEST(ReadAudio, EachSegmentHasItsOwnSound) {
    const test_support::TemporaryFolder folder;
    SoundImporter importer;
    for (const uint8_t value : {1, 2}) {
        const std::string path = folder / (std::to_string(value) + ".mxf");
        WriteOPAtom(path, SoundTrack{.samples = Bytes(2 * 1000, value)});
        const auto segment = std::make_shared<MediaSegment>(HSX::FromSystemPath(path), 0, 0);
        const auto file = test_support::OpenSound(path);
        // The clip goes on in the next file before this one ends.
        TrackAudioInfo info = *file->mTrackAudioInfo.Get();
        // The file has 1000 samples but counts for 900, so a read that ran on into the other 100
        // would be noticed.
        info.mDurationInSamples = 900;
        file->SetTrackAudioInfo(info);
        segment->AddAudioFile(file);
        importer.mContainer->mSegments.push_back(segment);
    }
    AudioHandler handler;
    handler.SetChannelCounts(1, 1);
    handler.mDuration = 1800;
    struct Case {
        int64_t start;
        uint32_t frames;
        uint8_t value;
    };
    // 5000 samples are asked for each time, but a read stops where its segment ends: from 850
    // there are 50, and 900 is already the first sample of the second file.
    for (const auto& [start, frames, value] : {Case{0, 900, 1}, {850, 50, 1}, {900, 900, 2}, {1799, 1, 2}}) {
        Bytes buffer(2 * 5000);
        uint32_t read = 0;
        EXPECT_EQ(SoundImporter::ReadAudioFiles(&importer, handler, start, 5000, buffer.data(), read), host::kNoError);
        EXPECT_EQ(read, frames) << start;
        EXPECT_EQ(Bytes(buffer.begin(), buffer.begin() + 2 * read), Bytes(2 * frames, value)) << start;
    }
    // A channel that no file of the segment has is silent.
    handler.SetChannelCounts(2, 2);
    // Filled with 9, so the silent channel passes only if zeros are really written. Each sample
    // has two bytes, hence 2, 2 from the file and 0, 0 beside it.
    Bytes buffer(2 * 2 * 2, 9);
    uint32_t read = 0;
    EXPECT_EQ(SoundImporter::ReadAudioFiles(&importer, handler, 900, 2, buffer.data(), read), host::kNoError);
    EXPECT_EQ(buffer, (Bytes{2, 2, 0, 0, 2, 2, 0, 0}));
    EXPECT_EQ(SoundImporter::ReadAudioFiles(nullptr, handler, 0, 1, nullptr, read), host::kFailed);
    SoundImporter replaced;
    const auto segment = importer.mContainer->mSegments.front();
    // The segment now has its file twice, while the handler is set back to one channel below; this
    // must be reported and not played.
    segment->AddAudioFile(segment->GetFileDescriptor(0));
    replaced.mContainer->mSegments.push_back(segment);
    handler.SetChannelCounts(1, 1);
    EXPECT_EQ(SoundImporter::ReadAudioFiles(&replaced, handler, 0, 1, buffer.data(), read), host::kFailed) << "silence";
    handler.mBytesPerSample = 3;
    // The files have two bytes a sample and the handler now says three. Sample 900 lies in the
    // second segment, which still has a single file, so the size alone is the reason to fail.
    EXPECT_EQ(SoundImporter::ReadAudioFiles(&importer, handler, 900, 1, buffer.data(), read), host::kFailed) << "noise";
}

TEST(ReadAudio, FilesWithoutTheirEndHaveSound) {
    const HostedImporter importer;
    struct Case {
        const char* pictures;
        ClipOptions options;
    };
    for (const Case& row :
         {Case{"dnxhd.mxf", {.pictureCoding = coding::kDNxHD, .pictureContainer = container::kVC3Frames}},
          {"mpeg2-open.mxf",
           {.pictureCoding = coding::kMPEG2,
           .pictureContainer = container::kMPEGFrames,
           .editUnitsPerPartition = 12}}}) {
        SCOPED_TRACE(row.pictures);
        const test_support::TemporaryFolder folder;
        const auto packets = test_support::ReadFfmpegStream(test_support::Clip(row.pictures), SIZE_MAX).packets;
        std::vector<AccessUnit> pictures;
        // Goes round the packets as often as needed to get 100 pictures.
        for (size_t i = 0; i < 100; ++i) pictures.emplace_back(packets[i % packets.size()]);
        WriteOP1a(folder / "whole.mxf", pictures, {{.channels = 2}, {}}, row.options);
        // Decoded before the copy is cut, so there is something to compare each remaining sample
        // with.
        const auto sound = test_support::DecodeSoundWithFfmpeg(folder / "whole.mxf");
        std::filesystem::copy(folder / "whole.mxf", folder / "cut.mxf");
        std::filesystem::resize_file(folder / "cut.mxf", std::filesystem::file_size(folder / "cut.mxf") * 2 / 3);

        const OpenClip clip(importer, folder / "cut.mxf");
        // Two channels of the first track and one of the second.
        ASSERT_EQ(clip.information->audioChannels, 3u);
        const auto frames = static_cast<uint32_t>(clip.information->audioDuration);
        // The length is only roughly known for a file without its end, but whatever duration is
        // reported must hold true samples throughout.
        EXPECT_GE(frames, 48000u);
        EXPECT_LE(frames, 128000u);
        const auto samples = ReadAudio(clip, 0, frames);
        for (size_t i = 0; i < samples.size(); ++i)
            ASSERT_EQ(samples[i], static_cast<float>(sound.samples[i]) * 0x1p-31f) << i / 3 << " of " << frames;
    }
}

TEST(ReadAudio, ASoundFileIsHeardUpToWhereItWasCut) {
    const HostedImporter importer;
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "cut.mxf";
    std::filesystem::copy(test_support::Clip("opatom-audio.mxf"), path);
    const auto sound = test_support::DecodeSoundWithFfmpeg(path).samples;
    std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);

    const OpenClip clip(importer, path);
    // Asks for the length of the whole file, so the part that was cut off is in the request. There
    // is one channel, so samples and frames are the same.
    const auto samples = ReadAudio(clip, 0, static_cast<uint32_t>(sound.size()));
    constexpr size_t kHeaders = 4000; // samples that would fit
    // Half of the bytes are not half of the samples, as headers take some of them. Up to 4000
    // samples are allowed for that, and what lies between there and the cut is not checked.
    const size_t heard = sound.size() / 2 - kHeaders;
    for (size_t i = 0; i < heard; ++i) ASSERT_EQ(samples[i], static_cast<float>(sound[i]) * 0x1p-31f) << i;
    EXPECT_EQ(samples.back(), 0);
}

} // namespace
} // namespace ReadAudioTest

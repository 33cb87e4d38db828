/*
 * Checks that an importer keeps up with files that change after it has described them: recordings
 * that grow, pause or end, files replaced under the same name, and clips that are quieted or
 * closed. A typical test writes footage with OP1aWriter or WriteOP1a, opens it as a DescribedClip,
 * alters the file, calls DescribeAgain and compares the new length, sound and pictures with the
 * footage. Pictures are recognised by their place in the footage and sound by its counted samples,
 * so stale data shows up as a wrong number. The trace sink and levels, debug settings, decode
 * observer, frame cache and thread pool are shared beyond a single clip, so tests undo their
 * settings and wait for the pool where background work matters.
 */
#include "host/DecodeScheduler.h"
#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "importer/support/Footage.h"
#include "support/FailingReads.h"
#include "support/OpenHandles.h"
#include "support/ReadCalls.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/ThreadPool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <functional>
#include <future>
#include <optional>
#include <thread>

namespace ClipsOverTimeTest {
// Clips that are described again, quieted and deleted.

using namespace mxf_testing;
using namespace test_support;

namespace {

// The tests that write h264-intra.h264 put this label into options.pictureCoding. Footage from the
// other files keeps the value it came with.
constexpr UniversalLabel kAVCIntraOfAnySize("06.0e.2b.34.04.01.01.0a.04.01.02.02.01.32.30.01");

// One instance and one player live through four stages of the same file, so whatever they remember
// from a shorter stage must not limit a later one. The file has 15, 25 and 35 pictures while it is
// open, and 48 or 46 once it is finished.
TEST(ClipsOverTime, WhatHasGrownPlaysAndSounds) {
    const HostedImporter importer;
    for (const char* name : {"h264-closed.h264", "ntsc-non-drop.mxf"}) {
        SCOPED_TRACE(name);
        const TemporaryFolder folder;
        Footage footage(name, 48);
        footage.options.editRate = {60000, 1001};
        footage.options.editUnitsPerPartition = 10;
        // The last word of each packet is the number of its picture, which lets the data request
        // below tell one picture from another. The numbers run to 47 and so fit into a byte.
        for (uint8_t i = 0; i < 48; ++i) footage.options.anc.push_back(AncValue({{.words = {0x61, 0x01, 1, i}}}));
        OP1aWriter writer(folder / "clip.mxf", {{.channels = 2}, {}}, footage.options);
        writer.Append(footage.Cut(0, 15));
        DescribedClip clip(importer, folder / "clip.mxf");
        const HostedPlayer player(clip);
        // While the file is open, up to eight of the written pictures may still be missing from
        // the description: 15 written must give at least 7, 25 at least 17 and 35 at least 27. An
        // ASSERT in here leaves only the lambda, so the test goes on with the next stage.
        const auto expectAllThatIsDescribed = [&](int64_t atLeast) {
            ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
            const int64_t last = clip.information->videoDuration - 1;
            ASSERT_GE(last + 1, atLeast);
            // The first sound track has two channels and the second adds one.
            EXPECT_EQ(clip.information->audioChannels, 3u);
            // At 60000/1001 pictures per second, 48000 samples per second make 800.8 per picture.
            // Multiplying before dividing keeps the fraction until the end: 7 pictures give 56056
            // / 10, which is 5605.
            EXPECT_EQ(clip.information->audioDuration, (last + 1) * 8008 / 10);
            ExpectCountedSamples(clip, 0);
            // Counted samples hold their own position, scaled by 32768. Sample 5000 lies in the
            // seventh picture, as six pictures end at 4804, so the smallest length accepted above
            // just covers it.
            EXPECT_EQ(clip.ReadSound(5000, 1)[0] * 32768, 5000);
            // Besides pictures, the player can ask for the ancillary data of a frame. The byte
            // compared below is the last one of the packet behind the header, which is the
            // picture's number.
            ASSERT_EQ(player.Start(last, {16, 16, MakePixelFormatName("@ANC")}), host::kNoError);
            const auto data = player.WaitForPicture(last);
            ASSERT_TRUE(data);
            EXPECT_EQ(host::GetPicture(data.get())
                          .pixels.get()[sizeof(host::DataFrameHeader) + footage.options.anc[0].size() - 1],
                      last);
            // Without the purge, the cache could answer the next request, and the file would not
            // have to be read at its new length.
            host::FrameCache::Instance().PurgeImporter(clip.importerID);
            ASSERT_EQ(player.Start(last, clip.GetOwnFormat()), host::kNoError);
            footage.ExpectPicture(player.WaitForPicture(last), last);
        };
        expectAllThatIsDescribed(7);
        writer.Append(footage.Cut(15, 10));
        expectAllThatIsDescribed(17);
        // A quiet between two stages must not keep the instance from seeing what is written
        // afterwards.
        ASSERT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
        writer.Append(footage.Cut(25, 10));
        expectAllThatIsDescribed(27);
        writer.Append(footage.Cut(35, name[0] == 'h' ? 13 : 11)); // up to the end of a group
        writer.Finish();
        expectAllThatIsDescribed(46);
    }
}

// Covers footage in which no picture needs another one, with and without an index in the header
// and with different durations in the metadata. Three pictures are repeated over and over, so
// picture n shows footage unit n % 3, except in the H.264 case with its extra beginning.
TEST(ClipsOverTime, PicturesThatStandAloneGrowToo) {
    const HostedImporter importer;
    struct Case {
        const char* name;
        std::optional<int64_t> duration; ///< in the metadata, also at the end
        Types::Rational rate{25, 1};     ///< at 29.97 the sound of the pictures differs in length
    };
    const Case cases[] = {{"dnxhr-narrow.mxf", {}},
                          {"dnxhr-narrow.mxf", {}, {30000, 1001}},
                          {"h264-intra.h264", {}},
                          {"prores-narrow.mxf", {}},
                          {"prores-narrow.mxf", -1}};
    for (const auto& [name, duration, rate] : cases) {
        SCOPED_TRACE(name);
        const TemporaryFolder folder;
        Footage footage(name, 3);
        if (name[0] == 'h') footage.options.pictureCoding = kAVCIntraOfAnySize;
        footage.options.duration = duration;
        footage.options.editUnitsPerPartition = 50;
        footage.options.editRate = rate;
        // A single size for all pictures needs sound of equal length too. At 25 pictures per
        // second each has 1920 samples, but at 30000/1001 it would be 1601.6, so the counts have
        // to alternate. Only the first case can therefore put its index into the header, before
        // the pictures are written.
        const bool hasOneSize = name[0] == 'd' && rate.denominator() == 1;
        footage.options.index = hasOneSize ? IndexPlace::header : IndexPlace::following;
        OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
        const auto append = [&](int rounds) {
            for (int i = 0; i < rounds; ++i) writer.Append(footage.units);
        };
        // As many recordings do, this one begins with pictures that are alike.
        if (name[0] == 'h') writer.Append(std::vector(12, footage.units[0]));
        append(45);
        DescribedClip clip(importer, folder / "clip.mxf");
        const HostedPlayer player(clip);
        // This request comes before the file grows, so the player and the cache have already
        // worked with the shorter clip. Its result does not matter here.
        player.Start(0, clip.GetOwnFormat());
        // 45 and 25 rounds of three make 210 pictures, whose last one is number 209. The H.264
        // file has twelve more in front, 222 in all, so it passes the same bound with room to
        // spare.
        append(25);
        // The first pass describes the grown file while it is still open, the second after the
        // writer has finished it. The length is checked anew in both, since the guess of the first
        // pass may be lower.
        for (const bool isFinished : {false, true}) {
            if (isFinished) writer.Finish();
            ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
            const int64_t last = clip.information->videoDuration - 1;
            // Without the file's end the number of pictures of one size is a careful guess.
            ASSERT_GE(last, isFinished || name[0] != 'd' ? 209 : 60);
            EXPECT_EQ(clip.information->isGrowing, !isFinished);
            ASSERT_EQ(player.Start(last, clip.GetOwnFormat()), host::kNoError);
            const auto picture = player.WaitForPicture(last);
            ASSERT_TRUE(picture);
            if (name[0] != 'h') footage.ExpectPicture(picture, last % 3); // that one is handed out with 10 bits
            ExpectCountedSamples(clip, 0);
        }
    }
}

// Counts read calls instead of time, so the outcome does not depend on the speed of the machine.
// The cost of a new description has to follow what was added, not the length of the whole
// recording.
TEST(ClipsOverTime, DescribingALongRecordingAgainCostsNoMoreThanAShortOne) {
    const HostedImporter importer;
    for (const char* name : {"h264-intra.h264", "dnxhr-narrow.mxf"}) {
        const TemporaryFolder folder;
        Footage footage(name, 3);
        if (name[0] == 'h') footage.options.pictureCoding = kAVCIntraOfAnySize;
        OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options); // all in one partition
        const auto append = [&](int rounds) {
            for (int i = 0; i < rounds; ++i) writer.Append(footage.units);
        };
        append(60);
        DescribedClip clip(importer, folder / "clip.mxf");
        append(800);
        // The first description after the 2400 new pictures is left out of the count, as it may
        // look at each of them. The counted one then has only 180 new pictures to look at, which
        // leaves 70 of the 249 permitted reads for everything else. The DNxHR file gets no such
        // help: its 2400 new pictures fall into the counted description, so a read for each would
        // break the limit.
        if (name[0] == 'h') { // pictures that differ in size are looked at one by one, but only once
            ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
            append(60);
        }
        const int64_t before = CountReadCalls();
        ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
        EXPECT_LT(CountReadCalls() - before, 250) << name;
        // Makes sure that the few reads were not bought with a short length: 2760 pictures are
        // written for H.264 and 2580 for DNxHR.
        EXPECT_GT(clip.information->videoDuration, 2000) << name;
    }
}

// Describes a file three times while it becomes longer, with 45 new pictures and 400 MiB of
// reserved space in each round, and sets a time limit for each description.
TEST(ClipsOverTime, ARecordingOnSlowStorageIsDescribedInTime) {
    const HostedImporter importer;
    for (const uint32_t editUnitsPerPartition : {0, 20}) {
        SCOPED_TRACE(editUnitsPerPartition);
        const TemporaryFolder folder;
        Footage footage("prores-narrow.mxf", 3);
        // The metadata promises 1000 pictures from the start, far more than are written. An
        // importer that believed it would name 999 as the last picture, and 999 % 45 is 9, not the
        // 44 expected below.
        footage.options.duration = 1000; // as long as the recording may become
        footage.options.editUnitsPerPartition = editUnitsPerPartition;
        OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
        std::optional<DescribedClip> clip;
        // With no partitions inside the recording the storage is slow from the first round. With
        // partitions of 20 it becomes slow from the second round on, when a clip exists that knows
        // the earlier partitions. Being declared after the clip, it is destroyed before the clip
        // is.
        std::optional<SlowStorage> storage;
        // The first description has to find everything by itself and gets 5.5 seconds. The later
        // two can build on it and get one second each.
        for (const double seconds : {5.5, 1., 1.}) {
            for (int i = 0; i < 15; ++i) writer.Append(footage.units);
            // The recorder reserves space. What lies there has to be searched for partitions.
            std::filesystem::resize_file(folder / "clip.mxf",
                                         std::filesystem::file_size(folder / "clip.mxf") + (400 << 20));
            // With a list of partitions from before, which is too short then.
            if (editUnitsPerPartition == 0 || clip) storage.emplace(100 << 20);
            const auto start = std::chrono::steady_clock::now();
            if (clip) {
                ASSERT_EQ(clip->DescribeAgain(), host::kNoError);
            } else {
                // The clip is opened only once, inside the measured span. Later rounds describe
                // this same instance again.
                clip.emplace(importer, folder / "clip.mxf");
            }
            EXPECT_LT(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(), seconds);
            const int64_t last = clip->information->videoDuration - 1;
            // Three rounds give 45, 90 and 135 pictures, so the last is 44, 89 or 134, and each
            // leaves 44 when divided by 45.
            EXPECT_EQ(last % 45, 44);
            footage.ExpectPicture(clip->GetPicture(last, clip->GetOwnFormat()), last % 3);
        }
    }
}

// Follows two unfinished files that nobody writes any longer. Their length has to be there at once
// and stay the same, while the flag for growing goes away after the interval has passed without a
// change.
TEST(ClipsOverTime, ARecordingHasALengthBeforeItsIndex) {
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    settings.SetEntry("host.GrowingFileInterval", "1");
    const HostedImporter importer;
    const TemporaryFolder folder;
    // Groups need the index. Pictures that stand alone are there at once.
    constexpr std::pair<const char*, int64_t> kClips[] = {{"prores-narrow.mxf", 3}, {"ntsc-non-drop.mxf", 1}};
    std::vector<std::unique_ptr<DescribedClip>> clips;
    for (const auto& [name, frames] : kClips) {
        Footage footage(name, 3);
        footage.options.editUnitsPerPartition = 12;
        // The writer is a temporary that ends with this statement and never calls Finish, so the
        // file stays without a proper end and grows no more.
        OP1aWriter(folder / name, {{}}, footage.options).Append(footage.units);
        clips.push_back(std::make_unique<DescribedClip>(importer, folder / name));
    }
    for (int round = 0; round < 3; ++round) {
        for (size_t i = 0; i < clips.size(); ++i) {
            // The record is looked up again in each round, after the description at the end of the
            // round before has updated it.
            const host::FileInformationRecord& clip = *clips[i]->information;
            EXPECT_EQ(clip.videoDuration, kClips[i].second);
            // Sound must reach exactly as far as the pictures do: 3 * 1920 = 5760 samples for the
            // first clip and 1920 for the second.
            EXPECT_EQ(clip.audioDuration, kClips[i].second * 1920);
            EXPECT_EQ(clip.isGrowing, round == 0) << "the writer pauses";
        }
        // Slightly longer than the interval of one second set above. A shorter sleep would let the
        // second round still see a growing file.
        std::this_thread::sleep_for(std::chrono::milliseconds(1020));
        for (const auto& clip : clips) EXPECT_EQ(clip->DescribeAgain(), host::kNoError);
    }
    // The setting belongs to the whole process and would change later tests. The checks above are
    // EXPECTs for that reason as well: an ASSERT would leave the test before this line.
    settings.RemoveEntry("host.GrowingFileInterval");
}

// Opens a copy that has only its first half, completes it and compares the pixel format with that
// of a clip that was whole from the beginning. What was concluded from the half file must not
// stick.
TEST(ClipsOverTime, AClipLooksTheSameOnceItsCopyIsWhole) {
    const HostedImporter importer;
    const TemporaryFolder folder;
    const Footage footage("h264-full-range.h264", 6);
    const std::string whole = folder / "clip.mxf", copy = folder / "copy.mxf";
    WriteOP1a(whole, footage.units, {}, footage.options);
    const auto half = static_cast<int64_t>(std::filesystem::file_size(whole) / 2);
    std::filesystem::copy_file(whole, copy);
    std::filesystem::resize_file(copy, half);
    DescribedClip clip(importer, copy);
    std::ifstream rest(whole, std::ios::binary);
    rest.seekg(half);
    // Appending continues at the byte where the copy was cut, the same one that the source was
    // moved to. The stream is a temporary, so its data is written out and the file closed before
    // the clip is described again.
    std::ofstream(copy, std::ios::binary | std::ios::app) << rest.rdbuf();
    ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
    const auto getMeaning = [](const DescribedClip& described) {
        const auto picture = described.GetPicture(0, described.GetOwnFormat());
        return picture ? host::GetPicture(picture.get()).pixelFormat : 0;
    };
    EXPECT_EQ(getMeaning(clip), getMeaning(DescribedClip(importer, whole)));
}

// A description during a pause may conclude that the recording is over. Pictures that arrive after
// that conclusion still have to be found.
TEST(ClipsOverTime, AWriterMayPause) {
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    settings.SetEntry("host.GrowingFileInterval", "1");
    const TemporaryFolder folder;
    Footage footage("h264-closed.h264", 48);
    footage.options.editUnitsPerPartition = 12;
    OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
    writer.Append(footage.Cut(0, 13));
    const HostedImporter importer;
    DescribedClip clip(importer, folder / "clip.mxf");
    ExpectCountedSamples(clip, 0);
    // Longer than the interval of one second, so the next description meets a file that has rested
    // for the whole interval.
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
    writer.Append(footage.Cut(13, 24));
    EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
    // 13 + 24 = 37 pictures are written. The 36 that fill three partitions of 12 count, and the
    // last one, alone in an open partition, does not yet.
    EXPECT_EQ(clip.information->audioDuration, 36 * 1920);
    ExpectCountedSamples(clip, 0);
    footage.ExpectPictures(clip, 0);
    settings.RemoveEntry("host.GrowingFileInterval");
}

// Lets the writer finish in the middle of a description, at one of three points known by their
// traces. The trace sink runs inside DescribeAgain, which makes the moment exact without a second
// thread.
TEST(ClipsOverTime, ARecordingMayEndWhileItIsDescribed) {
    const HostedImporter importer;
    for (const char* name : {"prores-narrow.mxf", "h264-closed.h264"})
        for (const char* moment : {"Open video files", "Building the index", "Refreshing the index"}) {
            SCOPED_TRACE(std::string(name) + ", " + moment);
            const TemporaryFolder folder;
            Footage footage(name, 48);
            footage.options.editUnitsPerPartition = 12;
            OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
            const auto append = [&](int64_t first, int64_t end) {
                // Footage with fewer pictures than the recording starts over, so this works for
                // any number of units.
                for (; first < end; ++first) writer.Append(footage.Cut(first % std::ssize(footage.units), 1));
            };
            append(0, 30);
            DescribedClip clip(importer, folder / "clip.mxf");
            append(30, 36);
            bool hasEnded = false;
            zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) {
                // Only the first matching trace ends the recording, as a moment can be traced more
                // than once and the writer may finish just once. Some combinations may never trace
                // it, and hasEnded then stays false.
                if (hasEnded || !text.starts_with(moment)) return;
                hasEnded = true;
                append(36, 48);
                writer.Finish();
            });
            zelcore::debug::SetTraceLevel("Zarquin", 6);
            zelcore::debug::SetTraceLevel("Zarquin.IndexTable", 6);
            EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
            zelcore::debug::SetTraceLevel("Zarquin", 0);
            zelcore::debug::SetTraceLevel("Zarquin.IndexTable", 0);
            // The sink refers to the writer and to other locals of this pass, so it has to go
            // before they do.
            zelcore::debug::SetTraceSink({});
            const int64_t frames = clip.information->videoDuration;
            // Either view is right: the whole recording, or an earlier state that is still said to
            // grow, which tells the host to ask again. A short length that claims to be final is
            // what must not happen.
            EXPECT_TRUE(frames == 48 || (frames >= 23 && clip.information->isGrowing)) << frames;
            // Without the trace, the file ends here with its 36 pictures, and the checks below
            // expect that length instead of 48.
            if (!hasEnded) writer.Finish();
            ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
            // A fresh instance has no memory of the unfinished file. Both have to agree, so
            // nothing half-read may survive in the older one.
            const DescribedClip other(importer, folder / "clip.mxf");
            // The casts give both pointers one type. One clip is const and the other is not, and a
            // braced list of differing types could not be deduced.
            for (const HostedClip* described :
                 {static_cast<const HostedClip*>(&clip), static_cast<const HostedClip*>(&other)}) {
                EXPECT_EQ(described->information->videoDuration, hasEnded ? 48 : 36);
                ExpectCountedSamples(*described, 0);
                EXPECT_TRUE(
                    described->GetPicture(described->information->videoDuration - 1, described->GetOwnFormat()));
            }
        }
}

// Replaces a described file by another recording and expects the old instance to switch over
// completely. Start timecode, sound and pictures all derive from the first picture of a recording,
// so a mixture of old and new is noticed.
TEST(ClipsOverTime, AnotherFileUnderTheNameIsAnotherClip) {
    struct Recording {
        // A recording has to start at a multiple of 12, where a key frame lies, and must end
        // within the 48 pictures of the footage.
        size_t first, frames; ///< of the footage, whose key frames are 12 apart
        bool isFinished, isSilent = false;
    };
    struct Case {
        const char* what;
        Recording before, after;
        // If true, the new recording is a separate file that is renamed over the old one.
        // Otherwise the file is written again under its own path.
        bool isWrittenBeside;
        std::optional<Recording> between = {}; ///< that only another instance describes
    };
    constexpr Case kCases[] = {
        {"an export that broke off is repeated", {0, 30, false}, {12, 36, true}, false},
        {"a recorder takes an old name", {0, 24, true}, {12, 26, false}, false},
        {"a longer one", {0, 12, true}, {12, 36, true}, false},
        {"an unfinished one after another, in its place", {0, 30, false}, {24, 24, false}, true},
        {"one of the same length and time", {0, 36, true}, {12, 36, true}, true},
        {"a silent one", {0, 12, true}, {12, 24, true, true}, false},
        {"an export goes on that another one had replaced",
         {0, 14, false},
         {0, 48, true},
         false,
         Recording{24, 13, false}},
    };
    const HostedImporter importer;
    const TemporaryFolder folder;
    Footage footage("h264-closed.h264", 48);
    footage.options.editUnitsPerPartition = 12;
    const auto write = [&](const std::string& path, const Recording& recording) {
        ClipOptions options = footage.options;
        // The timecode counts pictures at 25 per second, so a recording from picture 12 starts at
        // 300, which is 00:00:12:00.
        options.startTimecode = 25 * static_cast<int64_t>(recording.first);
        const auto samples = static_cast<int64_t>(1920 * recording.frames);
        std::vector<SoundTrack> sound;
        // The samples count up from 100 times the first picture, for example from 1200 for a
        // recording that starts at picture 12. Sound left from the other file would thus have
        // wrong values.
        if (!recording.isSilent) sound.push_back(CountSamples(100 * static_cast<int64_t>(recording.first), samples));
        OP1aWriter writer(path, sound, options);
        writer.Append(footage.Cut(recording.first, recording.frames));
        if (recording.isFinished) writer.Finish();
    };
    const auto expect = [&](const HostedClip& clip, const Recording& recording) {
        const auto first = static_cast<int64_t>(recording.first);
        // The number is inserted without padding, which suits the starts in use: 12 and 24 have
        // two digits, and 0 is handled apart.
        EXPECT_EQ(clip.GetStartTimecode(), first ? "00:00:" + std::to_string(first) + ":00" : "00:00:00:00");
        EXPECT_EQ(clip.information->isGrowing, !recording.isFinished);
        // An unfinished recording may lack up to twelve pictures. The subtraction is unsigned, so
        // such a recording needs at least 12 frames: 13 gives a bound of 1, while 11 would wrap
        // around to a huge number.
        EXPECT_GE(clip.information->videoDuration, recording.frames - (recording.isFinished ? 0 : 12));
        EXPECT_EQ(clip.information->hasAudio, !recording.isSilent);
        if (!recording.isSilent) ExpectCountedSamples(clip, 100 * first);
        host::FrameCache::Instance().PurgeImporter(clip.importerID);
        footage.ExpectPictures(clip, first);
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        const std::string path = folder / "clip.mxf";
        write(path, test.before);
        // Kept so that the new file can be given the same modification time, which then cannot be
        // what tells the two apart.
        const auto time = std::filesystem::last_write_time(path);
        DescribedClip clip(importer, path);
        const HostedPlayer player(clip);
        expect(clip, test.before);

        // The instance under test never sees this recording. It later finds a file that begins
        // like the one it knows but is longer, although something else had the name in the
        // meantime.
        if (test.between) {
            write(path, *test.between);
            expect(DescribedClip(importer, path), *test.between);
        }
        write(test.isWrittenBeside ? folder / "new.mxf" : path, test.after);
        if (test.isWrittenBeside) std::filesystem::rename(folder / "new.mxf", path);
        std::filesystem::last_write_time(path, time);
        if (!test.between) expect(DescribedClip(importer, path), test.after);
        // In most cases another instance has already described the new file at this point. With a
        // recording in between, the old instance is the first to look at it.
        ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
        expect(clip, test.after);
        host::FrameCache::Instance().PurgeImporter(clip.importerID);
        const host::FrameFormat format = clip.GetOwnFormat();
        ASSERT_EQ(player.Start(3, format), host::kNoError);
        // Frame 3 of a recording that starts at picture 12 must show picture 15 of the footage.
        footage.ExpectPicture(player.WaitForPicture(3), static_cast<int64_t>(test.after.first) + 3);
    }
}

// The old instance is never described again, so it still goes by the MPEG-2 file while the path
// leads to an H.264 one. Its request must not disturb the order in which the newer instance shows
// its pictures.
TEST(ClipsOverTime, WhoKnowsOnlyTheOldFileLeavesTheNewOneInOrder) {
    const HostedImporter importer;
    const TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    std::filesystem::copy_file(Clip("mpeg2-closed.mxf"), path);
    const DescribedClip old(importer, path);
    EXPECT_EQ(importer.Call(8, nullptr, old.instance), host::kNoError);
    std::filesystem::copy_file(Clip("h264-open.mxf"), folder / "new.mxf"); // without display order in its index
    std::filesystem::rename(folder / "new.mxf", path);
    const DescribedClip clip(importer, path);
    // What this returns does not matter, only what it leaves behind. The purge that follows makes
    // the new clip decode its pictures afresh.
    old.GetPicture(0, old.GetOwnFormat());
    host::FrameCache::Instance().PurgeImporter(clip.importerID);
    Footage("h264-open.mxf", 100).ExpectPictures(clip, 0);
}

// Replaces the file while the rest of a group may still be on its way into the cache. The old file
// shows pictures 0 to 11 and the new one 12 to 23, so a late arrival has a number that is too low.
// The timing varies, hence ten rounds, which stop at the first failure.
TEST(ClipsOverTime, NoPictureOfAReplacedFileComesLate) {
    const HostedImporter importer;
    const TemporaryFolder folder;
    const Footage footage("h264-closed.h264", 24);
    for (int round = 0; round < 10 && !testing::Test::HasFailure(); ++round) {
        WriteOP1a(folder / "clip.mxf", footage.Cut(0, 12), {}, footage.options);
        DescribedClip clip(importer, folder / "clip.mxf");
        const host::FrameFormat format = clip.GetOwnFormat();
        EXPECT_TRUE(clip.GetPicture(0, format)); // the others of its group follow
        WriteOP1a(folder / "new.mxf", footage.Cut(12, 12), {}, footage.options);
        std::filesystem::rename(folder / "new.mxf", folder / "clip.mxf");
        ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
        host::FrameCache::Instance().PurgeImporter(clip.importerID);
        for (int64_t frame = 0; frame < 12; ++frame) footage.ExpectPicture(clip.GetPicture(frame, format), 12 + frame);
    }
}

/// Hears of each trace of some categories while it lives.
class TraceListener {
public:
    // The function can be called from the threads that do the work, so it must cope with parallel
    // calls. Declare a listener after everything its function refers to, because it then ends
    // first. Two must not overlap, as there is one sink and the destructor clears it whoever set
    // it.
    explicit TraceListener(std::function<void(std::string_view)> listen) {
        for (const char* category : kCategories) zelcore::debug::SetTraceLevel(category, 8);
        zelcore::debug::SetTraceSink(
            [listen = std::move(listen)](const char*, int, std::string_view text) { listen(text); });
    }
    // The sink goes first, so lowering the levels cannot lead to another call of the function.
    ~TraceListener() {
        zelcore::debug::SetTraceSink({});
        for (const char* category : kCategories) zelcore::debug::SetTraceLevel(category, 0);
    }

private:
    static constexpr const char* kCategories[] = {"Zarquin", "GOPDecoder", "FrameDecodeRequest"};
};

// Holds back one picture just before it would enter the cache, and replaces the file meanwhile.
// Afterwards no old picture may be found, yet each request must have left a trace: an answer, a
// reported error or a picture.
TEST(ClipsOverTimeThreads, NoRequestOfAReplacedFileIsServedOrForgotten) {
    struct Case {
        const char* name;
        const char* moment; ///< a trace before a picture goes into the host's cache
        size_t newFirst;    ///< of the pictures in the new file
    };
    constexpr Case kCases[] = {
        {"h264-one-group.h264", "Stashing frame", 0},
        {"h264-closed.h264", "Stashing frame", 12},
        {"ntsc-non-drop.mxf", "Stashing frame", 0},
        {"dnxhr-narrow.mxf", "DoCPUProcessing(): ", 1},
    };
    const HostedImporter importer;
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.name);
        const TemporaryFolder folder;
        const Footage footage(test.name, 48);
        const auto frames = std::ssize(footage.units);
        WriteOP1a(folder / "clip.mxf", footage.units, {}, footage.options);
        DescribedClip clip(importer, folder / "clip.mxf");
        const HostedPlayer player(clip);
        const host::FrameFormat format = clip.GetOwnFormat();
        host::HostReports::Instance().Clear();
        std::atomic<int> pictures = 0, answers = 0;
        // With nothing to do, a request has left its picture to another one.
        host::SetDecodeObserver([&](const auto&, int result) { answers += result != host::kNothingToDo; });
        {
            // Declared before the listener, whose function fulfils it, so that it outlives the
            // listener.
            std::promise<void> isAtWork;
            const TraceListener listener([&](std::string_view text) {
                // The order of the conditions matters: only matching traces are counted, and only
                // the first of them goes on. A promise can be fulfilled once, and a second
                // set_value would throw.
                if (text.find(test.moment) == text.npos || pictures++ > 0) return;
                isAtWork.set_value();
                // Keeps this thread on the old picture while the test writes the new file, renames
                // it, describes the clip and purges the cache.
                std::this_thread::sleep_for(std::chrono::milliseconds(300));
            });
            for (int64_t frame = 0; frame < frames; ++frame) ASSERT_EQ(player.Start(frame, format), host::kNoError);
            // The file must not be replaced before a picture is under way, or the race under test
            // would not take place.
            isAtWork.get_future().wait();
            WriteOP1a(folder / "new.mxf", footage.Cut(test.newFirst, footage.units.size() - test.newFirst), {},
                      footage.options);
            std::filesystem::rename(folder / "new.mxf", folder / "clip.mxf");
            ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
            host::FrameCache::Instance().PurgeImporter(clip.importerID);
            // Work that still runs could put a picture into the cache after the purge, or call the
            // listener after its end. Both the checks below and the end of this block need the
            // pool at rest.
            zelcore::threads::ThreadPool::WaitUntilAllRest();
        }
        for (int64_t frame = 0; frame < frames; ++frame)
            EXPECT_FALSE(player.WaitForPicture(frame, std::chrono::milliseconds(0))) << frame;
        const auto reports = std::ssize(host::HostReports::Instance().GetFrameErrors());
        // Fewer than one sign per request would mean that some were dropped silently and that the
        // host would wait for them in vain.
        EXPECT_GE(answers + reports + pictures, frames);
        EXPECT_LE(answers + reports, frames + 8); // at that very moment some may be told twice
        // The observer counts into a local of this pass, so it is taken away before the pass ends.
        host::SetDecodeObserver({});
        ASSERT_EQ(player.Start(1, format), host::kNoError);
        // The same player has to work with the new file. For DNxHR, whose new file starts with
        // unit 1, frame 1 shows unit 2.
        footage.ExpectPicture(player.WaitForPicture(1), static_cast<int64_t>(test.newFirst) + 1);
    }
}

// Asks for the same frame in the same format before and after a replacement. The cache is not
// purged here, so describing the clip again must be enough to get the new picture: the first pass
// shows unit 0, and the second shows unit 1, with which the new file begins.
TEST(ClipsOverTime, CompressedFramesOfAReplacedFileServeNobody) {
    const HostedImporter importer;
    const TemporaryFolder folder;
    const Footage footage("dnxhr-narrow.mxf", 3);
    WriteOP1a(folder / "clip.mxf", footage.units, {}, footage.options);
    DescribedClip clip(importer, folder / "clip.mxf");
    const HostedPlayer player(clip);
    const host::FrameFormat format = clip.GetOwnFormat();
    for (const int64_t shown : {0, 1}) {
        ASSERT_EQ(player.Start(0, format), host::kNoError);
        // Whatever the request sets going, such as reading ahead, is complete before the file is
        // replaced, so leftovers of the old file have every chance to be there.
        zelcore::threads::ThreadPool::WaitUntilAllRest();
        footage.ExpectPicture(player.WaitForPicture(0), shown);
        WriteOP1a(folder / "new.mxf", footage.Cut(1, 2), {}, footage.options);
        std::filesystem::rename(folder / "new.mxf", folder / "clip.mxf");
        ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
    }
}

// New permissions and a second link change what the file system records about the file, but none
// of its content. Requests under way must go on as if nothing had happened, and the clip must not
// count as replaced.
TEST(ClipsOverTime, RightsAndLinksConcernNoRequest) {
    const HostedImporter importer;
    for (const char* name : {"h264-closed.h264", "ntsc-non-drop.mxf", "dnxhr-narrow.mxf"}) {
        SCOPED_TRACE(name);
        const TemporaryFolder folder;
        const Footage footage(name, 60);
        WriteOP1a(folder / "clip.mxf", footage.units, {}, footage.options);
        DescribedClip clip(importer, folder / "clip.mxf");
        const HostedPlayer player(clip);
        const host::FrameFormat format = clip.GetOwnFormat();
        const int64_t frames = clip.information->videoDuration;
        std::atomic<bool> isReplaced = false;
        {
            const TraceListener listener(
                [&](std::string_view text) { isReplaced = isReplaced || text.starts_with("The clip was replaced"); });
            for (int64_t frame = 0; frame < frames; ++frame) ASSERT_EQ(player.Start(frame, format), host::kNoError);
            std::filesystem::permissions(folder / "clip.mxf", std::filesystem::perms::owner_all);
            std::filesystem::create_hard_link(folder / "clip.mxf", folder / "backup.mxf");
            ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
            // The listener has to hear the requests to their end, since a replacement could be
            // noticed by any of them.
            zelcore::threads::ThreadPool::WaitUntilAllRest();
        }
        EXPECT_FALSE(isReplaced);
        for (int64_t frame = 0; frame < frames; ++frame) footage.ExpectPicture(player.WaitForPicture(frame), frame);
    }
}

// After one picture is delivered, the importer goes on with others of the group for later use.
// Each event makes that pointless, and the work has to stop soon after.
TEST(ClipsOverTimeThreads, NothingIsDecodedForLaterOnceNobodyWillAsk) {
    struct Event {
        const char* what;
        std::function<void(const HostedPlayer&, HostedClip&)> cause;
    };
    const Event kEvents[] = {
        {"a flush", [](const HostedPlayer& player, HostedClip&) { player.Flush(); }},
        {"a quiet", [](auto&, HostedClip& clip) { clip.importer.Call(8, nullptr, clip.instance); }},
        {"a close",
         [](auto&, HostedClip& clip) { clip.importer.Call(9, nullptr, std::exchange(clip.instance, nullptr)); }},
        {"the shut-down", [](auto&, HostedClip& clip) { clip.importer.Call(1); }},
    };
    for (const char* name : {"h264-one-group.h264", "ntsc-non-drop.mxf"})
        for (const Event& event : kEvents) {
            SCOPED_TRACE(std::string(name) + ", " + event.what);
            // Made anew for each event, as the last event shuts the importer down.
            const HostedImporter importer;
            const TemporaryFolder folder;
            const Footage footage(name, 45);
            WriteOP1a(folder / "clip.mxf", footage.units, {}, footage.options);
            DescribedClip clip(importer, folder / "clip.mxf");
            const HostedPlayer player(clip);
            std::atomic<int> pictures = 0;
            const TraceListener listener([&](std::string_view text) {
                if (text.find("Stashing frame") == text.npos) return;
                ++pictures;
                // Slows the work down, so that plenty is left when the event comes: 45 pictures
                // need 900 milliseconds in these pauses alone if they are handled one after
                // another.
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            });
            ASSERT_EQ(player.Start(1, clip.GetOwnFormat()), host::kNoError);
            ASSERT_TRUE(player.WaitForPicture(1));
            const int before = pictures;
            event.cause(player, clip);
            zelcore::threads::ThreadPool::WaitUntilAllRest();
            // Pictures that were already in progress may still be completed, but no more than two.
            EXPECT_LE(pictures, before + 2);
        }
}

// Files are tried both untouched and after playing, since requests and sound may open the file on
// their own. The player asks for 20 pictures but waits for only one, so the clip is closed with
// work still outstanding.
TEST(ClipsOverTime, ADeletedClipHoldsNoHandle) {
    const HostedImporter importer;
    for (const char* name : {"ntsc-non-drop.mxf", "h264-long.mxf", "dv25.mxf"})
        for (const bool isPlayed : {false, true}) {
            const TemporaryFolder folder;
            std::filesystem::copy_file(Clip(name), folder / name);
            {
                const DescribedClip clip(importer, folder / name);
                if (isPlayed) {
                    const HostedPlayer player(clip);
                    for (int64_t frame = 0; frame < 20; ++frame) player.Start(frame, clip.GetOwnFormat());
                    EXPECT_TRUE(player.WaitForPicture(1));
                    clip.ReadSound(0, 100);
                }
            }
            // Tasks in the pool may keep the file open a little longer than the clip exists.
            // Counting before they rest would find their handles too.
            zelcore::threads::ThreadPool::WaitUntilAllRest();
            EXPECT_EQ(CountOpenHandles(folder / name), 0u) << name << ' ' << isPlayed;
        }
}

// A file that breaks off within a partition's own header makes the description stop halfway. The
// handle has to be released on that path too.
TEST(ClipsOverTime, AClipCutInsideAPartitionPackHoldsNoHandle) {
    const HostedImporter importer;
    const TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    Footage footage("h264-intra.h264", 3);
    footage.options.pictureCoding = kAVCIntraOfAnySize;
    footage.options.index = IndexPlace::none;
    footage.options.editUnitsPerPartition = 3;
    {
        OP1aWriter writer(path, {{}}, footage.options);
        for (int i = 0; i < 4; ++i) writer.Append(footage.units);
    }
    // The temporary stream lives until the end of this declaration, which is long enough for the
    // iterator to read the whole file from its buffer.
    const std::string bytes(std::istreambuf_iterator<char>(std::ifstream(path, std::ios::binary).rdbuf()), {});
    const std::string_view bodyPartition("\x06\x0e\x2b\x34\x02\x05\x01\x01\x0d\x01\x02\x01\x01\x03", 14);
    // Searching from the end finds the last partition that begins with these bytes. The file then
    // ends 97 bytes after the start of that key.
    std::filesystem::resize_file(path, bytes.rfind(bodyPartition) + 97);
    { const DescribedClip clip(importer, path); }
    EXPECT_EQ(CountOpenHandles(path), 0u);
}

// Asks for sound and pictures from within the trace that announces a new index, while
// DescribeAgain has not returned. If the description held a lock that requests need, they could
// not be served here and the test would fail or hang.
TEST(ClipsOverTimeThreads, RequestsGoOnWhileAnIndexIsBuilt) {
    const HostedImporter importer;
    for (const char* name : {"h264-closed.h264", "prores-narrow.mxf"}) {
        SCOPED_TRACE(name);
        const TemporaryFolder folder;
        Footage footage(name, 48);
        footage.options.editUnitsPerPartition = 12;
        footage.options.duration = -1;
        const auto places = static_cast<int64_t>(footage.units.size());
        OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
        const auto append = [&](int64_t first, int64_t end) {
            for (; first < end; ++first) writer.Append(footage.Cut(first % places, 1));
        };
        append(0, 36);
        DescribedClip clip(importer, folder / "clip.mxf");
        const HostedPlayer player(clip);
        const host::FrameFormat format = clip.GetOwnFormat();
        // The pictures and the sound requested during the next description must be known already.
        // Sample 5000 lies in the third picture, at 1920 samples each.
        EXPECT_GE(clip.information->videoDuration, 23);
        append(36, 48);
        writer.Finish();

        int64_t frame = 0;
        zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) {
            if (!text.starts_with("Building the index")) return;
            EXPECT_EQ(clip.ReadSound(5000, 1)[0] * 32768, 5000);
            EXPECT_TRUE(clip.GetPicture(frame, format));
            // Each announcement plays the next ten pictures, so a second index is met with new
            // requests instead of cached ones.
            for (const int64_t end = frame + 10; frame < end; ++frame) {
                ASSERT_EQ(player.Start(frame, format), host::kNoError);
                ASSERT_NO_FATAL_FAILURE(footage.ExpectPicture(player.WaitForPicture(frame), frame % places));
            }
        });
        zelcore::debug::SetTraceLevel("Zarquin.IndexTable", 6);
        EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
        zelcore::debug::SetTraceLevel("Zarquin.IndexTable", 0);
        zelcore::debug::SetTraceSink({});
        // Without this check, the test would pass even if the trace never came and nothing had
        // been requested.
        EXPECT_GT(frame, 0) << "no picture came while an index was built";
        EXPECT_EQ(clip.information->videoDuration, 48);
    }
}

// The counterpart of the test that stops decoding for later: a quiet may end work that nobody
// asked for, but pictures whose requests were accepted before it must still arrive, and be the
// right ones.
TEST(ClipsOverTimeThreads, AcceptedRequestsOutliveAQuiet) {
    const HostedImporter importer;
    for (const char* name : {"h264-closed.h264", "ntsc-non-drop.mxf"}) {
        SCOPED_TRACE(name);
        const TemporaryFolder folder;
        const Footage footage(name, 60);
        WriteOP1a(folder / "clip.mxf", footage.units, {}, footage.options);
        const DescribedClip clip(importer, folder / "clip.mxf");
        const HostedPlayer player(clip);
        const int64_t frames = clip.information->videoDuration;
        for (int64_t frame = 0; frame < frames; ++frame)
            ASSERT_EQ(player.Start(frame, clip.GetOwnFormat()), host::kNoError);
        ASSERT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
        for (int64_t frame = 0; frame < frames; ++frame)
            ASSERT_NO_FATAL_FAILURE(footage.ExpectPicture(player.WaitForPicture(frame), frame));
    }
}

} // namespace
} // namespace ClipsOverTimeTest

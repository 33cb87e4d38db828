/*
 * Tests the manager that decides, for each open file, which groups are read and decoded and when.
 * Frames are requested ahead or fetched at once through a clip, and the pictures are compared with
 * ffmpeg's. How much work this took is read from the traces, whose texts TraceCounts counts, so
 * rewording a trace changes the results here. Other tests hold the file's mutex to stop a read
 * midway and then cancel or close. Debug settings, the trace sink and the frame cache belong to
 * the whole process and have to be put back after use.
 */
#include "Decoding/GOPDecoderManager.h"

#include "Brastel/MainConceptDecoder.h"
#include "host/HostReports.h"
#include "importer/support/LongGOPClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/DebugEntry.h"
#include "support/FfmpegPictures.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/ThreadPool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <numeric>
#include <random>
#include <thread>

namespace GOPDecoderManagerTest {
using namespace Zarquin;
using test_support::LongGOPClip;
using test_support::PictureCodes;

namespace {

/// Pictures of a clip as ffmpeg decodes them, in the order in which they are shown.
std::vector<PictureCodes> DecodeInOrder(const std::string& path, size_t count) {
    // Pictures can be stored up to four places away from where they are shown. For 25 pictures, 29
    // units are decoded into 33 places, so a unit shown late still has a slot, and the list is
    // then cut to the 25 that are certain to be filled.
    constexpr size_t kReorderDepth = 4;
    auto clip = test_support::DecodeWithFfmpeg(path, count + kReorderDepth);
    std::vector<PictureCodes> shown(clip.units.size() + kReorderDepth);
    for (size_t unit = 0; unit < clip.units.size(); ++unit)
        shown[clip.shown[unit]] = std::move(clip.units[unit].picture);
    shown.resize(count);
    return shown;
}

bool Shows(const host::QPixReference& picture, const PictureCodes& expected) {
    // A missing picture counts as a wrong one and is not dereferenced.
    return picture && test_support::GetCodes(host::GetPicture(picture.get())) == expected;
}

// ---- Whole clips

struct Case {
    const char* name;
    const char* stream;
    uint32_t codec;
    VmPixelFormat format;
    // The host counts from startPosition, while trackOrigin skips pictures at the start of the
    // file. With 100 and 2, the host's frame 100 shows picture 2, and 23 of 25 pictures can be
    // asked for.
    int64_t startPosition = 0, trackOrigin = 0;
    bool isOldMatroxFile = false; ///< by its index, B pictures need no earlier one
};
constexpr Case kCases[] = {
    {"OpenGroups", "h264-open.h264", "avc "_codec, "nv12"_format},
    {"ClosedGroups", "h264-closed.h264", "avc "_codec, "nv12"_format},
    {"KeyFramesOnly", "h264-intra.h264", "avc "_codec, "nv12"_format},
    {"HEVC", "hevc.hevc", "hevc"_codec, "y210"_format},
    {"MPEG2", "mpeg2-closed.mxf", "mpg2"_codec, "yv17"_format},
    {"LaterPieceThatStartsLate", "h264-open.h264", "avc "_codec, "nv12"_format, 100, 2},
    {"OldMatroxFile", "h264-open.h264", "avc "_codec, "nv12"_format, 0, 0, true},
};
class GOPDecoderManagerOfClip : public testing::TestWithParam<Case> {};

TEST_P(GOPDecoderManagerOfClip, EveryFrameEqualsTheOneThatFfmpegDecodes) {
    const Case& test = GetParam();
    constexpr size_t kFrames = 25;
    const test_support::TemporaryFolder folder;
    const std::string stream = test_support::Clip(test.stream);
    std::string path = stream;
    // A bare elementary stream is first wrapped into an MXF file, as the importer reads that; an
    // MXF clip is used where it is.
    if (!stream.ends_with(".mxf")) {
        path = folder / "clip.mxf";
        auto pictures = mxf_testing::SplitElementaryStream(stream);
        // Only the index entries of B pictures change. The pictures themselves stay, so ffmpeg's
        // result for the original stream still holds.
        for (auto& picture : pictures)
            if (test.isOldMatroxFile && picture.type == 'B') picture.flags = 0x10;
        mxf_testing::WriteOP1a(path, pictures);
    }
    const auto expected = DecodeInOrder(stream, kFrames);
    const int64_t count = std::ssize(expected) - test.trackOrigin;
    // Gives each order a clip of its own. The two essence fields have to be set before the first
    // request, since they decide which stored pictures a frame needs.
    const auto open = [&] {
        auto clip = std::make_unique<LongGOPClip>(path,
                                                  LongGOPClip::Description{.codec = test.codec,
                                                                           .pixelFormat = test.format,
                                                                           .width = expected[0].width,
                                                                           .height = expected[0].height,
                                                                           .startPosition = test.startPosition},
                                                  count);
        clip->essence->mTrackOrigin = test.trackOrigin;
        clip->essence->mIsOldMatroxFile = test.isOldMatroxFile;
        return clip;
    };

    std::vector<int64_t> forwards(count);
    std::iota(forwards.begin(), forwards.end(), 0);
    const std::vector<int64_t> backwards(forwards.rbegin(), forwards.rend());
    std::vector<int64_t> random = forwards;
    std::ranges::shuffle(random, std::minstd_rand());
    const auto isRight = [&](int64_t frame, const host::QPixReference& picture) {
        return Shows(picture, expected[frame + test.trackOrigin]);
    };
    for (const auto& order : {forwards, backwards, random}) {
        const auto clip = open();
        // The whole order is requested before the first wait, so the manager sees many open
        // requests at once. The last loop does the opposite and fetches one random frame at a
        // time.
        for (const int64_t frame : order) ASSERT_TRUE(clip->RequestFrame(test.startPosition + frame));
        for (const int64_t frame : order)
            ASSERT_TRUE(isRight(frame, clip->WaitForFrame(test.startPosition + frame))) << frame;
    }
    const auto clip = open();
    for (const int64_t frame : random)
        ASSERT_TRUE(isRight(frame, clip->FetchFrame(test.startPosition + frame))) << frame;
}
INSTANTIATE_TEST_SUITE_P(, GOPDecoderManagerOfClip, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

// ---- Work

constexpr int64_t kFrames = 50, kGroup = 12;

/// A clip with closed groups.
class SmallClip {
public:
    SmallClip() {
        mxf_testing::WriteOP1a(mPath, mxf_testing::SplitElementaryStream(test_support::Clip("h264-closed.h264")));
    }
    std::unique_ptr<LongGOPClip> Open() const {
        return std::make_unique<LongGOPClip>(mPath, LongGOPClip::Description{"avc "_codec, "nv12"_format, 320, 180},
                                             kFrames);
    }

private:
    // Must be declared before the path, which is built from it; the constructor's body then writes
    // the file when both exist.
    const test_support::TemporaryFolder mFolder;
    const std::string mPath = mFolder / "clip.mxf";
};

/// Counts what the traces tell, for as long as it lives.
class TraceCounts {
public:
    TraceCounts() {
        for (const char* category : {"GOPDecoder", "GOPDecoderManager"}) zelcore::debug::SetTraceLevel(category, 8);
        // The sink keeps a pointer to this object, so the destructor has to take it away. As the
        // process has one sink, two of these objects must not live at once.
        zelcore::debug::SetTraceSink([this](const char*, int, std::string_view text) {
            readsQueued += text.starts_with("Read queued");
            unitsRead += text.starts_with("Edit Unit");
            framesStashed += text.find("Stashing frame") != text.npos;
            // A start is added before the maximum is taken and an end is subtracted after it, so
            // mostDecodes sees each decode while it runs.
            mDecodes += text.starts_with("Decode started");
            mostDecodes = std::max<int>(mostDecodes, mDecodes);
            mDecodes -= text.starts_with("DecodeGOP decoded");
        });
    }
    ~TraceCounts() {
        for (const char* category : {"GOPDecoder", "GOPDecoderManager"}) zelcore::debug::SetTraceLevel(category, 0);
        zelcore::debug::SetTraceSink({});
    }

    std::atomic<int> readsQueued = 0, unitsRead = 0, framesStashed = 0;
    std::atomic<int> mostDecodes = 0; ///< at once

private:
    int mDecodes = 0;
};

TEST(GOPDecoderManager, ReadsOneGroupAtATimeAndDecodesFew) {
    const SmallClip small;
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    for (const int mostDecodes : {2, 1}) {
        // Set before the clip is opened, so that its manager works with this limit from the start.
        settings.SetEntry("GOPDecoderManager.maximumConcurrentDecodes", std::to_string(mostDecodes));
        const auto clip = small.Open();
        TraceCounts counts;
        {
            // While the test holds the file no read can finish. Requests for five groups, at 0,
            // 12, 24, 36 and 48, must therefore have queued just one read; the others wait for
            // their turn.
            const zelcore::threads::ScopedLock fileIsBusy(*clip->file->mMutex);
            for (int64_t frame = 0; frame < kFrames; frame += kGroup) EXPECT_TRUE(clip->RequestFrame(frame));
            EXPECT_EQ(counts.readsQueued, 1);
        }
        // Only the first frame of each group was requested, yet all 50 arrive, since groups are
        // decoded whole.
        for (int64_t frame = 0; frame < kFrames; ++frame) EXPECT_TRUE(clip->WaitForFrame(frame));
        EXPECT_LE(counts.mostDecodes, mostDecodes);
    }
    settings.RemoveEntry("GOPDecoderManager.maximumConcurrentDecodes");
}

TEST(GOPDecoderManager, PlayingForwardsReadsAndDecodesEachPictureOnce) {
    const SmallClip small;
    const auto clip = small.Open();
    const TraceCounts counts;
    constexpr int64_t kAhead = 5;
    // Starts at -5 so that the first rounds only request frames 0 to 4. Then each round waits for
    // one frame and requests the one five ahead, and the last five rounds only wait.
    for (int64_t frame = -kAhead; frame < kFrames; ++frame) {
        EXPECT_TRUE(frame + kAhead >= kFrames || clip->RequestFrame(frame + kAhead));
        EXPECT_TRUE(frame < 0 || clip->WaitForFrame(frame));
    }
    // Equality matters here: more would mean that a group was read again, for instance when
    // playing crosses from frame 11 to 12.
    EXPECT_EQ(counts.unitsRead, kFrames);
    EXPECT_EQ(counts.framesStashed, kFrames);
}

TEST(GOPDecoderManager, SteppingForwardsReadsAndDecodesEachPictureOnce) {
    const SmallClip small;
    const auto clip = small.Open();
    const TraceCounts counts;
    // Nothing is requested ahead, so the decoder has to go on from where the previous fetch left
    // it.
    for (int64_t frame = 0; frame < kFrames; ++frame) EXPECT_TRUE(clip->FetchFrame(frame));
    EXPECT_EQ(counts.unitsRead, kFrames);
    EXPECT_EQ(counts.framesStashed, kFrames);
}

TEST(GOPDecoderManager, JumpingAboutInAClipTakesFewDecoders) {
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    settings.SetEntry("GOPDecoderManager.DecodeFullGOP", "false"); // each group rests after its first picture
    const SmallClip small;
    const auto clip = small.Open();
    for (int64_t frame = 0; frame < kFrames; frame += kGroup) {
        EXPECT_TRUE(clip->FetchFrame(frame));
        // Lets the decoder of this group come to rest before the next jump, so the number of
        // decoders does not depend on timing.
        zelcore::threads::ThreadPool::WaitUntilAllRest();
    }
    settings.RemoveEntry("GOPDecoderManager.DecodeFullGOP");
    clip->file->EndWorkForLater();
    // Borrowed decoders are kept here until the pool has no more for this importer; if they were
    // given back at once, the loop would meet the same ones again. Five groups were visited but
    // only three decoders may exist.
    std::vector<std::shared_ptr<bufstream>> decoders;
    const auto key = static_cast<int32_t>(clip->state->GetImporterID());
    while (auto decoder = MainConceptDecoder::sDecoderPool.BorrowInstance(key)) decoders.push_back(std::move(decoder));
    EXPECT_EQ(decoders.size(), 3u) << "two that rest, and one at work";
}

TEST(GOPDecoderManager, ManyClipsInTurnGoOnFromTheirPlaces) {
    constexpr int kClips = 24, kRounds = 8, kMostGroupsOfClip = 2;
    const test_support::DebugEntry eachRestsAfterItsPicture("GOPDecoderManager.DecodeFullGOP", "false");
    const SmallClip small;
    std::vector<std::unique_ptr<LongGOPClip>> clips(kClips);
    for (auto& clip : clips) clip = small.Open();
    const TraceCounts counts;
    // Each clip is left for 23 others before its next frame is asked for. All eight frames lie in
    // its first group, so going on needs few reads: at most 24 * 2 = 48, where starting anew each
    // time would take 24 * 8 = 192.
    for (int64_t frame = 0; frame < kRounds; ++frame)
        for (const auto& clip : clips) EXPECT_TRUE(clip->FetchFrame(frame));
    EXPECT_LE(counts.readsQueued, kClips * kMostGroupsOfClip);
}

/// While it lives, the host's cache holds few pictures of the small clip.
class SmallCache {
public:
    // An nv12 picture takes one and a half bytes per pixel, here 86400, so a cache of one megabyte
    // holds 12.
    static constexpr int64_t kPictures = (1 << 20) / (320 * 180 * 3 / 2);
    SmallCache() { zelcore::debug::DebugDatabase::Instance().SetEntry("host.FrameCacheMegabytes", "1"); }
    ~SmallCache() { zelcore::debug::DebugDatabase::Instance().RemoveEntry("host.FrameCacheMegabytes"); }
};

// The clip is one group of more pictures than the cache holds, so the group cannot be delivered at
// once. The decoder has to pause when enough pictures are there and go on as later frames are
// requested.
TEST(GOPDecoderManager, AGroupMayBeLargerThanTheCache) {
    const SmallCache cache;
    const test_support::TemporaryFolder folder;
    mxf_testing::WriteOP1a(folder / "clip.mxf",
                           mxf_testing::SplitElementaryStream(test_support::Clip("h264-one-group.h264")));
    const LongGOPClip clip(folder / "clip.mxf", {"avc "_codec, "nv12"_format, 320, 180}, kFrames);
    const TraceCounts counts;
    // As many as a player keeps there, beside the one that is shown and the one before it.
    const int64_t ahead = SmallCache::kPictures - 2;
    for (int64_t frame = 0; frame < ahead; ++frame) EXPECT_TRUE(clip.RequestFrame(frame));
    for (int64_t frame = 0; frame < kFrames; ++frame) {
        // FindFrame does not wait, so the work has to be over before the frame is looked up.
        zelcore::threads::ThreadPool::WaitUntilAllRest();
        EXPECT_TRUE(clip.FindFrame(frame)) << frame;
        // Drops the frame that was shown, which makes room for the one requested next.
        host::FrameCache::Instance().Forget({clip.state->GetImporterID(), 0, static_cast<uint32_t>(frame), {}, {}});
        EXPECT_TRUE(frame + ahead >= kFrames || clip.RequestFrame(frame + ahead));
    }
    // Each picture was delivered once, so the decoder never went back to the start of the group.
    EXPECT_EQ(counts.framesStashed, kFrames);
}

/// Another thread holds the file, so that reads wait, until it is released.
class BusyFile {
public:
    // The constructor returns only when the thread has the lock, so whatever is requested
    // afterwards is certain to find the file busy. The thread also holds a share in the file until
    // it ends.
    explicit BusyFile(std::shared_ptr<MediaFileDescriptor> file) {
        std::promise<void> isLocked;
        mHolder = std::jthread([&, file = std::move(file), isReleased = mIsReleased.get_future()] {
            const zelcore::threads::ScopedLock lock(*file->mMutex);
            isLocked.set_value();
            isReleased.wait();
        });
        isLocked.get_future().wait();
    }
    // Has to be called exactly once before the object is destroyed: the thread waits for this
    // promise, and joining it without the signal would never end. After the join the lock and the
    // share in the file are gone.
    void Release() {
        mIsReleased.set_value();
        mHolder.join();
    }

private:
    std::promise<void> mIsReleased;
    std::jthread mHolder;
};

TEST(GOPDecoderManagerThreads, AClosedFileAnswersAllRequestsAndTakesNoMore) {
    const SmallClip small;
    const auto clip = small.Open();
    host::HostReports::Instance().Clear();
    // Whoever reads holds the log, also while he waits for the file.
    const test_support::DebugEntry profiling("zelcore.ProfilingVolume", "6");
    // The log is shared, so its use count rises when a read begins. That tells the test that a
    // read is at work although it is stuck at the file's mutex.
    const auto reads = zelcore::debug::CodeProfilerManager::CreateNewProfileDataLog("Zarquin::ReadGOP", 6);
    const auto holdersAtRest = reads.use_count();
    BusyFile busy(clip->file);
    constexpr int64_t kAsked[] = {0, 5, kGroup, 2 * kGroup};
    for (const int64_t frame : kAsked) EXPECT_TRUE(clip->RequestFrame(frame));
    auto& manager = clip->file->GetGOPDecoderManager();
    const auto fetch = [&] { return clip->FetchFrame(kGroup + 1) != nullptr; };
    // The fetch of frame 13 runs on a thread of its own because it blocks. The loop below goes on
    // only when it waits and a read has begun, so Close meets both.
    auto waiting = std::async(std::launch::async, fetch);
    while (!manager.HasWaiter() || reads.use_count() == holdersAtRest) std::this_thread::yield();

    // Close has to wait for the read at work, which the test still holds up, so it runs on another
    // thread. The waiting fetch must be answered with a failure before that.
    auto closing = std::async(std::launch::async, [&] { manager.Close(); });
    EXPECT_FALSE(waiting.get()) << "before the read that is at work has ended";
    // After 20 milliseconds Close has still not returned, since the read cannot end before the
    // file is released.
    EXPECT_EQ(closing.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    busy.Release();
    closing.get();
    EXPECT_FALSE(clip->RequestFrame(0));
    EXPECT_FALSE(fetch());
    // Reports may come from work that ends after Close, so they are counted only when the pool
    // rests. The four requested frames are reported, and the fetch of frame 13, which had its
    // answer directly, adds none.
    zelcore::threads::ThreadPool::WaitUntilAllRest();
    EXPECT_EQ(host::HostReports::Instance().GetFrameErrors().size(), std::size(kAsked)) << "once each";
    for (const int64_t frame : kAsked) EXPECT_FALSE(clip->FindFrame(frame));
}

TEST(GOPDecoderManager, FramesArriveInTheColoursThatEachRequestNames) {
    const SmallClip small;
    const auto clip = small.Open();
    constexpr VmSDKGuid kColors{{1, 2, 3}};
    // The same frame is under way in the default colours when it is asked for in others. Neither
    // request may be answered with the other's picture, and the second must not displace the
    // first.
    EXPECT_TRUE(clip->RequestFrame(3));
    QPixHandle picture = nullptr;
    EXPECT_TRUE(clip->file->GetGOPDecoderManager().DecodeRequest(
        3, clip->GetSize(), clip->state->GetImporterID(), clip->file, clip->essence, {}, kColors, false, &picture));
    EXPECT_TRUE(host::QPixReference(picture));
    EXPECT_TRUE(clip->FetchFrame(3));
}

/// True when nobody has the file any more, perhaps after some time.
bool IsFreed(const std::weak_ptr<MediaFileDescriptor>& file) {
    // Looks every 10 milliseconds for up to 10 seconds, as work in the background may hold the
    // file a little longer. A weak pointer is passed so that the test itself does not keep the
    // file alive.
    for (int i = 0; i < 1000 && !file.expired(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return file.expired();
}

TEST(GOPDecoderManagerThreads, CancelsSpareWhoWaitsAndFreeTheFile) {
    const SmallClip small;
    auto clip = small.Open();
    BusyFile busy(clip->file);
    for (int64_t frame = 0; frame < kFrames; frame += kGroup) EXPECT_TRUE(clip->RequestFrame(frame));
    // Frame 13 belongs to the second group, which was also requested ahead. Cancelling those
    // requests must not take the group away from the thread that waits for it.
    auto waiting = std::async(std::launch::async, [&] { return clip->FetchFrame(kGroup + 1) != nullptr; });
    auto& manager = clip->file->GetGOPDecoderManager();
    manager.CancelFrame(0, clip->GetSize(), clip->GetHostFrames().GetIdentifier());
    manager.CancelAllFrames();
    // Also ends the helper's share in the file, without which the file could not be freed below.
    busy.Release();
    EXPECT_TRUE(waiting.get());
    const std::weak_ptr file = clip->file;
    // Drops the test's last share; from here on only leftover work could keep the file.
    clip.reset();
    EXPECT_TRUE(IsFreed(file));
}

TEST(GOPDecoderManagerThreads, AStormOfRequestsLeavesNothingBehind) {
    const SmallClip small;
    auto clip = small.Open();
    std::vector<std::jthread> hosts;
    for (uint32_t seed = 1; seed <= 4; ++seed) {
        hosts.emplace_back([&, seed] {
            std::minstd_rand random(seed);
            auto& manager = clip->file->GetGOPDecoderManager();
            for (int i = 0; i < 60; ++i) {
                const auto frame = static_cast<int64_t>(random() % kFrames);
                // Of eight draws one fetches, one cancels everything, one cancels a frame, one
                // requests with the extra flag, and the other four are plain requests. A fetch
                // must succeed even when another thread cancels everything at that moment.
                switch (random() % 8) {
                case 0:
                    EXPECT_TRUE(clip->FetchFrame(frame));
                    break;
                case 1:
                    manager.CancelAllFrames();
                    break;
                case 2:
                    manager.CancelFrame(frame, clip->GetSize(), clip->GetHostFrames().GetIdentifier());
                    break;
                case 3:
                    EXPECT_TRUE(clip->RequestFrame(frame, true));
                    break;
                default:
                    EXPECT_TRUE(clip->RequestFrame(frame));
                }
            }
        });
    }
    // Joins the four threads, which use the clip by reference, before it is fetched from once more
    // and destroyed.
    hosts.clear();
    EXPECT_TRUE(clip->FetchFrame(kFrames - 1));
    const std::weak_ptr file = clip->file;
    clip.reset();
    EXPECT_TRUE(IsFreed(file));
}

} // namespace
} // namespace GOPDecoderManagerTest

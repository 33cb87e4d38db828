/*
 * Runs decode requests for long-GOP clips through a real decode queue and checks the pictures that
 * reach the host. A clip makes the request for a frame, the queue carries it out on other threads,
 * and after WaitUntilIdle the test looks the frame up in the clip and compares it with ffmpeg's
 * picture. Lookups before that wait could miss pictures still being decoded. The debug database,
 * the host's reports and the frame cache are singletons shared by the tests, so settings are taken
 * back and reports are cleared before they are counted. However a request ends, the clip must be
 * idle afterwards.
 */
#include "Decoding/GOPDecodeRequest.h"

#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "importer/support/LongGOPClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegPictures.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numeric>
#include <random>
#include <thread>

namespace GOPDecodeRequestTest {
using namespace Zarquin;
using test_support::DecodedClip;
using test_support::LongGOPClip;
using test_support::PictureCodes;

namespace {

std::shared_ptr<QB::IdentifiedDecodeQueue> MakeQueue() {
    // Both numbers follow the executor's concurrency, so the load on the queue grows with the
    // machine that runs the test.
    const auto executor = zelcore::threads::CreateCPUBoundExecutor();
    const auto width = static_cast<int32_t>(executor->GetConcurrency());
    return QB::CreateIdentifiedDecodeQueue(executor, width, 2 * width, false);
}

/// Every picture at the place where it is shown.
std::vector<const PictureCodes*> GetShownPictures(const DecodedClip& clip) {
    // A unit shown beyond the end of the list is skipped, and a place whose picture is stored
    // after the last decoded unit stays null. The pointers lead into the clip, which must outlive
    // the list.
    std::vector<const PictureCodes*> shown(clip.units.size());
    for (size_t unit = 0; unit < clip.units.size(); ++unit)
        if (clip.shown[unit] < std::ssize(shown)) shown[clip.shown[unit]] = &clip.units[unit].picture;
    return shown;
}

// The span only borrows the pixels, so the reference must be held for as long as the bytes are
// read.
std::span<const uint8_t> GetBytes(const host::QPixReference& picture) {
    const host::Picture& bytes = host::GetPicture(picture.get());
    return {bytes.pixels.get(), bytes.byteSize};
}

/// Two or three groups of each clip.
constexpr size_t kFrames = 30;

struct LongGOPCase {
    const char* clip;
    // Four characters and the terminating zero.
    char format[5];
    const char* bufferHeight; ///< that the decoder wants
};
constexpr LongGOPCase kCases[] = {
    {"mpeg2-open.mxf", "yuy3", "0"},
    {"mpeg2-open.mxf", "yuy3", "1088"},
    {"mpeg2-closed.mxf", "yv17", "0"},
    {"mpeg2-ntsc.mxf", "yuy3", "0"},
};
class GOPDecodeRequestOfClip : public testing::TestWithParam<LongGOPCase> {
protected:
    // The entry is set before the test body opens a clip and removed in TearDown, because it would
    // otherwise reach the tests that run later in the same process.
    void SetUp() override {
        zelcore::debug::DebugDatabase::Instance().SetEntry("Brastel.DecodeBufferHeight", GetParam().bufferHeight);
    }
    void TearDown() override { zelcore::debug::DebugDatabase::Instance().RemoveEntry("Brastel.DecodeBufferHeight"); }
};

TEST_P(GOPDecodeRequestOfClip, EveryFrameInAnyOrderEqualsTheOneThatFfmpegDecodes) {
    const std::string path = test_support::Clip(GetParam().clip);
    const DecodedClip decoded = test_support::DecodeWithFfmpeg(path, kFrames);
    const auto shown = GetShownPictures(decoded);
    // Frames 0 to 26 of the 30 are compared. For the last three, the list of shown pictures may
    // hold null, which the comparison below would dereference.
    std::vector<int64_t> forwards(kFrames - 3); // the last ones may be stored further on
    std::iota(forwards.begin(), forwards.end(), 0);
    std::vector<int64_t> backwards(forwards.rbegin(), forwards.rend()), shuffled = forwards;
    // The generator has its default seed, so the shuffled order is the same in each run and a
    // failure can be repeated.
    std::ranges::shuffle(shuffled, std::minstd_rand());

    // Outlives the three passes. The forward pass compares each picture with ffmpeg's and keeps it
    // here; the backward and shuffled passes must then give exactly the same bytes, whatever was
    // decoded before them.
    std::vector<host::QPixReference> pictures(forwards.size());
    for (const auto& frames : {forwards, backwards, shuffled}) {
        const LongGOPClip clip(path,
                               {.codec = "mpg2"_codec,
                                .pixelFormat = MakePixelFormatName(GetParam().format),
                                .width = shown[0]->width,
                                .height = shown[0]->height},
                               kFrames);
        const auto queue = MakeQueue();
        // The whole order is queued before anything is awaited, so requests for frames of one
        // group overlap.
        for (const int64_t frame : frames) queue->Queue(clip.MakeGOPRequest(frame));
        queue->WaitUntilIdle();
        EXPECT_TRUE(clip.IsIdle());
        for (const int64_t frame : frames) {
            auto picture = clip.FindFrame(frame);
            ASSERT_TRUE(picture) << frame;
            if (pictures[frame]) {
                ASSERT_TRUE(std::ranges::equal(GetBytes(picture), GetBytes(pictures[frame]))) << frame;
            } else {
                ASSERT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == *shown[frame]) << frame;
                pictures[frame] = std::move(picture);
            }
        }
    }
}
// GoogleTest allows no dots or hyphens in these names, so "mpeg2-open.mxf" with "1088" becomes
// "mpeg2openmxf1088". The height also keeps the two cases of that clip apart, as names must
// differ.
INSTANTIATE_TEST_SUITE_P(, GOPDecodeRequestOfClip, testing::ValuesIn(kCases), [](const auto& info) {
    std::string name = std::string(info.param.clip) + info.param.bufferHeight;
    std::erase_if(name, [](char c) { return !std::isalnum(c); });
    return name;
});

/// 75 frames in chunks of two seconds, as cameras write small copies of their recordings.
void WriteProxy(const std::string& path, const DecodedClip& second) {
    using mxf_testing::operator+;
    mxf_testing::Bytes bytes;
    // Joins the pictures of one second into a single block, since a chunk is stored as one edit
    // unit.
    for (const auto& unit : second.units) bytes.insert(bytes.end(), unit.bytes.begin(), unit.bytes.end());
    // At an edit rate of 1/2 a unit lasts two seconds: the first holds 50 pictures and the second
    // only 25. The four timeline tracks are then set to 25 per second, so that positions still
    // count single frames.
    mxf_testing::WriteOP1a(
        path, {bytes + bytes, bytes}, {},
        {.pictureCoding = mxf_testing::coding::kMPEG4,
         .editRate = {1, 2},
         .adjust = [](mxf_testing::Metadata& metadata) {
             for (uint32_t track = 0; track < 4; ++track)
                 metadata.Get("TimelineTrack", track).Put("EditRate", MSDK::Pro::Types::Rational(25, 1));
         }});
}

TEST(GOPDecodeRequest, ProxyFilesAreDecodedInChunks) {
    const DecodedClip second = test_support::DecodeWithFfmpeg(test_support::Clip("mpeg4.m4v"), 100);
    // The file's 75 frames and the modulus in the comparison below both rest on exactly 25
    // pictures.
    ASSERT_EQ(second.units.size(), 25u);
    const test_support::TemporaryFolder folder;
    WriteProxy(folder / "proxy.mxf", second);
    const LongGOPClip clip(folder / "proxy.mxf",
                           {.codec = "mpg4"_codec, .pixelFormat = "yv17"_format, .width = 480, .height = 270}, 72);
    clip.essence->mStreamFlags |= EssenceDescriptor::kProxy;
    // With an origin of 3, frame 0 is the fourth picture of the file, and 72 of its 75 frames
    // remain.
    clip.essence->mTrackOrigin = 3;

    const auto queue = MakeQueue();
    // One frame from each chunk is enough to bring all 72. Frame 47 is picture 50, the first of
    // the second chunk, and frame 3 is picture 6 in the first.
    for (const int64_t frame : {47, 3}) queue->Queue(clip.MakeGOPRequest(frame));
    queue->WaitUntilIdle();
    EXPECT_TRUE(clip.IsIdle());
    for (int64_t frame = 0; frame < 72; ++frame) {
        const auto picture = clip.FindFrame(frame);
        ASSERT_TRUE(picture) << frame;
        // The same second repeats, so frame 47 must show unit (47 + 3) % 25 = 0.
        EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == second.units[(frame + 3) % 25].picture)
            << frame;
    }
}

TEST(GOPDecodeRequest, AFrameThatDoesNotComeIsReportedOnce) {
    const std::string path = test_support::Clip("mpeg2-closed.mxf");
    const LongGOPClip::Description description{"mpg2"_codec, "yv17"_format, 1280, 720};
    struct Case {
        const char* what;
        std::function<void(LongGOPClip&)> breakClip;
    };
    const Case kCases[] = {
        {"cannot be read", [](LongGOPClip& clip) { clip.file->ReleaseIndexTable(); }},
        {"cannot be decoded", [](LongGOPClip& clip) { clip.essence->mCodec = "????"_codec; }},
    };
    for (const Case& test : kCases) {
        LongGOPClip clip(path, description, 150);
        // The clip is broken after it has been opened but before its request is made, so the
        // failure arises in the request and not in opening.
        test.breakClip(clip);
        host::HostReports::Instance().Clear();
        const auto queue = MakeQueue();
        queue->Queue(clip.MakeGOPRequest(7));
        queue->WaitUntilIdle();
        const auto reports = host::HostReports::Instance().GetFrameErrors();
        // Stops the test here if the number is wrong, as the next line reads the first report.
        ASSERT_EQ(reports.size(), 1u) << test.what;
        EXPECT_EQ(reports[0].ticks, 7 * LongGOPClip::kTicksPerFrame) << test.what;
        EXPECT_TRUE(clip.IsIdle()) << test.what;
    }
}

TEST(GOPDecodeRequest, AFileThatHasJustBegunShowsBlack) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "growing.mxf";
    // The writer stays alive until the end of the test, so the file is read while it is still
    // being written and holds a single access unit.
    mxf_testing::OP1aWriter writer(path);
    writer.Append(std::vector<mxf_testing::AccessUnit>{mxf_testing::Bytes(20000)});
    const LongGOPClip clip(path, {"mpg2"_codec, "yv17"_format, 64, 32}, 1);
    host::HostReports::Instance().Clear();
    const auto queue = MakeQueue();
    queue->Queue(clip.MakeGOPRequest(0));
    queue->WaitUntilIdle();
    const auto picture = clip.FindFrame(0);
    ASSERT_TRUE(picture);
    const auto codes = test_support::GetCodes(host::GetPicture(picture.get())).codes;
    // In video range black is 16 in luma and 128 in chroma. The first 64 * 32 = 2048 codes are
    // luma and the rest chroma.
    constexpr size_t kLuma = 64 * 32;
    EXPECT_EQ(std::ranges::count(std::span(codes).first(kLuma), 16), static_cast<ptrdiff_t>(kLuma));
    EXPECT_EQ(std::ranges::count(std::span(codes).subspan(kLuma), 128), static_cast<ptrdiff_t>(codes.size() - kLuma));
    EXPECT_TRUE(host::HostReports::Instance().GetFrameErrors().empty());
}

TEST(GOPDecodeRequestThreads, CancelledAndFlushedFramesLeaveNothingBehind) {
    constexpr int64_t kSome = 40;
    const LongGOPClip clip(test_support::Clip("mpeg2-closed.mxf"), {"mpg2"_codec, "yv17"_format, 1280, 720}, 150);
    std::vector<std::jthread> hosts;
    // Three hosts, each with a queue of its own, share one clip. They draw from only 40 frames, so
    // they often ask for, cancel and purge the same ones at the same time.
    for (uint32_t seed = 1; seed <= 3; ++seed) {
        // The seed is captured by value, because the loop changes its variable while the thread
        // runs.
        hosts.emplace_back([&, seed] {
            const auto queue = MakeQueue();
            std::minstd_rand random(seed);
            for (int i = 0; i < 60; ++i) {
                const auto request = clip.MakeGOPRequest(random() % kSome);
                uint8_t identifier[16];
                request->GetIdentifier(identifier);
                queue->Queue(request);
                if (random() % 2) queue->Cancel(identifier);
                if (random() % 16 == 0) queue->CancelAll();
                if (random() % 16 == 0) clip.FetchFrame(random() % kSome);
                if (random() % 16 == 0) host::FrameCache::Instance().PurgeImporter(clip.state->GetImporterID());
            }
            // Work that was not cancelled has to end before the thread gives up its queue.
            queue->WaitUntilIdle();
        });
    }
    // Destroying the threads joins them; only then can the clip be expected to rest. The fetch at
    // the end shows that it still delivers.
    hosts.clear();
    EXPECT_TRUE(clip.IsIdle());
    EXPECT_TRUE(clip.FetchFrame(0));
}

} // namespace
} // namespace GOPDecodeRequestTest

/*
 * Checks that a picture from a long group reaches whoever asks for it with FetchFrame, whatever
 * another decoder or the frame cache does meanwhile. The first test puts a second decoder on the
 * same group and lets a thread wait for it. The second gives the cache less room than a group and
 * purges it during decoding. Both end with an idle clip, so no work on a group is left behind.
 */
#include "Decoding/GOPDecoderDeprecated.h"
#include "importer/support/LongGOPClip.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

namespace MediaFileGOPFramesTest {
using namespace Zarquin;
using test_support::LongGOPClip;

namespace {

constexpr int64_t kFrame = 4;
const LongGOPClip::Description kDescription{"mpg2"_codec, "yv17"_format, 1280, 720};

// Works on the clip's own essence and file, so FetchFrame meets its group among the file's groups
// in flight.
struct OtherDecoder : GOPDecoderDeprecated {
    explicit OtherDecoder(const LongGOPClip& clip)
        : GOPDecoderDeprecated(clip.essence, clip.file, clip.GetSize(),
                               Importer::HostFrames(clip.state->GetImporterID(), nullptr, {}), false) {}
};

// Returns once a thread stands at a gate. Without this the other decoder could be finished or gone
// before anybody waited for it.
void WaitForSomebodyAtAGate(const LongGOPClip& clip) {
    while (clip.file->GetGroupsInFlight().CountGates() == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

} // namespace

TEST(MediaFileGOPFramesThreads, WhoWaitsGetsTheFrameWhateverBecomesOfTheOtherDecoder) {
    struct Case {
        const char* what;
        bool isDecoded;
    };
    constexpr Case kCases[] = {
        {"it brings the frame", true},
        {"it is given up", false},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        // Nobody waits longer than two seconds, and under a sanitizer a group of large pictures may take that long.
        const LongGOPClip clip(test_support::Clip("mpeg2-narrow.mxf"), {"mpg2"_codec, "yv17"_format, 330, 180}, 5);
        // An optional, so that the decoder can be destroyed while the thread still waits.
        std::optional<OtherDecoder> other(std::in_place, clip);
        ASSERT_EQ(other->ReadGOP(kFrame, true), host::kNoError);
        host::QPixReference picture;
        std::jthread waiting([&] { picture = clip.FetchFrame(kFrame); });
        WaitForSomebodyAtAGate(clip);
        other->CancelFrameInGOP(kFrame);
        if (test.isDecoded) other->DecodeGOP();
        other.reset();
        // The thread writes the picture, so it may be read only after the join.
        waiting.join();
        EXPECT_TRUE(picture);
        EXPECT_TRUE(clip.IsIdle());
    }
}

TEST(MediaFileGOPFrames, APictureOfALongGroupComesWithoutAllThatFollow) {
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    settings.SetEntry("host.FrameCacheMegabytes", "1"); // less than a group
    const LongGOPClip clip(test_support::Clip("mpeg2-long-groups.mxf"), {"mpg2"_codec, "yv17"_format, 96, 64}, 537);
    std::atomic<int> stashed = 0;
    zelcore::debug::SetTraceLevel("Zarquin", 7);
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) {
        // The counter equals 20 just once, so the cache is purged a single time, in the midst of
        // the decoding.
        const bool isStashed = text.find("Stashing frame") != text.npos;
        // Other clips need the cache too.
        if (isStashed && ++stashed == 20) host::FrameCache::Instance().PurgeImporter(clip.state->GetImporterID());
    });
    EXPECT_TRUE(clip.FetchFrame(5));
    EXPECT_LE(stashed, 40);
    for (const int64_t frame : {100, 257, 256, 99}) EXPECT_TRUE(clip.FetchFrame(frame)) << frame;
    EXPECT_TRUE(clip.IsIdle());
    // The sink refers to local variables and has to go before they do.
    zelcore::debug::SetTraceSink({});
    zelcore::debug::SetTraceLevel("Zarquin", 0);
    settings.RemoveEntry("host.FrameCacheMegabytes");
}
} // namespace MediaFileGOPFramesTest

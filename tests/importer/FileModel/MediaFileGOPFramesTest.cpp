#include "Decoding/GOPDecoderDeprecated.h"
#include "importer/support/LongGOPClip.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

namespace MediaFileGOPFramesTest {
using namespace Zarquin;
using test_support::LongGOPClip;

namespace {

constexpr int64_t kFrame = 4;
const LongGOPClip::Description kDescription{"mpg2"_codec, "yv17"_format, 1280, 720};

struct OtherDecoder : GOPDecoderDeprecated {
    explicit OtherDecoder(const LongGOPClip& clip)
        : GOPDecoderDeprecated(clip.essence, clip.file, clip.GetSize(),
                               Importer::HostFrames(clip.state->GetImporterID(), nullptr, {}), false) {}
};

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
        std::optional<OtherDecoder> other(std::in_place, clip);
        ASSERT_EQ(other->ReadGOP(kFrame, true), host::kNoError);
        host::QPixReference picture;
        std::jthread waiting([&] { picture = clip.FetchFrame(kFrame); });
        WaitForSomebodyAtAGate(clip);
        other->CancelFrameInGOP(kFrame);
        if (test.isDecoded) other->DecodeGOP();
        other.reset();
        waiting.join();
        EXPECT_TRUE(picture);
        EXPECT_TRUE(clip.IsIdle());
    }
}
} // namespace MediaFileGOPFramesTest

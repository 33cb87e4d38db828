#include "Benchmark.h"
#include "importer/support/LongGOPClip.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"

#include <algorithm>
#include <span>
#include <stdexcept>

namespace {

using test_support::LongGOPClip;
using Zarquin::operator""_codec;
using Zarquin::operator""_format;

struct Case {
    const char* clip;
    int64_t frames; ///< of the clip
    LongGOPClip::Description description;
};
const Case kIntraClips[] = {
    {"dnxhd.mxf", 25, {"dnhd"_codec, "uyv7"_format, 1920, 1080, 0, 1237}},
    {"prores.mxf", 24, {"apch"_codec, "v211"_format, 1920, 1080}},
    {"avci100.mxf", 25, {"avci"_codec, "v211"_format, 1920, 1080}},
    {"jpeg2000.mxf", 12, {"kaka"_codec, "uyv7"_format, 640, 360}},
};
const Case kMPEG2Clips[] = {
    {"mpeg2-open.mxf", 50, {"mpg2"_codec, "yuy3"_format, 1920, 1080}},
    {"mpeg2-closed.mxf", 150, {"mpg2"_codec, "yv17"_format, 1280, 720}},
    {"mpeg2-ntsc.mxf", 90, {"mpg2"_codec, "yuy3"_format, 1920, 1080}},
};
constexpr int kRepeats = 12; ///< of the clip, so that starting ffmpeg costs little

/// Every frame once, in order: as a player that asks for some frames ahead and shows each as soon as it is there.
template <class MakeRequest>
void Play(const LongGOPClip& clip, int64_t frames, const MakeRequest& makeRequest) {
    const auto executor = zelcore::threads::CreateCPUBoundExecutor();
    const auto width = static_cast<int32_t>(executor->GetConcurrency());
    const auto queue = QB::CreateIdentifiedDecodeQueue(executor, width, 2 * width, false);
    constexpr int64_t kFramesAhead = 32;
    int64_t asked = 0;
    for (int64_t shown = 0; shown < frames; ++shown) {
        for (; asked < std::min(frames, shown + kFramesAhead); ++asked) queue->Queue(makeRequest(asked));
        if (!clip.WaitForFrame(shown)) throw std::runtime_error("missing frame " + std::to_string(shown));
    }
}

template <class PlayClip>
void CompareWithFfmpeg(std::span<const Case> cases, const PlayClip& play) {
    // As after some minutes of playing, when each new picture takes the place of an old one.
    zelcore::debug::DebugDatabase::Instance().SetEntry("host.FrameCacheMegabytes", "400");
    const test_support::TemporaryFolder folder;
    for (const Case& test : cases) {
        const std::string path = folder / test.clip;
        benchmark::Shell("ffmpeg -v error -stream_loop " + std::to_string(kRepeats - 1) + " -i " +
                         test_support::Clip(test.clip) + " -map 0:v -c copy " + path);
        const int64_t frames = kRepeats * test.frames;
        benchmark::Compare(
            test.clip, [&] { play(LongGOPClip(path, test.description, frames), frames); },
            [&] { benchmark::Shell("ffmpeg -v error -i " + path + " -f null -"); });
    }
}

void PlayIntraClips() {
    CompareWithFfmpeg(kIntraClips, [](const LongGOPClip& clip, int64_t frames) {
        Play(clip, frames, [&](int64_t frame) { return clip.MakeRequest(frame, clip.essence->mPixelFormat); });
    });
}

void PlayMPEG2Clips() {
    CompareWithFfmpeg(kMPEG2Clips, [](const LongGOPClip& clip, int64_t frames) {
        Play(clip, frames, [&](int64_t frame) { return clip.MakeGOPRequest(frame); });
    });
}

const benchmark::Group kIntraGroup("intra-playback", PlayIntraClips);
const benchmark::Group kMPEG2Group("mpeg2-playback", PlayMPEG2Clips);

} // namespace

/*
 * Plays clips whose pictures stand alone through the host's decode queue, beside the ffmpeg
 * program decoding the same file. Run has ffmpeg repeat each test clip without encoding it again,
 * and Play queues a request for every frame, waits for the queue to empty and looks for the last
 * picture. The small frame cache set in Run applies to all clips.
 */
#include "Benchmark.h"
#include "importer/support/IntraClip.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"

#include <cstdlib>
#include <stdexcept>

namespace {

using test_support::IntraClip;
using Zarquin::operator""_codec;
using Zarquin::operator""_format;

struct Case {
    const char* clip;
    // Play counts on this being exact: 25 frames repeated 12 times are 300, and it looks for
    // number 299 at the end.
    int64_t frames; ///< of the clip
    IntraClip::Description description;
};
const Case kCases[] = {
    {"dnxhd.mxf", 25, {"dnhd"_codec, "uyv7"_format, 1920, 1080, 0, 1237}},
    {"prores.mxf", 24, {"apch"_codec, "v211"_format, 1920, 1080}},
    {"avci100.mxf", 25, {"avci"_codec, "v211"_format, 1920, 1080}},
    {"jpeg2000.mxf", 12, {"kaka"_codec, "uyv7"_format, 640, 360}},
};
constexpr int kRepeats = 12; ///< of the clip, so that starting ffmpeg costs little

void Shell(const std::string& command) {
    if (std::system(command.c_str()) != 0) throw std::runtime_error("failed: " + command);
}

/// Every frame once, in order, through the host's decode queue.
void Play(const std::string& path, const Case& test) {
    const IntraClip clip(path, test.description);
    const auto executor = zelcore::threads::CreateCPUBoundExecutor();
    // The queue gets its width from the executor, so that it can keep all of its threads busy.
    const auto width = static_cast<int32_t>(executor->GetConcurrency());
    const auto queue = QB::CreateIdentifiedDecodeQueue(executor, width, 2 * width, false);
    for (int64_t frame = 0; frame < kRepeats * test.frames; ++frame)
        queue->Queue(clip.MakeRequest(frame, test.description.pixelFormat));
    queue->WaitUntilIdle();
    // Only the last frame is looked for, since newer pictures may have pushed the early ones out
    // of the cache.
    if (!clip.FindFrame(kRepeats * test.frames - 1, test.description.pixelFormat))
        throw std::runtime_error("the last frame is missing");
}

void Run() {
    // As after some minutes of playing, when each new picture takes the place of an old one.
    zelcore::debug::DebugDatabase::Instance().SetEntry("host.FrameCacheMegabytes", "200");
    const test_support::TemporaryFolder folder;
    for (const Case& test : kCases) {
        const std::string path = folder / test.clip;
        // ffmpeg counts the repeats after the first pass, so 11 here gives 12 passes.
        Shell("ffmpeg -v error -stream_loop " + std::to_string(kRepeats - 1) + " -i " + test_support::Clip(test.clip) +
              " -map 0:v -c copy " + path);
        benchmark::Compare(
            test.clip, [&] { Play(path, test); }, [&] { Shell("ffmpeg -v error -i " + path + " -f null -"); });
    }
}

const benchmark::Group kGroup("intra-playback", Run);

} // namespace

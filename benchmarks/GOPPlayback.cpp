#include "Benchmark.h"
#include "importer/support/LongGOPClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "zelcore/DebugDatabase.h"

#include <stdexcept>

namespace {

using test_support::LongGOPClip;
using Zarquin::operator""_codec;
using Zarquin::operator""_format;

struct Case {
    const char* name;
    const char* encoder; ///< arguments of ffmpeg
    const char* extension;
    LongGOPClip::Description description;
};
const Case kCases[] = {
    {"H.264",
     "-c:v libx264 -preset veryfast -pix_fmt yuv420p -b:v 35M -g 24 -bf 2",
     ".h264",
     {"avc "_codec, "nv12"_format, 1920, 1080}},
    {"HEVC",
     "-c:v libx265 -preset ultrafast -pix_fmt yuv422p10le -b:v 35M -x265-params keyint=24:log-level=none",
     ".hevc",
     {"hevc"_codec, "y210"_format, 1920, 1080}},
};
constexpr int64_t kFrames = 240;
constexpr int64_t kGroup = 24;

void Expect(const host::QPixReference& picture) {
    if (!picture) throw std::runtime_error("a frame is missing");
}

/// Every frame once, as a player does that asks for some frames ahead.
void Play(const std::string& path, const Case& test) {
    constexpr int64_t kAhead = 2 * kGroup;
    const LongGOPClip clip(path, test.description, kFrames);
    for (int64_t frame = -kAhead; frame < kFrames; ++frame) {
        if (frame + kAhead < kFrames) clip.RequestFrame(frame + kAhead);
        if (frame >= 0) Expect(clip.WaitForFrame(frame));
    }
}

/// The last frame of some groups, each after opening the clip.
void Jump(const std::string& path, const Case& test, bool wantsWholeGroup) {
    for (int64_t group = 0; group < kFrames; group += 3 * kGroup) {
        const LongGOPClip clip(path, test.description, kFrames);
        const int64_t last = group + kGroup - 1;
        for (int64_t frame = group; wantsWholeGroup && frame < last; ++frame) clip.RequestFrame(frame);
        Expect(clip.FetchFrame(last));
    }
}

void Run() {
    // As after some minutes of playing, when each new picture takes the place of an old one.
    zelcore::debug::DebugDatabase::Instance().SetEntry("host.FrameCacheMegabytes", "800");
    const test_support::TemporaryFolder folder;
    for (const Case& test : kCases) {
        // ffmpeg knows no HEVC in MXF files, so it gets the bare stream.
        const std::string stream = folder / (std::string("clip") + test.extension), path = folder / "clip.mxf";
        benchmark::Shell("ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=25 -frames:v " + std::to_string(kFrames) +
                         " " + test.encoder + " " + stream);
        mxf_testing::WriteOP1a(path, mxf_testing::SplitElementaryStream(stream));
        const std::string name = test.name;
        benchmark::Compare((name + ", forwards").c_str(), [&] { Play(path, test); },
                           [&] { benchmark::Shell("ffmpeg -v error -i " + stream + " -f null -"); });
        benchmark::Compare((name + ", after jumps").c_str(), [&] { Jump(path, test, false); },
                           [&] { Jump(path, test, true); }, "whole groups");
    }
}

const benchmark::Group kPlayback("gop-playback", Run);

} // namespace

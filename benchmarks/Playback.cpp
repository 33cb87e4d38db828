#include "Benchmark.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <random>
#include <stdexcept>

namespace {

using test_support::DescribedClip;
using test_support::HostedImporter;
using test_support::HostedPlayer;

constexpr int kSeconds = 12; ///< of each clip, so that starting ffmpeg costs little

/// A clip, and the file that ffmpeg decodes in the same time.
struct Files {
    std::string clip, forFfmpeg;
};

/// One of the test clips, again and again.
Files Repeat(const std::string& name, const std::string& folder) {
    const std::string path = folder + "/" + name;
    benchmark::Shell("ffmpeg -v error -stream_loop 100 -i " + test_support::Clip(name) + " -map 0:v -c copy -t " +
                     std::to_string(kSeconds) + " " + path);
    return {path, path};
}

/// Groups as ffmpeg cannot wrap them: it notes no order of display for H.264, and knows no HEVC in MXF files.
Files Encode(const std::string& extension, const std::string& encoder, uint8_t bits,
             const mxf_testing::UniversalLabel& coding, const std::string& folder) {
    const std::string stream = folder + "/clip." + extension, path = folder + "/" + extension + ".mxf";
    benchmark::Shell("ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=25 -t " + std::to_string(kSeconds) + " " +
                     encoder + " " + stream);
    mxf_testing::WriteOP1a(path, mxf_testing::SplitElementaryStream(stream), {},
                           {.pictureCoding = coding, .adjust = [bits](mxf_testing::Metadata& metadata) {
                                metadata["CDCIEssenceDescriptor"]
                                    .Put("ComponentDepth", int{bits})
                                    .Put("VerticalSubsampling", bits == 8 ? 2 : 1);
                            }});
    return {path, stream};
}

/// Every frame once, in order: as a player that asks for some frames ahead and shows each as soon as it is there.
void Play(const DescribedClip& clip) {
    constexpr int64_t kFramesAhead = 32;
    const HostedPlayer player(clip);
    const host::FrameFormat format = clip.GetOwnFormat();
    const int64_t frames = clip.information->videoDuration;
    for (int64_t shown = 0, asked = 0; shown < frames; ++shown) {
        for (; asked < std::min(frames, shown + kFramesAhead); ++asked) player.Start(asked, format);
        if (!player.WaitForPicture(shown)) throw std::runtime_error("missing frame " + std::to_string(shown));
    }
}

/// Milliseconds from a jump to its picture, on average.
double Jump(const DescribedClip& clip) {
    constexpr int kJumps = 40;
    const host::FrameFormat format = clip.GetOwnFormat();
    const HostedPlayer player(clip);
    std::minstd_rand random;
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < kJumps; ++i) {
        const int64_t frame = random() % clip.information->videoDuration;
        player.Start(frame, format);
        if (!player.WaitForPicture(frame)) throw std::runtime_error("missing frame " + std::to_string(frame));
    }
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count() / kJumps;
}

double GetMegabytesInUse() {
    std::ifstream statistics("/proc/self/statm");
    double total = 0, resident = 0;
    statistics >> total >> resident;
    return resident * static_cast<double>(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

void Measure(const HostedImporter& importer, const std::string& name, const Files& files) {
    benchmark::Compare(
        name.c_str(), [&] { Play(DescribedClip(importer, files.clip)); },
        [&] { benchmark::Shell("ffmpeg -v quiet -i " + files.forFfmpeg + " -f null -"); });
    const double jump = Jump(DescribedClip(importer, files.clip));
    const DescribedClip clip(importer, files.clip);
    Play(clip);
    const double before = GetMegabytesInUse();
    for (int i = 0; i < 3; ++i) Play(clip);
    std::printf("  %-32s %9.2f ms   memory grows by %.0f MB in three more plays\n", "  after a jump", jump,
                GetMegabytesInUse() - before);
}

void Run() {
    // As after some minutes of playing, when each new picture takes the place of an old one.
    zelcore::debug::DebugDatabase::Instance().SetEntry("host.FrameCacheMegabytes", "400");
    const test_support::TemporaryFolder folder;
    const HostedImporter importer;
    for (const char* name : {"dnxhd.mxf", "dnxhr-444.mxf", "prores.mxf", "prores4444.mxf", "avci100.mxf",
                             "jpeg2000.mxf", "imx50.mxf", "dv100.mxf", "mpeg2-open.mxf", "mpeg2-closed.mxf"})
        Measure(importer, name, Repeat(name, folder.Path()));
    Measure(importer, "H.264",
            Encode("h264", "-c:v libx264 -preset veryfast -pix_fmt yuv420p -b:v 35M -g 24 -bf 2", 8,
                   mxf_testing::coding::kAVCHigh, folder.Path()));
    const mxf_testing::UniversalLabel main422Profile("06.0e.2b.34.04.01.01.0d.04.01.02.02.01.42.20.01");
    Measure(importer, "HEVC",
            Encode("hevc",
                   "-c:v libx265 -preset ultrafast -pix_fmt yuv422p10le -b:v 35M -x265-params keyint=24:log-level=none",
                   10, main422Profile, folder.Path()));
}

const benchmark::Group kGroup("playback", Run);

} // namespace

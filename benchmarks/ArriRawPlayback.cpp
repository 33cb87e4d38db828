/*
 * Times whole playback processes on a raw clip of 48 frames: zelhost against ffmpeg, then zelhost
 * at half size and to floats against its own full-size run. Both inputs are written once, from the
 * same noise, before a clock starts. The figures are per frame and include a share of the start of
 * each process.
 */
#include "Benchmark.h"
#include "mxf/testing/ArriRawTestClip.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <unistd.h>

#include <fstream>
#include <random>

namespace {

/// Whole programs on the same noise. ffmpeg does the least that gives a picture: demosaic, matrix and curve.
void Run() {
    constexpr uint32_t kWidth = 2880, kHeight = 2160;
    constexpr int kFrames = 48;
    std::vector<uint16_t> sites(kWidth * kHeight);
    std::minstd_rand random;
    // Codes run from 256 to 2303 and so fit in 12 bits. The generator keeps its default seed, so
    // each run gets the same noise.
    for (uint16_t& code : sites) code = 256 + random() % 2048;

    const test_support::TemporaryFolder folder;
    mxf_testing::WriteArriRaw(folder / "clip.mxf", {kFrames, mxf_testing::PackArriRaw12(sites)},
                              {.width = kWidth, .height = kHeight});
    // Moves the 12 bits to the top of 16 for ffmpeg, so 2303 becomes 36848. This works in place
    // and must come after the clip has been packed.
    for (uint16_t& code : sites) code <<= 4;
    // The temporary stream closes at the end of the statement, so the file is complete before the
    // sync.
    std::ofstream(folder / "frame").write(reinterpret_cast<const char*>(sites.data()), 2 * sites.size());
    sync(); // or the disk would work while the clock runs

    // The options follow the path directly and must begin with a space unless empty.
    const auto play = [&](const std::string& options) {
        return benchmark::Measure([&] {
                   benchmark::Shell(test_support::BuildFolder() + "/zelhost play " + folder / "clip.mxf" + options +
                                    " 2>/dev/null");
               }) /
               kFrames;
    };
    const double ffmpeg =
        benchmark::Measure([&] {
            // The loop count is of repeats after the first pass: 47 of them make 48 frames.
            benchmark::Shell(
                "ffmpeg -nostdin -v error -f rawvideo -pixel_format bayer_grbg16le -video_size 2880x2160 "
                "-stream_loop " +
                std::to_string(kFrames - 1) + " -i " + folder / "frame" +
                " -vf 'colorchannelmixer=rr=1.18:rg=-0.12:rb=-0.06:gr=-0.02:gg=1.06:gb=-0.04:br=0.04:bg=-0.2:bb=1.16,"
                "lutrgb=r=gammaval(0.45):g=gammaval(0.45):b=gammaval(0.45),format=bgra' -f null -");
        }) /
        kFrames;
    const double full = play(" --format bgra");
    benchmark::PrintRow("2880 x 2160 to bgra, a frame", full, ffmpeg, "ffmpeg");
    benchmark::PrintRow("  at half size", play(" --format bgra --half"), full, "full size");
    benchmark::PrintRow("  to floats", play(""), full, "bgra");
}
const benchmark::Group kArriRaw("arriraw", Run);

} // namespace

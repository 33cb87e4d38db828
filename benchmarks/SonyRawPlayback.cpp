/*
 * Times the command-line player on a synthetic raw clip against an ffmpeg pipeline fed with the
 * same samples. One frame of noise is written twice, as a clip and as a bare file, and child
 * processes then read them while the clock runs. The full-size result is used twice, first beside
 * ffmpeg and then as the reference for playback at half size.
 */
#include "Benchmark.h"
#include "importer/support/SonyRawClip.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <unistd.h>

#include <fstream>
#include <random>

namespace {

/// Whole programs on the same noise, ours with the test decompressor: all that lies behind a decoder of X-OCN.
void Run() {
    constexpr int kFrames = 24;
    const test_support::SonyRawClip camera{.width = 4096, .height = 2160};
    test_support::SonyRawClip::Frame codes(camera.width * camera.height * 4);
    std::minstd_rand random;
    for (uint16_t& code : codes) code = 512 + random() % 8192;

    const test_support::TemporaryFolder folder;
    camera.Write(folder / "clip.mxf", {codes}, kFrames);
    // The stream is a temporary, closed at the end of this statement, so its buffer is written out
    // before sync().
    std::ofstream(folder / "frame").write(reinterpret_cast<const char*>(codes.data()), 2 * codes.size());
    sync(); // or the disk would work while the clock runs

    const auto timeFrame = [](const std::string& command) {
        return benchmark::Measure([&] { benchmark::Shell(command); }) / kFrames;
    };
    const std::string play = test_support::BuildFolder() + "/zelhost play " + folder / "clip.mxf" +
                             " 2>/dev/null --debug Pakrill.SonyRawUncompressed=true --format bgra";
    // -stream_loop counts the repeats after the first pass, so 23 of them make the 24 frames by
    // which timeFrame divides.
    const double ffmpeg =
        timeFrame("ffmpeg -nostdin -v error -f rawvideo -pixel_format rgba64le -video_size 4096x2160 -stream_loop " +
                  std::to_string(kFrames - 1) + " -i " + folder / "frame" +
                  " -vf 'colorchannelmixer=rr=1.16:rg=-0.18:rb=0.01:gr=0.03:gg=0.93:gb=0.04:br=0.02:bg=0.02:bb=0.95,"
                  "lutrgb=r=gammaval(0.45):g=gammaval(0.45):b=gammaval(0.45),format=bgra' -f null -");
    const double full = timeFrame(play);
    benchmark::PrintRow("4096 x 2160 to bgra, a frame", full, ffmpeg, "ffmpeg");
    benchmark::PrintRow("  at half size", timeFrame(play + " --half"), full, "full size");
}
const benchmark::Group kSonyRaw("sonyraw", Run);

} // namespace

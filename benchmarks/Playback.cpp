/*
 * Plays whole clips as a user would and reports speed, the delay after a jump, how often the file
 * is read, and memory. LongClip prepares each source as a file long enough to measure. The
 * "playback" group runs the player and ffmpeg as separate programs, then uses the hosted importer
 * within this process for jumps and for counting reads. The "memory" group starts the same player
 * command and samples the process while it runs.
 */
#include "Benchmark.h"
#include "FfmpegDecoder.h"
#include "host/FrameCache.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <random>
#include <stdexcept>
#include <thread>

namespace {

using test_support::DescribedClip;
using test_support::HostedImporter;
using test_support::HostedPlayer;

// ---- Clips

struct Source {
    const char* name;              ///< a test clip, or the bare stream that `encoder` writes
    const char* encoder = nullptr; ///< arguments of ffmpeg
    // An empty string means none was given, which the code tests by its first character.
    char format[5] = "";           ///< of the pictures, unless it is the clip's own
};
constexpr Source kSources[] = {
    {"dnxhd.mxf"},
    {"dnxhr-444.mxf"},
    {"prores.mxf"},
    {"prores4444.mxf"},
    {"avci100.mxf"},
    {"jpeg2000.mxf"},
    {"imx50.mxf"},
    {"dv100.mxf", nullptr, "uyv7"}, // in its own format it would not be decoded
    {"mpeg2-open.mxf"},
    {"mpeg2-closed.mxf"},
    // Groups as ffmpeg cannot wrap them: it notes no order of display for H.264, and knows no HEVC in MXF files.
    {"long-gop.h264", "-c:v libx264 -preset veryfast -pix_fmt yuv420p -b:v 35M -g 24 -bf 2"},
    {"long-gop.hevc",
     "-c:v libx265 -preset ultrafast -pix_fmt yuv422p10le -b:v 35M -x265-params keyint=24:log-level=none"},
};

/// A source again and again, for so many seconds.
class LongClip {
public:
    LongClip(const Source& source, int seconds) {
        if (source.encoder) {
            Encode(source, seconds);
        } else {
            // The input repeats without end, so `-t` is what stops ffmpeg.
            benchmark::Shell("ffmpeg -nostdin -v error -stream_loop -1 -i " + test_support::Clip(source.name) +
                             " -map 0:v -c copy -t " + std::to_string(seconds) + " " + path);
        }
        sync(); // or the disk would work while the clock runs
    }

    const test_support::TemporaryFolder folder;
    // The folder has to be declared before this, as members are initialized in the order of their
    // declaration.
    const std::string path = folder / "clip.mxf";
    // Set before the constructor's body runs, so Encode can replace it.
    std::string forFfmpeg = path;

private:
    void Encode(const Source& source, int seconds) {
        // Only this much is encoded, and then appended until the length is reached: 4 times for 48
        // seconds, 50 times for 600. Lengths should be multiples of 12, because a piece is never
        // cut.
        constexpr int kEncodedSeconds = 12;
        const std::string piece = folder / source.name;
        benchmark::Shell("ffmpeg -nostdin -v error -f lavfi -i testsrc2=s=1920x1080:r=25 -t " +
                         std::to_string(kEncodedSeconds) + " " + source.encoder + " " + piece);
        const bool isHEVC = piece.ends_with(".hevc");
        const mxf_testing::UniversalLabel main422Profile("06.0e.2b.34.04.01.01.0d.04.01.02.02.01.42.20.01");
        // The descriptor has to match what the encoder was told: 10 bits and full vertical colour
        // resolution for HEVC, 8 bits and half of it for H.264.
        mxf_testing::OP1aWriter writer(path, {},
                                       {.pictureCoding = isHEVC ? main422Profile : mxf_testing::coding::kAVCHigh,
                                        .adjust = [isHEVC](mxf_testing::Metadata& metadata) {
                                            metadata["CDCIEssenceDescriptor"]
                                                .Put("ComponentDepth", isHEVC ? 10 : 8)
                                                .Put("VerticalSubsampling", isHEVC ? 1 : 2);
                                        }});
        const auto pictures = mxf_testing::SplitElementaryStream(piece);
        // ffmpeg joins the same piece as often as the writer appends it, as in `concat:a|a|a|a`,
        // so both sides decode equally many pictures.
        forFfmpeg = "concat:";
        for (int done = 0; done < seconds; done += kEncodedSeconds) {
            writer.Append(pictures);
            forFfmpeg += (done > 0 ? "|" : "") + piece;
        }
        writer.Finish();
    }
};

std::string GetPlayCommand(const Source& source, const LongClip& clip) {
    const std::string format = *source.format ? std::string(" --format ") + source.format : "";
    // `exec` puts the player in the place of the shell. Without it, WatchMemory would sample the
    // shell, whose process number it holds.
    return "exec " + test_support::BuildFolder() + "/zelhost play " + clip.path + format + " 2>/dev/null";
}

// ---- Speed

uint64_t GetBytesRead() {
    std::ifstream counters("/proc/self/io");
    std::string name;
    uint64_t bytes = 0;
    counters >> name >> bytes;
    return bytes;
}

void Expect(const HostedPlayer& player, int64_t frame) {
    if (!player.WaitForPicture(frame)) throw std::runtime_error("missing frame " + std::to_string(frame));
}

/// How many times the file's bytes are read to play it once.
double CountReads(const HostedImporter& importer, const std::string& path) {
    constexpr int64_t kFramesAhead = 32;
    const DescribedClip clip(importer, path);
    const HostedPlayer player(clip);
    const host::FrameFormat format = clip.GetOwnFormat();
    const int64_t frames = clip.information->videoDuration;
    const uint64_t before = GetBytesRead();
    for (int64_t shown = 0, asked = 0; shown < frames; ++shown) {
        // Keeps 32 frames on request: the first round starts 0 to 31, and each later one adds a
        // single frame until the clip ends.
        for (; asked < std::min(frames, shown + kFramesAhead); ++asked) player.Start(asked, format);
        Expect(player, shown);
    }
    return static_cast<double>(GetBytesRead() - before) / static_cast<double>(std::filesystem::file_size(path));
}

/// From a jump to its picture, on average; beside it, ffmpeg decodes that picture's group from memory.
void CompareJumps(const HostedImporter& importer, const Source& source, const LongClip& file) {
    using Clock = std::chrono::steady_clock;
    constexpr int kJumps = 25;
    constexpr size_t kFrames = 288;
    const auto stream = test_support::ReadFfmpegStream(file.forFfmpeg, kFrames);
    benchmark::FfmpegDecoder decoder(stream);
    const DescribedClip clip(importer, file.path);
    host::FrameFormat format = clip.GetOwnFormat();
    if (*source.format) format.pixelFormat = MakePixelFormatName(source.format);
    const HostedPlayer player(clip);
    // With its default seed it picks the same jumps in each run of the program.
    std::minstd_rand random;
    std::chrono::duration<double, std::milli> ours{}, other{};
    for (int i = 0; i < kJumps; ++i) {
        // Staying below the last key frame means that a next group exists, which the lines below
        // rely on. The stream needs at least two key frames for this, with the first at 0.
        const size_t frame = random() % stream.keyFrames.back();
        // Finds the first key frame behind the picture. With key frames at 0, 24 and 48, picture
        // 30 gives 48, and the entry before it is 24, so ffmpeg decodes packets 24 to 47.
        const auto nextGroup = std::ranges::upper_bound(stream.keyFrames, frame);
        auto start = Clock::now();
        decoder.Decode(nextGroup[-1], nextGroup[0]);
        other += Clock::now() - start;

        start = Clock::now();
        player.Start(static_cast<int64_t>(frame), format);
        Expect(player, static_cast<int64_t>(frame));
        // `start` keeps its value for the wait below. If this jump took 30 ms and ffmpeg has
        // averaged 40 ms so far, the wait is 30 + 2 * 40 = 110 ms.
        ours += Clock::now() - start;
        // The rest of the group may still be at work, and must neither slow the next jump nor serve it.
        std::this_thread::sleep_for(Clock::now() - start + (other / (i + 1)) * 2);
        // Comes after the wait, or pictures finished in the meantime would stay in the cache.
        host::FrameCache::Instance().PurgeImporter(clip.importerID);
    }
    benchmark::PrintRow("  picture after a jump", ours.count() / kJumps, other.count() / kJumps, "ffmpeg");
}

void RunPlayback() {
    constexpr int kSeconds = 48; // so that starting the programs counts for little
    av_log_set_level(AV_LOG_ERROR);
    // One setting for the whole process, made before the importer starts. The player runs as a
    // program of its own and does not see it.
    zelcore::debug::DebugDatabase::Instance().SetEntry("host.FrameCacheMegabytes", "1000");
    const HostedImporter importer;
    for (const Source& source : kSources) {
        const LongClip clip(source, kSeconds);
        // The name for ffmpeg is quoted because the shell would take the `|` in a joined name for
        // a pipe.
        benchmark::Compare(
            source.name, [&] { benchmark::Shell(GetPlayCommand(source, clip)); },
            [&] { benchmark::Shell("ffmpeg -nostdin -v quiet -i '" + clip.forFfmpeg + "' -f null -"); });
        CompareJumps(importer, source, clip);
        std::printf("  %-32s %9.2f times\n", "  the file is read", CountReads(importer, clip.path));
    }
}
const benchmark::Group kPlayback("playback", RunPlayback);

// ---- Memory

/// Runs a command and answers the most megabytes that it uses in each tenth of its time.
std::vector<long> WatchMemory(const std::string& command) {
    const char* arguments[] = {"sh", "-c", command.c_str(), nullptr};
    pid_t process = 0;
    if (posix_spawn(&process, "/bin/sh", nullptr, nullptr, const_cast<char**>(arguments), environ) != 0)
        throw std::runtime_error("cannot start: " + command);
    std::vector<long> samples;
    int status = 0;
    // With WNOHANG, waitpid answers 0 as long as the process runs. Once it has ended, the call
    // collects it and sets `status`.
    while (waitpid(process, &status, WNOHANG) == 0) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        long total = 0, resident = 0;
        // The first two numbers in statm are the total and the resident size, in pages. If the
        // process has just gone, `resident` is 0, which changes no maximum.
        std::ifstream("/proc/" + std::to_string(process) + "/statm") >> total >> resident;
        // The product is formed before the shift: 51,200 pages of 4,096 bytes are 209,715,200
        // bytes, and so 200 megabytes.
        samples.push_back(resident * sysconf(_SC_PAGESIZE) >> 20);
    }
    constexpr size_t kParts = 10;
    // With fewer than ten samples some part would have none, so such a short run counts as failed
    // too.
    if (status != 0 || samples.size() < kParts) throw std::runtime_error("failed: " + command);
    std::vector<long> peaks(kParts);
    for (size_t i = 0; i < samples.size(); ++i) {
        // Spreads the samples evenly over the parts. Of 35 samples, 0 to 3 go to part 0, 4 is the
        // first of part 1, and the last goes to part 9.
        long& peak = peaks[i * kParts / samples.size()];
        peak = std::max(peak, samples[i]);
    }
    return peaks;
}

void RunMemory() {
    constexpr int kSeconds = 600;
    std::printf("  most megabytes in use in each of the ten minutes of a clip\n");
    for (const Source& source : kSources) {
        const LongClip clip(source, kSeconds);
        std::printf("  %-32s", source.name);
        // A tenth of the playing time stands for one minute of the clip as long as the player
        // keeps an even pace. Steady growth along the row would mean that memory is being held.
        for (const long megabytes : WatchMemory(GetPlayCommand(source, clip))) std::printf(" %5ld", megabytes);
        std::printf("\n");
    }
}
const benchmark::Group kMemory("memory", RunMemory);

} // namespace

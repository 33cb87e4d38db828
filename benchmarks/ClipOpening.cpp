/*
 * Times how long the importer takes to open and describe an MXF clip, beside libavformat opening
 * the file and probing its streams. Run sends selector 0 before all else and 1 at the end. In
 * between it writes a clip of one minute and one of two hours, and measures two cases for both:
 * names that the importer has not met yet, and a name that it has. A failed opening or a wrong
 * duration aborts the program, so neither can pass for a fast result.
 */
#include "Benchmark.h"
#include "HSX/File.h"
#include "Module/Zarquin.h"
#include "host/HostApplication.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <cstdlib>
#include <filesystem>

namespace {

using Importer = Zarquin::Zarquin;

int32_t Call(int32_t selector, void* parameter1, void* parameter2) {
    return Importer::ImportEntry(selector, host::GetStandardParameters(), parameter1, parameter2);
}

/// What a host does before it shows a clip.
void OpenAndDescribe(const std::string& path, int64_t frames) {
    // Both records hold bare pointers into this string, so it must outlive the calls that read
    // them.
    const std::u16string hostPath = HSX::FromSystemPath(path);
    uint64_t handle = 0;
    host::OpenFileRecord open{};
    open.path = hostPath.c_str();
    host::FileAccessRecord access{};
    access.path = hostPath.c_str();
    auto information = std::make_unique<host::FileInformationRecord>();
    if (Call(39, &handle, &open) != host::kNoError) std::abort();
    information->instance = open.instance;
    if (Call(81, &access, information.get()) != host::kNoError || information->videoDuration != frames) std::abort();
    Call(9, nullptr, open.instance);
}

void OpenAsFfprobe(const std::string& path) {
    AVFormatContext* context = nullptr;
    if (avformat_open_input(&context, path.c_str(), nullptr, nullptr) < 0) std::abort();
    avformat_find_stream_info(context, nullptr);
    avformat_close_input(&context);
}

/// A short clip's pictures, again and again, with sound.
void WriteClip(const std::string& path, int64_t frames) {
    const auto stream = mxf_testing::SplitElementaryStream(test_support::Clip("h264-closed.h264"));
    std::vector<mxf_testing::AccessUnit> pictures;
    for (int64_t i = 0; i < frames; ++i) pictures.push_back(stream[i % stream.size()]);
    mxf_testing::WriteOP1a(path, pictures, {{.sampleRate = 8000}},
                           {.width = 320, .height = 180, .editUnitsPerPartition = 250});
}

void Run() {
    const test_support::TemporaryFolder folder;
    zelcore::debug::DebugDatabase::Instance().SetEntry("host.AcceleratorFolder", folder / "cache");
    host::ImportInformationRecord record{};
    Call(0, &record, nullptr);
    for (const auto& [name, minutes] : {std::pair("one minute", 1), std::pair("two hours", 120)}) {
        const std::string path = folder / "clip.mxf", what = name;
        // 1,500 frames for the minute and 180,000 for the two hours. With 250 to a partition that
        // makes 6 partitions against 720.
        const int64_t frames = minutes * 60 * 25;
        WriteClip(path, frames);
        // A new name is a new file to all that the importer remembers.
        constexpr int kNames = 3000;
        const auto nameOf = [&](int i) {
            return folder / (std::to_string(minutes) + "." + std::to_string(i) + ".mxf");
        };
        // Hard links give one file many names without copying its data. The minutes in the name
        // keep the second round clear of the first round's links, as create_hard_link throws when
        // a name is taken.
        for (int i = 0; i < kNames; ++i) std::filesystem::create_hard_link(path, nameOf(i));
        int openings = 0;
        const auto openFirst = [&] { OpenAndDescribe(nameOf(openings++ % kNames), frames); };
        const auto openWithFfprobe = [&] { OpenAsFfprobe(path); };
        benchmark::Compare((what + ", first opening").c_str(), openFirst, openWithFfprobe, "ffprobe");
        // The first run may still meet a new name, but the later ones do not, and the shortest run
        // counts.
        benchmark::Compare((what + ", second opening").c_str(), [&] { OpenAndDescribe(path, frames); }, openWithFfprobe,
                           "ffprobe");
        // The links keep the old data alive. The next clip has to be a new file, not a rewrite of
        // the one they share.
        std::filesystem::remove(path);
    }
    Call(1, nullptr, nullptr);
    // The entry points into this run's folder, which later groups in the same process must not
    // use.
    zelcore::debug::DebugDatabase::Instance().RemoveEntry("host.AcceleratorFolder");
}

const benchmark::Group kGroup("clip-opening", Run);

} // namespace

/*
 * Times reading all the sound of a clip through the importer's own entry points against ffmpeg
 * decoding the same file. The clips are written first, from repeated DNxHD pictures and two
 * layouts of sound tracks, and each is read in small and in large requests. A call that fails
 * aborts the program, so no time is printed for a broken read.
 */
#include "Benchmark.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "Module/Zarquin.h"
#include "host/HostApplication.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegSound.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <cstdio>
#include <filesystem>
#include <vector>

namespace {

using namespace mxf_testing;

constexpr uint32_t kSeconds = 10, kRate = 25, kSampleRate = 48000;

/// Opens the clip and reads all its sound, so much at a time.
void ReadAsHost(const std::string& path, uint32_t samplesAtOnce) {
    // The records below hold bare pointers into this string, so it has to outlive the calls.
    const std::u16string name = HSX::FromSystemPath(path);
    Zarquin::Zarquin clip;
    clip.SetStdParms(host::GetStandardParameters());
    host::OpenFileRecord open{};
    open.path = name.c_str();
    uint64_t handle = 0;
    host::FileAccessRecord access{};
    access.path = name.c_str();
    host::FileInformationRecord information{};
    if (clip.OnOpenFile(&handle, open) != 0 || clip.OnGetInfo8(access, information) != 0) std::abort();

    const uint32_t channels = information.audioChannels;
    std::vector<float> samples(size_t{channels} * samplesAtOnce);
    std::vector<float*> arrays;
    // Each channel has a block of its own: with 1920 samples at once, the second channel starts at
    // float 1920.
    for (uint32_t i = 0; i < channels; ++i) arrays.push_back(&samples[size_t{i} * samplesAtOnce]);
    // Each request asks for the full amount, even the last. For 480000 samples in steps of 65536
    // the eighth starts at 458752 and reaches past the end.
    for (int64_t start = 0; start < information.audioDuration; start += samplesAtOnce) {
        host::AudioRequestRecord request{start, samplesAtOnce, arrays.data(), &clip};
        if (clip.OnReadAudio(request) != 0) std::abort();
    }
}

void Run() {
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    const test_support::TemporaryFolder folder;
    const auto packets = test_support::ReadFfmpegStream(test_support::Clip("dnxhd.mxf"), SIZE_MAX).packets;
    std::vector<AccessUnit> pictures;
    // Goes round the packets as often as needed to fill 250 pictures, whatever the length of the
    // source clip.
    for (uint32_t i = 0; i < kSeconds * kRate; ++i) pictures.emplace_back(packets[i % packets.size()]);
    for (const std::vector<SoundTrack>& tracks :
         {std::vector<SoundTrack>{{.channels = 2, .bits = 16}}, std::vector<SoundTrack>(8, SoundTrack{.bits = 24})}) {
        const std::string path = folder / (std::to_string(tracks.size()) + ".mxf");
        WriteOP1a(path, pictures, tracks, {.pictureCoding = coding::kDNxHD, .pictureContainer = container::kVC3Frames});
        // 1920 samples are the sound of one picture: 48000 / 25.
        for (const uint32_t samplesAtOnce : {1920u, 65536u}) {
            char what[64];
            std::snprintf(what, sizeof(what), "%u s, %zu tracks, %u at once", kSeconds, tracks.size(), samplesAtOnce);
            const auto read = [&] {
                // As a new file: what was read of it before lies in the host's cache.
                std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now());
                ReadAsHost(path, samplesAtOnce);
            };
            // Measure calls the work at least three times, so the new file time is set within it,
            // before each read.
            benchmark::Compare(what, read, [&] { test_support::DecodeSoundWithFfmpeg(path); });
        }
    }
}

const benchmark::Group group("audio-reading", Run);

} // namespace

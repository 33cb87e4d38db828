#include "Sound.h"

#include "OutputFile.h"

#include <algorithm>
#include <stdexcept>

namespace {

#pragma pack(push, 1)
struct WAVHeader {
    char riff[4] = {'R', 'I', 'F', 'F'};
    uint32_t riffSize;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    uint32_t formatSize = 18;
    uint16_t formatTag = 3; // floats
    uint16_t channels;
    uint32_t sampleRate;
    uint32_t bytesPerSecond;
    uint16_t bytesPerFrame;
    uint16_t bitsPerSample = 32;
    uint16_t extensionSize = 0;
    char fact[4] = {'f', 'a', 'c', 't'};
    uint32_t factSize = 4;
    uint32_t frames;
    char data[4] = {'d', 'a', 't', 'a'};
    uint32_t dataSize;
};
#pragma pack(pop)

constexpr uint32_t kFramesAtOnce = 65536;

} // namespace

void WriteWAV(const Clip& clip, const std::string& path) {
    const host::FileInformationRecord& information = clip.GetInformation();
    if (!information.hasAudio) throw std::runtime_error(clip.GetPath() + ": has no sound");
    const uint32_t channels = information.audioChannels;
    const uint64_t frames = std::max<int64_t>(information.audioDuration, 0);
    uint64_t bytes = 0;
    if (__builtin_mul_overflow(frames, channels * sizeof(float), &bytes) || bytes > UINT32_MAX - sizeof(WAVHeader))
        throw std::runtime_error(clip.GetPath() + ": has more sound than a WAV file can hold");

    WAVHeader header;
    header.riffSize = static_cast<uint32_t>(sizeof(header) - 8 + bytes);
    header.channels = static_cast<uint16_t>(channels);
    header.sampleRate = static_cast<uint32_t>(information.audioSampleRate);
    header.bytesPerFrame = static_cast<uint16_t>(channels * sizeof(float));
    header.bytesPerSecond = header.sampleRate * header.bytesPerFrame;
    header.frames = static_cast<uint32_t>(frames);
    header.dataSize = static_cast<uint32_t>(bytes);
    OutputFile file(path);
    file.Write(&header, sizeof(header));

    std::vector<float> samples(size_t{channels} * kFramesAtOnce), interleaved(samples.size());
    std::vector<float*> buffers(channels);
    for (uint32_t channel = 0; channel < channels; ++channel)
        buffers[channel] = samples.data() + size_t{channel} * kFramesAtOnce;
    for (uint64_t start = 0; start < frames; start += kFramesAtOnce) {
        const auto count = static_cast<uint32_t>(std::min<uint64_t>(kFramesAtOnce, frames - start));
        host::AudioRequestRecord request{static_cast<int64_t>(start), count, buffers.data(), clip.GetInstance()};
        Check(clip.GetImporter().Call(25, nullptr, &request), 25, clip.GetPath() + ", sound");
        for (uint32_t channel = 0; channel < channels; ++channel)
            for (uint32_t frame = 0; frame < count; ++frame)
                interleaved[size_t{frame} * channels + channel] = buffers[channel][frame];
        file.Write(interleaved.data(), size_t{count} * channels * sizeof(float));
    }
    file.Finish();
}

/*
 * Writes a clip's sound as a WAV file in one pass. All sizes in the header follow from the clip's
 * information, so it goes out first and is never revisited. The sound is then fetched in blocks
 * with one buffer per channel, interleaved and written. Blocks that cannot be read stay in the
 * file as silence and are counted, and an exception reports them after the file is finished.
 */
#include "Sound.h"

#include "OutputFile.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>

namespace {

#pragma pack(push, 1)
// Written to the file as it lies in memory, 58 bytes in all. Without the packing, factSize would
// move from offset 42 to 44 and spoil everything behind it.
struct WAVHeader {
    char riff[4] = {'R', 'I', 'F', 'F'};
    uint32_t riffSize;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    // Counts the fields from formatTag to extensionSize: 2 + 2 + 4 + 4 + 2 + 2 + 2.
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

/// False when silence stands for what cannot be read. Storage that refuses a read once mostly gives at the next try,
/// but there an ARRIRAW clip would go on behind it.
bool ReadSound(const Clip& clip, host::AudioRequestRecord& request) {
    const auto read = [&] {
        // Each try has its own watch, so a second one that succeeds isn't blamed for the first.
        const HSX::ReadWatch reads;
        Check(clip.GetImporter().Call(25, nullptr, &request), 25, clip.GetPath() + ", sound", reads);
        return !reads.HasSeenFailure();
    };
    return read() || (!clip.GetInformation().isArriRaw && read());
}

} // namespace

void WriteWAV(const Clip& clip, const std::string& path) {
    const host::FileInformationRecord& information = clip.GetInformation();
    if (!information.hasAudio) throw std::runtime_error(clip.GetPath() + ": has no sound");
    const uint32_t channels = information.audioChannels;
    // A negative duration counts as none and gives a file with just the header.
    const uint64_t frames = std::max<int64_t>(information.audioDuration, 0);
    uint64_t bytes = 0;
    // The sizes in the header have 32 bits. Stereo takes 8 bytes a frame, so 536870904 frames
    // still fit, about 3.1 hours at 48000 Hz.
    if (__builtin_mul_overflow(frames, channels * sizeof(float), &bytes) || bytes > UINT32_MAX - sizeof(WAVHeader))
        throw std::runtime_error(clip.GetPath() + ": has more sound than a WAV file can hold");

    WAVHeader header;
    // The RIFF size leaves out the first 8 bytes, the tag and the size itself: 50 plus the sound.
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
    // One pointer per channel into the same block: channel 1 starts 65536 floats behind channel 0.
    std::vector<float*> buffers(channels);
    for (uint32_t channel = 0; channel < channels; ++channel)
        buffers[channel] = samples.data() + size_t{channel} * kFramesAtOnce;
    uint64_t lost = 0, firstLost = 0;
    for (uint64_t start = 0; start < frames; start += kFramesAtOnce) {
        // The last block may be shorter: 100000 frames come as 65536 and 34464.
        const auto count = static_cast<uint32_t>(std::min<uint64_t>(kFramesAtOnce, frames - start));
        host::AudioRequestRecord request{static_cast<int64_t>(start), count, buffers.data(), clip.GetInstance()};
        if (!ReadSound(clip, request)) {
            if (lost == 0) firstLost = start;
            // A block counts as lost whole, even if part of it was read.
            lost += count;
        }
        // In stereo, frame 5 of channel 1 goes to place 5 * 2 + 1 = 11.
        for (uint32_t channel = 0; channel < channels; ++channel)
            for (uint32_t frame = 0; frame < count; ++frame)
                interleaved[size_t{frame} * channels + channel] = buffers[channel][frame];
        file.Write(interleaved.data(), size_t{count} * channels * sizeof(float));
    }
    // Finished before the loss is reported, so the file stays although the call fails.
    file.Finish();
    if (lost == 0) return;
    char text[100];
    std::snprintf(text, sizeof(text),
                  ": %.1f s of silence for lost sound, the first at %.1f s: ", lost / information.audioSampleRate,
                  firstLost / information.audioSampleRate);
    throw std::runtime_error(clip.GetPath() + text + HSX::ReadWatch::GetLatest());
}

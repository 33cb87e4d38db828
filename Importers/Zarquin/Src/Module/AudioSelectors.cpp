/*
 * Answers two requests of the host: filling its channel buffers with sound and labelling the
 * source channels. Both reach the shared audio handler under mAudioMutex. A read alternates
 * between emptying the handler's buffer and refilling it, and notes where it stopped for the next
 * read.
 */
#include "Audio/AudioHandler.h"
#include "Codecs/EssenceDescriptor.h"
#include "Codecs/FourCharacterCodes.h"
#include "Module/Zarquin.h"

#include <algorithm>

namespace Zarquin {

int32_t Zarquin::OnReadAudio(host::AudioRequestRecord& record) {
    zelcore::threads::ScopedLock lock(mAudioMutex, "OnReadAudio");
    AudioHandler& audio = *mAudioHandler;
    float* const* const channels = record.channels;
    int64_t position = 0;
    uint32_t remaining = record.count, written = 0;
    audio.GetReadPosition(record.start, position);
    bool hasEnded = audio.ClampToDuration(remaining, position);
    // A read that fails or reaches the end leaves no place to go on from.
    audio.mRunningPosition = -1;
    // Below 0 is a read that goes on from the end.
    if (position < 0 || position > audio.mDuration) return host::kPastEndOfAudio;

    // What is buffered goes out before more is loaded. After the end is reported, one more pass
    // hands out the last block and then leaves the loop.
    for (bool isLastBlock = false; remaining > 0;) {
        audio.TransferFromAudioBuffer(channels, position, remaining, written);
        if (isLastBlock || remaining == 0) break;
        const int32_t result = audio.TransferToAudioBuffer(position, this);
        if (result == host::kEndOfAudioData)
            isLastBlock = hasEnded = true;
        else if (result != host::kNoError)
            return result;
    }
    // With 1000 frames asked for and 600 written, the last 400 of each channel become silence.
    // Without an end the loop has delivered everything.
    if (hasEnded)
        for (uint32_t channel = 0; channel < audio.mDestinationChannels; ++channel)
            std::fill(channels[channel] + written, channels[channel] + record.count, 0.f);
    position += remaining; // silence takes its time as well
    if (position < audio.mDuration) audio.mRunningPosition = position;
    return host::kNoError;
}

int32_t Zarquin::OnGetChannelLabels(host::ChannelLabelsRecord& record) {
    constexpr uint32_t kLeft = 100, kRight = 101, kNone = 0;
    zelcore::threads::ScopedLock lock(mAudioMutex, "OnGetChannelLabels");
    const uint32_t channels = std::min(mAudioHandler->mSourceChannels, host::kMaximumAudioChannels);
    // The handler is no longer needed, so the playback state is fetched without holding the audio
    // mutex.
    lock.Unlock();
    const auto essence = GetPlaybackState().mEssenceDescriptor;
    // Without an essence descriptor, two channels still count as stereo.
    const bool isStereo = channels == 2 && !(essence && essence->mCodec == "dnhd"_codec);
    for (uint32_t channel = 0; channel < channels; ++channel)
        record.labels[channel] = !isStereo ? kNone : channel == 0 ? kLeft : kRight;
    return host::kNoError;
}

} // namespace Zarquin

/*
 * Reads a run of sound samples whose channels lie in separate elements, and weaves them into one
 * interleaved buffer. ReadInterleavedAudio seeks to the edit unit and turns the outcome into a
 * result code. ReadAudioDataIntoBuffer then takes element after element, matches each to a channel
 * by its element number and keeps count for each channel. The copying can run on other threads,
 * and the Interleaver waits for it before the buffer goes back to the caller.
 */
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Sorvane/Sorvane.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

using namespace MSDK::Pro;
using zelcore::allocator::RecycledMemory;
using zelcore::threads::ScopedLock;

namespace {

/** Runs jobs one after the other at once, or eight at a time on other threads. All have run when it is gone. */
class Interleaver {
public:
    explicit Interleaver(bool isThreaded) {
        constexpr uint32_t kWidth = 8;
        if (isThreaded)
            mExecutor = zelcore::threads::CreateSubExecutor(zelcore::threads::CreateCPUBoundExecutor(), kWidth);
    }
    ~Interleaver() {
        // Queued jobs still write into the caller's buffer, so they have to end before the method
        // that owns this object returns.
        if (mExecutor) mExecutor->FinishQueuedWork();
    }
    Interleaver(const Interleaver&) = delete;
    Interleaver& operator=(const Interleaver&) = delete;

    void Run(const std::function<void()>& job) {
        // The job runs on the calling thread when there is no executor or when it does not take
        // the job.
        if (!mExecutor || !mExecutor->AsyncCall(job)) job();
    }

private:
    std::shared_ptr<zelcore::threads::AsyncExecutor> mExecutor;
};

/// How far one channel has come.
struct Channel {
    uint64_t skip;       ///< bytes before its first wanted sample
    uint64_t frames = 0; ///< that it has got
};

} // namespace

int32_t MediaFileDescriptor::ReadInterleavedAudio(uint64_t editUnit, uint64_t offset, uint32_t count, uint8_t* buffer,
                                                  int32_t& samplesRead) {
    ZEL_PROFILE("Zarquin::ReadInterleavedAudio", 6);
    ScopedLock lock(*mMutex, "ReadInterleavedAudio");
    samplesRead = 0;
    const auto audio = mTrackAudioInfo.Get();
    try {
        MXFIO::EssenceReader* const reader = GetEssenceReader();
        // Time is a fraction over the rate's numerator, so nothing is rounded: at 30000/1001, edit
        // unit 30 becomes 30030/30000 seconds.
        const auto time = static_cast<int64_t>(editUnit * audio->mEditRateDen);
        if (!reader || audio->mEditRateNum == 0 || !reader->seek({time, audio->mEditRateNum})) {
            ZEL_TRACE("Zarquin", 5, "Audio essence reader failed to seek to frame " << editUnit);
            return host::kAudioReadFailed;
        }
        // Can be less than the count asked for, still with kNoError.
        samplesRead = static_cast<int32_t>(
            ReadAudioDataIntoBuffer(*reader, count, audio->mNumChannels, audio->GetBytesPerSample(), offset, buffer));
        return host::kNoError;
    } catch (const Exceptions::IOError& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Silence inserted after an exception during ReadInterleavedAudio(): " << exception.what());
        return InsertSilence(*audio, count, buffer, samplesRead);
    } catch (const Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Exception during ReadInterleavedAudio(): " << exception.what());
        return host::kAudioReadFailed;
    }
}

uint32_t MediaFileDescriptor::ReadAudioDataIntoBuffer(MXFIO::EssenceReader& reader, uint32_t count, uint32_t channels,
                                                      uint32_t bytesPerSample, uint64_t offset, uint8_t* buffer) {
    ZEL_PROFILE("Zarquin::EssenceReader::ReadAudioDataIntoBuffer", 7);
    const uint64_t frameSize = uint64_t{channels} * bytesPerSample;
    uint64_t missing = frameSize * count;
    // Samples that are not found stay zero, which is silence.
    std::memset(buffer, 0, missing);
    // Each channel has to skip the offset for itself: 100 samples of 3 bytes are 300 bytes.
    std::vector<Channel> progress(channels, {.skip = offset * bytesPerSample});
    const auto audio = mTrackAudioInfo.Get();
    const auto& tracks = audio->mTracks;

    Interleaver interleaver(
        zelcore::debug::DebugDatabase::Instance().GetFlag("Zarquin.AudioExperiment.EnableThreadedInterleave"));
    MXFIO::EssenceReader::ElementEditUnit element;
    while (missing > 0) {
        reader.nextElementEditUnit(0, element);
        if (!element.packet) break;
        uint32_t number = 0;
        if (!GetSoundElementNumber(element.packet.get(), number)) continue;
        // The place of the track in mTracks is also its column in the buffer.
        const size_t place = std::ranges::find(tracks, number, &AudioTrackEntry::mElementNumber) - tracks.begin();
        if (place >= channels) continue;
        Channel& channel = progress[place];
        KLV::Value& value = element.packet->value();
        // The skip can reach over several elements: of 300 bytes, an element of 200 takes the
        // first 200 and leaves 100 for the channel's next one. An element used up by this holds no
        // wanted sample.
        channel.skip -= value.skip(std::min(channel.skip, value.totalLength()));
        if (value.endOfStream()) continue;

        const uint64_t wanted = std::min((count - channel.frames) * bytesPerSample, value.remaining());
        // A channel that already has its count ends the loop, so one that finds no elements does
        // not cause reading to the end of the clip.
        if (wanted == 0) break;
        const auto bytes = RecycledMemory::Create(wanted);
        // Rounds down to whole samples; less than one ends the loop, as it would make no progress.
        const uint64_t frames = value.read(bytes->GetData(), wanted) / bytesPerSample;
        if (frames == 0) break;
        // With two channels of 3 bytes, the second channel's sample 10 goes to byte 10 * 6 + 3 =
        // 63.
        uint8_t* const column = buffer + channel.frames * frameSize + place * bytesPerSample;
        // Captured by value, so each job shares ownership of its bytes beyond this round. Jobs
        // write to different samples and need no lock among themselves.
        interleaver.Run([=] { SV_InterleaveAudioData(bytes->GetData(), column, bytesPerSample, frameSize, frames); });
        channel.frames += frames;
        missing -= frames * bytesPerSample;
    }
    // The slowest channel counts, so that every frame reported is filled in all channels.
    const auto slowest = std::ranges::min_element(progress, {}, &Channel::frames);
    return slowest == progress.end() ? 0 : static_cast<uint32_t>(slowest->frames);
}

} // namespace Zarquin

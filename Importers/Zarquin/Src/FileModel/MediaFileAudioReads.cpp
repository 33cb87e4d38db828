/*
 * Reads sound by sample position and delivers it interleaved in the caller's buffer. ReadAudioData
 * turns a position into an edit unit and an offset, ReadMOGAudio takes the lock and catches
 * exceptions, and ReadAudioTracks gathers the tracks one after the other. A track comes straight
 * from a known place in the file or through an element reader, whose essence is seen as one run of
 * bytes and decoded by its coding. Tracks that throw library exceptions become silence, and the
 * shortest track limits how many samples are reported.
 */
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/ReadWatch.h"
#include "Readers/CustomAsyncReader.h"
#include "Sorvane/Sorvane.h"
#include "mxf/Exceptions.h"
#include "mxf/Klv.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

using namespace MSDK::Pro;
using Exceptions::BaseException;
using MXFIO::ElementReader;
using zelcore::allocator::RecycledMemory;
using zelcore::threads::ScopedLock;

namespace {

constexpr int32_t kReadThrew = -4;

/// SMPTE 331M: a header, then for each sample frame a word for each of eight channels. Its bits 4 to 27 are the sample.
constexpr uint32_t kAES3HeaderSize = 4;
constexpr uint32_t kAES3Channels = 8;
// 8 channels of 4 bytes make 32 bytes for each sample frame, however many of the channels are
// used.
constexpr uint32_t kAES3FrameSize = kAES3Channels * sizeof(uint32_t);

/** What the essence elements of a track hold, from where its reader stands, one behind the other. */
class ElementBytes {
public:
    /// `headerSize`: bytes at the start of every element that are no samples.
    ElementBytes(ElementReader& reader, uint64_t skip, uint32_t headerSize = 0)
        : mReader(reader), mHeaderSize(headerSize) {
        // Moves forward from where the reader was left, so the caller must seek first. `skip`
        // counts sample bytes only, as element headers are passed over separately, and it may
        // reach across several elements.
        Walk(skip, [](KLV::Value& value, uint64_t, uint64_t size) { return value.skip(size); });
    }

    /// Answers how many came: less at the end of the essence.
    uint64_t Read(uint8_t* buffer, uint64_t size) {
        return Walk(size,
                    [&](KLV::Value& value, uint64_t done, uint64_t part) { return value.read(buffer + done, part); });
    }

private:
    // Skipping and reading share this loop. Each step gets the part of the request that lies in
    // the current element: with 100 bytes wanted and 60 remaining, the steps are 60 and then 40
    // from the next element. The sum is what the steps really did.
    template <class Step>
    uint64_t Walk(uint64_t size, Step step) {
        uint64_t done = 0;
        while (done < size && FindBytes()) {
            KLV::Value& value = mElement.packet->value();
            const uint64_t part = std::min(size - done, value.remaining());
            const uint64_t stepped = step(value, done, part);
            done += stepped;
            if (stepped < part) break; // the file ends inside the element
        }
        return done;
    }

    // Makes sure that the current element has unread bytes, and answers false when the reader has
    // no further element.
    bool FindBytes() {
        // A loop and not a single step, because the element just fetched may be used up at once:
        // it may be empty, hold nothing but its header, or be no essence.
        while (!mElement.packet || mElement.packet->value().endOfStream()) {
            mReader.nextEditUnit(0, mElement);
            if (!mElement.packet) return false;
            KLV::Value& value = mElement.packet->value();
            // Packets that are not essence, such as fill, are skipped whole, so their bytes never
            // count as samples.
            value.skip(KLV::isEssence(mElement.packet->key()) ? mHeaderSize : value.totalLength());
        }
        return true;
    }

    // Only referred to, so the reader has to outlive this object, and nothing else may move it in
    // between.
    ElementReader& mReader;
    const uint32_t mHeaderSize;
    MXFIO::EssenceReader::ElementEditUnit mElement;
};

} // namespace

int32_t MediaFileDescriptor::ReadAudioData(int64_t start, uint32_t count, uint8_t* buffer, int32_t& samplesRead) {
    samplesRead = 0;
    if (count == 0) return host::kNoError;
    ZEL_TRACE("Zarquin", 9, "ReadAudioData() : " << count << " samples requested at pos " << start);
    uint64_t editUnit = 0, offset = 0;
    // Positions before the start are read from 0. The earliest origin is added here, so
    // ReadAudioTracks has to add only what a track's own origin exceeds it by.
    GetEditUnitForSample(std::max<int64_t>(start, 0) + mTrackAudioInfo->GetEarliestOrigin(), editUnit, offset);
    return ReadMOGAudio(editUnit, offset, count, buffer, samplesRead);
}

int32_t MediaFileDescriptor::ReadMOGAudio(uint64_t editUnit, uint64_t offset, uint32_t count, uint8_t* buffer,
                                          int32_t& samplesRead) {
    samplesRead = 0;
    // Held for the whole call, so all the steps work with the same description of the tracks.
    const auto audio = mTrackAudioInfo.Get();
    if (audio->mNumChannels == 0 || audio->mBitsPerSample == 0 || audio->mTracks.empty()) return host::kAudioReadFailed;
    // That way knows elements of one channel only.
    const bool isMono = audio->mTracks.size() == audio->mNumChannels && audio->mCoding == AudioCoding::pcm;
    // This branch leaves before the lock is taken and the file opened. It needs as many tracks as
    // channels, PCM, a common origin and the debug flag.
    if (isMono && audio->HasOneOrigin() && zelcore::debug::DebugDatabase::Instance().GetFlag("Zarquin.AudioExperiment"))
        return ReadInterleavedAudio(editUnit, offset, count, buffer, samplesRead);

    ZEL_PROFILE("Zarquin::ReadAudio", 6);
    ScopedLock lock(*mMutex, "ReadMOGAudio");
    OpenFile(false);
    try {
        return ReadAudioTracks(*audio, editUnit, offset, count, buffer, samplesRead);
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during ReadMOGAudio(): " << exception.what());
    } catch (...) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught an unknown exception during ReadMOGAudio()");
    }
    // A track may have been written before the exception, but none of it is reported.
    samplesRead = 0;
    return kReadThrew;
}

// Each track is read into the scratch memory and then spread over its column of the interleaved
// frame. Two mono tracks of 3 bytes a sample give a file frame of 6, with the columns 0 and 3. A
// single track needs no spreading and goes directly into the caller's buffer.
int32_t MediaFileDescriptor::ReadAudioTracks(const TrackAudioInfo& audio, uint64_t editUnit, uint64_t offset,
                                             uint32_t count, uint8_t* buffer, int32_t& samplesRead) {
    const uint64_t fileFrame = uint64_t{audio.GetBytesPerSample()} * audio.mNumChannels;
    const bool isAlone = audio.mTracks.size() == 1;
    RecycledMemory scratch;
    if (!isAlone) scratch.Allocate(fileFrame * count);

    uint32_t delivered = count;
    uint64_t column = 0;
    int32_t result = host::kNoError;
    for (uint32_t i = 0; i < audio.mTracks.size(); ++i) {
        const AudioTrackEntry& track = audio.mTracks[i];
        const uint64_t trackFrame = uint64_t{audio.GetBytesPerSample()} * track.mNumChannels;
        // A track that would reach past the end of the frame is left out. Interleaving it would
        // write behind the last frame of the buffer.
        if (trackFrame == 0 || column + trackFrame > fileFrame) continue;
        uint8_t* const target = isAlone ? buffer : scratch.GetData();
        // Brings tracks with different origins into line. At offset 100, with an earliest origin
        // of 20 and an own one of 50, this track is read from 130.
        const uint64_t ownOffset = offset + (track.mOrigin - audio.GetEarliestOrigin());
        uint32_t read = 0;
        if (track.mDirectReadOffset != 0) {
            // Limits the request to the samples that are there: with 1000 in the track, an offset
            // of 900 and 480 wanted, 100 remain, and behind the end it is 0. The lower count also
            // holds for the tracks that follow, which could not raise the result anyway.
            count = static_cast<uint32_t>(std::clamp<int64_t>(track.mDirectReadSamples - ownOffset, 0, count));
            const uint64_t start = track.mDirectReadOffset + trackFrame * ownOffset;
            if (count > 0 && RawMediaRead(target, trackFrame * count, start) == host::kNoError) read = count;
        } else {
            try {
                ElementReader* const reader = GetAudioElementReader(i);
                // This kind of reader delivers all the tracks at once, already in the caller's
                // layout, so the loop ends with it.
                if (auto* const all = dynamic_cast<CustomAsyncAudioReader*>(reader))
                    return FetchAudio(*all, audio, editUnit, offset, count, buffer, samplesRead);
                if (reader) read = ReadAudioTrack(*reader, audio, track, editUnit, ownOffset, count, target);
            } catch (const BaseException& exception) {
                ZEL_TRACE("Zarquin", 5,
                          "Exception during audio read.  Silence inserted for missing audio. " << exception.what());
                std::memset(target, 0, trackFrame * count);
                // The silent track counts as fully read, so it does not shorten the others. Only
                // an IOError changes the result, and other exceptions of the library leave it at
                // host::kNoError.
                read = count;
                // What is damaged stays so.
                if (dynamic_cast<const Exceptions::IOError*>(&exception)) result = kSilenceInserted;
            }
        }
        // All tracks must have a sample for it to be reported: reads of 480 and 300 deliver 300. A
        // track without a reader, or with a failed direct read, brings this to 0.
        delivered = std::min(delivered, read);
        if (!isAlone) SV_InterleaveAudioData(target, buffer + column, trackFrame, fileFrame, read);
        column += trackFrame;
    }
    samplesRead = static_cast<int32_t>(delivered);
    return result;
}

int32_t MediaFileDescriptor::InsertSilence(const TrackAudioInfo& audio, uint32_t count, uint8_t* buffer,
                                           int32_t& samplesRead) {
    std::memset(buffer, 0, uint64_t{audio.GetBytesPerSample()} * audio.mNumChannels * count);
    samplesRead = static_cast<int32_t>(count);
    return kSilenceInserted;
}

// Answers for all tracks together. A failed fetch still fills the buffer with silence and reports
// the full count, with kSilenceInserted as the result.
int32_t MediaFileDescriptor::FetchAudio(CustomAsyncAudioReader& reader, const TrackAudioInfo& audio, uint64_t editUnit,
                                        uint64_t offset, uint32_t count, uint8_t* buffer, int32_t& samplesRead) {
    // The first track stands for all elements. With 3 bytes a sample, 2 channels in each and 4
    // elements, 4 * 6 matches a frame of 8 channels with 24 bytes. Any other sum would not fit the
    // buffer's layout, so it is refused before anything is written.
    const uint32_t trackFrame = audio.GetBytesPerSample() * audio.mTracks[0].mNumChannels;
    // It writes the sound of every element, described or not.
    if (reader.GetSoundElementCount() * trackFrame != audio.GetBytesPerSample() * audio.mNumChannels)
        return host::kAudioReadFailed;
    reader.seek(editUnit);
    uint32_t read = 0;
    if (reader.FetchAudio(count, trackFrame, offset, buffer, read) != host::kNoError) {
        HSX::ReadWatch::NoteFailure("cannot read the sound"); // in another thread
        return InsertSilence(audio, count, buffer, samplesRead);
    }
    samplesRead = static_cast<int32_t>(read);
    return host::kNoError;
}

// The offset counts sample frames from the start of the edit unit. It may lie beyond that unit, as
// the helpers walk on through the following elements.
uint32_t MediaFileDescriptor::ReadAudioTrack(ElementReader& reader, const TrackAudioInfo& audio,
                                             const AudioTrackEntry& track, uint64_t editUnit, uint64_t offset,
                                             uint32_t count, uint8_t* buffer) {
    {
        ZEL_PROFILE("Zarquin::ReadAudio::Seek", 8);
        const bool hasFound = reader.seek(editUnit);
        ZEL_TRACE("Zarquin", 8, "Audio Element Reader seek to frame " << editUnit << " : " << hasFound);
        if (!hasFound) return 0;
    }
    switch (audio.mCoding) {
    case AudioCoding::aes3:
        return ReadMultiChannelAES3Audio(reader, count, track.mNumChannels, offset, buffer);
    case AudioCoding::aLaw:
        return ReadMultiChannelALawAudio(reader, count, track.mNumChannels, offset, buffer);
    default:
        return ReadAudioDataIntoBuffer(reader, count, audio.GetBytesPerSample() * track.mNumChannels, offset, buffer);
    }
}

uint32_t MediaFileDescriptor::ReadAudioDataIntoBuffer(ElementReader& reader, uint32_t count, uint32_t frameSize,
                                                      uint64_t offset, uint8_t* buffer) {
    ZEL_PROFILE("Zarquin::ReadAudioDataIntoBuffer", 7);
    ZEL_TRACE("Zarquin", 9, "ReadAudioDataIntoBuffer() : " << count << " samples requested at pos " << offset);
    ElementBytes track(reader, offset * frameSize);
    // The division drops an incomplete frame at the end: 10 bytes with a frame size of 4 count as
    // 2 samples.
    return static_cast<uint32_t>(track.Read(buffer, uint64_t{count} * frameSize) / frameSize);
}

uint32_t MediaFileDescriptor::ReadMultiChannelAES3Audio(ElementReader& reader, uint32_t count, uint32_t channels,
                                                        uint64_t offset, uint8_t* buffer) {
    if (channels == 0 || channels > kAES3Channels) return 0;
    const uint32_t bytesPerSample = mTrackAudioInfo->GetBytesPerSample();
    RecycledMemory scratch;
    scratch.Allocate(uint64_t{count} * kAES3FrameSize);
    // The offset is multiplied by the full 32 bytes, because unused channels take up room in the
    // element as well.
    ElementBytes track(reader, offset * kAES3FrameSize, kAES3HeaderSize);
    const uint64_t frames = track.Read(scratch.GetData(), scratch.GetSize()) / kAES3FrameSize;
    for (uint64_t frame = 0; frame < frames; ++frame)
        for (uint32_t channel = 0; channel < channels; ++channel, buffer += bytesPerSample) {
            uint32_t word;
            std::memcpy(&word, scratch.GetData() + frame * kAES3FrameSize + channel * sizeof(word), sizeof(word));
            // The sample goes to the top of the word, and as many of the upper bytes as are wanted into the buffer.
            const uint32_t sample = (word << 4 & 0xFFFFFF00) >> (32 - 8 * bytesPerSample);
            // For the word 0x01234560 the sample is 0x123456. With 2 bytes a sample the shift is
            // 16 and leaves 0x1234, with 3 it is 8 and leaves 0x123456. The copy takes the low
            // bytes, which come first on a little-endian machine.
            std::memcpy(buffer, &sample, bytesPerSample);
        }
    return static_cast<uint32_t>(frames);
}

// A-law has one byte for each sample in the file and becomes two in the buffer, hence the detour
// through scratch memory. `channels` must not be 0, since it divides. ReadAudioTracks sees to that
// by passing over tracks with an empty frame.
uint32_t MediaFileDescriptor::ReadMultiChannelALawAudio(ElementReader& reader, uint32_t count, uint32_t channels,
                                                        uint64_t offset, uint8_t* buffer) {
    RecycledMemory scratch;
    scratch.Allocate(uint64_t{count} * channels);
    ElementBytes track(reader, offset * channels);
    const uint64_t frames = track.Read(scratch.GetData(), scratch.GetSize()) / channels;
    SV_DecodeALawTo16Bit(scratch.GetData(), frames * channels, reinterpret_cast<int16_t*>(buffer));
    return static_cast<uint32_t>(frames);
}

} // namespace Zarquin

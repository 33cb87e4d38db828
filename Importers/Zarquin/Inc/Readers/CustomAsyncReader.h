#pragma once

#include "Readers/CustomElementReader.h"
#include "mxf/Forward.h"
#include "zelcore/Threads.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace HSX {
class AsyncFileReader;
}

namespace Zarquin {

/** Reads edit units of a constant size through the host's asynchronous file reader, several at once and in whole
 *  sectors. The layout of an edit unit is measured once and holds for all. */
class CustomAsyncReader : public CustomElementReader {
public:
    ~CustomAsyncReader() override;
    /// Only the video reader gives packets: the record stays as it is.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

protected:
    /** Throws InvalidIndexSegment when the header partition has no index table with a constant edit-unit size and a
     *  list of its elements. */
    CustomAsyncReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<HSX::AsyncFileReader> fileReader);

    /// A run of bytes on its way from the file.
    struct Request;
    /// Queues the read of `size` bytes at an offset of the file. Close the gate before the first of a group.
    std::shared_ptr<Request> QueueRead(uint64_t offset, uint64_t size);
    /// Waits for all queued reads. False when one of them failed or came short.
    bool WaitForReads();

    zelcore::threads::Gate mGate;
    std::atomic<uint32_t> mOutstandingReads = 0;
    std::atomic<bool> mFailed = false; ///< of the reads queued since the gate was closed
    uint64_t mEditUnitByteCount = 0;
    uint64_t mBodyOffset = 0;          ///< of edit unit 0 in the file
    uint32_t mPictureDelta = 0;        ///< of the picture element in the edit unit
    uint32_t mPictureLength = 0;       ///< of its value
    uint32_t mPictureHeaderLength = 0; ///< key and length field
    std::vector<uint32_t> mSoundDeltas;
    std::vector<uint32_t> mSoundLengths;
    uint32_t mSoundHeaderLength = 0;
    MSDK::Pro::MXFIO::Partition* mPartition = nullptr; ///< holds the essence; the file's reader owns it
    uint32_t mBodySID = 0;
    std::shared_ptr<HSX::AsyncFileReader> mFileReader;

private:
    friend void AsyncIOCompletionRoutine(HSX::AsyncFileReader*, uint64_t, uint32_t, uint32_t, void*, void*, void*,
                                         void*, int32_t);
    void MeasureEditUnit();
};

/// What the file reader calls when a read is over, on a thread of its own.
void AsyncIOCompletionRoutine(HSX::AsyncFileReader* fileReader, uint64_t offset, uint32_t requested, uint32_t read,
                              void* buffer, void* reader, void* request, void* unused, int32_t status);

class CustomAsyncVideoReader final : public CustomAsyncReader {
public:
    CustomAsyncVideoReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<HSX::AsyncFileReader> fileReader)
        : CustomAsyncReader(std::move(reader), std::move(fileReader)) {}
    /// The packet's value is the picture, and reports its place in the file.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;
};

class CustomAsyncAudioReader final : public CustomAsyncReader {
public:
    CustomAsyncAudioReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<HSX::AsyncFileReader> fileReader)
        : CustomAsyncReader(std::move(reader), std::move(fileReader)) {}

    /** Reads sample frames from the edit unit that `seek` named, `sampleOffset` frames into it, and interleaves those
     *  of all sound elements. `blockSize` is the size in bytes of one element's sample frame. Answers 0, or -1 with no
     *  samples when a read failed. */
    int32_t FetchAudio(uint32_t sampleCount, uint32_t blockSize, uint64_t sampleOffset, uint8_t* destination,
                       uint32_t& samplesRead);
};

} // namespace Zarquin

#pragma once

#include "HostFrames.h"
#include "Quorbit/DecodeRequest.h"
#include "host/QPix.h"
#include "zelcore/Guid.h"
#include "zelcore/Threads.h"
#include "zelmediatypes/ColorSpace.h"
#include "zelmediatypes/PixelFormat.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

namespace zelcore::allocator {
class RecycledMemory;
}

namespace Zarquin {

class CustomPacketReader;
class DecoderStateMXF;
class EssenceDescriptor;
class MediaFileDescriptor;

/// Whole sectors that hold a part of a file.
struct SectorAlignedRead {
    uint64_t start, length;
    uint32_t leadIn; ///< bytes before the part
};
SectorAlignedRead ComputeSectorAlignedRead(uint64_t offset, uint64_t size, uint32_t sectorSize);

/** Reads one picture that needs no other, decodes it and puts it into the host's frame cache.
 *
 *  It also delivers what the host asks for in place of a picture: the compressed frame as it is, for a decoder of the
 *  host's own, or a record about the clip ("@NFO", "@MIX") or about the frame's data ("@ANC", "@VBI", "@DVM").
 *
 *  Always held by shared pointer; the host's decode queue runs it. A frame that fails to decode is reported to the
 * host; one that cannot be read ends the request with a negative result. */
class FrameDecodeRequest : public QB::IdentifiedDecodeRequest {
public:
    /** `executor` runs the reads. `settings` are those that the host keeps for the clip. `packetReader` may be empty
     *  unless data is asked for. */
    FrameDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor> executor,
                       const zelcore::utility::Guid& identifier, int64_t frame, uint32_t decodeWidth,
                       uint32_t decodeHeight, VmPixelFormat pixelFormat, std::shared_ptr<DecoderStateMXF> decoderState,
                       std::shared_ptr<CustomPacketReader> packetReader, std::span<const uint8_t> settings,
                       const VmSDKGuid& colorSpace, uint32_t cacheValue);
    ~FrameDecodeRequest() override;

    int InitiateIO(const std::function<void(int)>& completion) override;
    int DoCPUProcessing() override;
    int CancelDuringCPUProcessing() override;
    int CancelIO() override;
    void GetIdentifier(uint8_t (&out)[16]) override { mIdentifier.GuidToBytes(out); }

    /** A compressed frame as the host's own decoders take it, which the caller disposes of; null when the host makes no
     *  buffer. "@AVC" frames begin with a host::AvcFrameHeader, and with the parameter sets (may be empty) unless they
     *  have their own; "@M40" and "@M42" frames get the frame's timecode. `frame` is a clip position. */
    static QPixHandle CreateRawQPix(std::span<const uint8_t> bytes, VmPixelFormat pixelFormat,
                                    MediaFileDescriptor& file, int64_t frame,
                                    const std::shared_ptr<zelcore::allocator::RecycledMemory>& parameterSets);

protected:
    /// What the computing phase answers when the reading phase brought nothing.
    static constexpr int kNoRawFrame = -1;

    /// The picture file that holds the frame, open; empty when the clip has none.
    std::shared_ptr<MediaFileDescriptor> FindFile() const;
    /// Tells the host that the frame will not come.
    void ReportDecodeError() const { ReportDecodeError(mFrame); }
    /// Where the frame goes in the host's cache.
    Importer::HostFrames GetHostFrames() const;
    /// The compressed frame in mRawQPix, which must not be empty.
    std::span<const uint8_t> GetCompressedFrame() const;

    /// Runs a reading operation of the request on its executor, unless the request is gone by then. False when the
    /// executor takes no more work.
    template <class Request>
    bool PostRead(void (Request::*read)()) {
        return mIOExecutor->AsyncCall([weak = weak_from_this(), read] {
            if (const auto request = std::static_pointer_cast<Request>(weak.lock()))
                request->RunRead([&] { (*request.*read)(); });
        });
    }
    /// Ends the reading phase that InitiateIO began. The request may be gone afterwards.
    void CompleteIO(int result);
    /// Lets InitiateIO answer `result` instead.
    int RefuseIO(int result) {
        mCompletion = nullptr;
        return result;
    }

    const std::shared_ptr<zelcore::threads::AsyncExecutor> mIOExecutor;
    const zelcore::utility::Guid mIdentifier;
    const int64_t mFrame; ///< clip position
    const uint32_t mDecodeWidth, mDecodeHeight;
    VmPixelFormat mPixelFormat;
    const std::shared_ptr<DecoderStateMXF> mDecoderState;
    const std::shared_ptr<CustomPacketReader> mPacketReader;
    const std::shared_ptr<zelcore::allocator::RecycledMemory> mSampleData; ///< the clip's settings; empty without any
    const VmSDKGuid mColorSpace;
    const uint32_t mCacheValue; ///< the host's colour code

    host::QPixReference mRawQPix;         ///< what the reading phase brought
    uint64_t mRawSize = 0;                ///< bytes of the frame in it
    uint32_t mRawLeadIn = 0;              ///< bytes before the frame
    std::function<void(int)> mCompletion; ///< the scheduler's, until it is called
    std::atomic<bool> mCancelled = false;

private:
    // Reading. Each brings the frame into mRawQPix; the answers are those of InitiateIO.

    /// Ends the reading phase also when `read` throws.
    void RunRead(const std::function<void()>& read);
    /// Through the file's element reader, on the executor.
    void DoAsyncMOGRead();
    /// Whole sectors around the frame's place in the file, into memory that fits them.
    int QueueAsyncIO(MediaFileDescriptor& file, const std::shared_ptr<EssenceDescriptor>& essence);
    int ReadSectorsNow(MediaFileDescriptor& file, const SectorAlignedRead& read);
    int QueueSectorRead(MediaFileDescriptor& file, const SectorAlignedRead& read);
    void OnAsyncReadComplete(uint32_t count, int32_t status);
    int FailSectorRead(int result);
    /// The frame's packet of a data track, behind its length. Long packets are cut.
    int SerializeANCPacket(int64_t frame);
    bool MakeRawBuffer(uint64_t length, uint32_t alignment);
    // The host keeps frames as they were read, for other sizes and pixel formats.
    bool FindRawFrame();
    void KeepRawFrame() const;

    // Computing
    /// Key frames of long groups are shown at another place than `mFrame`, where they are stored.
    void ReportDecodeError(int64_t frame) const;
    void HandThrough(MediaFileDescriptor& file, const EssenceDescriptor& essence);
    void Decode(int64_t frame, const EssenceDescriptor& essence);

    uint64_t mTraceBlockID = 0; ///< of a sector read that runs
};

} // namespace Zarquin

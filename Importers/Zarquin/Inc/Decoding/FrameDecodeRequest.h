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
#include <mutex>
#include <span>

namespace zelcore::allocator {
class RecycledMemory;
}

namespace Zarquin {

class CustomPacketReader;
class DecoderStateMXF;
class EssenceDescriptor;
class MediaFileDescriptor;

/** Reads one picture that needs no other, decodes it and puts it into the host's frame cache.
 *
 *  It also delivers what the host asks for in place of a picture: the compressed frame as it is, for a decoder of the
 *  host's own, or a record about the clip ("@NFO", "@MIX") or about the frame's data ("@ANC", "@VBI", "@DVM").
 *
 *  Always held by shared pointer; the host's decode queue runs it. A frame that fails is reported to the host. */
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

    /** A compressed frame as the host's own decoders take it. "@AVC" frames begin with a host::AvcFrameHeader, and with
     *  the parameter sets when they lack their own; "@M40" and "@M42" frames get the frame's timecode.
     *  `frame` is a clip position. Null when the host makes no buffer. */
    static QPixHandle CreateRawQPix(std::span<const uint8_t> bytes, VmPixelFormat pixelFormat,
                                    MediaFileDescriptor& file, int64_t frame,
                                    const std::shared_ptr<zelcore::allocator::RecycledMemory>& parameterSets);

protected:
    /// Tells the host that the frame will not come.
    void ReportDecodeError() const;
    /// Where the frame goes in the host's cache.
    Importer::HostFrames GetHostFrames() const;
    /// The compressed frame; empty unless the read phase brought it.
    std::span<const uint8_t> GetCompressedFrame() const;
    /// Ends the read phase: calls the scheduler's completion, when it has not been called yet.
    void CompleteIO(int result);
    /// From now on the scheduler's completion is not called: InitiateIO answers instead.
    void DiscardCompletion();
    /// Runs an operation of this request on the I/O executor, unless the request is gone by then.
    template <class Request>
    void PostRead(void (Request::*read)()) {
        mIOExecutor->AsyncCall([weak = weak_from_this(), read] {
            if (const auto request = weak.lock()) (static_cast<Request&>(*request).*read)();
        });
    }

    const std::shared_ptr<zelcore::threads::AsyncExecutor> mIOExecutor;
    const zelcore::utility::Guid mIdentifier;
    const int64_t mFrame; ///< clip position
    const uint32_t mDecodeWidth, mDecodeHeight;
    const std::shared_ptr<DecoderStateMXF> mDecoderState;
    host::QPixReference mRawQPix; ///< what the read phase brought
    uint64_t mRawSize = 0;        ///< bytes of the frame in it
    uint32_t mRawLeadIn = 0;      ///< bytes before the frame
    VmPixelFormat mPixelFormat;
    const std::shared_ptr<CustomPacketReader> mPacketReader;
    const std::shared_ptr<zelcore::allocator::RecycledMemory> mSampleData; ///< the clip's settings; empty without any
    const VmSDKGuid mColorSpace;
    const uint32_t mCacheValue; ///< the host's colour code
    std::atomic<bool> mCancelled = false;

private:
    // Reading: each leaves the frame in mRawQPix.

    /// Through the file's element reader, on the I/O executor.
    void DoAsyncMOGRead();
    /// Whole sectors at the frame's place in the file. The answer is that of InitiateIO.
    int QueueAsyncIO(MediaFileDescriptor& file, const std::shared_ptr<EssenceDescriptor>& essence);
    int ReadSectorsNow(MediaFileDescriptor& file, void* buffer, uint64_t start, uint64_t length);
    int QueueSectorRead(MediaFileDescriptor& file, void* buffer, uint64_t start, uint32_t length);
    struct PendingRead;
    void OnAsyncReadComplete(int32_t result);
    /// The frame's packet of a data track behind its length, at most 64 KiB of it. The answer is that of InitiateIO.
    int SerializeANCPacket(int64_t frame);
    bool MakeRawBuffer(uint64_t length, uint32_t alignment);

    // Decoding
    bool IsHandedThrough() const;
    void HandThrough(MediaFileDescriptor& file, const EssenceDescriptor& essence);
    void Decode(int64_t frame, const EssenceDescriptor& essence);

    std::mutex mCompletionMutex;
    std::function<void(int)> mCompletion; ///< the scheduler's, until it is called
    uint64_t mTraceBlockID = 0;           ///< of a sector read that runs
};

} // namespace Zarquin

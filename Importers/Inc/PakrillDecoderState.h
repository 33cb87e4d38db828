#pragma once

#include "ConvertFrameToRec709.h"
#include "Pakrill/CodecFactory.h"
#include "zelcore/Guid.h"
#include "zelcore/PropList.h"
#include "zelcore/Threads.h"
#include "zelcore/Utility.h"

#include <cstdint>
#include <memory>
#include <span>

namespace Pakrill {

/// What a stream is like, for those who decode it.
struct DecoderStateParameters {
    VmPixelFormat mOutputPixelFormat = kInvalidPixelFormat; ///< when a decode names none
    uint32_t mWidth = 0, mHeight = 0;                       ///< of the compressed frame
    uint32_t mPixelAspectNum = 0, mPixelAspectDen = 0;
    CodecType mCodec = 0x3F3F3F3F; ///< "????" when nothing decodes it
    int32_t mCompressionID = 0;    ///< DNx only
    /// The decompressors are shared by all streams of this codec.
    bool mSharePool = false;
    uint32_t mDecoderLimit = 0; ///< the most decompressors that this stream makes; 0: any number
    zelcore::proplist::PropList mProperties;
    std::shared_ptr<zelcore::allocator::RecycledMemory> mCodecPrivateData; ///< parameter sets, with start codes
    int64_t mTicksPerFrame = 0;
    HDRConversion mHDRConversion = HDRConversion::none;
    uint32_t mHardwareVendor = 5; ///< the essence descriptor's, for the host alone
};

/// One compressed frame, and the picture that is wanted of it.
struct FrameToDecode {
    std::span<const uint8_t> mBytes{};
    int64_t mFrame = 0; ///< the number under which it is cached and reported
    zelcore::geom::ExtentT<int32_t> mSize{};
    VmPixelFormat mPixelFormat = kInvalidPixelFormat; ///< kInvalidPixelFormat: the stream's own
    LifetimeManagedPerFrameSettings mSettings{};
    VmSDKGuid mColorSpace{}; ///< all zero: Rec. 709
    bool mKeepHDR = false;   ///< the host manages the colours itself
};

/** Decodes the frames of one stream in software, each on a decompressor that it borrows from a pool.
 *
 *  When all decompressors that the stream may have are at work, a decode waits for one, first come, first served. Any
 *  thread may call. The state lives as long as a decode runs. */
class DecoderState : public zelcore::utility::EnableSharedAs<DecoderState> {
public:
    /// Names a waiting decode; 0 for one that never waited.
    using WaitKey = zelcore::threads::AtomicIntegral<uint64_t>;

    /// Empty when importer or size are 0, or the compression identifier is no DNx one.
    static std::shared_ptr<DecoderState> Create(const DecoderStateParameters& parameters, uint32_t importerID);

    /** Decodes into a new picture, which the caller owns. False when that fails; true without a picture when there is
     *  no decompressor, because the wait for one was cancelled or none can be made.
     *
     *  `passThrough`: the frame is not decoded but handed to the host as it is, as DV frames are; the host's cache gets
     *  it too. `asynchronous`: returns at once, without a picture; the result then goes into the host's cache, or is
     *  reported to the host as an error. `waitKey` is written before the decode waits. */
    virtual bool DecodeFrame(QPixHandle& out, const FrameToDecode& frame, bool passThrough, bool asynchronous = false,
                             WaitKey* waitKey = nullptr) = 0;
    /// The asynchronous decode for callers that want no picture.
    virtual bool DecodeFrameAndDispose(const FrameToDecode& frame, bool passThrough) = 0;
    /// Wakes a waiting decode, which then ends without a picture. False when none has this key.
    virtual bool CancelWaitingDecode(const WaitKey& key);
    /// Closes the decompressors of this stream, those at work behind their frame. Waits for none.
    virtual void Quiet() = 0;
    /// From now on they stay open between two frames again.
    virtual void Wake() = 0;

    /// Made unique for each state.
    virtual zelcore::utility::Guid GetIdentifier() const = 0;
    virtual uint32_t GetImporterID() const = 0;
    virtual const DecoderStateParameters& GetParameters() const = 0;
};

/// Forgets the pools that streams of one codec share. Those in use end with their last stream.
void ReleasePooledDecoders();

} // namespace Pakrill

#pragma once

#include "HostFrames.h"
#include "Quorbit/DecodeRequest.h"
#include "mxf/Forward.h"
#include "zelcore/Guid.h"
#include "zelcore/Threads.h"
#include "zelcore/Utility.h"
#include "zelmediatypes/ColorSpace.h"

#include "zelmediatypes/PixelFormat.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace zelcore::allocator {
class RecycledMemory;
}

namespace Zarquin {

class DecoderStateMXF;
class EssenceDescriptor;
class MediaFileDescriptor;

/** Decodes one frame of an H.264 or HEVC stream in the stream's hardware session.
 *
 *  It sends the session the edit units that the frame needs and that it has not got yet; the session's pictures go into
 *  the host's cache when they are ready. When the session refuses, the stream is decoded in software from then on, this
 *  frame first. All work is done in the computing phase, one request of a stream at a time. */
class HWDecodeRequest final : public QB::IdentifiedDecodeRequest {
public:
    /// `settings`, `colorSpace` and `cacheValue` name the frame in the host's cache.
    HWDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor> executor, const zelcore::utility::Guid& identifier,
                    int64_t frame, uint32_t width, uint32_t height, VmPixelFormat pixelFormat,
                    std::shared_ptr<DecoderStateMXF> decoderState, std::span<const uint8_t> settings,
                    const VmSDKGuid& colorSpace, uint32_t cacheValue);
    ~HWDecodeRequest() override;

    /// DoCPUProcessing then returns when the frame is in the cache, or fails after five seconds.
    void SetSynchronous(bool synchronous) { mSynchronous = synchronous; }

    /// kNoError, also when the frame is in the cache or in progress already; or a negative host code.
    int DoCPUProcessing() override;
    int CancelDuringCPUProcessing() override;
    int CancelIO() override;
    void GetIdentifier(uint8_t (&out)[16]) override { mIdentifier.GuidToBytes(out); }

private:
    // Reading. Answers are host result codes.
    /// Fills mBuffers, or leaves them empty for a frame that is in the cache or in progress.
    int32_t ReadCompressedBuffer();
    /// What the session has not got yet, up to the frame.
    int32_t ReadFrame();
    /// The stored position where a session goes on that would begin at `start`; none when it must begin anew.
    std::optional<int64_t> FindContinuation(int64_t start) const;
    int32_t ReadIntraFrame();
    int32_t ReadBuffer(MSDK::Pro::KLV::Packet& packet, int64_t frame);
    static bool SeekReader(MSDK::Pro::MXFIO::ElementReader& reader, int64_t position);
    /// H.264 and HEVC units behind their lengths in place of start codes, for sessions that want them so.
    void ConvertAnnexBToAVCC(bool isHEVC);
    void ReleaseBuffers();

    // Places in the file: stored positions. They throw exceptions of the MXF library.
    int64_t GetStoredPosition(int64_t frame) const;
    int64_t GetKeyFramePosition(int64_t frame) const;
    /// Where the decoder must start for all pictures from the frame's key frame on.
    int64_t GetGOPStartPosition(int64_t frame) const;
    bool IsSameGOP(int64_t a, int64_t b) const { return GetGOPStartPosition(a) == GetGOPStartPosition(b); }
    /// The frame will be shown after this one, in the direction of play.
    bool IsFrameNeeded(int64_t frame) const;
    bool IsIntraCodec() const;

    // The session
    /// False when it refuses.
    bool SendToSession();
    std::vector<host::QPixReference> MakePictures();
    int32_t WaitForSession();
    /// From now on for the whole stream.
    int32_t DecodeInSoftware();
    host::QPixReference DecodeLastBuffer();
    host::QPixReference FetchWithItsGroup();
    void ForgetFrames();

    // The host's cache and reports
    Importer::HostFrames GetHostFrames() const;
    host::QPixReference GetFrameFromCache() const;
    bool IsFrameInCache() const { return GetFrameFromCache() != nullptr; }
    enum class ErrorFrame { notWritten, notRead };
    void CacheErrorFrame(int64_t frame, ErrorFrame kind);
    void ReportReadError();
    void ReportDecodeError();
    zelcore::geom::ExtentT<int32_t> GetSize() const {
        return {static_cast<int32_t>(mWidth), static_cast<int32_t>(mHeight)};
    }

    const std::shared_ptr<zelcore::threads::AsyncExecutor> mExecutor;
    const zelcore::utility::Guid mIdentifier;
    const int64_t mFrame;
    const uint32_t mWidth, mHeight;
    const VmPixelFormat mPixelFormat;
    const std::shared_ptr<DecoderStateMXF> mDecoderState;
    const std::shared_ptr<zelcore::allocator::RecycledMemory> mSettings;
    const VmSDKGuid mColorSpace;
    const uint32_t mCacheValue;
    std::atomic<bool> mSynchronous = false;

    // Set when processing begins
    std::shared_ptr<MediaFileDescriptor> mFile;
    std::shared_ptr<EssenceDescriptor> mEssence;

    std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>> mBuffers; ///< edit units for the session
    std::mutex mFramesMutex;
    std::vector<int64_t> mFrames; ///< the frame of each buffer; a cancel reads it too
};

} // namespace Zarquin

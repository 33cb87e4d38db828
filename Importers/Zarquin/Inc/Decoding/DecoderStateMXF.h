#pragma once

#include "PakrillDecoderState.h"
#include "SharedSlot.h"
#include "zelcore/Threads.h"
#include "zelcore/Utility.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

namespace Zarquin {

class EssenceDescriptor;
class MediaFileDescriptor;
class MediaSegment;
class ParentMediaContainer;

/** Decodes one video stream of an open clip, for all who ask for its frames. Always held by shared pointer.
 *
 *  Software decodes run side by side on pooled decompressors. H.264 and HEVC may also go to one hardware session, which
 *  gives its frames back later: those that it still has are "in progress". Who uses the session holds the lock that
 *  LockSession gives; everything else may be called from any thread at any time. */
class DecoderStateMXF {
public:
    /// Empty when no decoder state can be made of the parameters.
    static std::shared_ptr<DecoderStateMXF> Create(const Pakrill::DecoderStateParameters& parameters,
                                                   int64_t ticksPerFrame, int64_t durationInFrames,
                                                   std::shared_ptr<ParentMediaContainer> container,
                                                   uint32_t importerID);
    /// Frees what the stream's long groups were decoded with.
    ~DecoderStateMXF();
    void UpdateStreamInfo(int64_t ticksPerFrame, int64_t durationInFrames,
                          std::shared_ptr<ParentMediaContainer> container);
    /// From now on decodes the stream of the other one: the clip's file was replaced.
    void TakeStreamOf(const DecoderStateMXF& other);
    /// Closes the decoders. Requests that run on still get their pictures, and leave none open.
    void Quiet();
    /// The host asks for pictures again.
    void Wake();

    // ---- The stream

    /// Unique for each decoder state; part of the frames' identifiers.
    zelcore::utility::Guid GetDecoderStateID() const { return mDecoderState->GetIdentifier(); }
    /// The first argument of the host's suites for frames.
    uint32_t GetImporterID() const { return mDecoderState->GetImporterID(); }
    uint32_t GetCodecFourCC() const { return mDecoderState->GetParameters().mCodec; }
    bool IsAVCOrHEVC() const;
    uint32_t GetPixelAspectRatioNumerator() const { return mDecoderState->GetParameters().mPixelAspectNum; }
    uint32_t GetPixelAspectRatioDenominator() const { return mDecoderState->GetParameters().mPixelAspectDen; }
    int64_t GetTicksPerFrame() const { return mTicksPerFrame; }
    int64_t GetDurationInFrames() const { return mDurationInFrames; }
    std::shared_ptr<ParentMediaContainer> GetParentMediaContainer() const { return mParentMediaContainer.Get(); }
    /// Empty while the clip is not described.
    std::shared_ptr<EssenceDescriptor> GetEssenceDescriptor() const;

    /// The piece of the clip that holds a frame. Both are empty when the clip has no such piece, or no file for it.
    struct FramePlace {
        std::shared_ptr<MediaSegment> mSegment;
        std::shared_ptr<MediaFileDescriptor> mFile; ///< opened again when it was closed
    };
    FramePlace FindFrame(int64_t frame) const;

    // ---- Software

    /** Decodes a frame into a new picture, which the caller owns. False when that fails; true without a picture when
     *  there is no decoder. */
    bool DecodeFrame(QPixHandle& out, const Pakrill::FrameToDecode& frame);
    /// Decodes into the host's cache, later, and without the HDR that the frame may have.
    bool DecodeFrameAndDispose(Pakrill::FrameToDecode frame);
    /// Measures one decode; who finishes it records the time in the statistics.
    zelcore::utility::Timer& GetDecodeTimer() { return mDecodeTimer; }

    // ---- Hardware session

    bool IsHardwareDecodeEnabled() const;
    /// From now on the stream is decoded in software.
    void DisableHardwareDecode();

    [[nodiscard]] zelcore::threads::ScopedLock LockSession(const char* lockName) {
        return zelcore::threads::ScopedLock(mSessionMutex, lockName);
    }
    /** Opens the session for pictures of this size: 0, also when there is one, or host::kOperationFailed. Hold the
     *  session's lock. */
    int32_t CreateSession(uint32_t decodeWidth, uint32_t decodeHeight);
    /// Waits for the frames in progress, a minute at most, and closes the session. Hold the session's lock.
    void DestroySession();
    /// Empty unless there is an open session.
    std::shared_ptr<Pakrill::DecompressorBase> GetDecompressor() const { return mDecompressor.Get(); }
    bool IsSessionSizeDifferent(uint32_t width, uint32_t height) const;

    /// The frame that the session got last, -1 for none.
    int64_t GetLastDecodedFrame() const { return mLastDecodedFrame; }
    void SetLastDecodedFrame(int64_t frame) { mLastDecodedFrame = frame; }
    bool IsReversePlayback() const { return mReversePlayback; }
    void SetReversePlayback(bool reverse) { mReversePlayback = reverse; }

    // ---- Frames in progress

    /// Takes over the caller's reference to a picture that the session is about to fill. Null is ignored.
    void SetQPixMap(int64_t frame, QPixHandle picture);
    bool IsFrameAlreadyInProgress(int64_t frame, zelcore::geom::ExtentT<int32_t> size) const;
    /// When this frame fails, the host hears of it. Without effect unless the frame is in progress.
    void ReportFailureOf(int64_t frame, zelcore::geom::ExtentT<int32_t> size);
    /// Forgets a frame that nobody wants any more.
    void EraseFrameFromQPixMap(int64_t frame, zelcore::geom::ExtentT<int32_t> size);
    bool IsQPixMapEmpty() const;
    /// Open while no frame is in progress. Who submits frames closes it, and may wait here until they are all back.
    zelcore::threads::Gate& GetGate() { return mGate; }
    /** Receives a frame of the session, on the session's thread, and puts it into the host's cache under the names that
     *  HostFrames describes. A failed frame ends hardware decoding for the stream. */
    void FrameReadyCallback(Pakrill::CodecErrorType error, QPixHandle picture,
                            const std::shared_ptr<zelcore::allocator::RecycledMemory>& settings, uint32_t cacheValue,
                            const VmSDKGuid& colorSpace);

private:
    struct FrameInProgress {
        int64_t mFrame;
        bool mIsReported = false; ///< when it fails
    };
    using QPixMap = std::unordered_map<QPixHandle, FrameInProgress>;

    explicit DecoderStateMXF(std::shared_ptr<Pakrill::DecoderState> decoderState);

    /// The host decodes such frames itself.
    bool IsPassedThrough() const;
    /// The stream's parameter sets; when the camera wrote a wrong range into them, it is corrected for all.
    static std::vector<uint8_t> TakeParameterSets(EssenceDescriptor& essence);
    /// Hold mQPixMapMutex.
    QPixMap::const_iterator FindInProgress(int64_t frame, zelcore::geom::ExtentT<int32_t> size) const;

    zelcore::threads::RecursiveMutex mSessionMutex{"DecoderStateMXF::mSessionMutex"};
    mutable zelcore::threads::RecursiveMutex mQPixMapMutex{"DecoderStateMXF::mQPixMapMutex"}; ///< guards mQPixMap
    zelcore::threads::Gate mGate{true};
    zelcore::utility::Timer mDecodeTimer;
    SharedSlot<Pakrill::DecoderState> mDecoderState; ///< never empty
    std::atomic<int64_t> mTicksPerFrame = 0;
    std::atomic<int64_t> mDurationInFrames = 0;
    SharedSlot<ParentMediaContainer> mParentMediaContainer;
    SharedSlot<Pakrill::DecompressorBase> mDecompressor; ///< open
    /// Left by an attempt to create a session, for the next one; guarded by `mSessionMutex`.
    std::shared_ptr<Pakrill::DecompressorBase> mUnopenedDecompressor;
    std::atomic<bool> mReversePlayback = false;
    std::atomic<uint32_t> mSessionWidth = 0, mSessionHeight = 0;
    QPixMap mQPixMap; ///< frames in progress, with a reference to each picture
    std::atomic<int64_t> mLastDecodedFrame = -1;
};

} // namespace Zarquin

#pragma once

#include "AsyncImporter.h"

#include <atomic>
#include <memory>
#include <mutex>

namespace QB {
class IdentifiedDecodeQueue;
class IdentifiedDecodeRequest;
} // namespace QB

namespace zelcore::threads {
class AsyncThreadedSubExecutor;
}

namespace Zarquin {

class CustomPacketReader;
class DecoderStateMXF;
class MediaFileDescriptor;

/** Plays the pictures of one clip, and the data packets that lie beside them.
 *
 *  It chooses for each picture who decodes it, and lets the host's queues run the request. It shares what it needs with
 *  the importer instance that made it, and may outlive it. */
class AsyncZarquin final : public Importer::AsyncImporter {
public:
    AsyncZarquin(std::shared_ptr<DecoderStateMXF> decoderState,
                 std::shared_ptr<QB::IdentifiedDecodeQueue> frameDecodeQueue,
                 std::shared_ptr<QB::IdentifiedDecodeQueue> serialDecodeQueue);
    /// Flushes.
    ~AsyncZarquin() override;

protected:
    int32_t OnInitiateAsyncIO(host::SourceVideoRecord& record) override;
    int32_t OnCancelAsyncIO(host::SourceVideoRecord& record) override;
    int32_t OnFlush() override;
    int32_t OnAliasRequest(host::AliasRecord& record) override;

private:
    /// The reader for one kind of data packet, "@ANC", "@VBI" or "@DVM"; empty when the file has none.
    std::shared_ptr<CustomPacketReader> GetPacketReader(uint32_t pixelFormat,
                                                        const std::shared_ptr<MediaFileDescriptor>& videoFile);
    std::shared_ptr<CustomPacketReader> SetupCaptioningReader(const std::shared_ptr<MediaFileDescriptor>& videoFile);
    /// Makes the hardware session on first need. False: the picture is decoded in software.
    bool PrepareHardwareDecode(const host::SourceVideoRecord& record, bool isRaw);
    std::shared_ptr<QB::IdentifiedDecodeRequest> MakeRequest(const host::SourceVideoRecord& record, int64_t frame);
    /// Pictures of this clip that are decoded alone when they are asked for while scrubbing.
    bool IsFastScrubClip() const;

    const std::shared_ptr<DecoderStateMXF> mDecoderState;
    const std::shared_ptr<QB::IdentifiedDecodeQueue> mHardwareDecodeQueue;          ///< one request at a time
    const std::shared_ptr<zelcore::threads::AsyncThreadedSubExecutor> mSubExecutor; ///< reads for the requests
    /// Whether cancels and flushes go to the queue, or to the files' GOP decoders, which took the latest picture.
    std::atomic<bool> mUseHostQueue = true;

    std::mutex mMutex;                                       ///< guards what follows
    std::shared_ptr<QB::IdentifiedDecodeQueue> mDecodeQueue; ///< the hardware queue once there is a hardware session
    std::shared_ptr<CustomPacketReader> mAncReader, mVbiReader, mDolbyReader;
};

} // namespace Zarquin

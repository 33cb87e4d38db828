#pragma once

#include "AsyncImporter.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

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
class ParentMediaContainer;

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
    /// What a request of the host asks for, and where that lies.
    struct Wanted;

    /// 0 or kRefused; exceptions of the MXF library pass to the caller.
    int32_t Initiate(const host::SourceVideoRecord& record);
    int32_t InitiateLongGOP(const Wanted& wanted);
    /// `format` stands for the arguments that not all kinds of requests take.
    template <class Request, class... Format>
    std::shared_ptr<Request> Make(const Wanted& wanted, int64_t frame, const Format&... format) const;
    int32_t Queue(const Wanted& wanted, std::shared_ptr<QB::IdentifiedDecodeRequest> request) const;
    std::shared_ptr<QB::IdentifiedDecodeQueue> GetDecodeQueue() const;

    /// Reads the data packets that a pixel format stands for: "@ANC", "@VBI" or "@DVM". Empty when the file has none.
    std::shared_ptr<CustomPacketReader> GetPacketReader(uint32_t pixelFormat,
                                                        const std::shared_ptr<MediaFileDescriptor>& file);
    /// Pictures of this clip that need no other are decoded alone, and shown in place of others while the user scrubs.
    bool IsFastScrubClip() const;

    const std::shared_ptr<DecoderStateMXF> mDecoderState;
    const std::shared_ptr<QB::IdentifiedDecodeQueue> mHardwareDecodeQueue;          ///< one request at a time
    const std::shared_ptr<zelcore::threads::AsyncThreadedSubExecutor> mSubExecutor; ///< reads for the requests
    /// Whether cancels and flushes go to the queue, or to the files' GOP decoders, which took the latest picture.
    std::atomic<bool> mUseHostQueue = true;

    mutable std::mutex mMutex;                               ///< guards what follows
    std::shared_ptr<QB::IdentifiedDecodeQueue> mDecodeQueue; ///< the hardware queue once there is a hardware session
    struct PacketReader {
        std::shared_ptr<CustomPacketReader> reader;
        int64_t frames = 0; ///< of its file when it was made: it does not see what has grown since
    };
    std::shared_ptr<ParentMediaContainer> mClipOfReaders;
    /// By file and pixel format.
    std::map<std::pair<std::shared_ptr<MediaFileDescriptor>, uint32_t>, PacketReader> mPacketReaders;
};

} // namespace Zarquin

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

class DecoderStateMXF;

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

    /// Pictures of this clip that need no other are decoded alone, and shown in place of others while the user scrubs.
    bool IsFastScrubClip() const;

    const std::shared_ptr<DecoderStateMXF> mDecoderState;
    const std::shared_ptr<QB::IdentifiedDecodeQueue> mHardwareDecodeQueue;          ///< one request at a time
    const std::shared_ptr<zelcore::threads::AsyncThreadedSubExecutor> mSubExecutor; ///< reads for the requests
    /// Whether cancels and flushes go to the queue, or to the files' GOP decoders, which took the latest picture.
    std::atomic<bool> mUseHostQueue = true;

    mutable std::mutex mMutex;                               ///< guards what follows
    std::shared_ptr<QB::IdentifiedDecodeQueue> mDecodeQueue; ///< the hardware queue once there is a hardware session
};

} // namespace Zarquin

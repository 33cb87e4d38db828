#pragma once

#include "PakrillDecoderState.h"
#include "zelcore/Guid.h"
#include "zelcore/Threads.h"

#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <mutex>

namespace Pakrill {

/** Decompressors between two frames, and decodes that wait for one. The decompressor that came back first is used
 * first, and who waits longest is served first. Any thread may call. */
class PakrillDecoderPool {
public:
    struct Decompressor {
        std::shared_ptr<DecompressorBase> object;
        zelcore::utility::Guid openedFor; ///< the decoder state whose stream it decodes now; all zero for none
    };
    /// How many decompressors one decoder state has made of those that it may. Belongs to the pool's lock.
    struct Budget {
        uint32_t limit; ///< 0: any number
        uint32_t made = 0;
    };

    PakrillDecoderPool() = default;
    /// Closes the decompressors.
    ~PakrillDecoderPool();
    PakrillDecoderPool(const PakrillDecoderPool&) = delete;
    PakrillDecoderPool& operator=(const PakrillDecoderPool&) = delete;

    /** Gets a decompressor, or leave to make one, which `mayMake` tells. Waits when there is neither, for a day at
     * most; without both the wait was cancelled. `waitKey` may be null; it is written before the wait. */
    Decompressor Borrow(Budget& budget, DecoderState::WaitKey* waitKey, bool& mayMake);
    void GiveBack(Decompressor decompressor);
    /// Closes those that nobody uses now, with a stream only its own. Each is opened again for its next frame.
    void CloseIdle(const zelcore::utility::Guid* stream = nullptr);
    /// A decompressor that was allowed could not be made.
    void ReportNotMade(Budget& budget);
    /// False when no decode waits with this key.
    bool CancelWaiting(uint64_t key);

private:
    struct WaitingDecodeItem {
        enum Answer { kNone, kDecompressor, kTryAgain };

        explicit WaitingDecodeItem(uint64_t waitKey) : key(waitKey) {}

        const uint64_t key; ///< 0 for a wait that cannot be cancelled
        zelcore::threads::Gate gate;
        Answer answer = kNone;
        Decompressor decompressor;
    };
    using Items = std::list<std::shared_ptr<WaitingDecodeItem>>;

    std::mutex mMutex; ///< guards what follows, the items and the budgets
    std::deque<Decompressor> mIdle;
    Items mWaiting;
    uint64_t mLastKey = 0;
};

} // namespace Pakrill

/*
 * Lends decompressors to decoding threads and takes them back, with the lists guarded by one
 * mutex. Borrow prefers an idle decompressor, then allows its caller to make one within the
 * budget, and otherwise queues the caller until GiveBack hands one over, ReportNotMade asks it to
 * try again, CancelWaiting removes it or the time runs out. GiveBack serves the longest waiter
 * before it fills the idle list. A caller that was allowed to make one and failed has to tell
 * ReportNotMade.
 */
#include "PakrillDecoderPool.h"

#include <algorithm>

namespace Pakrill {

PakrillDecoderPool::~PakrillDecoderPool() {
    for (const Decompressor& idle : mIdle) idle.object->Close();
}

PakrillDecoderPool::Decompressor PakrillDecoderPool::Borrow(Budget& budget, DecoderState::WaitKey* waitKey,
                                                            bool& mayMake) {
    constexpr std::chrono::hours kLongestWait(24);
    const auto deadline = std::chrono::steady_clock::now() + kLongestWait;
    uint64_t key = 0;
    mayMake = false;
    std::unique_lock lock(mMutex);
    for (;;) {
        if (!mIdle.empty()) {
            Decompressor oldest = std::move(mIdle.front());
            mIdle.pop_front();
            return oldest;
        }
        if (budget.limit == 0 || budget.made < budget.limit) {
            ++budget.made;
            mayMake = true;
            return {};
        }

        // The key is given out under the mutex and kept for later rounds, so the same key still
        // cancels a request after a retry. Zero means no key, and CancelWaiting matches nothing
        // for it.
        if (waitKey && key == 0) *waitKey = key = ++mLastKey;
        const auto item = std::make_shared<WaitingDecodeItem>(key);
        mWaiting.push_back(item);
        lock.unlock();
        item->gate.PassThroughUntil(deadline);
        lock.lock();
        mWaiting.remove(item); // still there when the time is over
        if (item->answer != WaitingDecodeItem::kTryAgain) return std::move(item->decompressor);
    }
}

void PakrillDecoderPool::GiveBack(Decompressor decompressor) {
    std::lock_guard lock(mMutex);
    if (mWaiting.empty()) return mIdle.push_back(std::move(decompressor));
    const auto item = mWaiting.front();
    mWaiting.pop_front();
    item->answer = WaitingDecodeItem::kDecompressor;
    item->decompressor = std::move(decompressor);
    item->gate.Open();
}

void PakrillDecoderPool::CloseIdle(const zelcore::utility::Guid* stream) {
    const auto isMeant = [stream](const Decompressor& idle) { return !stream || idle.openedFor == *stream; };
    std::unique_lock lock(mMutex); // not held while one closes, for streams that play may share the others
    // One at a time: whoever decodes meanwhile finds the others, and needs no further one.
    for (auto left = std::ranges::count_if(mIdle, isMeant); left > 0; --left) {
        const auto next = std::ranges::find_if(mIdle, isMeant);
        if (next == mIdle.end()) return;
        const std::shared_ptr<DecompressorBase> closed = std::move(next->object);
        mIdle.erase(next);
        lock.unlock();
        closed->Close();
        // Goes back with an empty identifier, so the next borrower sees that it has to be opened
        // again. GiveBack locks the mutex itself, hence the unlock before.
        GiveBack({closed, {}});
        lock.lock();
    }
}

void PakrillDecoderPool::ReportNotMade(Budget& budget) {
    std::lock_guard lock(mMutex);
    --budget.made;
    // Nothing comes back that would wake them, and some of them may make one now.
    for (const auto& item : mWaiting) {
        item->answer = WaitingDecodeItem::kTryAgain;
        item->gate.Open();
    }
    mWaiting.clear();
}

bool PakrillDecoderPool::CancelWaiting(uint64_t key) {
    std::lock_guard lock(mMutex);
    const auto item = std::ranges::find_if(mWaiting, [key](const auto& each) { return key != 0 && each->key == key; });
    if (item == mWaiting.end()) return false;
    (*item)->gate.Open();
    mWaiting.erase(item);
    return true;
}

} // namespace Pakrill

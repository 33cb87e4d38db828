/*
 * Counts running work so that an owner can refuse more and wait for the rest. Begin gives out
 * permits, or null once refused, and Finish blocks until the last is gone.
 */
#include "Decoding/PictureWork.h"

#include <condition_variable>
#include <cstddef>
#include <mutex>

namespace Zarquin {

struct PictureWork::State {
    std::mutex mutex;
    std::condition_variable rests;
    size_t permits = 0;
    bool isOver = false;
};

PictureWork::PictureWork() : mState(std::make_shared<State>()) {}

PictureWork::Permit PictureWork::Begin() const {
    std::unique_lock lock(mState->mutex);
    if (mState->isOver) return nullptr;
    ++mState->permits;
    lock.unlock(); // where no memory is left for the permit it ends at once, and needs the lock
    // The deleter frees nothing and only counts down. It holds the state, so a permit may outlive
    // the PictureWork.
    return {mState.get(), [state = mState](const void*) {
                const std::lock_guard lock(state->mutex);
                if (--state->permits == 0) state->rests.notify_all();
            }};
}

void PictureWork::Refuse() {
    const std::lock_guard lock(mState->mutex);
    mState->isOver = true;
}

// Must not be called by a holder of a permit, which would wait for itself.
void PictureWork::Finish() {
    std::unique_lock lock(mState->mutex);
    mState->isOver = true;
    mState->rests.wait(lock, [this] { return mState->permits == 0; });
}

} // namespace Zarquin

/*
 * Holds the slow path of the named mutex, which reports a long wait and then goes on waiting, and
 * the gate, whose flag changes only under its mutex.
 */
#include "zelcore/Threads.h"

#include "zelcore/Debug.h"

namespace zelcore::threads {

void RecursiveMutex::WaitForLock(const char* lockName, uint32_t limitMs) {
    const auto nameOf = [](const char* name) { return name ? name : "unnamed"; };
    if (mMutex.try_lock_until(std::chrono::system_clock::now() + std::chrono::milliseconds(limitMs))) return;
    ZEL_TRACE("zelcore.threads", 1,
              "lock " << nameOf(lockName) << " of mutex " << nameOf(mName) << " waits longer than " << limitMs
                      << " ms for " << nameOf(mHolder.load(std::memory_order_relaxed)));
    // No limit this time: Lock must not return without the mutex.
    mMutex.lock();
}

void Gate::Open() {
    const std::lock_guard lock(mMutex);
    mOpen = true;
    mOpened.notify_all(); // with the mutex held: a woken thread may destroy the gate as soon as it gets it
}

void Gate::Close() {
    const std::lock_guard lock(mMutex);
    mOpen = false;
}

bool Gate::PassThroughUntil(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock lock(mMutex);
    // The result is the flag's last state, so an open gate lets a thread pass even after the
    // deadline.
    return mOpened.wait_until(lock, deadline, [this] { return mOpen; });
}

} // namespace zelcore::threads

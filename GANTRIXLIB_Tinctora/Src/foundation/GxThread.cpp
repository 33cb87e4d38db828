/*
 * Runs the body `Run` on a thread that can be started, triggered again, asked to stop and waited
 * for. bStart and Trigger lead to bStartLocked, whose new thread goes through RunUntilDone and
 * repeats the body while a trigger has come in meanwhile. The mutex and what it guards sit in an
 * SState shared by the object and its thread. The end of a run may release an owner or delete the
 * object, and the destructor stops and waits for what still runs.
 */
#include "foundation/GxThread.h"

#include <sched.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>

using Tinctora::CGxRef;
using Tinctora::CGxSharedObject;

// Held through shared pointers, since the thread and bWait still need the mutex when the object
// may be gone.
struct CGxThread::SState {
    std::mutex mutex;
    std::condition_variable changed;
    std::thread thread; ///< the one that runs, or the last one until it is joined
    uint32_t threadId = kNoThreadId;
    bool running = false;
    bool deleteWhenDone = false;
    CGxRef<CGxSharedObject> owner;
};

namespace {

std::atomic<uint32_t> gMainThreadId = CGxThread::kNoThreadId;

void BindToProcessor(uint32_t affinityIndex) {
    constexpr uint32_t kProcessorsInMask = 64;
    if (affinityIndex == 0) return;
    cpu_set_t processors;
    CPU_ZERO(&processors);
    // Indexes count from 1 and wrap after 64: both 1 and 65 give processor 0.
    CPU_SET((affinityIndex - 1) % kProcessorsInMask, &processors);
    sched_setaffinity(0, sizeof processors, &processors);
}

} // namespace

CGxThread::CGxThread(uint64_t parameter, uint32_t affinityIndex)
    : mParameter(parameter), mAffinityIndex(affinityIndex), mState(std::make_shared<SState>()) {}

CGxThread::~CGxThread() {
    RequestStop();
    bWait(kGxWaitForever);

    // Only a body that deletes its own object is still running here.
    const std::lock_guard lock(mState->mutex);
    if (mState->thread.joinable()) mState->thread.detach();
    mState->running = false;
}

bool CGxThread::bStart() {
    const std::lock_guard lock(mState->mutex);
    return bStartLocked();
}

void CGxThread::Trigger() {
    const std::lock_guard lock(mState->mutex);
    // Triggers that arrive during one pass merge into a single further pass.
    if (mState->running)
        mRunAgain = true;
    else
        bStartLocked();
}

bool CGxThread::bStartLocked() {
    if (mState->running) return true;
    // With `running` false the old thread has already let go of the mutex, so joining it under the
    // lock cannot deadlock.
    if (mState->thread.joinable()) mState->thread.join();
    mStopRequested = false;
    mRunAgain = false;

    const auto id = std::make_shared<std::atomic<uint32_t>>(kNoThreadId);
    try {
        mState->thread = std::thread([this, id, state = mState] {
            *id = nGetCurrentThreadId();
            id->notify_one();
            BindToProcessor(mAffinityIndex);
            RunUntilDone(*state);
        });
    } catch (const std::system_error&) {
        return false;
    }
    // The new thread reports its id before it asks for the mutex held here, so this wait ends.
    // RunUntilDone can lock only afterwards and then finds threadId and running set.
    id->wait(kNoThreadId);
    mState->threadId = *id;
    mState->running = true;
    return true;
}

void CGxThread::RunUntilDone(SState& state) {
    // Looking for a trigger and ending happen under one lock, so that none can fall between them.
    std::unique_lock lock(state.mutex);
    do {
        mRunAgain = false;
        lock.unlock();
        Run();
        lock.lock();
        if (!state.running) return; // the body has deleted this object
        mStopRequested = false;
    } while (mRunAgain);

    const CGxRef<CGxSharedObject> owner = std::move(state.owner);
    const bool deleteSelf = !owner && state.deleteWhenDone;
    // What follows may destroy this object or take any lock, so nobody may wait for it.
    if (owner || deleteSelf) state.thread.detach();
    state.running = false;
    state.changed.notify_all();
    lock.unlock();
    if (deleteSelf) delete this;
}

void CGxThread::RequestStop() {
    const std::lock_guard lock(mState->mutex);
    mStopRequested = true;
    mRunAgain = false;
}

bool CGxThread::bWait(uint32_t timeoutMs) {
    const std::shared_ptr<SState> state = mState;
    std::unique_lock lock(state->mutex);
    // A wait from inside the body returns at once, since a thread cannot join itself. Here true
    // does not mean that the run has ended.
    if (state->running && state->threadId == nGetCurrentThreadId()) return true;

    const auto hasEnded = [&] { return !state->running; };
    if (timeoutMs == kGxWaitForever)
        state->changed.wait(lock, hasEnded);
    else if (!state->changed.wait_for(lock, std::chrono::milliseconds(timeoutMs), hasEnded))
        return false;
    if (state->thread.joinable()) state->thread.join();
    return true;
}

void CGxThread::SetOwner(CGxSharedObject* owner) {
    auto held = CGxRef<CGxSharedObject>::Share(owner);
    const std::lock_guard lock(mState->mutex);
    // The former owner moves into `held`, which was declared before the lock and so is released
    // after the mutex.
    std::swap(mState->owner, held);
}

void CGxThread::SetDeleteWhenDone(bool deleteWhenDone) {
    const std::lock_guard lock(mState->mutex);
    mState->deleteWhenDone = deleteWhenDone;
}

bool CGxThread::bIsRunning() const {
    const std::lock_guard lock(mState->mutex);
    return mState->running;
}

uint32_t CGxThread::nGetThreadId() const {
    const std::lock_guard lock(mState->mutex);
    return mState->threadId;
}

bool CGxThread::bIsCurrentThread() const { return nGetThreadId() == nGetCurrentThreadId(); }

uint32_t CGxThread::nGetCurrentThreadId() {
    thread_local const auto id = uint32_t(gettid());
    return id;
}

void GxRecordMainThread() {
    uint32_t none = CGxThread::kNoThreadId;
    // Only the first call takes effect.
    gMainThreadId.compare_exchange_strong(none, CGxThread::nGetCurrentThreadId());
}

bool bGxIsMainThread() { return gMainThreadId == CGxThread::nGetCurrentThreadId(); }

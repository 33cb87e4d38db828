#pragma once

#include "foundation/GxMutex.h"
#include "foundation/GxSharedObject.h"

#include <atomic>
#include <cstdint>
#include <memory>

/** Runs the `Run` of a derived class on a thread of its own, and again whenever it is triggered.
 *
 *  The destructor of the derived class calls `RequestStop`, wakes its body and calls `bWait`: when this base is
 *  destroyed, the members that the body works on are gone already. Any thread may call any operation. */
class CGxThread {
public:
    static constexpr uint32_t kNoThreadId = 0xFFFFFFFF;

    /// `parameter` is kept for the body. An `affinityIndex` n above 0 binds the thread to processor n - 1.
    explicit CGxThread(uint64_t parameter = 0, uint32_t affinityIndex = 0);
    CGxThread(const CGxThread&) = delete;
    CGxThread& operator=(const CGxThread&) = delete;

    /// Requests a stop and waits for it, unless it is called on the thread itself.
    virtual ~CGxThread();

    /// Starts the thread unless it runs. False when the system has no thread to give; it may be tried again.
    bool bStart();

    /// Makes sure that a run of the body begins after this call. Triggers during one run give one more run.
    void Trigger();

    /// Sets the flag that the body polls, and takes back a trigger. Does not wait.
    void RequestStop();

    /// True once the thread does not run, and at once on the thread itself; false after `timeoutMs`.
    bool bWait(uint32_t timeoutMs = kGxWaitForever);

    /// The thread keeps a reference to `owner`, which may contain this object, and releases it when it ends.
    void SetOwner(Tinctora::CGxSharedObject* owner);

    /// A thread without an owner then deletes this object when it ends. Nobody may use the object after the start.
    void SetDeleteWhenDone(bool deleteWhenDone);

    bool bIsRunning() const;
    bool bIsStopRequested() const { return mStopRequested; }
    bool bIsRunAgainRequested() const { return mRunAgain; }
    uint64_t nGetParameter() const { return mParameter; }

    /// The id of the thread that ran last; `kNoThreadId` before the first start.
    uint32_t nGetThreadId() const;
    bool bIsCurrentThread() const;
    static uint32_t nGetCurrentThreadId();

protected:
    virtual void Run() = 0;

private:
    struct SState;

    bool bStartLocked();
    void RunUntilDone(SState& state);

    const uint64_t mParameter;
    const uint32_t mAffinityIndex;
    std::atomic<bool> mStopRequested = false;
    std::atomic<bool> mRunAgain = false;
    const std::shared_ptr<SState> mState; ///< shared with the thread, which may outlive this object by a moment
};

/// Notes the calling thread as the main thread. Only the first call in a process counts.
void GxRecordMainThread();
bool bGxIsMainThread();

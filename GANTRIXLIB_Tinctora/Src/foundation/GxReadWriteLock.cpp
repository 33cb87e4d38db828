#include "foundation/GxReadWriteLock.h"

#include "foundation/GxThread.h"
#include "services/GxTimer.h"

#include <chrono>
#include <thread>

namespace {

class Deadline {
public:
    explicit Deadline(uint32_t timeoutMs)
        : mEndless(timeoutMs == kGxWaitForever), mEnd(mEndless ? 0 : Now() + timeoutMs * kNanosecondsPerMs) {}

    bool HasPassed() const { return !mEndless && Now() >= mEnd; }

private:
    static constexpr int64_t kNanosecondsPerMs = 1'000'000;
    static int64_t Now() { return poGxGetGlobalTimer()->nGetTime(); }

    bool mEndless;
    int64_t mEnd;
};

} // namespace

bool CGxReadWriteLock::bLockRead(uint32_t timeoutMs) {
    if (timeoutMs == 0) return false;
    // A writer at the gate may be waiting for this very thread, which therefore must not queue behind it.
    if (bReadAgain()) return true;

    const Deadline deadline(timeoutMs);
    const CGxScopedLock gate(mWriterGate, timeoutMs);
    if (!gate.bIsLocked() || deadline.HasPassed()) return false;

    const CGxScopedLock lock(mReadersMutex);
    return lock.bIsLocked() && mReaders.bSet(CGxThread::nGetCurrentThreadId(), 1);
}

bool CGxReadWriteLock::bReadAgain() {
    const CGxScopedLock lock(mReadersMutex);
    const uint32_t thread = CGxThread::nGetCurrentThreadId();
    const uint64_t held = mReaders.nGet(thread);
    return held > 0 && mReaders.bSet(thread, held + 1);
}

void CGxReadWriteLock::UnlockRead() {
    const CGxScopedLock lock(mReadersMutex);
    const uint32_t thread = CGxThread::nGetCurrentThreadId();
    if (const uint64_t held = mReaders.nGet(thread)) mReaders.bSet(thread, held - 1);
}

bool CGxReadWriteLock::bLockWrite(uint32_t timeoutMs) {
    if (!mWriterGate.bLock(timeoutMs)) return false;
    for (const Deadline deadline(timeoutMs); !deadline.HasPassed();) {
        if (!bHasOtherReaders()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    mWriterGate.Unlock();
    return false;
}

bool CGxReadWriteLock::bHasOtherReaders() {
    const CGxScopedLock lock(mReadersMutex);
    const uint32_t own = mReaders.nGet(CGxThread::nGetCurrentThreadId()) > 0 ? 1 : 0;
    return mReaders.nGetCount() > own;
}

void CGxReadWriteLock::UnlockWrite() { mWriterGate.Unlock(); }

CGxScopedReadWriteLock::CGxScopedReadWriteLock(CGxReadWriteLock& lock, EAccess access, uint32_t timeoutMs)
    : mLock(lock), mAccess(access), mLocked(access == kRead ? lock.bLockRead(timeoutMs) : lock.bLockWrite(timeoutMs)) {}

CGxScopedReadWriteLock::~CGxScopedReadWriteLock() {
    if (!mLocked) return;
    if (mAccess == kRead)
        mLock.UnlockRead();
    else
        mLock.UnlockWrite();
}

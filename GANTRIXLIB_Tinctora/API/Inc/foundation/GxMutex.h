#pragma once

#include <pthread.h>

#include <cstdint>

/// The time-out that never ends.
constexpr uint32_t kGxWaitForever = 0xFFFFFFFF;

/// A mutex that its owner may lock again; each lock needs one unlock. Nobody may hold it when it is destroyed.
class CGxMutex {
public:
    CGxMutex();
    CGxMutex(const CGxMutex&) = delete;
    CGxMutex& operator=(const CGxMutex&) = delete;
    virtual ~CGxMutex();

    /// False after `timeoutMs` in vain. A mutex whose owner ended without unlocking it is acquired.
    bool bLock(uint32_t timeoutMs = kGxWaitForever);
    void Unlock();

private:
    pthread_mutex_t mMutex;
    bool mExists;
};

/// Holds a mutex to the end of the scope, if it got it.
class [[nodiscard]] CGxScopedLock {
public:
    explicit CGxScopedLock(CGxMutex& mutex, uint32_t timeoutMs = kGxWaitForever)
        : mMutex(mutex), mLocked(mutex.bLock(timeoutMs)) {}
    CGxScopedLock(const CGxScopedLock&) = delete;
    CGxScopedLock& operator=(const CGxScopedLock&) = delete;
    ~CGxScopedLock() {
        if (mLocked) mMutex.Unlock();
    }

    bool bIsLocked() const { return mLocked; }

private:
    CGxMutex& mMutex;
    const bool mLocked;
};

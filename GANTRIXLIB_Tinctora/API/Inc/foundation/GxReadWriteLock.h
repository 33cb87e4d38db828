#pragma once

#include "foundation/GxMutex.h"
#include "foundation/GxSparseArray.h"

/** Admits many readers or one writer. A waiting writer keeps new readers out.
 *
 *  A thread may nest its locks: read in read, read in write, write in write, and write in read once it is the only
 *  reader. Two readers that both want to write wait for each other until one gives up.
 *  A time-out of 0 has passed before the attempt begins, so that it always fails. */
class CGxReadWriteLock {
public:
    bool bLockRead(uint32_t timeoutMs = kGxWaitForever);

    /// Does nothing in a thread that holds no read lock.
    void UnlockRead();

    /// `timeoutMs` counts twice: for the writers before this one, and then for the readers.
    bool bLockWrite(uint32_t timeoutMs = kGxWaitForever);
    void UnlockWrite();

private:
    bool bReadAgain();
    bool bHasOtherReaders();

    CGxMutex mReadersMutex;
    CGxMutex mWriterGate;          ///< held by a writer, passed by a new reader; never locked inside `mReadersMutex`
    CGxSparseArray<void> mReaders; ///< the number of read locks, by thread id
};

/// Holds a read or a write lock to the end of the scope, if it got it.
class [[nodiscard]] CGxScopedReadWriteLock {
public:
    enum EAccess { kRead, kWrite };

    CGxScopedReadWriteLock(CGxReadWriteLock& lock, EAccess access, uint32_t timeoutMs = kGxWaitForever);
    CGxScopedReadWriteLock(const CGxScopedReadWriteLock&) = delete;
    CGxScopedReadWriteLock& operator=(const CGxScopedReadWriteLock&) = delete;
    ~CGxScopedReadWriteLock();

    bool bIsLocked() const { return mLocked; }

private:
    CGxReadWriteLock& mLock;
    const EAccess mAccess;
    const bool mLocked;
};

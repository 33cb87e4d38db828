#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

namespace zelcore::threads {

template <class T>
using AtomicIntegral = std::atomic<T>;

/** A mutex that one thread may take several times, and that says who holds it when somebody waits too long.
 *
 *  Names are only kept as pointers: give it string literals. */
class RecursiveMutex {
public:
    explicit RecursiveMutex(const char* name = nullptr) : mName(name) {}
    RecursiveMutex(const RecursiveMutex&) = delete;
    RecursiveMutex& operator=(const RecursiveMutex&) = delete;

    /// Returns only with the lock. Waiting longer than `limitMs` is traced once (category "zelcore.threads", level 1).
    void Lock(const char* lockName = nullptr, uint32_t limitMs = 60000) {
        if (!mMutex.try_lock()) WaitForLock(lockName, limitMs);
        mHolder.store(lockName, std::memory_order_relaxed);
    }
    /// Never waits. False when another thread holds the lock.
    bool TryLock(const char* lockName = nullptr) {
        if (!mMutex.try_lock()) return false;
        mHolder.store(lockName, std::memory_order_relaxed);
        return true;
    }
    void Unlock() { mMutex.unlock(); }

private:
    void WaitForLock(const char* lockName, uint32_t limitMs);

    std::recursive_timed_mutex mMutex;
    const char* const mName;
    std::atomic<const char*> mHolder{nullptr}; ///< the name of the latest lock
};

/// Holds a mutex for its scope, or until `Unlock`.
class ScopedLock {
public:
    explicit ScopedLock(RecursiveMutex& mutex, const char* lockName = nullptr, uint32_t limitMs = 60000)
        : mMutex(&mutex) {
        mutex.Lock(lockName, limitMs);
    }
    ~ScopedLock() { Unlock(); }
    ScopedLock(const ScopedLock&) = delete;
    ScopedLock& operator=(const ScopedLock&) = delete;

    void Unlock() {
        if (mMutex) mMutex->Unlock();
        mMutex = nullptr;
    }

private:
    RecursiveMutex* mMutex;
};

/** Threads wait at a closed gate; an open one lets everybody pass until it is closed again.
 *
 *  A thread that passed may destroy the gate at once, even while `Open` has not yet returned. */
class Gate {
public:
    explicit Gate(bool open = false) : mOpen(open) {}

    void Open();
    void Close();
    /// False when the deadline passed and the gate is still closed.
    bool PassThroughUntil(std::chrono::steady_clock::time_point deadline);

private:
    std::mutex mMutex;
    std::condition_variable mOpened;
    bool mOpen;
};

/** Runs jobs on other threads.
 *
 *  A job never runs inside `AsyncCall`, so that a caller may hold locks. An exception that leaves a job is logged.
 *  Jobs already queued run even when the last handle is gone. Every operation may be called from any thread, also
 *  from a job. */
class AsyncExecutor {
public:
    virtual ~AsyncExecutor() = default;

    /// False when the executor is stopped; the job then never runs. The second argument has no effect.
    virtual bool AsyncCall(std::function<void()> job, uint32_t = 0) = 0;
    /// How many jobs can run at the same time.
    virtual uint32_t GetConcurrency() const = 0;
    /// From now on no job is accepted. Those that were accepted still run.
    virtual void Stop() = 0;
    /// Returns when every job that was posted here before has run. The waiting thread runs queued jobs itself. A job
    /// that waits for its own executor does not wait for itself, nor for others that wait in the same way.
    virtual void FinishQueuedWork() = 0;
    /// The same as FinishQueuedWork.
    virtual void Flush() = 0;
};

/// Runs a limited number of jobs at once on the threads of another executor.
class AsyncThreadedSubExecutor : public AsyncExecutor {};

/// For work that keeps a processor busy. Cheap: all handles share the process's threads, one for each processor.
/// Stopping or flushing a handle concerns only the jobs posted through it.
std::shared_ptr<AsyncExecutor> CreateCPUBoundExecutor();
/// For work that mostly waits for files; otherwise like CreateCPUBoundExecutor, with 16 threads.
std::shared_ptr<AsyncExecutor> CreateIOBoundExecutor();
/// At most `width` of its jobs run at once; with width 1 they run in order, one after the other.
std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(std::shared_ptr<AsyncExecutor> executor, uint32_t width);

} // namespace zelcore::threads

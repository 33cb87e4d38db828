/*
 * Runs posted jobs on detached threads that share one queue per pool. Post appends a job and wakes
 * a thread, which takes it from the front and runs it without the mutex. Every pool enters itself
 * in a process-wide list, and a shared count of posted jobs lets WaitUntilAllRest notice work that
 * arrived while it waited.
 */
#include "zelcore/ThreadPool.h"

#include "zelcore/Debug.h"

#include <pthread.h>

#include <atomic>
#include <stdexcept>
#include <system_error>
#include <thread>
#include <vector>

namespace zelcore::threads {

namespace {

struct AllPools {
    std::mutex mutex;
    std::vector<ThreadPool*> pools;
    std::atomic<uint64_t> postedJobs = 0;
};

AllPools& GetAllPools() {
    // Never deleted, because detached threads may still post jobs while static objects are being
    // destroyed.
    static AllPools& all = *new AllPools;
    return all;
}

} // namespace

ThreadPool::ThreadPool(const char* name, uint32_t threads) {
    for (; mThreadCount < threads; ++mThreadCount) {
        try {
            std::thread thread([this] { RunJobs(); });
            pthread_setname_np(thread.native_handle(), name);
            thread.detach();
        } catch (const std::system_error&) {
            // The system allows no more. Those that run already keep the pool from being given up.
            if (mThreadCount == 0) throw;
            break;
        }
    }
    const std::lock_guard lock(GetAllPools().mutex);
    GetAllPools().pools.push_back(this);
}

void ThreadPool::Post(std::function<void()> job) {
    ++GetAllPools().postedJobs;
    {
        const std::lock_guard lock(mMutex);
        mJobs.push_back(std::move(job));
    }
    mPosted.notify_one();
}

void ThreadPool::RunJobs() {
    std::unique_lock lock(mMutex);
    for (;;) {
        mPosted.wait(lock, [this] { return !mJobs.empty(); });
        std::function<void()> job = std::move(mJobs.front());
        mJobs.pop_front();
        // Raised under the same lock that empties the queue, so WaitForJobs can't take a job in
        // hand for rest.
        ++mBusyThreads;
        lock.unlock();
        RunGuarded(job);
        job = nullptr; // what it owns may take time to go, or post other jobs
        lock.lock();
        if (--mBusyThreads == 0 && mJobs.empty()) mRests.notify_all();
    }
}

void ThreadPool::WaitForJobs() {
    std::unique_lock lock(mMutex);
    mRests.wait(lock, [this] { return mBusyThreads == 0 && mJobs.empty(); });
}

void ThreadPool::WaitUntilAllRest() {
    AllPools& all = GetAllPools();
    // The last jobs of one pool may give work to another, even to a new one.
    uint64_t postedBefore;
    do {
        postedBefore = all.postedJobs;
        std::unique_lock lock(all.mutex);
        // Waits on a copy, since a running job may create a pool, and its constructor needs this
        // mutex.
        const std::vector<ThreadPool*> pools = all.pools;
        lock.unlock();
        for (ThreadPool* pool : pools) pool->WaitForJobs();
    } while (all.postedJobs != postedBefore);
}

void RunGuarded(const std::function<void()>& job) {
    try {
        job();
    } catch (const std::exception& exception) {
        logging::LogException(exception, "zelcore.threads");
    } catch (...) {
        logging::LogException(std::runtime_error("unknown exception"), "zelcore.threads");
    }
}

} // namespace zelcore::threads

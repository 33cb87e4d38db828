#include "zelcore/ThreadPool.h"

#include "zelcore/Debug.h"

#include <pthread.h>

#include <stdexcept>
#include <thread>

namespace zelcore::threads {

ThreadPool::ThreadPool(const char* name, uint32_t threads) : mThreadCount(threads) {
    for (uint32_t i = 0; i < threads; ++i) {
        std::thread thread([this] { RunJobs(); });
        pthread_setname_np(thread.native_handle(), name);
        thread.detach();
    }
}

void ThreadPool::Post(std::function<void()> job) {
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
        lock.unlock();
        RunGuarded(job);
        job = nullptr; // what it owns may take time to go, or post other jobs
        lock.lock();
    }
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

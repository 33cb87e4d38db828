#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>

namespace zelcore::threads {

/// Threads that run jobs in the order in which they are posted, until the process ends. A pool is never destroyed.
class ThreadPool {
public:
    /// At most 15 characters of the name show in a debugger.
    ThreadPool(const char* name, uint32_t threads);

    void Post(std::function<void()> job);
    uint32_t GetThreadCount() const { return mThreadCount; }

private:
    ~ThreadPool() = delete;
    void RunJobs();

    const uint32_t mThreadCount;
    std::mutex mMutex;
    std::condition_variable mPosted;
    std::deque<std::function<void()>> mJobs;
};

/// Runs a job; an exception that leaves it is logged.
void RunGuarded(const std::function<void()>& job);

} // namespace zelcore::threads

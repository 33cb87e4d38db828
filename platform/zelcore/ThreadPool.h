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
    /// At most 15 characters of the name show in a debugger. There are fewer threads where the system allows no more;
    /// throws std::system_error when it allows none.
    ThreadPool(const char* name, uint32_t threads);

    void Post(std::function<void()> job);
    uint32_t GetThreadCount() const { return mThreadCount; }

    /** Returns when no pool of the process has a job any more. A library whose jobs they ran may be unloaded then, not
     *  when the last job has told its outcome: its thread still runs the job's last lines. Not for use inside jobs. */
    static void WaitUntilAllRest();

private:
    ~ThreadPool() = delete;
    void RunJobs();
    void WaitForJobs();

    uint32_t mThreadCount = 0; // only the constructor changes it
    std::mutex mMutex;         // guards all below
    std::condition_variable mPosted;
    std::condition_variable mRests;
    std::deque<std::function<void()>> mJobs;
    uint32_t mBusyThreads = 0;
};

/// Runs a job; an exception that leaves it is logged.
void RunGuarded(const std::function<void()>& job);

} // namespace zelcore::threads

#include "zelcore/ThreadPool.h"
#include "zelcore/Threads.h"
#include "zelcore/Utility.h"

#include <algorithm>
#include <deque>
#include <vector>

namespace zelcore::threads {

namespace {

ThreadPool& CPUPool() {
    static ThreadPool& pool = *new ThreadPool("zel cpu", utility::CPUCount());
    return pool;
}

ThreadPool& IOPool() {
    constexpr uint32_t kThreads = 16;
    static ThreadPool& pool = *new ThreadPool("zel io", kThreads);
    return pool;
}

/** The jobs posted through one executor, of which `width` run at once.
 *
 *  For every job that may start, the queue asks the threads below it for a turn; in its turn a thread takes the oldest
 *  job. A thread that waits for the queue takes jobs without a turn, so some turns find nothing to do. */
class JobQueue : public std::enable_shared_from_this<JobQueue> {
public:
    /// Answers false when no thread will ever run the turn.
    using AskForTurn = std::function<bool(std::function<void()> turn)>;

    JobQueue(AskForTurn askForTurn, uint32_t width) : mAskForTurn(std::move(askForTurn)), mWidth(width) {}

    bool Post(std::function<void()> job);
    void Stop();
    void WaitForJobs();

private:
    using Lock = std::unique_lock<std::mutex>;
    struct Job {
        uint64_t number;
        std::function<void()> run;
    };
    struct Running {
        uint64_t number;
        uint32_t waitsForQueue = 0; ///< how many waits it is in the middle of
    };
    /// The jobs that this thread is in the middle of, innermost first.
    struct OnThisThread {
        JobQueue* queue;
        uint64_t job;
        OnThisThread* outer;
    };
    static thread_local OnThisThread* tInnermost;

    bool WantsTurn() const { return mQueued.size() > mTurns && mBusyThreads + mTurns < mWidth; }
    bool RequestTurn();
    void TakeTurn();
    void RunOldest(Lock& lock);
    bool IsInsideJob() const;
    void CountWaitOfOwnJobs(int change);
    void AskForNextTurn(Lock& lock);
    bool AreDone(uint64_t end, bool insideJob) const;

    const AskForTurn mAskForTurn;
    const uint32_t mWidth;

    std::mutex mMutex; // guards all below
    std::condition_variable mChanged;
    std::deque<Job> mQueued;
    std::vector<Running> mRunning;
    uint32_t mBusyThreads = 0; ///< threads that run a job, however deeply they are nested
    uint32_t mTurns = 0;       ///< asked for and not yet begun
    uint32_t mWaiting = 0;
    uint64_t mNextNumber = 0;
    bool mStopped = false;
};

thread_local JobQueue::OnThisThread* JobQueue::tInnermost = nullptr;

bool JobQueue::Post(std::function<void()> job) {
    uint64_t number;
    {
        const Lock lock(mMutex);
        if (mStopped) return false;
        number = mNextNumber++;
        mQueued.push_back({number, std::move(job)});
        if (mWaiting) mChanged.notify_all();
        if (!WantsTurn()) return true;
        ++mTurns;
    }
    if (RequestTurn()) return true;

    // The executor below is stopped, and so is this one from now on.
    const Lock lock(mMutex);
    mStopped = true;
    return std::erase_if(mQueued, [&](const Job& queued) { return queued.number == number; }) == 0;
}

/// Accepted jobs always run: when the executor below takes no more, on the process's own threads.
bool JobQueue::RequestTurn() {
    const auto turn = [self = shared_from_this()] { self->TakeTurn(); };
    if (mAskForTurn(turn)) return true;
    CPUPool().Post(turn);
    return false;
}

void JobQueue::TakeTurn() {
    Lock lock(mMutex);
    --mTurns;
    if (mQueued.empty() || mBusyThreads >= mWidth) return;
    ++mBusyThreads;
    RunOldest(lock);
    --mBusyThreads;
    if (WantsTurn()) AskForNextTurn(lock);
}

void JobQueue::RunOldest(Lock& lock) {
    Job job = std::move(mQueued.front());
    mQueued.pop_front();
    mRunning.push_back({job.number});
    lock.unlock();

    OnThisThread current{this, job.number, tInnermost};
    tInnermost = &current;
    RunGuarded(job.run);
    job.run = nullptr;
    tInnermost = current.outer;

    lock.lock();
    std::erase_if(mRunning, [&](const Running& running) { return running.number == job.number; });
    if (mWaiting) mChanged.notify_all();
}

bool JobQueue::IsInsideJob() const {
    for (const OnThisThread* job = tInnermost; job; job = job->outer)
        if (job->queue == this) return true;
    return false;
}

void JobQueue::CountWaitOfOwnJobs(int change) {
    for (const OnThisThread* job = tInnermost; job; job = job->outer)
        for (Running& running : mRunning)
            if (job->queue == this && running.number == job->job) running.waitsForQueue += change;
}

bool JobQueue::AreDone(uint64_t end, bool insideJob) const {
    if (!mQueued.empty() && mQueued.front().number < end) return false;
    return std::none_of(mRunning.begin(), mRunning.end(), [&](const Running& running) {
        return running.number < end && !(insideJob && running.waitsForQueue);
    });
}

void JobQueue::WaitForJobs() {
    Lock lock(mMutex);
    const uint64_t end = mNextNumber;
    const bool insideJob = IsInsideJob();
    const uint32_t ownPlace = insideJob ? 0 : 1; // inside a job, this thread counts as busy already
    CountWaitOfOwnJobs(+1);
    ++mWaiting;
    mChanged.notify_all(); // others that wait inside jobs need not wait for this one
    while (!AreDone(end, insideJob)) {
        const bool isWanted = !mQueued.empty() && mQueued.front().number < end;
        if (isWanted && mBusyThreads + ownPlace <= mWidth) {
            mBusyThreads += ownPlace;
            RunOldest(lock);
            mBusyThreads -= ownPlace;
        } else if (WantsTurn()) {
            AskForNextTurn(lock);
        } else {
            mChanged.wait(lock);
        }
    }
    --mWaiting;
    CountWaitOfOwnJobs(-1);
    if (WantsTurn()) AskForNextTurn(lock);
}

void JobQueue::AskForNextTurn(Lock& lock) {
    ++mTurns;
    lock.unlock();
    RequestTurn();
    lock.lock();
}

void JobQueue::Stop() {
    const Lock lock(mMutex);
    mStopped = true;
}

class Executor : public AsyncThreadedSubExecutor {
public:
    Executor(JobQueue::AskForTurn askForTurn, uint32_t width)
        : mJobs(std::make_shared<JobQueue>(std::move(askForTurn), width)), mWidth(width) {}

    bool AsyncCall(std::function<void()> job, uint32_t) override { return mJobs->Post(std::move(job)); }
    uint32_t GetConcurrency() const override { return mWidth; }
    void Stop() override { mJobs->Stop(); }
    void FinishQueuedWork() override { mJobs->WaitForJobs(); }
    void Flush() override { mJobs->WaitForJobs(); }

private:
    const std::shared_ptr<JobQueue> mJobs; // running jobs keep it when the executor is gone
    const uint32_t mWidth;
};

std::shared_ptr<AsyncExecutor> CreateHandle(ThreadPool& pool) {
    const auto post = [&pool](std::function<void()> turn) {
        pool.Post(std::move(turn));
        return true;
    };
    return std::make_shared<Executor>(post, pool.GetThreadCount());
}

} // namespace

std::shared_ptr<AsyncExecutor> CreateCPUBoundExecutor() { return CreateHandle(CPUPool()); }
std::shared_ptr<AsyncExecutor> CreateIOBoundExecutor() { return CreateHandle(IOPool()); }

std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(std::shared_ptr<AsyncExecutor> executor, uint32_t width) {
    const auto post = [executor = std::move(executor)](std::function<void()> turn) {
        return executor->AsyncCall(std::move(turn), 0);
    };
    return std::make_shared<Executor>(post, std::max(width, 1u));
}

} // namespace zelcore::threads

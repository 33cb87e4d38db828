/*
 * Merges triggers into delayed runs. A trigger marks a run as delayed, the timer thread waits out
 * the delay and hands the run to the executor, and the job runs there with the mutex released.
 * `next` goes from none to delayed to posted, and back to none just before the job begins.
 */
#include "zelcore/QueueOnlyOnce.h"

#include "zelcore/ThreadPool.h"

namespace zelcore::threads {

std::shared_ptr<AsyncExecutor> CreatePreTerminationExecutor() { return CreateSubExecutor(CreateIOBoundExecutor(), 1); }

struct QueueOnlyOnce::State : std::enable_shared_from_this<State> {
    enum class Run { none, delayed, posted };

    void PostDelayedRuns() {
        std::unique_lock lock(mutex);
        for (;;) {
            changed.wait(lock, [this] { return isCancelled || next == Run::delayed; });
            // After a cancel both waits end at once, so this is the only way out of the loop.
            if (changed.wait_for(lock, delay, [this] { return isCancelled; })) return;
            // The mutex stays held until `next` is written. Otherwise RunJob could reset it first,
            // and a late `posted` would block every further trigger.
            const bool isTaken = executor->AsyncCall([self = shared_from_this()] { self->RunJob(); });
            next = isTaken ? Run::posted : Run::none;
        }
    }

    void RunJob() {
        std::unique_lock lock(mutex);
        if (isCancelled) return;
        next = Run::none;
        // A count, not a flag: the job may still run when a newly triggered run of it begins on
        // another thread.
        ++runningJobs;
        lock.unlock();
        RunGuarded(job);
        lock.lock();
        --runningJobs;
        changed.notify_all();
    }

    std::function<void()> job;
    std::shared_ptr<AsyncExecutor> executor;
    std::chrono::milliseconds delay{};

    std::mutex mutex; // guards all below
    std::condition_variable changed;
    Run next = Run::none;
    uint32_t runningJobs = 0;
    bool isCancelled = false;
};

std::shared_ptr<QueueOnlyOnce> QueueOnlyOnce::Create(std::function<void()> job, std::shared_ptr<AsyncExecutor> executor,
                                                     uint32_t delayMs, uint32_t) {
    auto state = std::make_shared<State>();
    state->job = std::move(job);
    state->executor = std::move(executor);
    state->delay = std::chrono::milliseconds(delayMs);
    return std::shared_ptr<QueueOnlyOnce>(new QueueOnlyOnce(std::move(state)));
}

QueueOnlyOnce::~QueueOnlyOnce() { Cancel(); }

void QueueOnlyOnce::Trigger() {
    const std::lock_guard lock(mState->mutex);
    if (mState->isCancelled || mState->next != State::Run::none) return;
    if (!mTimer.joinable()) mTimer = std::thread(&State::PostDelayedRuns, mState.get());
    mState->next = State::Run::delayed;
    mState->changed.notify_all();
}

void QueueOnlyOnce::Cancel() {
    std::unique_lock lock(mState->mutex);
    mState->isCancelled = true;
    mState->changed.notify_all();
    mState->changed.wait(lock, [this] { return mState->runningJobs == 0; });
    // The timer needs the mutex to leave its wait, so joining it with the mutex held would never
    // end. No new timer can start here, as Trigger returns early once the flag is set.
    lock.unlock();
    if (mTimer.joinable()) mTimer.join();
    // The executor may keep the state longer than the library stays loaded that the job comes from.
    mState->job = nullptr;
}

} // namespace zelcore::threads

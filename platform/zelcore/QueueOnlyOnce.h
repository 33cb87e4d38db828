#pragma once

#include "zelcore/Threads.h"

#include <thread>

namespace zelcore::threads {

/// For housekeeping, one job after the other. Its threads live until the process ends.
std::shared_ptr<AsyncExecutor> CreatePreTerminationExecutor();

/** Runs one job some time after it is asked for, and only once for all who asked meanwhile. Any thread may call. */
class QueueOnlyOnce {
public:
    /// No thread starts before the first trigger. The last argument has no effect.
    static std::shared_ptr<QueueOnlyOnce> Create(std::function<void()> job, std::shared_ptr<AsyncExecutor> executor,
                                                 uint32_t delayMs, uint32_t = 0);
    /// Cancels.
    ~QueueOnlyOnce();

    /// Asks for a run, unless one is pending. A job that has begun is not pending, and may ask for the next.
    void Trigger();
    /// Returns when the job does not run and never will again. Not for the job itself, nor for two threads at once.
    void Cancel();

private:
    struct State;

    explicit QueueOnlyOnce(std::shared_ptr<State> state) : mState(std::move(state)) {}

    const std::shared_ptr<State> mState; ///< shared with the run that the executor has
    std::thread mTimer;                  ///< waits out the delay, so that no thread of the executor does
};

} // namespace zelcore::threads

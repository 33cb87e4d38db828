#include "zelcore/SharedWork.h"

#include "zelcore/Threads.h"

#include <algorithm>
#include <exception>

namespace zelcore::threads {
namespace {

/// Outlives the call, for helpers that come too late.
class Steps {
public:
    Steps(int count, int workers, const WorkOnSteps& work) : mCount(count), mWorkers(workers), mWork(work) {}

    void Work(int worker) {
        for (int first = mNext; first < mCount;) {
            // Neighbours share memory, so they stay together; the last pieces are small, so that all end together.
            const int end = first + std::max((mCount - first) / (2 * mWorkers), 1);
            if (!mNext.compare_exchange_weak(first, end)) continue;
            try {
                mWork(first, end, worker);
            } catch (...) {
                if (!mHasFailed.exchange(true)) mFailure = std::current_exception();
            }
            if ((mDone += end - first) == mCount) mAllDone.Open();
            first = mNext;
        }
    }

    void Finish() {
        while (!mAllDone.PassThroughUntil(std::chrono::steady_clock::now() + std::chrono::hours(1))) {
        }
        if (mFailure) std::rethrow_exception(mFailure);
    }

private:
    const int mCount, mWorkers;
    const WorkOnSteps& mWork; ///< only while steps are left
    std::atomic<int> mNext = 0, mDone = 0;
    std::atomic<bool> mHasFailed = false;
    std::exception_ptr mFailure;
    Gate mAllDone;
};

} // namespace

void ShareWork(int steps, int mostWorkers, const WorkOnSteps& work) {
    static const auto& executor = *new auto(CreateCPUBoundExecutor()); // used until the process ends
    const int workers = std::min({steps, mostWorkers, static_cast<int>(executor->GetConcurrency())});
    if (workers <= 1) return work(0, steps, 0);
    const auto shared = std::make_shared<Steps>(steps, workers, work);
    for (int worker = 1; worker < workers; ++worker) executor->AsyncCall([shared, worker] { shared->Work(worker); });
    shared->Work(0);
    shared->Finish();
}

} // namespace zelcore::threads

/*
 * Checks the locks, gates, executors, thread pool and work sharing under real threads. Most tests
 * bring about one particular timing with Gates and then look at counters that the jobs have
 * changed. Waits on a Gate have a deadline, so that a job that does not come shows as a failed
 * expectation. Jobs capture locals by reference, so a test has to wait for them, by Flush or a
 * Gate, before it returns.
 */
#include "zelcore/Threads.h"
#include "support/OwnProcess.h"
#include "zelcore/Debug.h"
#include "zelcore/SharedWork.h"
#include "zelcore/ThreadPool.h"

#include <gtest/gtest.h>

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <thread>
#include <vector>

namespace ThreadsTest {
using namespace zelcore::threads;
using namespace std::chrono_literals;

namespace {

std::chrono::steady_clock::time_point Soon(std::chrono::milliseconds time) {
    return std::chrono::steady_clock::now() + time;
}

} // namespace

TEST(LockThreads, OneThreadAtATimeThatMayEnterAgain) {
    RecursiveMutex mutex("counter");
    int counter = 0; // unprotected but for the mutex
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 2000; ++i) {
                const ScopedLock outer(mutex, "outer");
                // Enters the mutex a second time and leaves it once. The outer lock must still
                // hold after that, or the increments below would race and the sum fall short of 4
                // x 2000.
                ScopedLock inner(mutex, "inner");
                inner.Unlock();
                ++counter;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(counter, 8000);
}

TEST(LockThreads, ALongWaitNamesTheHolderAndGoesOn) {
    std::vector<std::string> traces;
    // The sink writes into the local vector, so it is taken away again before the test ends.
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) { traces.emplace_back(text); });
    zelcore::debug::SetTraceLevel("zelcore.threads", 1);

    RecursiveMutex mutex("table");
    std::atomic<bool> released{false};
    Gate locked;
    std::thread holder([&] {
        const ScopedLock lock(mutex, "slow writer");
        // Opened with the mutex already held, so the reader below is sure to find it taken.
        locked.Open();
        std::this_thread::sleep_for(50ms);
        // Set before the lock goes out of scope; whoever gets the mutex next must therefore see
        // true.
        released = true;
    });
    ASSERT_TRUE(locked.PassThroughUntil(Soon(10s)));
    {
        // The wait outlasts the limit given here and must leave a single trace with the names of
        // the mutex, its holder and the waiter. It still goes on until the mutex is free.
        const ScopedLock lock(mutex, "reader", 5);
        EXPECT_TRUE(released);
    }
    holder.join();
    zelcore::debug::SetTraceLevel("zelcore.threads", 0);
    zelcore::debug::SetTraceSink({});
    ASSERT_EQ(traces.size(), 1u);
    for (const char* name : {"table", "slow writer", "reader"}) EXPECT_NE(traces[0].find(name), std::string::npos);
}

TEST(GateThreads, AWokenThreadMayDestroyTheGate) {
    for (int i = 0; i < 100; ++i) {
        auto gate = std::make_unique<Gate>();
        // Takes a plain pointer, as the main thread destroys the gate as soon as it has passed,
        // perhaps while Open is still returning. A hundred rounds give that overlap a chance to
        // occur.
        std::thread opener([opened = gate.get()] { opened->Open(); });
        ASSERT_TRUE(gate->PassThroughUntil(Soon(10s)));
        gate.reset();
        opener.join();
    }
    Gate gate(true);
    EXPECT_TRUE(gate.PassThroughUntil(Soon(0ms)));
    gate.Close();
    EXPECT_FALSE(gate.PassThroughUntil(Soon(1ms)));
}

TEST(ExecutorThreads, RunsNoMoreJobsAtOnceThanItIsWide) {
    const auto executor = CreateSubExecutor(CreateIOBoundExecutor(), 4);
    std::atomic<int> running{0}, most{0}, done{0};
    for (int i = 0; i < 200; ++i)
        ASSERT_TRUE(executor->AsyncCall([&] {
            const int now = ++running;
            // Raises the maximum to now. A failed exchange loads the current value into seen, and
            // the loop ends once that is no smaller than now.
            for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
            }
            std::this_thread::sleep_for(200us);
            --running;
            ++done;
        }));
    executor->Flush();
    EXPECT_EQ(done, 200);
    EXPECT_LE(most, 4);
    // At least two jobs must have overlapped; otherwise the upper limit would hold even for an
    // executor that runs them one by one.
    EXPECT_GT(most, 1);
}

TEST(ExecutorThreads, KeepsTheOrderAtWidthOne) {
    const auto executor = CreateSubExecutor(CreateCPUBoundExecutor(), 1);
    std::vector<int> order; // unprotected: one job at a time
    for (int i = 0; i < 1000; ++i) {
        executor->AsyncCall([&order, i] { order.push_back(i); });
        // Waits ten times in mid-stream, after jobs 50, 150 and so on, since a waiting thread that
        // helps with the queue must not upset the order either.
        if (i % 100 == 50) executor->FinishQueuedWork();
    }
    executor->Flush();
    ASSERT_EQ(order.size(), 1000u);
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
}

TEST(ExecutorThreads, AJobMayWaitForOthersOnItsOnlyThread) {
    const auto single = CreateSubExecutor(CreateCPUBoundExecutor(), 1);
    std::atomic<int> done{0};
    Gate finished;
    single->AsyncCall([&] {
        // The slices run on top of the executor whose one thread is busy with this very job. They
        // can get done only if Flush runs them on the calling thread.
        const auto slices = CreateSubExecutor(single, 4);
        for (int i = 0; i < 8; ++i) slices->AsyncCall([&] { ++done; });
        slices->Flush();
        EXPECT_EQ(done, 8);
        single->AsyncCall([&] { ++done; });
        single->Flush(); // does not wait for the job it is called from
        EXPECT_EQ(done, 9);
        finished.Open();
    });
    EXPECT_TRUE(finished.PassThroughUntil(Soon(10s)));
}

TEST(ExecutorThreads, JobsThatAllWaitForEachOtherGoOn) {
    const auto executor = CreateSubExecutor(CreateIOBoundExecutor(), 3);
    std::atomic<int> done{0};
    for (int i = 0; i < 30; ++i)
        executor->AsyncCall([&] {
            // All three places can be taken by jobs that wait in Flush for the jobs they have
            // posted, so the waiting threads have to run those themselves.
            executor->AsyncCall([&] { ++done; });
            executor->Flush();
            ++done;
        });
    executor->Flush(); // the jobs that these post come later
    // The first Flush need not cover jobs posted while it waits; the second takes in what is left,
    // giving 30 outer and 30 inner jobs.
    executor->Flush();
    EXPECT_EQ(done, 60);
}

TEST(ExecutorThreads, LaterJobsStartWhileAWaitingThreadLendsAHand) {
    const auto executor = CreateSubExecutor(CreateIOBoundExecutor(), 2);
    Gate waiting, later;
    std::atomic<bool> passed{false};
    // Holds one of the two places until the third job opens the gate. The result stays false if
    // that job has to wait for this one to end.
    executor->AsyncCall([&] { passed = later.PassThroughUntil(Soon(10s)); });
    executor->AsyncCall([&] {
        waiting.Open();
        std::this_thread::sleep_for(2ms);
    });
    // Posts the third job once the second has begun, at a time when the main thread may already be
    // helping inside Flush.
    std::thread poster([&] {
        waiting.PassThroughUntil(Soon(10s));
        executor->AsyncCall([&] { later.Open(); });
    });
    executor->Flush();
    EXPECT_TRUE(passed);
    poster.join();
    // The third job uses the gate on this stack, so it has to be finished before the test returns.
    executor->Flush();
}

TEST(ExecutorThreads, AcceptedJobsRunWhateverIsStoppedOrThrown) {
    auto below = CreateSubExecutor(CreateCPUBoundExecutor(), 1);
    auto executor = CreateSubExecutor(below, 1);
    Gate go;
    std::atomic<int> done{0};
    // Keeps the only thread below busy, so that the jobs after it are still queued when both
    // executors are stopped.
    executor->AsyncCall([&] { go.PassThroughUntil(Soon(10s)); });
    executor->AsyncCall([] { throw std::runtime_error("expected"); });
    for (int i = 0; i < 10; ++i) ASSERT_TRUE(executor->AsyncCall([&] { ++done; }));
    below->Stop();
    executor->Stop();
    EXPECT_FALSE(below->AsyncCall([&] { ++done; }));
    EXPECT_FALSE(executor->AsyncCall([&] { ++done; }));
    go.Open();
    executor->FinishQueuedWork();
    // The ten accepted jobs count, though one before them threw; the two that were refused after
    // Stop do not.
    EXPECT_EQ(done, 10);

    Gate last;
    // The executor is a temporary and gone after this statement, yet the job it took must still
    // run.
    CreateSubExecutor(CreateCPUBoundExecutor(), 1)->AsyncCall([&] { last.Open(); });
    EXPECT_TRUE(last.PassThroughUntil(Soon(10s)));
}

TEST(ExecutorThreads, AllRestWhenTheLastJobHasReturned) {
    const auto computing = CreateCPUBoundExecutor(), reading = CreateIOBoundExecutor();
    std::atomic<bool> hasReturned = false;
    // Work passes from one pool to the other and back, so each is idle for a while with work still
    // to come. Looking at the pools one after the other could miss it.
    computing->AsyncCall([&] {
        reading->AsyncCall([&] {
            std::this_thread::sleep_for(20ms);
            computing->AsyncCall([&] {
                std::this_thread::sleep_for(20ms);
                hasReturned = true;
            });
        });
    });
    ThreadPool::WaitUntilAllRest();
    EXPECT_TRUE(hasReturned);
}

#ifndef __SANITIZE_ADDRESS__ // whose own memory the limit would meet
TEST(ThreadPool, GoesOnWithTheThreadsThatTheSystemAllows) {
    // Needs its own process because the lowered limit would stay in force for the tests that
    // follow.
    test_support::InProcessOfItsOwn([] {
        uint64_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        // Allows 100 MiB of address space beyond what is in use now, which the stacks of a
        // thousand threads would exceed.
        const rlim_t limit = pages * sysconf(_SC_PAGESIZE) + (100 << 20);
        const rlimit memory{limit, limit};
        setrlimit(RLIMIT_AS, &memory);
        auto& pool = *new ThreadPool("many", 1000);
        EXPECT_GT(pool.GetThreadCount(), 0u);
        EXPECT_LT(pool.GetThreadCount(), 1000u);
        std::atomic<bool> hasRun = false;
        pool.Post([&] { hasRun = true; });
        ThreadPool::WaitUntilAllRest();
        EXPECT_TRUE(hasRun);
    });
}
#endif

TEST(SharedWorkThreads, EachStepIsDoneOnceAlsoWhenNoThreadIsFree) {
    constexpr int kWorkers = 3;
    const auto executor = CreateCPUBoundExecutor();
    Gate go;
    for (const bool areAllBusy : {false, true}) {
        // In the second round this occupies every thread of the executor until the gate opens, so
        // the calling thread must do the whole work alone.
        for (uint32_t i = 0; areAllBusy && i < executor->GetConcurrency(); ++i)
            executor->AsyncCall([&] { EXPECT_TRUE(go.PassThroughUntil(Soon(10s))); });
        for (const int steps : {0, 1, 2, 1000}) {
            std::vector<int> done(steps), ofWorker(kWorkers);
            ShareWork(steps, kWorkers, [&](int first, int end, int worker) {
                std::this_thread::sleep_for(1ms);
                // A step or worker number out of range makes at throw. The counts are unprotected:
                // no step may be given out twice, and no two threads may use one worker number at
                // a time.
                for (int step = first; step < end; ++step) ++done.at(step), ++ofWorker.at(worker);
            });
            EXPECT_EQ(std::ranges::count(done, 1), steps);
        }
    }
    // Has to come before Flush, which would otherwise wait for jobs that themselves wait at the
    // gate.
    go.Open();
    executor->Flush();
    EXPECT_THROW(ShareWork(100, kWorkers,
                           [](int, int end, int) {
                               // Throws in the last piece only; the exception must reach the
                               // caller of ShareWork.
                               if (end == 100) throw std::runtime_error("expected");
                           }),
                 std::runtime_error);
}
} // namespace ThreadsTest

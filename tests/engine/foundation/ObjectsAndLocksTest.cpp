/*
 * Checks class ids, object ids and reference counts, and then locks and worker threads with real
 * threads running against each other. Lock tests ask from a second thread through OnOtherThread,
 * because a lock treats its holder differently from others. Worker tests use Event to hold a body
 * at a known point or to learn that a worker has been destroyed, so they don't depend on sleeping
 * for long enough.
 */
#include "foundation/GxReadWriteLock.h"
#include "foundation/GxThread.h"
#include "foundation/GxUndoableObject.h"
#include "foundation/GxUniqueObject.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <thread>

namespace ObjectsAndLocksTest {
using Tinctora::CGxRef;
using Tinctora::CGxSharedObject;

namespace {

// The async policy rules out running the work on the calling thread, and get() blocks until it has
// finished, so locks held by the caller stay held meanwhile.
template <class Work>
auto OnOtherThread(Work work) {
    return std::async(std::launch::async, work).get();
}

/// Happens once; threads may wait for it.
class Event {
public:
    void Set() {
        const auto promise = mPromise; // a waiter may destroy the event before this returns
        promise->set_value();
    }
    void Wait() const { mFuture.wait(); }

private:
    // Must be declared before mFuture, whose initialiser uses it. Setting an event twice would
    // throw, as a promise takes one value.
    std::shared_ptr<std::promise<void>> mPromise = std::make_shared<std::promise<void>>();
    std::shared_future<void> mFuture = mPromise->get_future();
};

template <int kKind>
struct State : CGxUndoData {
    State() { AddClassId<State>(); }
    uint32_t nGetUndoSize() const override { return 0; }
};

TEST(ObjectBases, AnObjectIsOfItsClassAndItsBasesButNotOfASibling) {
    State<1> state;
    const State<2> sibling;
    CGxRunTimeTypeInfo* object = &state;
    EXPECT_EQ(object->nGetClassIdCount(), 3u);
    EXPECT_TRUE(object->bIsA<CGxRunTimeTypeInfo>());
    EXPECT_TRUE(object->bIsA<CGxUndoData>());
    EXPECT_EQ(poGxCast<State<1>>(object), &state);
    EXPECT_EQ(poGxCast<State<2>>(object), nullptr);
}

TEST(ObjectBases, ACopyHasAnIdAndACountOfItsOwn) {
    struct Both : CGxUniqueObject, CGxSharedObject {};
    const auto original = CGxRef<Both>::Adopt(new Both);
    const auto second = original;
    Both copy = *original;
    // Ids are handed out in sequence: if the original has 7, the copy gets 8 and nAssignNewId
    // gives it 9. The assignment below leaves 9 in place, and the copy's count stays 1 while two
    // references hold the original.
    EXPECT_EQ(copy.nGetObjectId(), original->nGetObjectId() + 1);
    EXPECT_EQ(copy.nAssignNewId(), original->nGetObjectId() + 2);

    copy = *original;
    EXPECT_EQ(copy.nGetObjectId(), original->nGetObjectId() + 2);
    EXPECT_EQ(copy.nGetRefCount(), 1u);
    EXPECT_EQ(original->nGetRefCount(), 2u);
}

TEST(SharedObjectThreads, TheLastOfManyReleasesDeletesOnceAndSeesAllWrites) {
    constexpr int kHolders = 4, kObjects = 500;
    struct Shared : State<3> {
        explicit Shared(std::atomic<int>& sum) : sum(sum) {}
        ~Shared() override {
            for (const int mark : marks) sum += mark;
        }
        std::atomic<int>& sum;
        // Plain ints, one for each holder. The sum reaches 4 * 500 = 2000 only if each destructor
        // runs once and sees the marks of all four threads, so a release must order the writes
        // made before it.
        int marks[kHolders] = {};
    };

    std::atomic<int> sum = 0;
    std::vector<CGxRef<Shared>> objects;
    for (int i = 0; i < kObjects; ++i) objects.push_back(CGxRef<Shared>::Adopt(new Shared(sum)));
    std::vector<std::jthread> holders;
    for (int holder = 0; holder < kHolders; ++holder)
        holders.emplace_back([holder, held = objects]() mutable {
            for (auto& object : held) object->marks[holder] = 1, object = nullptr;
        });
    // Drops this thread's references while the holders run, so that any of the five may be the
    // last to release.
    objects.clear();
    // Destroying the threads joins them, which must come before the sum is read.
    holders.clear();
    EXPECT_EQ(sum, kHolders * kObjects);
}

TEST(MutexThreads, IsRecursiveForItsOwnerAndTimesOutForOthers) {
    CGxMutex mutex;
    const auto otherGetsIt = [&](uint32_t timeoutMs) {
        return OnOtherThread([&] { return CGxScopedLock(mutex, timeoutMs).bIsLocked(); });
    };
    ASSERT_TRUE(mutex.bLock());
    ASSERT_TRUE(mutex.bLock(0));
    // One of two locks remains, so others are still refused.
    mutex.Unlock();
    EXPECT_FALSE(otherGetsIt(0));
    const auto start = std::chrono::system_clock::now();
    EXPECT_FALSE(otherGetsIt(20));
    EXPECT_GE(std::chrono::system_clock::now() - start, std::chrono::milliseconds(20));
    mutex.Unlock();
    EXPECT_TRUE(otherGetsIt(0));
}

// Not for the thread sanitizer, which misses that a timed wait has acquired an abandoned mutex.
TEST(Mutex, GoesToTheNextWhenItsOwnerEndsWithoutUnlocking) {
    for (const uint32_t timeoutMs : {0u, 1000u, kGxWaitForever}) {
        CGxMutex mutex;
        // The thread ends with the mutex locked twice. The next owner must not inherit that depth,
        // or its single unlock would leave the mutex closed to the other thread below.
        std::thread([&] { mutex.bLock(), mutex.bLock(); }).join();
        ASSERT_TRUE(CGxScopedLock(mutex, timeoutMs).bIsLocked());
        EXPECT_TRUE(OnOtherThread([&] { return CGxScopedLock(mutex, 0).bIsLocked(); }));
    }
}

class ReadWriteLockThreads : public testing::Test {
protected:
    using Scoped = CGxScopedReadWriteLock;

    bool OtherGets(Scoped::EAccess access, uint32_t timeoutMs) {
        return OnOtherThread([&] { return Scoped(lock, access, timeoutMs).bIsLocked(); });
    }

    // The short timeout is for requests that should be refused and is waited out; the long one is
    // for those that should succeed, so a slow machine doesn't fail them.
    static constexpr uint32_t kShort = 20, kLong = 60'000;
    CGxReadWriteLock lock;
};

TEST_F(ReadWriteLockThreads, AWriterWaitsForEveryReadLockOfOtherThreads) {
    // A timeout of 0 is refused even though the lock is free, unlike with the mutex.
    EXPECT_FALSE(lock.bLockRead(0));
    EXPECT_FALSE(lock.bLockWrite(0));

    ASSERT_TRUE(lock.bLockRead() && lock.bLockRead());
    lock.UnlockRead();
    // This thread holds no read lock, so its unlock must not take away the one that is left.
    OnOtherThread([&] { lock.UnlockRead(); });
    EXPECT_FALSE(OtherGets(Scoped::kWrite, kShort));
    EXPECT_TRUE(OtherGets(Scoped::kRead, kLong)) << "a writer that gave up has left the gate";
    lock.UnlockRead();
    EXPECT_TRUE(OtherGets(Scoped::kWrite, kLong));
}

TEST_F(ReadWriteLockThreads, OnlyTheOnlyReaderMayWriteAndAWriterMayRead) {
    const Scoped reading(lock, Scoped::kRead);
    EXPECT_FALSE(OnOtherThread([&] {
        const Scoped alsoReading(lock, Scoped::kRead);
        return Scoped(lock, Scoped::kWrite, kShort).bIsLocked();
    }));
    // The other reader has gone by now, so this thread is the only one and its read lock can be
    // joined by a write lock.
    const Scoped writing(lock, Scoped::kWrite, kLong);
    EXPECT_TRUE(writing.bIsLocked());
    EXPECT_TRUE(Scoped(lock, Scoped::kRead, kLong).bIsLocked());
    EXPECT_FALSE(OtherGets(Scoped::kRead, kShort));
}

TEST_F(ReadWriteLockThreads, AReaderLocksAgainWhileAWriterWaitsForIt) {
    ASSERT_TRUE(lock.bLockRead());
    // The loop below asks as a new reader until it is refused, which shows that the writer is
    // waiting. A thread that already reads must still get in then, or it and the writer would wait
    // for each other for good.
    std::jthread writer([&] { const Scoped writing(lock, Scoped::kWrite); });
    while (OtherGets(Scoped::kRead, 200)) std::this_thread::yield();
    EXPECT_TRUE(Scoped(lock, Scoped::kRead, 1000).bIsLocked());
    lock.UnlockRead();
}

TEST_F(ReadWriteLockThreads, ReadersNeverSeeHalfAWrite) {
    constexpr int kThreads = 4, kRounds = 50;
    int first = 0, second = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; ++round) {
                // The write lock ends with this if statement, before the read lock is asked for.
                // The yield between the increments gives readers a chance to see them unequal.
                if (const Scoped writing(lock, Scoped::kWrite, kLong); writing.bIsLocked())
                    ++first, std::this_thread::yield(), ++second;
                const Scoped reading(lock, Scoped::kRead, kLong);
                EXPECT_EQ(first, second);
            }
        });
    threads.clear();
    EXPECT_EQ(second, kThreads * kRounds);
}

class Worker : public CGxThread {
public:
    explicit Worker(std::function<void(Worker&)> body, uint32_t affinityIndex = 0, Event* deleted = nullptr)
        : CGxThread(0, affinityIndex), mBody(std::move(body)), mDeleted(deleted) {}
    // The wait belongs in this destructor: by the time that of the base class runs, mBody and this
    // Run are gone. Called on the worker's own thread, bWait returns at once.
    ~Worker() override {
        RequestStop();
        bWait();
        if (mDeleted) mDeleted->Set();
    }

private:
    void Run() override {
        const auto copy = mBody; // a body may delete its worker
        copy(*this);
    }

    const std::function<void(Worker&)> mBody;
    Event* const mDeleted;
};

TEST(WorkerThreads, TriggersDuringOneRunGiveOneMoreUnlessAStopTakesThemBack) {
    for (const bool stop : {false, true}) {
        Event entered, mayEnd;
        int runs = 0;
        Worker worker([&](Worker& self) {
            // The second run must leave here, since setting the event again would throw.
            if (++runs > 1) return;
            entered.Set();
            mayEnd.Wait();
            EXPECT_TRUE(self.bIsCurrentThread() && self.bWait());
            EXPECT_EQ(self.bIsStopRequested(), stop);
        });
        EXPECT_EQ(worker.nGetThreadId(), CGxThread::kNoThreadId);
        worker.Trigger();
        entered.Wait();
        EXPECT_TRUE(worker.bStart());
        // Three triggers during a run add up to one more run, and a stop request cancels that one.
        for (int i = 0; i < 3; ++i) worker.Trigger();
        if (stop) worker.RequestStop();
        EXPECT_FALSE(worker.bWait(5) || worker.bIsCurrentThread());

        mayEnd.Set();
        EXPECT_TRUE(worker.bWait());
        EXPECT_EQ(runs, stop ? 1 : 2);
        EXPECT_FALSE(worker.bIsRunning() || worker.bIsStopRequested());
    }
}

TEST(WorkerThreads, NoTriggerIsLostWhileTheThreadEnds) {
    std::atomic<int> asked = 0, seen = 0;
    Worker worker([&](Worker&) { seen = asked.load(); });
    const auto giveUp = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    while (asked < 2000 && std::chrono::steady_clock::now() < giveUp) {
        ++asked;
        worker.Trigger();
        // The next trigger comes just as the body returns.
        while (seen != asked && worker.bIsRunning()) std::this_thread::yield();
        // The worker has either seen the latest number or stopped without it, which would mean a
        // lost trigger.
        ASSERT_EQ(seen, asked);
    }
}

TEST(WorkerThreads, AnAffinityIndexBindsTheBodyToOneProcessor) {
    const auto getProcessors = [](uint32_t affinityIndex) {
        cpu_set_t processors;
        // The temporary worker's destructor waits for the body, which fills in the set before it
        // is returned.
        Worker([&](Worker&) { sched_getaffinity(0, sizeof processors, &processors); }, affinityIndex).bStart();
        return processors;
    };
    cpu_set_t allowed;
    sched_getaffinity(0, sizeof allowed, &allowed);
    const cpu_set_t unbound = getProcessors(0);
    EXPECT_TRUE(CPU_EQUAL(&unbound, &allowed));

    for (int processor = 0; processor < 64; ++processor) {
        if (!CPU_ISSET(processor, &allowed)) continue;
        // Affinity indexes count from 1, as 0 means unbound: index 3 is processor 2.
        const cpu_set_t bound = getProcessors(processor + 1);
        EXPECT_TRUE(CPU_COUNT(&bound) == 1 && CPU_ISSET(processor, &bound)) << processor;
    }
}

TEST(WorkerThreads, AThreadMayEndItsOwnObject) {
    Event whenDone, byTheBody, withTheOwner;
    // Nothing may touch the worker after bStart, since it may already be deleted; only the event
    // tells.
    auto* worker = new Worker([](Worker&) {}, 0, &whenDone);
    worker->SetDeleteWhenDone(true);
    worker->bStart();
    whenDone.Wait();

    (new Worker([](Worker& self) { delete &self; }, 0, &byTheBody))->bStart();
    byTheBody.Wait();

    struct Owner : CGxSharedObject {
        explicit Owner(Event& deleted) : worker([](Worker&) {}, 0, &deleted) {}
        Worker worker;
    };
    auto* owner = new Owner(withTheOwner);
    owner->worker.SetOwner(owner);
    owner->worker.SetDeleteWhenDone(true); // an owner goes first
    // The owner survives this because SetOwner holds a reference of its own. When the thread ends
    // that one goes too, and the worker is destroyed as a member of its owner.
    owner->Release();
    owner->worker.bStart();
    withTheOwner.Wait();
}

TEST(WorkerThreads, TheFirstThreadThatIsRecordedStaysTheMainOne) {
    GxRecordMainThread();
    EXPECT_FALSE(OnOtherThread([] { return GxRecordMainThread(), bGxIsMainThread(); }));
    EXPECT_TRUE(bGxIsMainThread());
}

} // namespace
} // namespace ObjectsAndLocksTest

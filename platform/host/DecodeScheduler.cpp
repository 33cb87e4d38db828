#include "host/DecodeScheduler.h"

#include "Quorbit/DecodeRequest.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

namespace host {
namespace {

using QB::IdentifiedDecodeRequest;
using zelcore::threads::AsyncExecutor;
using zelcore::utility::Guid;

std::atomic<size_t> gRequestCount = 0; ///< of all queues

class Observer {
public:
    static Observer& Instance() {
        static Observer& instance = *new Observer; // requests end until the process does
        return instance;
    }

    void Set(std::function<void(const Guid&, int)> function) {
        std::lock_guard lock(mMutex);
        mFunction = std::make_shared<std::function<void(const Guid&, int)>>(std::move(function));
    }

    void Report(const Guid& id, int result) {
        std::unique_lock lock(mMutex);
        const auto function = mFunction;
        lock.unlock();
        if (function && *function) (*function)(id, result);
    }

private:
    std::mutex mMutex;
    std::shared_ptr<std::function<void(const Guid&, int)>> mFunction;
};

enum class Phase {
    Waiting,   // for a place among the reading ones
    Following, // waits for the result of an earlier request with the same identifier
    Reading,
    Ready, // read, and waits for a place among the computing ones
    Computing,
    Ended
};

/** One queued request. Everything that changes is guarded by the schedule's mutex. */
struct Item {
    uint64_t number; // of arrival
    Guid id;
    std::shared_ptr<IdentifiedDecodeRequest> request; // let go at the end, because requests may keep their completion
    Phase phase = Phase::Waiting;
    bool cancelled = false;
    std::optional<int> initiated; // InitiateIO's answer
    std::optional<int> completed; // what the completion brought

    /** The reading phase is over when this has a value. A completion may come before InitiateIO has answered. */
    std::optional<int> GetReadResult() const {
        const bool final = initiated && (*initiated < 0 || *initiated == kDataComplete);
        return !initiated || final ? initiated : completed;
    }
};
using ItemPtr = std::shared_ptr<Item>;

Guid GetIdentifier(IdentifiedDecodeRequest& request) {
    uint8_t bytes[16];
    request.GetIdentifier(bytes);
    return Guid::FromBytes(bytes);
}

/** Exceptions of a phase count as failures. */
template <class Operation>
int Run(const char* name, Operation operation) {
    try {
        return operation();
    } catch (const std::exception& exception) {
        zelcore::logging::LogException(exception, name);
    } catch (...) {
        ZEL_TRACE("host.DecodeScheduler", 1, name << ": unknown exception");
    }
    return kOperationFailed;
}

/** The work of one queue. It outlives the queue while requests run. */
class Schedule : public std::enable_shared_from_this<Schedule> {
public:
    Schedule(std::shared_ptr<AsyncExecutor> executor, int32_t cpuWidth, int32_t ioDepth)
        : mExecutor(executor ? std::move(executor) : zelcore::threads::CreateCPUBoundExecutor()),
          mComputing(zelcore::threads::CreateSubExecutor(mExecutor, cpuWidth > 0 ? static_cast<uint32_t>(cpuWidth)
                                                                                 : mExecutor->GetConcurrency())),
          mReading(zelcore::threads::CreateIOBoundExecutor()),
          mReadingLimit(ioDepth == 0 ? kDefaultReadingLimit : std::abs(static_cast<int64_t>(ioDepth))) {}

    int Add(std::shared_ptr<IdentifiedDecodeRequest> request) {
        // An executor tells that it is stopped only when it is given a job.
        if (!request || !mExecutor->AsyncCall([] {})) return kOperationFailed;
        auto item = std::make_shared<Item>();
        item->id = GetIdentifier(*request);
        item->request = std::move(request);

        std::lock_guard lock(mMutex);
        item->number = mNextNumber++;
        Items& same = mById[item->id];
        item->phase = same.empty() ? Phase::Waiting : Phase::Following;
        same.push_back(item);
        ++mCount;
        ++gRequestCount;
        if (item->phase == Phase::Waiting) mWaiting.emplace(item->number, item);
        StartReading();
        return kNoError;
    }

    void Cancel(const Guid& id) {
        std::unique_lock lock(mMutex);
        const auto same = mById.find(id);
        if (same != mById.end()) Cancel(Items(same->second), std::move(lock));
    }

    void CancelAll() {
        CancelThose([](Phase) { return true; });
    }

    /** What runs already comes to its end. */
    void CancelWaiting() {
        CancelThose([](Phase phase) { return phase == Phase::Waiting || phase == Phase::Following; });
    }

    void WaitUntilIdle() {
        std::unique_lock lock(mMutex);
        mIdle.wait(lock, [this] { return mCount == 0; });
    }

private:
    using Items = std::vector<ItemPtr>;
    using InOrder = std::map<uint64_t, ItemPtr>; // by number of arrival

    static constexpr int64_t kDefaultReadingLimit = 2;

    static ItemPtr TakeFirst(InOrder& items) { return items.empty() ? nullptr : items.extract(items.begin()).mapped(); }

    void StartReading() {
        while (mReadingCount < mReadingLimit && !mWaiting.empty()) {
            const ItemPtr item = TakeFirst(mWaiting);
            item->phase = Phase::Reading;
            ++mReadingCount;
            mReading->AsyncCall([self = shared_from_this(), item] { self->Read(item); });
        }
    }

    void Read(const ItemPtr& item) {
        const auto completion = [self = shared_from_this(), item](int result) {
            self->EndReading(item, item->completed, result);
        };
        auto request = item->request;
        const int answer = Run("InitiateIO", [&] { return request->InitiateIO(completion); });
        request.reset(); // as in End
        EndReading(item, item->initiated, answer);
    }

    /** Takes InitiateIO's answer or the completion, which come in any order; the later one moves the request on. */
    void EndReading(const ItemPtr& item, std::optional<int>& part, int result) {
        std::lock_guard lock(mMutex);
        if (item->phase != Phase::Reading || part) return;
        part = result;
        const std::optional<int> read = item->GetReadResult();
        if (!read) return;

        --mReadingCount;
        StartReading();
        if (item->cancelled || *read < 0) return EndLater(item, item->cancelled ? kCancelTaken : *read);
        item->phase = Phase::Ready;
        mReady.emplace(item->number, item);
        if (mComputing->AsyncCall([self = shared_from_this()] { self->Compute(); })) return;
        mReady.erase(item->number);
        EndLater(item, kOperationFailed);
    }

    /** A completion comes from inside the request's own operations, perhaps under its locks: no place to end it. */
    void EndLater(const ItemPtr& item, int result) {
        item->phase = Phase::Ended;
        mReading->AsyncCall([self = shared_from_this(), item, result] { self->End(item, result); });
    }

    void Compute() {
        std::unique_lock lock(mMutex);
        const ItemPtr item = TakeFirst(mReady);
        if (!item) return; // cancelled since
        item->phase = Phase::Computing;
        auto request = item->request;
        lock.unlock();
        const int result = Run("DoCPUProcessing", [&] { return request->DoCPUProcessing(); });
        request.reset(); // as in End
        End(item, result);
    }

    template <class Condition>
    void CancelThose(Condition condition) {
        std::unique_lock lock(mMutex);
        Items found;
        for (const auto& [id, same] : mById) {
            std::copy_if(same.begin(), same.end(), std::back_inserter(found),
                         [&](const ItemPtr& item) { return condition(item->phase); });
        }
        Cancel(found, std::move(lock));
    }

    /** The requests hear of it without the lock, which their own operations may need. */
    void Cancel(const Items& items, std::unique_lock<std::mutex> lock) {
        std::vector<std::function<void()>> calls;
        for (const ItemPtr& item : items) {
            const auto request = item->request;
            switch (item->phase) {
            case Phase::Waiting:
            case Phase::Following:
                mWaiting.erase(item->number);
                item->phase = Phase::Ended;
                calls.push_back([this, item, request] {
                    Run("Cancel", [&] { return request->Cancel(); });
                    End(item, kCancelTaken);
                });
                break;
            case Phase::Reading:
            case Phase::Ready:
                calls.push_back([this, item, request] {
                    if (Run("CancelIO", [&] { return request->CancelIO(); }) >= 0) EndWithoutComputing(item);
                });
                break;
            case Phase::Computing:
                calls.push_back([request] {
                    Run("CancelDuringCPUProcessing", [&] { return request->CancelDuringCPUProcessing(); });
                });
                break;
            case Phase::Ended:
                break;
            }
        }
        lock.unlock();
        for (const auto& call : calls) call();
    }

    /** Unless it computes already. */
    void EndWithoutComputing(const ItemPtr& item) {
        std::unique_lock lock(mMutex);
        item->cancelled = true;
        if (mReady.erase(item->number) == 0) return;
        item->phase = Phase::Ended;
        lock.unlock();
        End(item, kCancelTaken);
    }

    void End(const ItemPtr& item, int result) {
        std::unique_lock lock(mMutex);
        item->phase = Phase::Ended;
        auto request = std::move(item->request);
        Items served = LeaveFollowers(item, result);
        lock.unlock();

        Observer::Instance().Report(item->id, result);
        for (const ItemPtr& follower : served) {
            Run("PreviouslyCompletedRequestWithSameIdentifier", [&] {
                follower->request->PreviouslyCompletedRequestWithSameIdentifier(request, result);
                return kNoError;
            });
            Observer::Instance().Report(follower->id, result);
        }
        // Who waits for an idle queue may count on the requests being gone.
        const size_t ended = 1 + served.size();
        served.clear();
        request.reset();

        lock.lock();
        gRequestCount -= ended;
        mCount -= ended;
        if (mCount == 0) mIdle.notify_all();
    }

    /** Answers the followers that the result serves too. After a failure the first of them runs itself. */
    Items LeaveFollowers(const ItemPtr& item, int result) {
        const auto same = mById.find(item->id);
        Items& items = same->second;
        std::erase(items, item);
        const auto follows = [](const ItemPtr& each) { return each->phase == Phase::Following; };
        const auto firstFollower = std::stable_partition(items.begin(), items.end(), std::not_fn(follows));

        Items served;
        if (result >= 0) {
            served.assign(firstFollower, items.end());
            items.erase(firstFollower, items.end());
        } else if (firstFollower != items.end() && firstFollower == items.begin()) {
            (*firstFollower)->phase = Phase::Waiting;
            mWaiting.emplace((*firstFollower)->number, *firstFollower);
            StartReading();
        }
        if (items.empty()) mById.erase(same);
        return served;
    }

    const std::shared_ptr<AsyncExecutor> mExecutor;
    const std::shared_ptr<AsyncExecutor> mComputing;
    const std::shared_ptr<AsyncExecutor> mReading;
    const int64_t mReadingLimit;

    std::mutex mMutex;
    std::condition_variable mIdle;
    std::unordered_map<Guid, Items> mById; // all that have not ended; of one identifier at most one doesn't follow
    InOrder mWaiting;
    InOrder mReady;
    int64_t mReadingCount = 0;
    uint64_t mNextNumber = 0;
    size_t mCount = 0;
};

class DecodeQueue : public QB::IdentifiedDecodeQueue {
public:
    explicit DecodeQueue(std::shared_ptr<Schedule> schedule) : mSchedule(std::move(schedule)) {}
    ~DecodeQueue() override { mSchedule->CancelWaiting(); }

    int Queue(std::shared_ptr<IdentifiedDecodeRequest> request) override { return mSchedule->Add(std::move(request)); }
    int Cancel(const uint8_t (&id)[16]) override {
        mSchedule->Cancel(Guid::FromBytes(id));
        return kNoError;
    }
    void CancelAll() override { mSchedule->CancelAll(); }
    void WaitUntilIdle() override { mSchedule->WaitUntilIdle(); }

private:
    const std::shared_ptr<Schedule> mSchedule;
};

} // namespace

void SetDecodeObserver(std::function<void(const Guid&, int)> observer) {
    Observer::Instance().Set(std::move(observer));
}

bool HasDecodeRequests() { return gRequestCount > 0; }

} // namespace host

namespace QB {

std::shared_ptr<IdentifiedDecodeQueue>
CreateIdentifiedDecodeQueue(std::shared_ptr<zelcore::threads::AsyncExecutor> executor, int32_t cpuWidth,
                            int32_t ioDepth, bool) {
    return std::make_shared<host::DecodeQueue>(
        std::make_shared<host::Schedule>(std::move(executor), cpuWidth, ioDepth));
}

} // namespace QB

#include "HSX/AsyncFileReader.h"

#include "HSX/SystemFile.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/ThreadPool.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <mutex>

namespace HSX {

namespace {

/// Own threads: those that wait for reads may take up all others.
zelcore::threads::ThreadPool& ReaderThreads() {
    constexpr uint32_t kThreads = 4;
    static auto& threads = *new zelcore::threads::ThreadPool("zel reader", kThreads);
    return threads;
}

} // namespace

/// One open file and how many of its reads are not over.
struct AsyncFileReader::Reads {
    std::mutex mutex;
    std::condition_variable changed;
    uint32_t pending = 0;
    uint32_t waitingCompletions = 0; ///< of the pending ones, those that wait for the others
    int descriptor = -1;
    std::atomic<bool> hasFailed = false;

    /// The file whose completion this thread runs.
    static thread_local const Reads* tCompleting;

    ~Reads() {
        if (descriptor >= 0) close(descriptor);
    }

    void Wait() {
        std::unique_lock lock(mutex);
        const uint32_t self = tCompleting == this ? 1 : 0;
        waitingCompletions += self;
        changed.notify_all();
        changed.wait(lock, [&] { return pending <= (self ? waitingCompletions : 0); });
        waitingCompletions -= self;
    }

    void Finish() {
        const std::lock_guard lock(mutex);
        --pending;
        changed.notify_all();
    }
};

thread_local const AsyncFileReader::Reads* AsyncFileReader::Reads::tCompleting = nullptr;

AsyncFileReader::AsyncFileReader() : mReads(std::make_shared<Reads>()) {}

AsyncFileReader::~AsyncFileReader() { WaitForPendingReads(); }

int32_t AsyncFileReader::Open(const std::u16string& path) {
    const int opened = OpenRegularFile(path, O_RDONLY);
    WaitForPendingReads();
    const std::lock_guard lock(mReads->mutex);
    if (mReads->descriptor >= 0) close(mReads->descriptor);
    mReads->descriptor = opened;
    return opened >= 0 ? host::kNoError : host::kOperationFailed;
}

uint32_t AsyncFileReader::GetSectorSize() const { return 4096; }

int32_t AsyncFileReader::QueueReadRequest(uint64_t offset, uint32_t size, void* buffer, Completion completion, void* c1,
                                          void* c2, void* c3) {
    auto& threads = ReaderThreads(); // throws where the system allows none, so before the read counts as pending
    int descriptor;
    {
        const std::lock_guard lock(mReads->mutex);
        ++mReads->pending;
        descriptor = mReads->descriptor;
    }
    threads.Post([=, this, reads = mReads] {
        const int64_t got = ReadAt(descriptor, buffer, size, offset);
        if (got < 0) reads->hasFailed = true;
        Reads::tCompleting = reads.get();
        completion(this, offset, size, static_cast<uint32_t>(got < 0 ? 0 : got), buffer, c1, c2, c3,
                   got < 0 ? host::kOperationFailed : host::kNoError);
        Reads::tCompleting = nullptr;
        reads->Finish();
    });
    return host::kNoError;
}

void AsyncFileReader::WaitForPendingReads() { mReads->Wait(); }

bool AsyncFileReader::HasFailed() const { return mReads->hasFailed; }

} // namespace HSX

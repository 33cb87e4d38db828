#include "Readers/AsyncReads.h"

#include "HSX/AsyncFileReader.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Threads.h"

#include <algorithm>
#include <atomic>
#include <chrono>

namespace Zarquin {

using zelcore::allocator::RecycledMemory;

namespace {

/// A file that does not answer for so long never will.
constexpr std::chrono::hours kLongestWait{24};

} // namespace

struct AsyncReads::Group {
    zelcore::threads::Gate allDone;
    /// The thread that queues counts as one, so that the gate stays closed until it waits.
    std::atomic<uint32_t> pending = 1;
    std::atomic<bool> hasFailed = false;

    void FinishOne() {
        if (--pending == 0) allDone.Open();
    }
};

struct AsyncReads::Read {
    std::shared_ptr<Group> group;
    uint64_t offset;  ///< wanted by the caller
    uint64_t skipped; ///< bytes of the sector before it
    uint32_t size;
    std::shared_ptr<RecycledMemory> buffer;
    uint32_t received = 0;
    /// Keeps the buffer until the file reader is done with it, also when nobody waits any more.
    std::shared_ptr<Read> self;
};

void AsyncIOCompletionRoutine(HSX::AsyncFileReader*, uint64_t, uint32_t, uint32_t read, void*, void* c1, void*, void*,
                              int32_t status) {
    const std::shared_ptr<AsyncReads::Read> finished = std::move(static_cast<AsyncReads::Read*>(c1)->self);
    finished->received = read;
    if (status < 0) {
        finished->group->hasFailed = true;
        zelcore::debug::ReportFailedCondition("CustomAsyncReader", __LINE__, "Zarquin::AsyncIOCompletionRoutine",
                                              "false", "");
    }
    finished->group->FinishOne();
}

AsyncReads::AsyncReads(HSX::AsyncFileReader& file) : mFile(file), mGroup(std::make_shared<Group>()) {}

void AsyncReads::Queue(uint64_t offset, uint32_t size) {
    const uint64_t sector = mFile.GetSectorSize();
    const uint64_t start = offset / sector * sector;
    const uint64_t sectors = (offset + size - start + sector - 1) / sector * sector;
    const auto read = std::make_shared<Read>(mGroup, offset, offset - start, size, RecycledMemory::Create(sectors));
    read->self = read;
    mReads.push_back(read);
    ++mGroup->pending;
    mFile.QueueReadRequest(start, static_cast<uint32_t>(sectors), read->buffer->GetData(), AsyncIOCompletionRoutine,
                           read.get(), nullptr, nullptr);
}

std::optional<std::vector<FileBytes>> AsyncReads::Wait() {
    mGroup->FinishOne();
    if (!mGroup->allDone.PassThroughUntil(std::chrono::steady_clock::now() + kLongestWait) || mGroup->hasFailed)
        return std::nullopt;
    std::vector<FileBytes> pieces;
    for (const auto& read : mReads) {
        const uint64_t arrived = read->received - std::min<uint64_t>(read->received, read->skipped);
        const std::span bytes(read->buffer->GetData() + read->skipped, std::min<uint64_t>(arrived, read->size));
        pieces.push_back({read->offset, bytes, read->buffer});
    }
    return pieces;
}

} // namespace Zarquin

/*
 * Collects interval records from many threads in memory blocks and writes them to a file once 10
 * MiB are pending or at the end. AddRecord copies into the tail block, and at that limit starts
 * the thread and holds its caller back until the writer has caught up. Finish stops the thread and
 * writes what is left. Separate mutexes guard the names, the code locations, the blocks and the
 * file.
 */
#include "services/GxProfilingManager.h"

#include "zelcore/Trace.h"

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <thread>

namespace {

constexpr char kThreadName[] = "Profiler";
constexpr uint64_t kMostPendingBytes = 10 << 20;

std::atomic<bool> gExists = false;

} // namespace

struct CGxProfilingManager::SDataBlock {
    static constexpr uint32_t kSize = 65536;

    uint8_t abBytes[kSize];
    uint32_t nUsed = 0;
};

CGxProfilingManager* CGxProfilingManager::poGetInstance() {
    // Threads of the host may still register while the process ends.
    static auto* const instance = [] {
        auto* manager = new CGxProfilingManager;
        // The instance is never deleted, so this handler writes the remaining records.
        std::atexit([] { poGetInstance()->Finish(); });
        return manager;
    }();
    return instance;
}

bool CGxProfilingManager::bExists() { return gExists; }

CGxProfilingManager::CGxProfilingManager(const CGxString& basePath)
    : CGxThread(reinterpret_cast<uintptr_t>(kThreadName), 0), mBasePath(basePath) {
    gExists = true;
}

CGxProfilingManager::~CGxProfilingManager() { Finish(); }

void CGxProfilingManager::Finish() {
    gExists = false;
    RequestStop();
    // Fewer records than the limit never start the thread, so the loop after this wait has to
    // write them.
    bWait(kGxWaitForever);
    while (bWriteOldestBlock()) continue;
}

void CGxProfilingManager::RegisterThread(const char* name) {
    auto displayName = std::make_unique<CGxString>(name);
    const CGxScopedLock lock(mRegistryMutex);
    const uint64_t count = mNameCounts.poFind(*displayName) + 1;
    // Counted under the bare name, before the suffix is added: the second "Render" becomes "Render
    // (2)".
    mNameCounts.bSet(*displayName, count);
    *displayName += " (" + CGxString(count) + ")";

    const uint32_t index = mThreadNames.Add(displayName.get());
    // Given up only now, so that a throwing Add leaks nothing.
    displayName.release();
    mThreadIndexes.bSet(nGetCurrentThreadId(), index);
}

uint32_t CGxProfilingManager::nGetThreadIndex() {
    const CGxScopedLock lock(mRegistryMutex);
    return uint32_t(mThreadIndexes.nGet(nGetCurrentThreadId()));
}

const char* CGxProfilingManager::psGetThreadName() {
    const CGxScopedLock lock(mRegistryMutex);
    // nGetThreadIndex locks mRegistryMutex again, so the mutex must be re-entrant.
    const CGxString* name = mThreadNames.poGetAt(nGetThreadIndex());
    return name ? name->pcGetText() : "";
}

CGxCodeLocation* CGxProfilingManager::poRegisterCodeLocation(uint64_t first, uint64_t second, uint32_t third) {
    static std::atomic<uint32_t> lastId = 0;
    const CGxScopedLock lock(mLocationMutex);
    return mLocations.AddTail(new CGxCodeLocation{++lastId, first, second, third})->poElement;
}

void CGxProfilingManager::AddRecord(const CGxIntervalRecord& record, bool /*beep*/) {
    AppendToBlocks(record);
    while (mPendingBytes >= kMostPendingBytes && bStart()) std::this_thread::yield();
}

void CGxProfilingManager::AppendToBlocks(const CGxIntervalRecord& record) {
    const uint32_t size = record.nGetSize();
    const CGxScopedLock lock(mDataMutex);
    // A record is never split, so it must fit into one block: at 65530 used bytes, one of 20 bytes
    // opens a new block.
    if (mBlocks.bIsEmpty() || mBlocks.pGetTail()->poElement->nUsed + size > SDataBlock::kSize)
        mBlocks.AddTail(new SDataBlock);

    SDataBlock& block = *mBlocks.pGetTail()->poElement;
    std::memcpy(block.abBytes + block.nUsed, record.abRecord, size);
    block.nUsed += size;
    mPendingBytes += size;
}

void CGxProfilingManager::Run() {
    // Writing disturbs what is being measured, so it waits until it must.
    for (;;) {
        // At the limit, blocks are written until less is pending. After a stop all the remaining
        // ones are, and the empty list ends the thread.
        if (mPendingBytes < kMostPendingBytes && !bIsStopRequested() && !bIsRunAgainRequested())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        else if (!bWriteOldestBlock())
            return;
    }
}

bool CGxProfilingManager::bWriteOldestBlock() {
    // Held from the removal to the end of the write, so that blocks reach the file in their order.
    // mDataMutex is free during the write, and recording goes on.
    const CGxScopedLock fileLock(mFileMutex);
    std::unique_ptr<SDataBlock> block;
    {
        const CGxScopedLock lock(mDataMutex);
        block.reset(mBlocks.poPopHead());
        if (!block) return false;
        mPendingBytes -= block->nUsed;
    }
    const bool isOpen =
        mFile.bIsOpen() || mFile.bOpen(mBasePath + ".intervals", CGxFile::kReadWrite, CGxFile::kCreateAlways, false);
    if (!isOpen || mFile.nWrite(block->abBytes, block->nUsed) != block->nUsed)
        ZEL_TRACE("Tinctora", 1, "The profiler could not write " << block->nUsed << " bytes");
    // True even when the write failed: the block is gone, and the callers' loops must go on to the
    // next.
    return true;
}

/*
 * Hands out memory blocks and keeps returned ones in a cache for reuse, while holding the process
 * near a memory limit. Allocation, resizing and release all pass through pvReallocate, which moves
 * blocks between mInUse and the cache lists. mUsed and mCached count the raw sizes of these two
 * groups, and mLarge the memory that large allocators report. When room is short, those allocators
 * are asked to release memory and the cache is trimmed. The private helpers rely on their caller
 * holding mMutex.
 */
#include "services/GxHeap.h"

#include "services/GxRawMemory.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <utility>

using namespace GxRawMemory;

namespace {

// Rounds down to a multiple of 8192, so 20000 belongs to class 16384. Blocks of one class thus
// differ in size, and whoever takes one must compare sizes.
uint64_t GetSizeClass(uint64_t rawSize) {
    constexpr uint64_t kClassWidth = 8192;
    return rawSize - rawSize % kClassWidth;
}

uint64_t SubtractToZero(uint64_t from, uint64_t amount) { return from - std::min(from, amount); }

} // namespace

namespace Tinctora {

// PlaceBlock ties the user's address to this object, and GetTag in pvReallocate finds the way
// back. The object must therefore stay where it is and cannot be copied.
struct CGxHeap::CBlock {
    CBlock(void* raw, uint64_t rawSize) : nSize(rawSize), pvRaw(raw), pvUser(PlaceBlock(raw, this)) {}
    CBlock(const CBlock&) = delete;
    ~CBlock() {
        // Parts of the block may still be forbidden to the address sanitizer, so all of it is
        // allowed again before it is freed.
        Allow(pvRaw, nSize);
        Free(pvRaw);
    }

    uint64_t nGetRoom() const { return nSize - kOverhead; }

    /// Tells the address sanitizer that only the first `size` bytes may be touched.
    void Expose(uint64_t size) const {
        // First closes everything up to the end of the raw block, then opens the front. The other
        // way round nothing would stay open.
        Forbid(pvUser, static_cast<char*>(pvRaw) + nSize - static_cast<char*>(pvUser));
        Allow(pvUser, size);
    }

    const uint64_t nSize; ///< of the raw allocation
    void* const pvRaw;
    void* const pvUser;
    CBlockList::SNode* pInUseNode = nullptr; ///< null in the cache, and once the heap is gone
};

CGxHeap* CGxHeap::poGetHeap() {
    static auto* const heap = new CGxHeap;
    return heap;
}

uint64_t CGxHeap::nGetWorkingSetSize() {
    uint64_t totalPages = 0, residentPages = 0;
    std::ifstream counters("/proc/self/statm");
    counters.imbue(std::locale::classic());
    counters >> totalPages >> residentPages;
    return residentPages * sysconf(_SC_PAGESIZE);
}

CGxHeap::~CGxHeap() {
    // Blocks still in use are left to their holders. Without a node, RecycleBlock deletes them
    // instead of caching them.
    for (CBlock* block : mInUse) block->pInUseNode = nullptr;
    TrimCache(mCached);
}

// A null old pointer means a plain allocation, and a size of 0 a release. If contents are to be
// kept and the new block cannot be had, the answer is null and the old block stays valid. If they
// are not to be kept, the old block is gone even then.
void* CGxHeap::pvReallocate(void* old, uint64_t size, bool keepContents) {
    const CGxScopedLock lock(mMutex);
    auto* oldBlock = old ? static_cast<CBlock*>(GetTag(old)) : nullptr;
    // Recycled first, so that the same block can serve the new request.
    if (oldBlock && (size == 0 || !keepContents)) RecycleBlock(std::exchange(oldBlock, nullptr));
    if (size == 0 || size > kLargestBlock) return nullptr;

    CBlock* block = poTakeCachedBlock(size + kOverhead);
    if (!block) block = poCreateBlock(size + kOverhead);
    if (!block) return nullptr;
    block->pInUseNode = mInUse.AddTail(block);
    block->Expose(size);
    mUsed += block->nSize;

    if (oldBlock) {
        // The size once asked for is not stored, so the whole room is opened and copied as far as
        // it fits. Otherwise the sanitizer could object to reading beyond that size.
        oldBlock->Expose(oldBlock->nGetRoom());
        std::memcpy(block->pvUser, old, std::min(size, oldBlock->nGetRoom()));
        RecycleBlock(oldBlock);
    }
    return block->pvUser;
}

// Takes the first block of the size class that is large enough. In class 16384 a cached block of
// 16500 bytes serves a request for 16400, but not one for 17000. Larger classes are not tried.
CGxHeap::CBlock* CGxHeap::poTakeCachedBlock(uint64_t rawSize) {
    CBlockList* list = poGetBlockList(rawSize, false);
    CBlockList::SNode* node = list ? list->pGetHead() : nullptr;
    while (node && node->poElement->nSize < rawSize) node = node->pNext;
    if (!node) return nullptr;

    CBlock* block = list->poRemove(node);
    mCached -= block->nSize;
    if (list->bIsEmpty()) RemoveBlockList(rawSize);
    return block;
}

CGxHeap::CBlock* CGxHeap::poCreateBlock(uint64_t rawSize) {
    bMakeRoom(rawSize, false);
    void* raw = pvAllocateRaw(rawSize, false);
    return raw ? new CBlock(raw, rawSize) : nullptr;
}

void* CGxHeap::pvAllocateRaw(uint64_t rawSize, bool skipFirstTry) {
    void* raw = skipFirstTry ? nullptr : Allocate(rawSize);
    while (!raw && bMakeRoom(rawSize, true)) raw = Allocate(rawSize);
    return raw;
}

void CGxHeap::RecycleBlock(CBlock* block) {
    if (!block->pInUseNode) {
        delete block;
        return;
    }
    // Comes before the block leaves mInUse: if the list cannot grow and throws, the block is still
    // in use and the counts are right.
    poGetBlockList(block->nSize, true)->AddTail(block);
    mInUse.poRemove(std::exchange(block->pInUseNode, nullptr));
    block->Expose(0);
    mUsed -= block->nSize;
    mCached += block->nSize;
    // Not while large allocators are being asked, when they may return blocks themselves.
    if (mTrimAllowed) bMakeRoom(0, false);
}

CGxHeap::CBlockList* CGxHeap::poGetBlockList(uint64_t rawSize, bool create) {
    if (create) return &mCache[GetSizeClass(rawSize)];
    const auto found = mCache.find(GetSizeClass(rawSize));
    return found == mCache.end() ? nullptr : &found->second;
}

void CGxHeap::RemoveBlockList(uint64_t rawSize) { mCache.erase(GetSizeClass(rawSize)); }

// Allocators are asked only for what an empty cache would not cover. With a limit of 100, 60 used,
// 10 large, 10 other, 30 cached and 20 extra, the excess without the cache is 0 and nobody is
// asked; with it the excess is 30, and the cache gives that up.
bool CGxHeap::bMakeRoom(uint64_t extra, bool adoptWorkingSet) {
    SampleWorkingSet(adoptWorkingSet);
    const bool released = extra != 0 && bAskLargeAllocators(extra);
    TrimCache(nGetExcess(extra + mCached));
    return released;
}

uint64_t CGxHeap::nGetExcess(uint64_t extra) const {
    return SubtractToZero(mUsed + mLarge + mPeakOther + extra, mLimit);
}

void CGxHeap::SampleWorkingSet(bool adoptAsLimit) {
    const uint64_t known = mUsed + mLarge + mCached;
    // Never less than the heap's own count, so that the subtraction below cannot wrap around.
    const uint64_t current = std::max(mGetWorkingSetSize(), known);
    if (adoptAsLimit) mLimit = current;
    mPeakOther = std::max(mPeakOther, current - known);
    if (mProbes.bIsEmpty()) return;

    uint64_t own = current;
    // Probes see the working set without the memory of the large allocators.
    for (CLargeAllocator* allocator : mLargeAllocators) own = SubtractToZero(own, allocator->nGetSize());
    for (CProbe* probe : mProbes) probe->nPeak = std::max(probe->nPeak.load(), own);
}

bool CGxHeap::bAskLargeAllocators(uint64_t extra) {
    // An allocator that allocates while it releases must not be asked again from within.
    if (!mTrimAllowed) return false;
    mTrimAllowed = false;

    bool released = false;
    uint64_t excess = nGetExcess(extra);
    for (uint32_t i = 0; excess > 0 && i < mLargeAllocators.nGetCount(); ++i) {
        const uint64_t before = mUsed + mLarge;
        // Runs while mMutex is held. An allocator that reports back through ChangeLargeSize locks
        // it again on the same thread, so the mutex must permit that.
        mLargeAllocators.poGetAt(i)->ReleaseMemory(excess);
        // Measured by the heap's own counts, so an allocator that frees nothing does not lower the
        // excess.
        const uint64_t freed = SubtractToZero(before, mUsed + mLarge);
        released |= freed > 0;
        excess = SubtractToZero(excess, freed);
    }
    mTrimAllowed = true;
    return released;
}

// Starts with the smallest size class and deletes whole blocks, so it may free more than was asked
// for.
void CGxHeap::TrimCache(uint64_t excess) {
    while (excess > 0 && !mCache.empty()) {
        CBlockList& smallest = mCache.begin()->second;
        if (const CBlock* block = smallest.poPopHead()) {
            excess = SubtractToZero(excess, block->nSize);
            mCached -= block->nSize;
            delete block;
        }
        if (smallest.bIsEmpty()) mCache.erase(mCache.begin());
    }
}

void CGxHeap::SetLimit(uint64_t bytes) {
    const CGxScopedLock lock(mMutex);
    // The exchange yields the old limit; only a lower one calls for trimming.
    if (bytes < std::exchange(mLimit, bytes)) bMakeRoom(0, false);
}

void CGxHeap::AddLargeAllocator(CLargeAllocator* allocator) {
    const CGxScopedLock lock(mMutex);
    mLargeAllocators.Add(allocator);
    // Those of higher priority come first and are asked first to release memory.
    mLargeAllocators.Sort([](const auto* a, const auto* b) { return a->nPriority > b->nPriority; });
}

void CGxHeap::RemoveLargeAllocator(CLargeAllocator* allocator) {
    const CGxScopedLock lock(mMutex);
    if (const int position = mLargeAllocators.nFind(allocator); position >= 0) mLargeAllocators.poRemoveAt(position);
}

void CGxHeap::AddProbe(CProbe* probe) {
    const CGxScopedLock lock(mMutex);
    mProbes.AddTail(probe);
}

void CGxHeap::RemoveProbe(CProbe* probe) {
    const CGxScopedLock lock(mMutex);
    if (auto* node = mProbes.pFindNode(probe)) mProbes.poRemove(node);
}

void CGxHeap::ChangeLargeSize(int64_t bytes) {
    const CGxScopedLock lock(mMutex);
    // Negated as an unsigned number, which also holds for the lowest int64_t. The count stops at
    // zero.
    mLarge = bytes >= 0 ? mLarge + bytes : SubtractToZero(mLarge, -uint64_t(bytes));
}

} // namespace Tinctora

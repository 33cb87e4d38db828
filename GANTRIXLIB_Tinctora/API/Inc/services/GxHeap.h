#pragma once

#include "foundation/GxCompactArray.h"
#include "foundation/GxList.h"
#include "foundation/GxMutex.h"

#include <atomic>
#include <cstdint>
#include <map>

namespace Tinctora {

/** Hands out blocks aligned to 64 bytes, and keeps released ones for reuse while the process stays under a limit.
 *
 *  When memory runs short it first asks the large allocators to give some back, and then trims its own cache. The limit
 *  starts at 0, so nothing is kept until `SetLimit`. Its blocks and those of `GxAlignedAlloc` are not interchangeable.
 *  Any thread may call any operation. */
class CGxHeap {
public:
    /** The cache of another component, which the heap may ask for memory.
     *
     *  It is called under the heap's lock and may call the heap from there, but must not wait for a thread that does.
     */
    class CLargeAllocator {
    public:
        explicit CLargeAllocator(int32_t priority) : nPriority(priority) {}
        virtual ~CLargeAllocator() = default;

        /// The bytes that it holds now.
        virtual uint64_t nGetSize() = 0;

        /// Gives back about `bytes`. Only released heap blocks and `ChangeLargeSize` count as given back.
        virtual void ReleaseMemory(uint64_t bytes) = 0;

        const int32_t nPriority; ///< the highest is asked first
    };

    /// Notes the most memory that the process took, apart from the large allocators, while the probe was added.
    struct CProbe {
        std::atomic<uint64_t> nPeak = 0;
    };

    /// The heap of the process. It is never destroyed.
    static CGxHeap* poGetHeap();

    /// The bytes of this process that lie in physical memory.
    static uint64_t nGetWorkingSetSize();

    explicit CGxHeap(uint64_t (*getWorkingSetSize)() = nGetWorkingSetSize) : mGetWorkingSetSize(getWorkingSetSize) {}

    /// Blocks that are still out stay valid. Any other heap frees them.
    ~CGxHeap();

    /** Allocates (`old` is null), resizes, or releases (`size` is 0, and the result null).
     *  Null also when there is no memory: `old` then stays valid with `keepContents`, and is released without. */
    void* pvReallocate(void* old, uint64_t size, bool keepContents);

    /// The memory that the whole process should stay under. A failed allocation lowers it to what is in use then.
    void SetLimit(uint64_t bytes);

    /// Allocators and probes stay their caller's, who removes them before they end.
    void AddLargeAllocator(CLargeAllocator* allocator);
    void RemoveLargeAllocator(CLargeAllocator* allocator);
    void AddProbe(CProbe* probe);
    void RemoveProbe(CProbe* probe);

    /// A large allocator tells by how much its memory outside this heap has grown or shrunk.
    void ChangeLargeSize(int64_t bytes);

private:
    struct CBlock;
    using CBlockList = CGxList<CBlock>;

    CBlock* poTakeCachedBlock(uint64_t rawSize);
    CBlock* poCreateBlock(uint64_t rawSize);
    void* pvAllocateRaw(uint64_t rawSize, bool skipFirstTry);
    void RecycleBlock(CBlock* block);

    CBlockList* poGetBlockList(uint64_t rawSize, bool create);
    void RemoveBlockList(uint64_t rawSize);

    /// Makes room for `extra` bytes. True when a large allocator gave memory back.
    bool bMakeRoom(uint64_t extra, bool adoptWorkingSet);
    void SampleWorkingSet(bool adoptAsLimit);
    bool bAskLargeAllocators(uint64_t extra);
    void TrimCache(uint64_t excess);
    uint64_t nGetExcess(uint64_t extra) const;

    uint64_t (*const mGetWorkingSetSize)();
    CGxMutex mMutex;
    uint64_t mLimit = 0;
    uint64_t mUsed = 0;
    uint64_t mLarge = 0;
    uint64_t mPeakOther = 0; ///< the most of the working set that was neither used, large nor cached
    uint64_t mCached = 0;
    bool mTrimAllowed = true;
    CBlockList mInUse;
    std::map<uint64_t, CBlockList> mCache; ///< by size class; no list is empty, and each has its oldest block first
    CGxCompactArray<CLargeAllocator> mLargeAllocators;
    CGxList<CProbe> mProbes;
};

} // namespace Tinctora

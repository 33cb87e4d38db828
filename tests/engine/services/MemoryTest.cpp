/*
 * Tests the aligned allocation functions and the caching heap by taking the place of the raw
 * allocator beneath them. Two hooks record each raw block in a map, so a test can compare the
 * exact number of bytes held, and a budget makes requests fail on demand; workingSet is what the
 * heap is told about the whole process. The hooks are static functions, so this state is static
 * too and passes from one fixture test to the next, which is why each must end with the map empty.
 * The thread test does without the fixture.
 */
#include "services/GxAlignedAlloc.h"
#include "services/GxHeap.h"

#include <gtest/gtest.h>
#include <sanitizer/asan_interface.h>

#include <cstring>
#include <map>
#include <thread>

namespace MemoryTest {
using Tinctora::CGxHeap;

namespace {

constexpr uint64_t kOverhead = 72, kPlenty = uint64_t(1) << 40;

/// Counts what goes through the allocation hooks, and lets it fail beyond a budget.
class Memory : public testing::Test {
protected:
    Memory() {
        budget = kPlenty;
        workingSet = 0;
        GxSetAllocationHooks(Allocate, Free);
    }
    ~Memory() override {
        // The heap goes first, because its cache may still hold blocks, and the hooks last, so
        // that those blocks are returned through Free.
        heap.reset();
        EXPECT_EQ(GetLiveBytes(), 0u);
        GxSetAllocationHooks(nullptr, nullptr);
    }

    static uint64_t GetLiveBytes() {
        uint64_t sum = 0;
        for (const auto& [memory, size] : live) sum += size;
        return sum;
    }
    static void* Allocate(size_t size) {
        // Testing size alone first keeps the sum from wrapping for sizes near UINT64_MAX.
        if (size > budget || GetLiveBytes() + size > budget) return nullptr;
        return live.emplace(std::malloc(size), size).first->first;
    }
    static void Free(void* memory) {
        EXPECT_EQ(live.erase(memory), 1u);
        std::free(memory);
    }

    /// A block whose raw allocation has `rawSize` bytes.
    void* Take(uint64_t rawSize) { return heap->pvReallocate(nullptr, rawSize - kOverhead, false); }
    void Release(void* block) { EXPECT_EQ(heap->pvReallocate(block, 0, false), nullptr); }

    static inline std::map<void*, size_t> live;
    static inline uint64_t budget, workingSet;
    std::unique_ptr<CGxHeap> heap = std::make_unique<CGxHeap>([] { return workingSet; });
};

TEST_F(Memory, AnAlignedBlockFitsWhereverItsAllocationStarts) {
    constexpr size_t kSize = 100;
    alignas(64) static char arena[512];
    static char *raw, *freed;
    GxSetAllocationHooks([](size_t size) -> void* { return size == kSize + kOverhead ? raw : nullptr; },
                         [](void* memory) { freed = static_cast<char*>(memory); });
    for (int start = 0; start < 64; ++start) {
        raw = arena + start;
        void* block = GxAlignedAlloc(kSize);
        // At least 8 bytes stay free in front of the block: a start of 56 leaves exactly 8, while
        // 57 would leave 7 and moves on to 128. That gap of 71 is the widest, so 72 extra bytes
        // are enough for any start.
        ASSERT_EQ(block, arena + (start <= 56 ? 64 : 128));
        std::memset(block, 0xFF, kSize);
        GxAlignedFree(block);
        EXPECT_EQ(freed, raw);
    }
}

TEST_F(Memory, AlignedBlocksAreReleasedAlsoWhenTheNextCannotBeHad) {
    EXPECT_NE(CGxAlignedPtr<void>(GxAlignedAlloc(0)), nullptr);
    void* block = nullptr;
    for (const uint64_t size : {1000, 5'000'000}) {
        block = GxAlignedRealloc(block, size);
        EXPECT_EQ(GetLiveBytes(), size + kOverhead);
    }
    EXPECT_EQ(GxAlignedRealloc(block, 0), nullptr);
    // UINT64_MAX - 71 is the smallest size that wraps when 72 is added, to 0. Each failure must
    // also free the old block, or the destructor finds it live.
    for (const uint64_t tooMuch : {kPlenty, UINT64_MAX - 71, UINT64_MAX})
        EXPECT_EQ(GxAlignedRealloc(GxAlignedAlloc(1), tooMuch), nullptr);

    GxSetAllocationHooks(Allocate, nullptr);
    const CGxAlignedPtr<void> plain(GxAlignedAlloc(1));
    EXPECT_TRUE(live.empty()) << "half a pair of hooks counts as none";
}

#ifdef __SANITIZE_ADDRESS__
TEST_F(Memory, TheSanitizerSeesTheFirstByteBehindABlock) {
    heap->SetLimit(kPlenty);
    for (const size_t size : {100, 64, 1}) {
        const CGxAlignedPtr<char> aligned(static_cast<char*>(GxAlignedAlloc(size)));
        auto* fromHeap = static_cast<char*>(Take(size + kOverhead));
        // The call returns the first poisoned address, so this checks both that the whole block is
        // usable and that the next byte is not.
        for (char* block : {aligned.get(), fromHeap})
            EXPECT_EQ(__asan_region_is_poisoned(block, size + 1), block + size);
        Release(fromHeap);
        EXPECT_TRUE(__asan_address_is_poisoned(fromHeap));
    }
}
#endif

TEST_F(Memory, TheHeapReusesTheOldestBlockThatFitsInTheSameSizeClass) {
    Release(Take(10'000));
    EXPECT_EQ(GetLiveBytes(), 0u) << "nothing is kept without a limit";

    heap->SetLimit(kPlenty);
    void* const blocks[] = {Take(9'000), Take(16'383), Take(12'000), Take(16'384)};
    for (void* block : blocks) {
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
        Release(block);
    }
    // Raw sizes from 8'192 to 16'383 share a class. 9'000 is too small for 10'072, so the first
    // two requests get the 16'383 and the 12'000 in order of release; the third and the 8'191 need
    // new memory, and 8'192 gets the 9'000. The 16'384 belongs to the next class and stays unused,
    // which makes six live blocks.
    void* const again[] = {Take(10'072), Take(10'072), Take(10'072), Take(8'191), Take(8'192)};
    EXPECT_EQ(again[0], blocks[1]);
    EXPECT_EQ(again[1], blocks[2]);
    EXPECT_EQ(again[4], blocks[0]);
    EXPECT_EQ(live.size(), 6u);
    for (void* block : again) Release(block);
}

TEST_F(Memory, TheCacheGivesUpItsSmallestAndOldestBlocksToStayUnderTheLimit) {
    heap->SetLimit(kPlenty);
    void* const blocks[] = {Take(50'000), Take(10'000), Take(9'000), Take(20'000)};
    for (void* block : blocks) Release(block);
    heap->SetLimit(89'000);
    EXPECT_EQ(GetLiveBytes(), 89'000u);
    // For one missing byte the 10'000 goes, not the 9'000: both are in the smallest class held,
    // and the 10'000 was released earlier.
    heap->SetLimit(88'999);
    EXPECT_EQ(GetLiveBytes(), 79'000u);

    // The rest of the process counts against the limit with the most that it ever took.
    workingSet = 79'000 + 15'000;
    heap->SetLimit(88'000);
    EXPECT_EQ(GetLiveBytes(), 70'000u);
    workingSet = 0;
    // The 15'000 from outside still count, so 70'000 + 4'000 + 15'000 is 1'000 over the limit and
    // the 20'000 block goes. By the present workingSet of 0 nothing would have to.
    void* block = Take(4'000);
    EXPECT_EQ(GetLiveBytes(), 54'000u);
    Release(block);
}

TEST_F(Memory, ResizingKeepsTheContentsAlsoWhenItFails) {
    const std::string text(300, 'x');
    void* block = std::memcpy(Take(text.size() + kOverhead), text.data(), text.size());
    for (const uint64_t size : {20'000, 200}) {
        block = heap->pvReallocate(block, size, true);
        EXPECT_EQ(GetLiveBytes(), size + kOverhead);
        // With true, a failed resize returns null but leaves the old block valid, so the result
        // must not overwrite block. With false, as after the loop, the old block is released.
        for (const uint64_t tooMuch : {kPlenty, UINT64_MAX})
            EXPECT_EQ(heap->pvReallocate(block, tooMuch, true), nullptr);
        EXPECT_EQ(std::memcmp(block, text.data(), std::min(size, text.size())), 0);
    }
    EXPECT_EQ(heap->pvReallocate(block, kPlenty, false), nullptr);
    EXPECT_EQ(GetLiveBytes(), 0u);
}

TEST_F(Memory, ABlockOutlivesItsHeap) {
    void* block = Take(1000);
    heap = std::make_unique<CGxHeap>();
    heap->SetLimit(kPlenty);
    std::memset(block, 1, 1000 - kOverhead);
    Release(block);
    EXPECT_EQ(GetLiveBytes(), 0u);
}

/// Holds one heap block, and perhaps memory from elsewhere; gives all back when asked.
struct Cache : CGxHeap::CLargeAllocator {
    Cache(CGxHeap& heap, int32_t priority, uint64_t rawSize, int64_t elsewhere = 0)
        : CLargeAllocator(priority),
          heap(heap),
          elsewhere(elsewhere),
          block(heap.pvReallocate(nullptr, rawSize - kOverhead, false)) {
        heap.ChangeLargeSize(elsewhere);
        heap.AddLargeAllocator(this);
    }
    ~Cache() override {
        // Unregistering comes first, so that the heap cannot call an object that is being
        // destroyed.
        heap.RemoveLargeAllocator(this);
        ReleaseMemory(0);
    }
    uint64_t nGetSize() override { return elsewhere; }
    void ReleaseMemory(uint64_t bytes) override {
        requests.push_back(bytes);
        block = heap.pvReallocate(block, 0, false);
        heap.ChangeLargeSize(-std::exchange(elsewhere, 0));
    }

    CGxHeap& heap;
    int64_t elsewhere;
    void* block;
    std::vector<uint64_t> requests;
};

TEST_F(Memory, LargeAllocatorsAreAskedByPriorityUntilThereIsRoom) {
    heap->SetLimit(100'000);
    Cache low(*heap, -1, 20'000), high(*heap, 9, 10'000, 15'000), removed(*heap, 20, 5'000), middle(*heap, 0, 40'000);
    heap->RemoveLargeAllocator(&removed);
    // 75'000 in blocks and 15'000 elsewhere leave 60'000 more 50'000 over the limit. high is asked
    // for all of that and gives 25'000; middle is asked for the other 25'000 and gives 40'000, so
    // low is spared.
    void* block = Take(60'000);
    EXPECT_EQ(high.requests, std::vector<uint64_t>{50'000});
    EXPECT_EQ(middle.requests, std::vector<uint64_t>{25'000});
    EXPECT_TRUE(low.requests.empty() && removed.requests.empty());
    EXPECT_EQ(GetLiveBytes(), 85'000u);
    Release(block);
}

TEST_F(Memory, AFailedAllocationIsTriedAgainWhileLargeAllocatorsGiveMemoryBack) {
    heap->SetLimit(kPlenty);
    budget = 100'000;
    Cache first(*heap, 2, 30'000), second(*heap, 1, 60'000);
    void* block = Take(20'000);
    EXPECT_NE(block, nullptr);
    EXPECT_TRUE(!first.block && second.block);
    EXPECT_EQ(Take(90'000), nullptr);
    EXPECT_EQ(second.block, nullptr);
    Release(block);
}

TEST_F(Memory, AProbeKeepsThePeakWithoutTheLargeAllocators) {
    heap->SetLimit(kPlenty);
    Cache cache(*heap, 0, 100, 30'000);
    CGxHeap::CProbe probe;
    heap->AddProbe(&probe);
    for (const uint64_t bytes : {50'000, 80'000, 60'000}) workingSet = bytes, Release(Take(100));
    heap->RemoveProbe(&probe);
    workingSet = 500'000;
    Release(Take(100));
    // The highest reading was 80'000, less the 30'000 that cache reports; the 500'000 came after
    // the probe was removed.
    EXPECT_EQ(probe.nPeak, 50'000u);
}

TEST(HeapThreads, NoBlockIsHandedOutTwice) {
    CGxHeap heap;
    heap.SetLimit(kPlenty);
    // Declared after the heap, so the threads are joined before it is destroyed.
    std::vector<std::jthread> threads;
    for (char mark = 'a'; mark < 'e'; ++mark)
        threads.emplace_back([&heap, mark] {
            for (size_t size = 100; size < 30'000; size += 300) {
                void* block = std::memset(heap.pvReallocate(nullptr, size, false), mark, size);
                block = heap.pvReallocate(block, 2 * size, true);
                EXPECT_EQ(std::string_view(static_cast<char*>(block), size).find_first_not_of(mark), std::string::npos);
                heap.pvReallocate(block, 0, false);
            }
        });
}

} // namespace
} // namespace MemoryTest

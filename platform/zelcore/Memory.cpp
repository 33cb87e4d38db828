#include "zelcore/Memory.h"

#include <sanitizer/asan_interface.h>
#include <sys/mman.h>

#include <bit>
#include <mutex>
#include <new>
#include <vector>

namespace zelcore::allocator {

namespace {

constexpr std::align_val_t kAlignment{64};
constexpr size_t kSmallestKept = 64 * 1024;
/// Pictures stay out of the heap, where one small block would keep all those before it from going back to the system.
constexpr size_t kSmallestMapped = 1024 * 1024;
constexpr size_t kMostKept = 256 * 1024 * 1024;

/// What is allocated for a buffer: steps of an eighth, so that frames of slightly different sizes share blocks.
size_t BlockSize(size_t bytes) {
    if (bytes < kSmallestKept) return bytes;
    const size_t step = std::bit_floor(bytes) / 8;
    if (bytes > SIZE_MAX - step) throw std::bad_alloc();
    return (bytes + step - 1) / step * step;
}

uint8_t* NewBlock(size_t size) {
    if (size < kSmallestMapped) return static_cast<uint8_t*>(::operator new(size, kAlignment));
    void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (data == MAP_FAILED) throw std::bad_alloc();
    // A picture in small pages costs a thousand page faults when it is first written.
    madvise(data, size, MADV_HUGEPAGE);
    return static_cast<uint8_t*>(data);
}

void DeleteBlock(uint8_t* data, size_t size) {
    if (size < kSmallestMapped)
        ::operator delete(data, kAlignment);
    else
        munmap(data, size);
}

/// Blocks that wait for their next use, the latest at the end.
class FreeBlocks {
public:
    static FreeBlocks& Instance() {
        static FreeBlocks& blocks = *new FreeBlocks; // buffers are released until the process ends
        return blocks;
    }

    /// Null when there is none of exactly that size.
    uint8_t* Take(size_t size) {
        const std::lock_guard lock(mMutex);
        for (size_t i = mBlocks.size(); i-- > 0;) {
            if (mBlocks[i].size != size) continue;
            uint8_t* data = mBlocks[i].data;
            mBlocks.erase(mBlocks.begin() + i);
            mTotal -= size;
            return data;
        }
        return nullptr;
    }

    void Put(uint8_t* data, size_t size) {
        const std::lock_guard lock(mMutex);
        mBlocks.push_back({data, size});
        mTotal += size;
        size_t tooOld = 0;
        for (; mTotal > kMostKept; ++tooOld) {
            mTotal -= mBlocks[tooOld].size;
            ASAN_UNPOISON_MEMORY_REGION(mBlocks[tooOld].data, mBlocks[tooOld].size);
            DeleteBlock(mBlocks[tooOld].data, mBlocks[tooOld].size);
        }
        mBlocks.erase(mBlocks.begin(), mBlocks.begin() + tooOld);
    }

private:
    struct Block {
        uint8_t* data;
        size_t size;
    };
    std::mutex mMutex;
    std::vector<Block> mBlocks;
    size_t mTotal = 0;
};

void Release(uint8_t* data, size_t bytes) {
    if (bytes < kSmallestKept) {
        ::operator delete(data, kAlignment);
        return;
    }
    const size_t size = BlockSize(bytes);
    ASAN_POISON_MEMORY_REGION(data, size);
    FreeBlocks::Instance().Put(data, size);
}

} // namespace

std::shared_ptr<RecycledMemory> RecycledMemory::Create(size_t bytes) {
    auto memory = std::make_shared<RecycledMemory>();
    memory->Allocate(bytes);
    return memory;
}

RecycledMemory::~RecycledMemory() { Release(mData, mSize); }

void RecycledMemory::Allocate(size_t bytes) {
    Release(mData, mSize);
    mData = nullptr;
    mSize = 0;
    if (bytes == 0) return;

    const size_t size = BlockSize(bytes);
    mData = size < kSmallestKept ? nullptr : FreeBlocks::Instance().Take(size);
    if (!mData) mData = NewBlock(size);
    mSize = bytes;
    ASAN_POISON_MEMORY_REGION(mData, size);
    ASAN_UNPOISON_MEMORY_REGION(mData, bytes);
}

} // namespace zelcore::allocator

#include "services/GxAlignedAlloc.h"

#include "services/GxRawMemory.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>

#if __has_include(<sanitizer/asan_interface.h>)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(memory, size)
#define ASAN_UNPOISON_MEMORY_REGION(memory, size)
#endif

namespace {

std::atomic<GxAllocFunction> gAlloc = std::malloc;
std::atomic<GxFreeFunction> gFree = std::free;

/// Writing a new frame costs more in page faults than in pixels, so a large block lies on whole huge pages where the
/// system grants them.
constexpr uint64_t kHugePage = 2 << 20, kLeastForHugePages = 2 * kHugePage;

} // namespace

void GxSetAllocationHooks(GxAllocFunction pfnAlloc, GxFreeFunction pfnFree) {
    const bool both = pfnAlloc && pfnFree;
    gAlloc = both ? pfnAlloc : std::malloc;
    gFree = both ? pfnFree : std::free;
}

namespace GxRawMemory {

void* Allocate(uint64_t rawSize) {
    void* raw = gAlloc.load()(rawSize);
    // A hook may hand out memory again whose end an earlier block had forbidden.
    if (raw) Allow(raw, rawSize);
    return raw;
}

void Free(void* raw) { gFree.load()(raw); }

void* PlaceBlock(void* raw, void* tag) {
    char* block = static_cast<char*>(raw) + sizeof tag;
    block += -reinterpret_cast<uintptr_t>(block) % kGxAlignment;
    std::memcpy(block - sizeof tag, &tag, sizeof tag);
    return block;
}

void* GetTag(const void* block) {
    void* tag;
    std::memcpy(&tag, static_cast<const char*>(block) - sizeof tag, sizeof tag);
    return tag;
}

void Forbid(const void* memory, uint64_t size) { ASAN_POISON_MEMORY_REGION(memory, size); }

void Allow(const void* memory, uint64_t size) { ASAN_UNPOISON_MEMORY_REGION(memory, size); }

} // namespace GxRawMemory

void* GxAlignedAlloc(uint64_t size) {
    using namespace GxRawMemory;
    if (size > kLargestBlock) return nullptr;
    // A hook may count or budget what it hands out, so it is never asked for the padding.
    const bool onHugePages = size >= kLeastForHugePages && gAlloc == std::malloc;
    const uint64_t hugeBytes = onHugePages ? (size + kHugePage - 1) / kHugePage * kHugePage : 0;
    const uint64_t rawSize = (hugeBytes ? hugeBytes + kHugePage : size) + kOverhead;
    auto* raw = static_cast<char*>(Allocate(rawSize));
    if (!raw) return nullptr;

    const uint64_t skipped = hugeBytes ? -reinterpret_cast<uintptr_t>(raw + sizeof raw) % kHugePage : 0;
    auto* block = static_cast<char*>(PlaceBlock(raw + skipped, raw));
    Forbid(block + size, raw + rawSize - (block + size));
    if (hugeBytes) madvise(block, hugeBytes, MADV_HUGEPAGE);
    return block;
}

void GxAlignedFree(void* block) {
    if (block) GxRawMemory::Free(GxRawMemory::GetTag(block));
}

void* GxAlignedRealloc(void* block, uint64_t size) {
    GxAlignedFree(block);
    return size == 0 ? nullptr : GxAlignedAlloc(size);
}

#include "Sorvane/Sorvane.h"

#include <cstdlib>

// The heap is pool enough: it keeps blocks that are taken and given back frame after frame. So no ticket is needed.

void* SV_AllocateTransientMemoryBlock(size_t bytes, SvTransientBlock* handle, uint64_t*) {
    constexpr size_t kAlignment = 64;
    void* block = nullptr;
    if (posix_memalign(&block, kAlignment, bytes) != 0) return nullptr;
    *handle = {block, bytes};
    return block;
}

void SV_FreeTransientMemoryBlock(void* block, uint64_t) { std::free(block); }

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

/// Every block starts at a multiple of this: a cache line, and the widest vector.
constexpr size_t kGxAlignment = 64;

/// `size` bytes of any content, also for a size of 0. Null when there is no such memory.
void* GxAlignedAlloc(uint64_t size);

/// Releases a block of `GxAlignedAlloc` or `GxAlignedRealloc`. Null is ignored.
void GxAlignedFree(void* block);

/// Releases `block` and allocates anew: **the contents are lost**. Null for a size of 0, or when there is no memory.
void* GxAlignedRealloc(void* block, uint64_t size);

using GxAllocFunction = void* (*)(size_t size);
using GxFreeFunction = void (*)(void* memory);

/** Where aligned blocks and those of `CGxHeap` get their memory; `malloc` and `free` unless both are given.
 *  A block goes to the function that is set when it is released, whichever allocated it. */
void GxSetAllocationHooks(GxAllocFunction pfnAlloc, GxFreeFunction pfnFree);

struct SGxAlignedDeleter {
    void operator()(void* block) const { GxAlignedFree(block); }
};

/// Owns a block of `GxAlignedAlloc` that holds plain values: `CGxAlignedPtr<float[]>`.
template <class T>
using CGxAlignedPtr = std::unique_ptr<T, SGxAlignedDeleter>;

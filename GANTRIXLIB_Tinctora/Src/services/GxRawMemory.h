#pragma once

#include <cstdint>

/** The shape that aligned blocks and heap blocks share: inside a raw allocation lies the aligned block, and right
 *  below that a pointer, its tag, by which the releasing side finds the allocation again. */
namespace GxRawMemory {

/// What a raw allocation needs beyond the block: the tag, and the way to the next aligned address.
constexpr uint64_t kOverhead = 72;
constexpr uint64_t kLargestBlock = INT64_MAX - kOverhead;

/// Through the allocation hooks. `rawSize` includes the overhead.
void* Allocate(uint64_t rawSize);
void Free(void* raw);

/// The aligned block inside `raw`, with `tag` stored below it.
void* PlaceBlock(void* raw, void* tag);
void* GetTag(const void* block);

/// For the address sanitizer: an access to the `size` bytes at `memory` is a fault, or is none again.
void Forbid(const void* memory, uint64_t size);
void Allow(const void* memory, uint64_t size);

} // namespace GxRawMemory

/*
 * Takes memory from the component layer and gives it back, and computes block sizes with a check
 * for overflow.
 */
#include "component_layer/KUBClientBase.h"

#include "tables/KUBMemoryInterface.h"

namespace KUB_T_MT {

void* Allocate(size_t bytes) {
    void* const block = CallAsFilled(KUBMemoryInterface::Alloc, bytes);
    if (!block) ThrowOutOfMemory();
    return block;
}

void Free(void* block) noexcept {
    if (block) CallIfFilled(KUBMemoryInterface::Free, block);
}

size_t CheckedSize(size_t head, size_t count, size_t each) {
    size_t size;
    // The product is checked before the sum: 16 + 3 * 8 gives 24, then 40.
    if (__builtin_mul_overflow(count, each, &size) || __builtin_add_overflow(size, head, &size))
        throw KSTException("Math overflow exception");
    return size;
}

} // namespace KUB_T_MT

#pragma once

#include <cstddef>
#include <memory>

namespace KUB_T_MT {

/// Memory of the component layer. Throws std::bad_alloc.
void* Allocate(size_t bytes);
void Free(void* block) noexcept;

struct FreeBlock {
    void operator()(void* block) const noexcept { Free(block); }
};
using MemoryBlock = std::unique_ptr<void, FreeBlock>;

/// `head + count * each`. Throws KSTException when that overflows.
size_t CheckedSize(size_t head, size_t count, size_t each);

/// A plain `new` and `delete` of a derived class use the component layer's memory.
struct CKUBClientBase {
    static void* operator new(size_t bytes) { return Allocate(bytes); }
    static void operator delete(void* block) noexcept { Free(block); }
};

/// An object that the component layer comes to own, and deletes through a callback.
class CKUBVirtualClientBase : public CKUBClientBase {
public:
    virtual ~CKUBVirtualClientBase() = default;
};

} // namespace KUB_T_MT

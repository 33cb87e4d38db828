#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace zelcore::allocator {

/** A buffer for media data: 64-byte aligned, its content undefined at first.
 *
 *  Large blocks are kept for the next buffer instead of going back to the system, which would have to map and clear
 *  their pages again for every frame. A buffer belongs to one thread at a time; different buffers are independent. */
class RecycledMemory {
public:
    /// 0 gives a buffer without memory. Throws std::bad_alloc.
    static std::shared_ptr<RecycledMemory> Create(size_t bytes);

    RecycledMemory() = default;
    ~RecycledMemory();
    RecycledMemory(const RecycledMemory&) = delete;
    RecycledMemory& operator=(const RecycledMemory&) = delete;

    /// Replaces the memory; the old content is lost. Throws std::bad_alloc and is then empty.
    void Allocate(size_t bytes);
    uint8_t* GetData() const { return mData; }
    size_t GetSize() const { return mSize; }

private:
    uint8_t* mData = nullptr;
    size_t mSize = 0;
};

} // namespace zelcore::allocator

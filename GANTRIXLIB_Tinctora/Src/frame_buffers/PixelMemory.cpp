/*
 * Allocates pixel memory, checks that a picture lies inside it and builds the tables of row
 * pointers.
 */
#include "frame_buffers/PixelMemory.h"

#include <new>

using Tinctora::CGxRef;
using Tinctora::CGxSharedBuffer;

CGxRef<CGxSharedBuffer> GxAllocatePixelMemory(uint64_t bytes) {
    auto memory = CGxRef<CGxSharedBuffer>::Adopt(new (std::nothrow) CGxSharedBuffer(bytes));
    return memory && memory->pGetData() ? memory : nullptr;
}

bool bGxPictureFits(const CGxSharedBuffer& memory, uint64_t dataOffset, uint64_t rowBytes, uint32_t stride,
                    uint32_t height) {
    // Height 3, stride 100 and 80 bytes per row need 2 * 100 + 80 = 280 bytes. The 64-bit factor
    // keeps the product from wrapping.
    const uint64_t bytes = height > 0 ? uint64_t{height - 1} * stride + rowBytes : 0;
    // The subtraction cannot wrap once the first test has passed.
    return dataOffset <= memory.nGetRoom() && bytes <= memory.nGetRoom() - dataOffset;
}

bool bGxResizeRowTable(std::vector<uint8_t*>& rows, uint32_t height) {
    try {
        rows.resize(height);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

void GxFillRowTable(std::vector<uint8_t*>& rows, uint8_t* data, uint32_t stride, bool topRowFirst) {
    for (size_t i = 0; i < rows.size(); ++i)
        rows[topRowFirst ? i : rows.size() - 1 - i] = data ? data + i * stride : nullptr;
}

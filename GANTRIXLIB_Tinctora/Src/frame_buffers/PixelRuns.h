#pragma once

#include "pixel_kernels/MemoryKernels.h"

#include <cstring>

/// Copies 8-bit pixels of three or four bytes; `alpha` is for those that gain a fourth. Pixels that lose it may move
/// down within their own memory.
inline void GxCopyPixelRun(uint8_t* to, uint32_t toBytes, const uint8_t* from, uint32_t fromBytes, size_t count,
                           uint8_t alpha) {
    if (toBytes == fromBytes) return GxCopyPixelBytes(to, from, count * toBytes);
    for (size_t i = 0; i < count; ++i, to += toBytes, from += fromBytes) {
        const uint8_t first = from[0], second = from[1], third = from[2];
        to[0] = first;
        to[1] = second;
        to[2] = third;
        if (toBytes == 4) to[3] = alpha;
    }
}

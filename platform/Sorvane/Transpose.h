#pragma once

#include <cstddef>
#include <cstring>

/// The element in column x of the source's row y goes to column y of row x. Strides count bytes; the two don't overlap.
inline void SV_Transpose(const void* source, size_t sourceStride, void* destination, size_t destinationStride,
                         size_t columns, size_t rows, size_t elementBytes) {
    for (size_t y = 0; y < rows; ++y)
        for (size_t x = 0; x < columns; ++x)
            std::memcpy(static_cast<char*>(destination) + x * destinationStride + y * elementBytes,
                        static_cast<const char*>(source) + y * sourceStride + x * elementBytes, elementBytes);
}

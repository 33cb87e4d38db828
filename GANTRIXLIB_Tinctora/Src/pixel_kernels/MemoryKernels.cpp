/*
 * Copies bytes through the chosen memcpy_prefetch kernel, and fills 24-bit pixels by a kernel that
 * repeats a prepared pattern, with single pixels for the remainder.
 */
#include "pixel_kernels/MemoryKernels.h"

#include <cstring>

void GxCopyPixelBytes(void* pDst, const void* pSrc, uint64_t nBytes) {
    memcpy_prefetch.pfnChoose()(pDst, pSrc, nBytes);
}

void GxFillPixels24(void* pDst, uint32_t nValue, size_t nPixels) {
    constexpr size_t kPixelBytes = 3, kPixelsPerIteration = 2 * kGxFill24PatternBytes / kPixelBytes;
    const auto fillSingly = [nValue](uint8_t* pPixels, size_t nFirst, size_t nEnd) {
        // Copies the first three bytes of nValue as they lie in memory, which on a little-endian
        // machine are its low ones.
        for (size_t i = nFirst; i < nEnd; ++i) std::memcpy(pPixels + i * kPixelBytes, &nValue, kPixelBytes);
    };

    const size_t nIterations = nPixels / kPixelsPerIteration;
    if (nIterations > 0) {
        uint8_t pattern[kGxFill24PatternBytes];
        fillSingly(pattern, 0, kGxFill24PatternBytes / kPixelBytes);
        fill24_sse(pDst, pattern, nIterations);
    }
    fillSingly(static_cast<uint8_t*>(pDst), nIterations * kPixelsPerIteration, nPixels);
}

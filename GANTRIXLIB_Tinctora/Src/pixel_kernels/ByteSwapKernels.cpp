/*
 * Reverses the bytes of each 16-bit or 32-bit unit. A kernel takes the whole words of four bytes,
 * and a loop the rest.
 */
#include "pixel_kernels/ByteSwapKernels.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t kWordBytes = 4;

template <size_t kUnitBytes, class Entry>
void SwapUnits(void* pDst, const void* pSrc, size_t nCount, Entry swapWords, const uint8_t* pPattern) {
    const size_t nBytes = nCount * kUnitBytes;
    const uintptr_t nTo = reinterpret_cast<uintptr_t>(pDst), nFrom = reinterpret_cast<uintptr_t>(pSrc);
    const bool bOverlaps = nTo != nFrom && std::max(nTo, nFrom) - std::min(nTo, nFrom) < nBytes;
    // Partly overlapping buffers get no words, so the loop does them unit by unit; equal addresses
    // do not count as overlap. Three units of 2 bytes make one word, and the loop starts at byte
    // 4.
    const size_t nWords = bOverlaps ? 0 : nBytes / kWordBytes;
    swapWords(pDst, pSrc, nWords, pPattern);

    for (size_t at = nWords * kWordBytes; at < nBytes; at += kUnitBytes) {
        uint8_t unit[kUnitBytes];
        std::memcpy(unit, static_cast<const uint8_t*>(pSrc) + at, kUnitBytes);
        std::reverse_copy(unit, unit + kUnitBytes, static_cast<uint8_t*>(pDst) + at);
    }
}

} // namespace

void GxByteSwap16(void* pDst, const void* pSrc, size_t nCount) {
    SwapUnits<2>(pDst, pSrc, nCount, GxSwapBytes16Unaligned, kGxSwap16Pattern);
}

void GxByteSwap32(void* pDst, const void* pSrc, size_t nCount) {
    SwapUnits<4>(pDst, pSrc, nCount, GxSwapBytes32Unaligned, kGxSwap32Pattern);
}

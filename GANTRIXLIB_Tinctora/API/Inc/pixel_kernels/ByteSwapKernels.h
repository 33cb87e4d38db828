#pragma once

#include "pixel_kernels/KernelVariants.h"

/// Reverse the bytes of each of `nCount` units of 16 or 32 bits, at any address. A target that overlaps its source
/// without being it is written unit by unit, from the front.
void GxByteSwap16(void* pDst, const void* pSrc, size_t nCount);
void GxByteSwap32(void* pDst, const void* pSrc, size_t nCount);
inline void GxByteSwap16InPlace(void* pData, size_t nCount) { GxByteSwap16(pData, pData, nCount); }
inline void GxByteSwap32InPlace(void* pData, size_t nCount) { GxByteSwap32(pData, pData, nCount); }

/// Swaps any number of 32-bit words at any address; `pDst` may be `pSrc`. The variants that can shuffle follow
/// `pPattern`, which must be the one below that belongs to the family.
using GxSwapBytesKernel = void (*)(void* pDst, const void* pSrc, size_t nWords, const uint8_t* pPattern);
alignas(16) inline constexpr uint8_t kGxSwap16Pattern[16] = {1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14};
alignas(16) inline constexpr uint8_t kGxSwap32Pattern[16] = {3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12};

GX_KERNEL_FAMILY(GxSwapBytes16Kernel, GxSwapBytesKernel, AVX2, SSSE3, SSE2);
GX_KERNEL_FAMILY(GxSwapBytes32Kernel, GxSwapBytesKernel, AVX2, SSSE3, SSE2);

// The aligned entries lead to the same code as the unaligned ones, but choose on their own first call.
struct GxAlignedEntry;
inline constexpr GxDispatchEntry<GxSwapBytes16Kernel, GxFeatureBlock::Second> GxSwapBytes16Unaligned;
inline constexpr GxDispatchEntry<GxSwapBytes16Kernel, GxFeatureBlock::Second, GxAlignedEntry> GxSwapBytes16Aligned;
inline constexpr GxDispatchEntry<GxSwapBytes32Kernel, GxFeatureBlock::Second> GxSwapBytes32Unaligned;
inline constexpr GxDispatchEntry<GxSwapBytes32Kernel, GxFeatureBlock::Second, GxAlignedEntry> GxSwapBytes32Aligned;

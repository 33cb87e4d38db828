#pragma once

// Rows for the converters. All take any count at any address, and runs that do not overlap. Words are little-endian and
// hold three 10-bit codes, at bits 22, 12 and 2.

#include "pixel_kernels/KernelVariants.h"

using GxWordsToCodesKernelType = void (*)(uint16_t* pCodes, const void* pWords, size_t nWords, bool bWithAlpha);
/// Three codes from each word; with alpha a fourth from its lowest two bits: 0, 512, 512 or 1023.
GX_KERNEL_FAMILY(GxWordsToCodesKernel, GxWordsToCodesKernelType, AVX2, SSE2);
inline constexpr GxDispatchEntry<GxWordsToCodesKernel> GxWordsToCodes;

using GxCodesToWordsKernelType = void (*)(void* pWords, const uint16_t* pCodes, size_t nCodes);
/// What remains of the last word is 0.
GX_KERNEL_FAMILY(GxCodesToWordsKernel, GxCodesToWordsKernelType, AVX2, SSE2);
inline constexpr GxDispatchEntry<GxCodesToWordsKernel> GxCodesToWords;

using GxWordsToPixelsKernelType = void (*)(void* pDst, const void* pWords, size_t nWords, bool bExchange);
/// Opaque pixels of four bytes, from the highest 8 bits of each code.
GX_KERNEL_FAMILY(GxWordsToPixelsKernel, GxWordsToPixelsKernelType, AVX2, SSE2);
inline constexpr GxDispatchEntry<GxWordsToPixelsKernel> GxWordsToPixels;

using GxRoundFloatsKernelType = void (*)(void* pDst, const void* pFloats, size_t nFloats);
/// From 0 to 1 to the nearest 8-bit code, or the nearest 10-bit code in 16 bits. Ties go to even, not-a-number to 0.
GX_KERNEL_FAMILY(GxRoundTo8BitsKernel, GxRoundFloatsKernelType, AVX2, SSE2);
GX_KERNEL_FAMILY(GxRoundTo10BitsKernel, GxRoundFloatsKernelType, AVX2, SSE2);
inline constexpr GxDispatchEntry<GxRoundTo8BitsKernel> GxRoundTo8Bits;
inline constexpr GxDispatchEntry<GxRoundTo10BitsKernel> GxRoundTo10Bits;

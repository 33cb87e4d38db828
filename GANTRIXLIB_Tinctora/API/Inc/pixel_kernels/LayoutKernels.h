#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps between streams of samples and pixels of four components. The two numbers behind each are the units of a
// group, before and after.

/// Three components gain the fourth of slot 0, whose others are zero. The first family takes the bytes of a component,
/// 1 or 2, from the 32-bit number in slot 1. 3 : 4.
GX_KERNEL_FAMILY(ExpandRGBToRGBA, GxStepKernel, XOP, (AVX2, AVX2, SSSE3), (AVX, AVX, SSSE3), SSSE3);
GX_KERNEL_FAMILY(ExpandRGB8ToRGBA, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(ExpandRGB16ToRGBA, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(ExpandRGBF32ToRGBA, GxStepKernel, (AVX, AVX, SSE41), SSE41, SSSE3, SSE2);

/// Y, Cb, Y, Cr become two pixels, the second without chroma. The slots are as above. 1 : 2.
GX_KERNEL_FAMILY(Expand422, GxStepKernel, SSSE3);
GX_KERNEL_FAMILY(Expand422U8, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(Expand422U16, GxStepKernel, SSE2);

/// Each byte is followed by a zero. 1 : 2.
GX_KERNEL_FAMILY(WidenU8ToU16, GxStepKernel, SSE2);
/// The same for pixels of 1, 2, 4, 8 or 16 bytes, as the 32-bit number in slot 0 says.
GX_KERNEL_FAMILY(SpreadToEvenPixels, GxStepKernel, SSE2);

/// Eight bytes of each unit. 2 : 1.
GX_KERNEL_FAMILY(KeepLowHalves, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(KeepHighHalves, GxStepKernel, SSE2);

/// Which of the eight 16-bit words of a unit each word of the result is; `kGxZeroWord` is none.
inline constexpr size_t kGxZeroWord = 8;
inline constexpr size_t kGxWordsOfTwoLinks[] = {3, 0, 1, 4, 7, 2, 5, 6};
inline constexpr size_t kGxWordsOf422WithAlpha[] = {1, 0, 4, 2, 5, kGxZeroWord, kGxZeroWord, 6};
/// By the first of these tables, and then OR slot 0. 1 : 1.
GX_KERNEL_FAMILY(ReorderWords, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(ReorderWordsSetFourth, GxStepKernel, (AVX512BW, AVX512BW, SSSE3), (AVX2, AVX2, SSSE3), SSSE3);
/// The same by the second.
GX_KERNEL_FAMILY(ReorderWordsCode29, GxStepKernel, SSE2);

/// Pixels lose their fourth component. 4 : 3.
GX_KERNEL_FAMILY(GxPackLayoutKernel8, GxStepKernel, (SSE41, SSE41, SSSE3), SSSE3, SSE2);
GX_KERNEL_FAMILY(GxPackLayoutKernel16, GxStepKernel, (SSE41, SSE41, SSSE3), SSSE3, SSE2);
GX_KERNEL_FAMILY(GxPackLayoutKernel32, GxStepKernel, SSE41, SSE2);
/// The low ten bits of three 16-bit samples go to the bits 22, 12 and 2 of a word: the first three of each pixel
/// (2 : 1), or any three in a row (3 : 2).
GX_KERNEL_FAMILY(GxPackLayoutKernelPixels10, GxStepKernel, AVX, SSE2);
GX_KERNEL_FAMILY(GxPackLayoutKernelSamples10, GxStepKernel, AVX, SSSE3, SSE2);

#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps from packed samples to a stream of 16-bit ones, in the order in which they lie. Words are little-endian. The
// two numbers behind each are the units of a group, before and after.

/// Minus slot 0, and at least 0. 1 : 1.
GX_KERNEL_FAMILY(SubtractOffsetU16, GxStepKernel, AVX512BW, AVX2, SSE2);

/// Samples without gaps, from the lowest bit of the first byte on (LE) or from its highest (BE). Their bits / 2 : 8,
/// and for 12 bits 3 : 4.
GX_KERNEL_FAMILY(Unpack10LE, GxStepKernel, AVX, SSE2);
GX_KERNEL_FAMILY(Unpack10BE, GxStepKernel, AVX, SSSE3, SSE2);
GX_KERNEL_FAMILY(Unpack12LE, GxStepKernel, SSSE3, SSE2);
GX_KERNEL_FAMILY(Unpack12BE, GxStepKernel, AVX2, AVX, SSSE3, SSE2);
GX_KERNEL_FAMILY(Unpack14BE, GxStepKernel, AVX, SSE41, SSSE3, SSE2);

/// Three samples in each 32-bit word: at the bits 22, 12, 2; at 2, 12, 22; at 0, 10, 20. 2 : 3.
GX_KERNEL_FAMILY(Unpack3x10High, GxStepKernel, AVX, SSE2);
GX_KERNEL_FAMILY(Unpack3x10Low2, GxStepKernel, AVX512F, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(Unpack3x10Low0, GxStepKernel, AVX, SSE2);
/// As the first of those, with 1023 behind each three. 1 : 2.
GX_KERNEL_FAMILY(UnpackRGB10A, GxStepKernel, AVX, SSE2);

/// Nine samples of 12 bits, spread over the twelve 10-bit places of four words. 8 : 9.
GX_KERNEL_FAMILY(Unpack12In10BitSlots, GxStepKernel, SSE2);
/// 12-bit codes of a curve of eight straight pieces become linear, from 0 to 65247. Larger ones count as 4095. 1 : 1.
GX_KERNEL_FAMILY(ExpandCompanded12, GxStepKernel, AVX2, AVX, SSSE3, SSE2);

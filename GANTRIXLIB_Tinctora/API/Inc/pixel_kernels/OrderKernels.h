#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps that move bytes inside each unit, which is their group.

/// Byte i becomes the byte that byte i of slot 0 names, or 0 where that has its top bit set. No variant without SSSE3.
GX_KERNEL_FAMILY(ShuffleBytes, GxStepKernel, (AVX512BW, AVX512BW, SSSE3), (XOP, XOP, SSSE3), (AVX2, AVX2, SSSE3),
                 SSSE3);

/// Reverse the bytes of each word.
GX_KERNEL_FAMILY(SwapBytes16, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(SwapBytes32, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(SwapBytes64, GxStepKernel, SSE2);

/// Component i of each pixel becomes the component that byte i of slot 0 names.
GX_KERNEL_FAMILY(SwizzleU8MaskShift, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(SwizzleU16ByOffset, GxStepKernel, SSE2);
/// The same; it goes on to a loop of its own for each permutation.
GX_KERNEL_FAMILY(SwizzleF32ByOrder, GxStepKernel, SSE2);

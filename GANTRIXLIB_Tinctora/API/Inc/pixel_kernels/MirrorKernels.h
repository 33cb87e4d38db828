#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps that move pixels within a row or between two, without changing them.

// Reverse the destination in place. The number is the bits of a pixel, and the group is two units.
GX_KERNEL_FAMILY(GxRepackKernel8, GxStepKernel, SSSE3, SSE2);
GX_KERNEL_FAMILY(GxRepackKernel16, GxStepKernel, SSSE3, SSE2);
GX_KERNEL_FAMILY(GxRepackKernel32, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(GxRepackKernel64, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(GxRepackKernel128, GxStepKernel, SSE2);

/// Exchanges destination and source: it writes both.
GX_KERNEL_FAMILY(GxSwapRowsKernel, GxStepKernel, AVX512F, AVX, SSE2);

/// Of two planes, the first where slot 0 has its bits set and the second elsewhere. It may write either.
GX_KERNEL_FAMILY(GxMergeKernel, GxStepKernel, AVX, SSE41, SSE2);

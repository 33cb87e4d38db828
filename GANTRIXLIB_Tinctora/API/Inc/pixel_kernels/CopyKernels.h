#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps that copy rows and impose a pattern on them. Their group is one unit.

GX_KERNEL_FAMILY(GxCopyKernel, GxStepKernel, AVX512F, AVX2, SSE2);
/// Copies the units, and then as many bytes as the 32-bit number in slot 0 says.
GX_KERNEL_FAMILY(GxCopyTailKernel, GxStepKernel, AVX2, SSE3, SSE2);
/// Copies into two planes.
GX_KERNEL_FAMILY(GxDuplicateKernel, GxStepKernel, AVX512F, AVX, SSE2);
/// (source AND slot 1) OR slot 0.
GX_KERNEL_FAMILY(GxMaskKernel, GxStepKernel, AVX512F, AVX, SSE2);
/// Repeats slot 0. It has no source, and counts the destination.
GX_KERNEL_FAMILY(GxFillKernel, GxStepKernel, AVX512F, AVX, SSE2);

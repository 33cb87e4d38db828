#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps between pixels of four components and planes. Their group is four units of pixels and one of each plane.

/// The first components go to as many planes. These three take the bytes of a component from the 32-bit number in slot
/// 0: 1 or 2, with XOP also 4.
GX_KERNEL_FAMILY(DeinterleaveTo4Planes, GxStepKernel, XOP, (AVX2, AVX2, SSSE3), SSSE3);
GX_KERNEL_FAMILY(DeinterleaveTo3Planes, GxStepKernel, XOP, (AVX2, AVX2, SSSE3), SSSE3);
GX_KERNEL_FAMILY(DeinterleaveTo2Planes, GxStepKernel, XOP, (AVX2, AVX2, SSSE3), SSSE3);
GX_KERNEL_FAMILY(DeinterleaveU8To4Planes, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(DeinterleaveU8To3Planes, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(DeinterleaveU8To2Planes, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(DeinterleaveU16To4Planes, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(DeinterleaveU16To3Planes, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(DeinterleaveU16To2Planes, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(DeinterleaveF32To4Planes, GxStepKernel, (AVX512F, AVX512F, AVX), AVX, SSE2);
GX_KERNEL_FAMILY(DeinterleaveF32To3Planes, GxStepKernel, (AVX512F, AVX512F, AVX), AVX, SSE2);
GX_KERNEL_FAMILY(DeinterleaveF32To2Planes, GxStepKernel, (AVX512F, AVX512F, AVX), AVX, SSE2);

/// The component whose 32-bit number is in slot 0 goes to a plain row.
GX_KERNEL_FAMILY(GxExtractChannelKernel8, GxStepKernel, XOP, (AVX2, AVX2, SSSE3), SSSE3, SSE2);
GX_KERNEL_FAMILY(GxExtractChannelKernel16, GxStepKernel, XOP, (AVX2, AVX2, SSSE3), SSSE3, SSE2);
GX_KERNEL_FAMILY(GxExtractChannelKernel32, GxStepKernel, (AVX512F, AVX512F, AVX2), AVX2, SSE2);

/// Four planes become pixels; the count is that of one plane. When the 32-bit number in slot 0 is 0, the fourth is a
/// single unit that serves the whole row.
GX_KERNEL_FAMILY(GxInterleaveKernel8, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(GxInterleaveKernel16, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(GxInterleaveKernel32, GxStepKernel, AVX, SSE2);

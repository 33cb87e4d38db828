#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps that mix the channels of a pixel, or fill them from its neighbours. Their group is one unit.

/// A colour matrix on pixels of four floats. Slot c, from 0 to 3, has what lane c of the source adds to each lane of
/// the result; for the lane of alpha these are the offsets. Slot 4 is set in the result's lanes of colour, and the
/// other lane gets the source's alpha, whose lane is the 32-bit number in slot 5.
GX_KERNEL_FAMILY(ApplyMatrix4, GxStepKernel, (AVX512DQ, AVX512DQ, AVX), AVX, SSE41, SSE3, SSE2);
/// The same from three planes to three, or to two. Slot 4 r + c has the coefficient c of the r-th plane written.
GX_KERNEL_FAMILY(ApplyMatrixPlanar3, GxStepKernel, (AVX512F, AVX512F, AVX), (FMA4, FMA4, AVX), (FMA, FMA, AVX), AVX,
                 SSE2);
GX_KERNEL_FAMILY(ApplyMatrixPlanar2, GxStepKernel, (AVX512F, AVX512F, AVX), (FMA4, FMA4, AVX), (FMA, FMA, AVX), AVX,
                 SSE2);

/// Three planes of floats to those of hue (in turns, 0 for a grey), lightness and saturation; or without lightness.
GX_KERNEL_FAMILY(ConvertRGBToHLS, GxStepKernel, (AVX512, AVX512F), FMA4, FMA, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ConvertRGBToHS, GxStepKernel, (AVX512, AVX512F), FMA4, FMA, AVX, SSE41, SSE2);
/// Pixels of four bytes to opaque ones of four floats, which are not limited.
GX_KERNEL_FAMILY(ConvertYCCKToRGBAF32, GxStepKernel, AVX, SSE41, SSE2);

/// In the destination, components 1 and 2 of each odd pixel become the mean of its neighbours, rounded up for words. A
/// last odd pixel takes those of its left neighbour.
GX_KERNEL_FAMILY(GxNeighbourFillKernelFloat, GxStepKernel, SSE2);
GX_KERNEL_FAMILY(GxNeighbourFillKernel16, GxStepKernel, AVX2, SSE2);
/// The third of three rows of floats, with components 1 and 2 that are the mean of the other two.
GX_KERNEL_FAMILY(GxNeighbourFillKernelRows, GxStepKernel, AVX512F, FMA4, FMA, AVX, SSE2);

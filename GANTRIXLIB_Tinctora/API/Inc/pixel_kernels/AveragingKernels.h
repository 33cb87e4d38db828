#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps that mix neighbouring pixels or rows. The average of two integers is rounded up. Three quarters of an integer
// and a quarter of another are rounded to nearest, but one too high where the other is 0 and the first is 3 modulo 4.

// The average of each pair of pixels. The group is two units.
GX_KERNEL_FAMILY(HalveRowRGBA8, GxStepKernel, XOP, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(HalveRowRGBA16, GxStepKernel, XOP, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(HalveRowRGBAF32, GxStepKernel, AVX, SSE2);
GX_KERNEL_FAMILY(HalveRowPlaneU8, GxStepKernel, XOP, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(HalveRowPlaneU16, GxStepKernel, XOP, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(HalveRowPlaneF32, GxStepKernel, AVX, SSE3, SSE2);

// Each pixel twice, with a quarter of its left and of its right neighbour. The edges repeat; the 32-bit number in
// slot 0 is the index of the last pixel.
GX_KERNEL_FAMILY(DoubleRowPlaneU8, GxStepKernel, XOP, AVX2, AVX, SSSE3, SSE2);
GX_KERNEL_FAMILY(DoubleRowPlaneU16, GxStepKernel, XOP, AVX2, AVX, SSSE3, SSE2);
GX_KERNEL_FAMILY(DoubleRowPlaneF32, GxStepKernel, FMA4, FMA, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(DoubleRowRGBA8, GxStepKernel, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(DoubleRowRGBA16, GxStepKernel, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(DoubleRowRGBAF32, GxStepKernel, AVX, SSE2);

// Two planes into one, which may be either of them: their average, and three quarters of the second.
GX_KERNEL_FAMILY(BlendRowsHalfU8, GxStepKernel, (AVX512, AVX512BW), AVX2, SSE2);
GX_KERNEL_FAMILY(BlendRowsHalfU16, GxStepKernel, (AVX512, AVX512BW), AVX2, SSE2);
GX_KERNEL_FAMILY(BlendRowsHalfF32, GxStepKernel, (AVX512, AVX512F), AVX, SSE2);
GX_KERNEL_FAMILY(BlendRowsThreeQuarterU8, GxStepKernel, (AVX512, AVX512BW), AVX2, SSE2);
GX_KERNEL_FAMILY(BlendRowsThreeQuarterU16, GxStepKernel, (AVX512, AVX512BW), AVX2, SSE2);
/// With AVX, `BlendRowsF32` does this.
GX_KERNEL_FAMILY(BlendRowsThreeQuarterF32, GxStepKernel, SSE2);

// The same with the second plane's weight in slot 0: up to 255 in words, up to 65535 in 32 bits, up to 1 in floats.
GX_KERNEL_FAMILY(BlendRowsU8, GxStepKernel, (AVX512, AVX512BW), AVX2, XOP, AVX, SSE2);
GX_KERNEL_FAMILY(BlendRowsU16, GxStepKernel, (AVX512, AVX512BW), XOP, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(BlendRowsF32, GxStepKernel, (AVX512, AVX512F), FMA4, FMA, AVX, SSE2);

// Two rows of a mosaic into three planes: of each cell the first sample, the average of the next two, and the last.
// The group is two units.
GX_KERNEL_FAMILY(DebayerHalfU8, GxStepKernel, AVX512BW, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(DebayerHalfU16, GxStepKernel, AVX2, AVX, SSE2);

#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps that change each component by itself. Constants have a value for each lane of a unit, which is the group.

/// At least slot 0, and then at most slot 1. A NaN becomes the lower bound. The bounds of halves are floats.
GX_KERNEL_FAMILY(GxClampKernel8, GxStepKernel, AVX512BW, AVX2, SSE2);
GX_KERNEL_FAMILY(GxClampKernel16, GxStepKernel, AVX512BW, AVX2, SSE41, SSE2);
GX_KERNEL_FAMILY(GxClampKernelFloat, GxStepKernel, AVX512F, AVX, SSE2);
GX_KERNEL_FAMILY(GxClampKernelHalf, GxStepKernel, AVX512F, F16C);

/// Floats times slot 0, plus slot 1.
GX_KERNEL_FAMILY(GxAffineChannelKernel, GxStepKernel, AVX512F, FMA4, FMA, AVX, SSE2);

/// The magnitude of floats to the power of slot 0, with their sign. Zero and NaN count as 2^-126, and no result is
/// infinite.
GX_KERNEL_FAMILY(PowRGBAF32, GxStepKernel, (AVX512, AVX512DQ), (AVX2, AVX2FMA), FMA4, AVX, SSE2);

/// Turns over the bits of slot 0.
GX_KERNEL_FAMILY(GxInvertKernel, GxStepKernel, AVX512F, AVX, SSE2);
/// 1 - x in the lanes that are set in slot 0.
GX_KERNEL_FAMILY(GxInvertKernelFloat, GxStepKernel, AVX512DQ, AVX, SSE2);

/// 16-bit components become their 32-bit entry of the table whose address is in slot 0, or 0 in the lanes that are
/// clear in slot 1.
GX_KERNEL_FAMILY(GxTableKernel, GxStepKernel, (AVX512DQ, AVX512DQ, AVX2), AVX2, SSE2);

/// With s in slot 0: floor(x x s + 0.5) / s.
GX_KERNEL_FAMILY(GxQuantizeKernel, GxStepKernel, SSE2);
/// The first two floats of a pixel become 0.5 - (940 - round(4 x (224 x + 128))) / s.
GX_KERNEL_FAMILY(GxVideoLevelKernel, GxStepKernel, SSE2);

/// The extremes that have been seen in rows of pixels. The last eight pixels of a row are kept apart, one by one,
/// because some of them may be padding.
struct SGxRangeAccumulator {
    static constexpr size_t kBulkPixels = 2, kTailPixels = 8, kPixels = kBulkPixels + kTailPixels;

    /// Of the even pixels, of the odd ones, and then of the tail.
    float afMinima[kPixels][4];
    float afMaxima[kPixels][4];
};
static_assert(sizeof(SGxRangeAccumulator) == 320);

/// Fold a row, in groups of eight pixels, into the accumulator at the destination. NaN never enters it.
GX_KERNEL_FAMILY(AccumulateMinMaxF32, GxStepKernel, AVX512DQ, AVX, SSE2);
GX_KERNEL_FAMILY(AccumulateMinMaxF16, GxStepKernel, AVX512DQ, F16C);

#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps that give a row another width. They count the destination, in groups of four units, and never work in place.

/// Positions count 4096ths of a source pixel, from its left edge.
inline constexpr uint32_t kGxPositionBits = 12;
inline constexpr uint32_t kGxWholePixel = 1 << kGxPositionBits;
inline constexpr uint32_t kGxHalfPixel = kGxWholePixel / 2;

/// Slot 0 of these steps: pixel k of the destination is taken from the position start + k x step, at most the limit.
struct SGxResamplePositions {
    uint32_t nStart;
    uint32_t nStep;
    uint32_t nLimit;
    uint32_t nUnused = 0;
};

// Between the two pixels whose centres lie around the position. Integers are truncated, and the weight of their second
// pixel runs from 1 to 4096. A limit before the first centre means that the source has a single pixel.
GX_KERNEL_FAMILY(ResampleLinearPlaneU8, GxStepKernel, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ResampleLinearPlaneU16, GxStepKernel, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ResampleLinearRGBA8, GxStepKernel, AVX2, AVX, SSE41, SSSE3, SSE2);
GX_KERNEL_FAMILY(ResampleLinearRGBA16, GxStepKernel, AVX2, AVX, SSE41, SSSE3, SSE2);
GX_KERNEL_FAMILY(ResampleLinearRGBAF32, GxStepKernel, (AVX2, AVX2FMA), (FMA4, FMA4, AVX), AVX, SSE41, SSE2);

// The pixel in which the position lies, bit for bit. The number is the bits of a pixel.
GX_KERNEL_FAMILY(ResampleNearestPlane8, GxStepKernel, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ResampleNearestPlane16, GxStepKernel, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ResampleNearestPixel32, GxStepKernel, (AVX512, AVX512F), AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ResampleNearestPixel64, GxStepKernel, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ResampleNearestPixel128, GxStepKernel, AVX2, AVX, SSE41, SSE2);

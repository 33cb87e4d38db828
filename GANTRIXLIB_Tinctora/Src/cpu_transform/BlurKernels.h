#pragma once

#include "Sorvane/GaussianWeights.h"
#include "pixel_kernels/KernelVariants.h"

/// A sample must wait for the one before it, so this many rows or columns are filtered side by side.
inline constexpr size_t kGxBlurLines = 32;

/** One direction of a recursive blur, from one plane to another or the same. */
struct SGxBlurPass {
    const void* pSource;
    ptrdiff_t nSourceStride;
    void* pDestination;
    ptrdiff_t nDestinationStride;
    size_t nWidth, nHeight;

    SvGaussianWeights oWeights = {};
    const float* pGains = nullptr; ///< of each sample of a line
    /// `nGxBlurWorkFloats` of the length of a line, of any value.
    float* pWork = nullptr;
};

/// Two arrays of lines; the samples have one zero in front and two behind.
constexpr size_t nGxBlurWorkFloats(size_t nLength) { return (2 * nLength + 3) * kGxBlurLines; }

using GxBlurKernel = void (*)(const SGxBlurPass* pPass);
/// The variants give the same bits.
GX_KERNEL_FAMILY(GxBlurRowsKernel, GxBlurKernel, AVX2, SSE2);
GX_KERNEL_FAMILY(GxBlurColumnsKernel, GxBlurKernel, AVX2, SSE2);
inline constexpr GxDispatchEntry<GxBlurRowsKernel> GxBlurRows;
inline constexpr GxDispatchEntry<GxBlurColumnsKernel> GxBlurColumns;

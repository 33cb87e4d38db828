#pragma once

#include "pixel_kernels/KernelVariants.h"

/// Little-endian components of a complex frame buffer. The two 8-bit kinds differ only in how they are written.
enum class GxSampleKind { Truncated8, Rounded8, Integer16, Half, Integer32, Float };

using GxSamplesToFloatsKernelType = void (*)(float* pDst, const void* pSrc, size_t nSamples, GxSampleKind eKind);
using GxFloatsToSamplesKernelType = void (*)(void* pDst, const float* pSrc, size_t nSamples, GxSampleKind eKind);

/// Integers become 0 to 1.
GX_KERNEL_FAMILY(GxSamplesToFloatsKernel, GxSamplesToFloatsKernelType, AVX2, SSE2);
/// Integers take 0 to 1, and not-a-number as 0. Halves are those of `GxFloatToHalf`.
GX_KERNEL_FAMILY(GxFloatsToSamplesKernel, GxFloatsToSamplesKernelType, AVX2, SSE2);
inline constexpr GxDispatchEntry<GxSamplesToFloatsKernel> GxSamplesToFloats;
inline constexpr GxDispatchEntry<GxFloatsToSamplesKernel> GxFloatsToSamples;

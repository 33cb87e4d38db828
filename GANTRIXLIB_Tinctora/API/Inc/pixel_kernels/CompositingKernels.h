#pragma once

#include "pixel_kernels/KernelVariants.h"

// Compositing of 8-bit pixels of four bytes, in place. The last byte is alpha (a), and the other three are treated
// alike. A colour is such a pixel read as a little-endian number. What is laid over something is premultiplied.
// Every kernel takes any count of pixels, also 0, at any address; the doubling ones count those of the source.

using GxPremultiplyKernelType = void (*)(void* pDst, size_t nPixels);
/// Colour bytes become c x (a + 1) >> 8.
GX_KERNEL_FAMILY(GxPremultiplyKernel, GxPremultiplyKernelType, SSSE3, SSE2);
inline constexpr GxDispatchEntry<GxPremultiplyKernel> GxPremultiply;

using GxOverKernelType = void (*)(void* pDst, const void* pSrc, size_t nPixels);
/// Every byte becomes (d x (256 - a) >> 8) + s, limited to 255.
GX_KERNEL_FAMILY(GxOverKernel, GxOverKernelType, AVX2, SSSE3, SSE2);
/// The same, with each source pixel over two neighbours.
GX_KERNEL_FAMILY(GxOverDoubledKernel, GxOverKernelType, SSSE3, SSE2);
inline constexpr GxDispatchEntry<GxOverKernel> GxOver;
inline constexpr GxDispatchEntry<GxOverDoubledKernel> GxOverDoubled;

using GxOverColorKernelType = void (*)(void* pDst, uint32_t nColor, size_t nPixels);
using GxOverColorStridedKernelType = void (*)(void* pDst, uint32_t nColor, size_t nPixels, ptrdiff_t nStride);
/// The same with one colour for a source: along a row, or on pixels that lie `nStride` bytes apart.
GX_KERNEL_FAMILY(GxOverColorKernel, GxOverColorKernelType, SSE41, SSE2);
GX_KERNEL_FAMILY(GxOverColorStridedKernel, GxOverColorStridedKernelType, SSE41, SSE2);
inline constexpr GxDispatchEntry<GxOverColorKernel> GxOverColor;
inline constexpr GxDispatchEntry<GxOverColorStridedKernel> GxOverColorStrided;

using GxOverWithOpacityKernelType = void (*)(void* pDst, const void* pSrc, size_t nPixels, uint16_t nOpacity);
/// With an opacity o from 0 to 256, every byte becomes (s x o + d x (255 - (a x o >> 8))) >> 8, summed in 16 bits.
GX_KERNEL_FAMILY(GxOverWithOpacityKernel, GxOverWithOpacityKernelType, SSE41, SSE2);
GX_KERNEL_FAMILY(GxOverWithOpacityDoubledKernel, GxOverWithOpacityKernelType, SSE41, SSE2);
inline constexpr GxDispatchEntry<GxOverWithOpacityKernel> GxOverWithOpacity;
inline constexpr GxDispatchEntry<GxOverWithOpacityDoubledKernel> GxOverWithOpacityDoubled;

using GxMaskedBlendKernelType = void (*)(void* pDst, const uint8_t* pMask, size_t nPixels, const float* pfScales,
                                         const void* pSrc);
using GxMaskedBlendToWhiteKernelType = void (*)(void* pDst, const uint8_t* pMask, size_t nPixels,
                                                const float* pfScales);
/// Pixel i has the weight w = (mask[i] + 1) x scales[i mod 4], truncated. Its colour bytes become
/// (d x 256 + (s - d) x w) >> 8, limited to 0 to 255, and its alpha 255.
GX_KERNEL_FAMILY(GxMaskedBlendKernel, GxMaskedBlendKernelType, XOP, AVX2, SSE41, SSSE3, SSE2);
GX_KERNEL_FAMILY(GxMaskedBlendToWhiteKernel, GxMaskedBlendToWhiteKernelType, XOP, AVX2, AVX, SSE41, SSSE3, SSE2);
inline constexpr GxDispatchEntry<GxMaskedBlendKernel> GxMaskedBlend;
inline constexpr GxDispatchEntry<GxMaskedBlendToWhiteKernel> GxMaskedBlendToWhite;

#pragma once

/** Mixes a row of float pixels (R, G, B, A) that an operator has processed back toward the row it was made from:
 *
 *      processed = source + (processed - source) x weight
 *
 *  for the three colours; the processed alpha stays. The weight is `*pfAmount`, times what the name says: the source's
 *  alpha or 1 - alpha, and the mask (a float for each pixel) or 1 - mask. It is not limited to 0 to 1.
 *  Every kernel takes any count of pixels, also 0, at any address. Variants that fuse differ in the last bit. */

#include "pixel_kernels/KernelVariants.h"

using GxMixKernel = void (*)(float* pProcessed, const float* pSource, uint32_t nPixels, const float* pfAmount);
using GxMaskedMixKernel = void (*)(float* pProcessed, const float* pSource, const float* pMask, uint32_t nPixels,
                                   const float* pfAmount);

GX_KERNEL_FAMILY(mix_plain, GxMixKernel, FMA4, FMA, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_alpha, GxMixKernel, FMA4, FMA, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_invalpha, GxMixKernel, FMA4, FMA, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_plain_mask, GxMaskedMixKernel, (AVX2, AVX2FMA), FMA4, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_plain_invmask, GxMaskedMixKernel, (AVX2, AVX2FMA), FMA4, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_alpha_mask, GxMaskedMixKernel, FMA4, FMA, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_alpha_invmask, GxMaskedMixKernel, FMA4, FMA, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_invalpha_mask, GxMaskedMixKernel, FMA4, FMA, SSE41, SSE2);
GX_KERNEL_FAMILY(mix_invalpha_invmask, GxMaskedMixKernel, FMA4, FMA, SSE41, SSE2);

inline constexpr GxDispatchEntry<mix_plain> GxBlendRows;
inline constexpr GxDispatchEntry<mix_alpha> GxBlendRowsAlpha;
inline constexpr GxDispatchEntry<mix_invalpha> GxBlendRowsInvAlpha;
inline constexpr GxDispatchEntry<mix_plain_mask> GxBlendRowsMask;
inline constexpr GxDispatchEntry<mix_plain_invmask> GxBlendRowsInvMask;
inline constexpr GxDispatchEntry<mix_alpha_mask> GxBlendRowsAlphaMask;
inline constexpr GxDispatchEntry<mix_alpha_invmask> GxBlendRowsAlphaInvMask;
inline constexpr GxDispatchEntry<mix_invalpha_mask> GxBlendRowsInvAlphaMask;
inline constexpr GxDispatchEntry<mix_invalpha_invmask> GxBlendRowsInvAlphaInvMask;

/// Makes every pixel of a row opaque.
void fill_alpha_one(float* pRow, uint32_t nPixels);

/// Called before and behind a run of kernels, with a block of `kGxRegisterBlockBytes`. This calling convention
/// preserves no vector register, so the block stays untouched; the AVX variants clear the registers' upper halves.
inline constexpr size_t kGxRegisterBlockBytes = 160;
using GxRegisterKernel = void (*)(void* pBlock);
GX_KERNEL_FAMILY(GxSaveVectorRegistersKernel, GxRegisterKernel, AVX, SSE2);
GX_KERNEL_FAMILY(GxRestoreVectorRegistersKernel, GxRegisterKernel, AVX, SSE2);
inline constexpr GxDispatchEntry<GxSaveVectorRegistersKernel> GxSaveVectorRegisters;
inline constexpr GxDispatchEntry<GxRestoreVectorRegistersKernel> GxRestoreVectorRegisters;

#pragma once

#include "pixel_kernels/KernelVariants.h"

// Copies, fills, mixes and mirrors of plain rows. Each takes any count, also 0, at any address: the aligned and the
// unaligned name of a kernel lead to the same code.

using GxCopyBytesKernel = void (*)(void* pDst, const void* pSrc, size_t nBytes);
/// Copies between blocks that do not overlap, asking for the source well before it is needed.
GX_KERNEL_FAMILY(memcpy_prefetch, GxCopyBytesKernel, (avx, AVX2), (sse, SSE2));
/// The same, with the variant that is enabled at the time of the call.
void GxCopyPixelBytes(void* pDst, const void* pSrc, uint64_t nBytes);

using GxFill32Kernel = uint32_t (*)(void* pDst, uint32_t nValue, size_t nWords);
/// Repeats a 32-bit value, and returns it.
GX_KERNEL_FAMILY(fill32, GxFill32Kernel, (avx, AVX2), (sse, SSE2));
inline constexpr GxDispatchEntry<fill32> GxFillWords;

inline constexpr size_t kGxFill24PatternBytes = 48;
using GxFill24Kernel = void (*)(void* pDst, const uint8_t* pPattern, size_t nIterations);
/// Writes a pattern of 16 three-byte pixels twice in each iteration.
GX_KERNEL_FAMILY(fill24, GxFill24Kernel, (sse, SSE2));
/// Repeats the lowest three bytes of a value.
void GxFillPixels24(void* pDst, uint32_t nValue, size_t nPixels);

/// Writes every 32-bit value of the source twice. The count is that of the source's bytes.
GX_KERNEL_FAMILY(duplicate32, GxCopyBytesKernel, (avx2, AVX2), (avx, AVX), (sse2, SSE2));
inline constexpr GxDispatchEntry<duplicate32> GxDuplicateWords;

using GxLerpKernel = void (*)(float* pDst, const float* pSrc, size_t nFloats, const float* pfAmount);
/// dst += (src - dst) x amount.
GX_KERNEL_FAMILY(lerp_f32, GxLerpKernel, SSE2);
inline constexpr GxDispatchEntry<lerp_f32> lerp_f32_aligned, lerp_f32_unaligned;

/// Mirrors a row in place. `pLastBlock` is the row's end less 64 bytes for pixels of 16 bytes, else less 32; it is not
/// used in a row shorter than two such blocks.
using GxMirrorSwapKernel = void (*)(void* pRow, void* pLastBlock, size_t nPixels);
GX_KERNEL_FAMILY(mirror_swap_px16, GxMirrorSwapKernel, SSE2);
GX_KERNEL_FAMILY(mirror_swap_px8, GxMirrorSwapKernel, SSE2);
GX_KERNEL_FAMILY(mirror_swap_px4, GxMirrorSwapKernel, SSE2);
inline constexpr GxDispatchEntry<mirror_swap_px16> mirror_swap_px16_aligned, mirror_swap_px16_unaligned;
inline constexpr GxDispatchEntry<mirror_swap_px8> mirror_swap_px8_aligned, mirror_swap_px8_unaligned;
inline constexpr GxDispatchEntry<mirror_swap_px4> mirror_swap_px4_aligned, mirror_swap_px4_unaligned;

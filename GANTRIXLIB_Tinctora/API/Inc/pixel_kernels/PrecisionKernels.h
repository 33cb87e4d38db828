#pragma once

#include "pixel_kernels/KernelVariants.h"

// Steps from one type of component to another. Their group is one unit on the side with the smaller components.
// "U16N" are integers of 9 to 16 bits in 16.

/// Times the four factors of slot 0.
GX_KERNEL_FAMILY(ConvertU8ToF32, GxStepKernel, AVX512F, AVX2, AVX, SSE41, SSE2);
GX_KERNEL_FAMILY(ConvertU16NToF32, GxStepKernel, AVX512F, AVX2, AVX, SSE2);
/// Limited to 0 to 1, times the largest code as four floats in slot 0, rounded to nearest. NaN gives 0.
GX_KERNEL_FAMILY(ConvertF32ToU8, GxStepKernel, AVX512F, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(ConvertF32ToU16N, GxStepKernel, AVX512F, AVX2, AVX, SSE41, SSSE3, SSE2);
/// Limited to the finite halves and rounded to nearest. NaN gives the lowest.
GX_KERNEL_FAMILY(ConvertF32ToF16, GxStepKernel, (AVX512F, AVX512F, AVX), (F16C, F16C, AVX), AVX, SSE2);

/// Shifted up by the 32-bit count in slot 0, with the lowest bit repeated.
GX_KERNEL_FAMILY(ConvertU8ToU16N, GxStepKernel, AVX512BW, AVX2, AVX, SSE2);
GX_KERNEL_FAMILY(WidenU16N, GxStepKernel, AVX512BW, AVX2, AVX, SSE2);
/// Shifted down by that count. Bytes saturate.
GX_KERNEL_FAMILY(ConvertU16NToU8, GxStepKernel, AVX512BW, AVX2, SSE2);
GX_KERNEL_FAMILY(NarrowU16N, GxStepKernel, AVX512BW, AVX2, SSE2);

/// As to and from floats. None of these has a variant for a processor that cannot convert halves.
GX_KERNEL_FAMILY(ConvertU8ToF16, GxStepKernel, (AVX512F, AVX512F, F16C), (AVX2, AVX2F16C), F16C);
GX_KERNEL_FAMILY(ConvertU16NToF16, GxStepKernel, (AVX512F, AVX512F, F16C), (AVX2, AVX2F16C), F16C);
GX_KERNEL_FAMILY(ConvertF16ToU8, GxStepKernel, (AVX512BW, AVX512BW, F16C), (AVX2, AVX2F16C), F16C);
GX_KERNEL_FAMILY(ConvertF16ToU16N, GxStepKernel, (AVX512BW, AVX512BW, F16C), (AVX2, AVX2F16C), F16C);
GX_KERNEL_FAMILY(ConvertF16ToF32, GxStepKernel, (AVX512F, AVX512F, F16C), F16C);

/// Each component becomes its entry of the table whose address is in slot 0.
void LookupU8ToU16(void* pDst, const void* pSrc, size_t nUnits, const void* pParams);
void LookupU16ToU8(void* pDst, const void* pSrc, size_t nUnits, const void* pParams);
void LookupU16ToU16(void* pDst, const void* pSrc, size_t nUnits, const void* pParams);
void LookupU16ToU32(void* pDst, const void* pSrc, size_t nUnits, const void* pParams);

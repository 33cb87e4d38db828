#pragma once

#include "cpu_context/GxCPUShaderContext.h"
#include "foundation/GxString.h"

class CGxFastFrameBuffer;

namespace Tinctora {

class CGxComplexFrameBuffer;

inline constexpr uint32_t kGxMaxPasses = 5;

/** Runs the named kernels one after the other over a frame, on the calling thread, and mixes the result with the
 * source.
 *
 *  The buffers have one size and any formats; they may be one object. A Bayer mosaic is developed first, unless the
 *  first name holds "DeBayer" or "RAW". The kernels take their parameters from `poScriptParser` and their tables from
 * the context's texture units, which the run leaves alone. `pKernelOptions` has as many bytes as the kernels know, or
 * is null for none set.
 *
 *  Unless `bNoBlend`, colour becomes source + (result - source) x `fOpacity` x A x M. A is 1, the source's alpha or one
 *  less that, for a `nBlendMode` of 0, 1 or more. M is the same of `pMask`, a float for each pixel from the top row on,
 *  by `nMaskMode`. A run on one channel is not mixed.
 *
 *  False, and nothing is written: sizes that differ, no pass or too many, an unknown name, a table that is not bound
 *  as the kernel needs it, a source that cannot be converted, want of memory. */
bool bGxRunCPUKernel(CGxCPUShaderContext& context, CGxComplexFrameBuffer* poDestination,
                     const CGxComplexFrameBuffer* poSource, const CGxString* psKernelNames, uint32_t nPasses,
                     const CGxScriptParser* poScriptParser, bool bNoBlend = true, float fOpacity = 1,
                     const float* pMask = nullptr, uint32_t nBlendMode = 0, uint32_t nMaskMode = 0,
                     const uint8_t* pKernelOptions = nullptr, uint32_t nKernelMode = 0);

/** The same for fast frame buffers. The destination becomes a float picture of the source's size: of one channel if it
 *  had one, else RGBA. A source that is another object stays as it is. */
bool bGxRunCPUKernelOnFastFrameBuffers(CGxCPUShaderContext& context, CGxFastFrameBuffer* poDestination,
                                       CGxFastFrameBuffer* poSource, const CGxString* psKernelNames, uint32_t nPasses,
                                       const CGxScriptParser* poScriptParser, bool bNoBlend = true, float fOpacity = 1,
                                       const float* pMask = nullptr, uint32_t nBlendMode = 0, uint32_t nMaskMode = 0,
                                       const uint8_t* pKernelOptions = nullptr, uint32_t nKernelMode = 0);

} // namespace Tinctora

#pragma once

#include "cpu_kernels/Kernel.h"

/** One kernel with its parameters, ready to compute rows of one frame. */
class CKernelPass {
public:
    /// The rows of a float picture, from the top.
    using Rows = const uint8_t* const*;

    /// Runs the kernel's binder, with the options and the script of the context.
    CKernelPass(const SGxKernel& kernel, CGxCPUShaderContext& context, uint32_t nWidth, uint32_t nHeight);

    const SGxKernel& Kernel() const { return mKernel; }
    /// Whether the context has every table that the kernel reads with these options.
    bool bHasItsTables() const;

    /// Writes one row of RGBA. Reads the rows within the kernel's reach, and no byte beyond their pixels.
    void ComputeRow(uint32_t nRow, Rows input, Rows original, float* pOutput);

private:
    void Bind();
    void ComputeEdgeBlock(uint32_t nColumn, uint32_t nRow, Rows input, Rows original, float* pOutput);
    const float* pGetRow(Rows rows, uint32_t nRow, int dy) const;

    const SGxKernel& mKernel;
    CGxCPUShaderContext& mContext;
    const uint32_t mWidth, mHeight;
    SGxKernelStrip mStrip{};
};

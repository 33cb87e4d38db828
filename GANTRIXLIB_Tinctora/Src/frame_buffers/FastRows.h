#pragma once

// What the operations of the fast frame buffer share when they walk over rows themselves, without a batch.

#include "frame_buffers/GxFastFrameBuffer.h"

/// A unit of pixels that have these values in their slots. Integers are limited to 0 to 1, scaled and truncated.
CGxFastFrameBuffer::Unit GxUnitOfValues(uint32_t nPrecision, const std::array<float, 4>& afBySlot);
/// A unit of pixels in which all bits of the channels of the mask are set.
CGxFastFrameBuffer::Unit GxUnitOfChannels(uint32_t nPrecision, uint32_t nChannelOrder, uint32_t nMask);
/// A step that gives the channels of the mask their values, and keeps the others.
CGxFastFrameBuffer::RecipePtr ptGxMakeFillRecipe(uint32_t nPrecision, uint32_t nChannelOrder, uint32_t nMask,
                                                 const std::array<float, 4>& afByChannel);
CGxFastFrameBuffer::RecipePtr ptGxMakeMatrixRecipe(const CGx3x4Matrix& matrix, uint32_t nFromOrder, uint32_t nToOrder,
                                                   bool bPlanar);
/// A step that reverses words of 2, 4 or 8 bytes; else null.
CGxFastFrameBuffer::RecipePtr ptGxMakeSwapRecipe(uint32_t nBytes);

/** Rows for what lies between two steps. They start as zeros, and are padded like those of a frame buffer. */
class CGxScratchRows {
public:
    bool bAllocate(size_t nRows, size_t nRowBytes);
    uint8_t* operator[](size_t nRow) const { return mBytes.get() + nRow * mStride; }

private:
    size_t mStride = 0;
    CGxAlignedPtr<uint8_t[]> mBytes;
};

/** Steps from one row to another, neither of which needs padding: no byte behind them is read or written. The rows may
 *  overlap. Without steps it is a copy. One thread uses it at a time. */
class CGxRowChain {
public:
    explicit CGxRowChain(size_t nSourceBytes) : mBytes{nSourceBytes} {}

    /// The step must treat each of its groups by itself. Null makes `bPrepare` fail.
    void Append(const CGxFastFrameBuffer::RecipePtr& recipe);
    /// These two append nothing when there is nothing to change.
    void AppendPrecision(uint32_t nFrom, uint32_t nTo);
    void AppendOrder(uint32_t nFrom, uint32_t nTo, uint32_t nPrecision);
    /// After the last step. Of what the steps make, only so many bytes are written.
    bool bPrepare(size_t nDestinationBytes);

    void Run(void* pvDestination, const void* pvSource) const;

private:
    bool mValid = true;
    std::vector<CGxFastFrameBuffer::COpRecipe> mSteps;
    /// Before each step, and after the last.
    std::vector<size_t> mBytes;
    CGxScratchRows mBetween;
};

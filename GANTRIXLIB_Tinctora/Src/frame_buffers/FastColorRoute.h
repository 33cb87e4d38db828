#pragma once

#include "frame_buffers/GxFastFrameBuffer.h"

/** What interleaved pixels go through, in this order, on their way to another colour model. */
struct SGxColorRoute {
    SGxColorRoute(uint32_t nFromModel, uint32_t nToModel);

    bool bUsesFloats() const { return bFillsChroma || bMatrix || bToHLS; }

    bool bExists; ///< nothing leads back from HLS
    bool bFillsChroma;
    bool bMatrix;
    bool bInverse; ///< which of the two matrices
    bool bToHLS;
};

/// The index of a channel bit in the model of four channels that has it.
uint32_t nGxCanonicalChannel(uint32_t nChannelBit);
/// The channel of an interleaved picture that stays when it becomes raw: the selected one, else green, lightness or
/// luma.
uint32_t nGxChannelForRaw(const CGxFastFrameBuffer& buffer);

#pragma once

#include <cstdint>

/// Takes as much colour out of a pixel as a composite signal cannot carry. True, and nothing changes, when it was
/// legal.
bool bGxLimitToLegalGamut(float rgba[4]);

/// Copy `count` pixels of three or four bytes, exchanging the first and third byte when the two orders differ. Target
/// and source are the same run, or do not overlap; they may lie at any address.
void GxConvertChannelOrder24(void* target, uint32_t targetOrder, const void* source, uint32_t sourceOrder,
                             uint32_t count);
void GxConvertChannelOrder32(void* target, uint32_t targetOrder, const void* source, uint32_t sourceOrder,
                             uint32_t count);

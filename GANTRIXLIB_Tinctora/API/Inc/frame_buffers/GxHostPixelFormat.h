#pragma once

#include <cstdint>

/// What a pixel format of the host's is in the codes of a fast frame buffer. `fourCC` has its first character in the
/// lowest byte. False, and nothing is written, unless it is BGRA or ARGB of 8 bits, 15 bits or floats.
bool bGxMapHostPixelFormat(uint32_t fourCC, uint32_t& precision, uint32_t& channelOrder, bool& hasAlpha);

#pragma once

#include "zelmediatypes/PixelFormat.h"

#include <cstdint>

namespace Zarquin {

/// Bits per channel of a back-end pixel format (`QB::SDKToBEPixelFormat`); 0 for formats without a depth.
uint32_t GetPixelFormatBitDepth(zelmediatypes::PixelFormat format);

} // namespace Zarquin

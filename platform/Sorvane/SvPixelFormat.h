#pragma once

#include <cstdint>

namespace SV {

/** The attribute word of the host's pixel format that the renderer's code was made from. */
uint32_t GetAttributes(int32_t format);

} // namespace SV

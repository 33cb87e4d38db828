#pragma once

#include <cstdint>
#include <span>

namespace Pakrill {

/** Whether all that is shown behind a picture of H.264 or HEVC is whole when decoding starts with it, as the stream
 *  says. Its first bytes are enough, up to the first slice. */
bool IsEntryPoint(std::span<const uint8_t> picture, bool isHEVC);

} // namespace Pakrill

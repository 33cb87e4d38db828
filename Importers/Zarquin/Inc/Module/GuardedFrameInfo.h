#pragma once

#include <cstdint>

namespace Zarquin {

class MediaFileDescriptor;

/** Size and position of a stored frame of a file that may still be written: a read that takes too long is given up and
 *  tried again, three times in all. False when the frame cannot be found; both outputs are 0 then.
 *  `retries` counts the reads given up. */
bool GetMOGFrameInfoGuarded(MediaFileDescriptor& file, int64_t frame, uint64_t& size, uint64_t& offset,
                            int32_t& retries);

} // namespace Zarquin

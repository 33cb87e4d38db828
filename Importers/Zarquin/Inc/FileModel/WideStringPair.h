#pragma once

#include <cstdint>
#include <string>

namespace Zarquin {

/// Where a file starts on its tape.
struct WideStringPair {
    std::u16string mTimecode; ///< of the first frame, as the host writes it; empty when the file names none
    std::u16string mTapeName;
    uint32_t mTimecodeRateNum = 0; ///< the rate at which the timecode counts
    int32_t mTimecodeRateDen = 1;
};

} // namespace Zarquin

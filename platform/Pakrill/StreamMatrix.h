#pragma once

#include <cstdint>
#include <span>

namespace Pakrill {

/** The colour matrix that a stream of HEVC names, by its code in ITU-T H.273; 2 when it names none. `frame` begins with
 *  the parameter sets. */
uint32_t ReadHEVCMatrix(std::span<const uint8_t> frame);

} // namespace Pakrill

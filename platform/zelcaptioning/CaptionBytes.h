#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace zelcaptioning {

/** The closed-caption triplets (kind, two characters) in the bytes of one frame, whether these are an ancillary data
 *  packet of SMPTE ST 334, the caption distribution packet in it, triplets already, or bare pairs of CEA-608. */
std::vector<uint8_t> GetCaptionTriplets(std::span<const uint8_t> bytes);

} // namespace zelcaptioning

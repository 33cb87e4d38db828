#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace test_support {

/// What of a frame reads as zeros, as it does where a card has lost sectors.
enum class Damage {
    lostMiddle,
    lostEnd,
    lostWhole,
    lostKey, ///< of its packet, so that it cannot be read
};

/// Copies an MXF file, with damage to the frame that has these bytes. Throws when it has none.
void CopyWithDamage(const std::string& source, const std::string& copy, std::span<const uint8_t> frame, Damage damage);

} // namespace test_support

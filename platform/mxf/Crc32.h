/*
 * Computes the checksum bit by bit, lowest bit first, without a table and also at compile time.
 */
#pragma once

#include <cstdint>
#include <string_view>

namespace MSDK::Pro::Utils {

/// CRC-32 as in ISO 3309.
constexpr uint32_t crc32(std::string_view bytes) {
    uint32_t crc = ~0u;
    for (const char byte : bytes) {
        crc ^= static_cast<uint8_t>(byte);
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320u : 0);
    }
    // Empty input gives 0, as the two inversions cancel out.
    return ~crc;
}

} // namespace MSDK::Pro::Utils

/*
 * Decodes A-law audio to 16-bit samples by looking each code up in a table of 256 entries built at
 * compile time.
 */
#include "Sorvane/Sorvane.h"

#include <array>

namespace {

/** ITU-T G.711: sign, three bits of exponent and four of mantissa, every other bit inverted. */
constexpr int16_t Decode(uint8_t code) {
    // Code 0xD5 becomes 0x80, hence +8, the smallest magnitude. Code 0x2A becomes 0x7F: (248 +
    // 256) << 6 gives -32256, the largest.
    code ^= 0x55;
    const int exponent = code >> 4 & 7;
    const int mantissa = (code & 15) * 16 + 8;
    const int magnitude = exponent == 0 ? mantissa : (mantissa + 256) << (exponent - 1);
    return static_cast<int16_t>(code & 0x80 ? magnitude : -magnitude);
}

constexpr std::array<int16_t, 256> kSamples = [] {
    std::array<int16_t, 256> samples{};
    for (int code = 0; code < 256; ++code) samples[code] = Decode(static_cast<uint8_t>(code));
    return samples;
}();

} // namespace

void SV_DecodeALawTo16Bit(const void* source, size_t count, int16_t* destination) {
    const auto* codes = static_cast<const uint8_t*>(source);
    for (size_t i = 0; i < count; ++i) destination[i] = kSamples[codes[i]];
}

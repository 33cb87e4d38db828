#pragma once

#include <cstdint>
#include <string>

namespace Zarquin {

/// The four characters of a codec code; a byte that is no printable ASCII becomes a blank or a question mark.
inline std::string FourCCToText(uint32_t code) {
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8) {
        const auto character = static_cast<uint8_t>(code >> shift);
        text += character < 32 ? ' ' : character >= 128 ? '?' : static_cast<char>(character);
    }
    return text;
}

} // namespace Zarquin

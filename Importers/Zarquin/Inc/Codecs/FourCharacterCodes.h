#pragma once

#include "zelmediatypes/PixelFormat.h"

#include <cstddef>
#include <cstdint>
#include <stdexcept>

namespace Zarquin {

/// A codec or subtype code: the first of its four characters is the most significant byte.
consteval uint32_t operator""_codec(const char* text, size_t length) {
    if (length != 4) throw std::invalid_argument(text);
    uint32_t code = 0;
    for (size_t i = 0; i < length; ++i) code = code << 8 | static_cast<uint8_t>(text[i]);
    return code;
}

/// A pixel format of the host.
consteval VmPixelFormat operator""_format(const char* text, size_t length) {
    if (length != 4) throw std::invalid_argument(text);
    return MakePixelFormatName({text[0], text[1], text[2], text[3], '\0'});
}

} // namespace Zarquin

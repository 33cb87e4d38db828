#pragma once

#include <string_view>

/// The codings that the camera maker's image library has no name for, because it does not decode them.
namespace ArriRaw::PictureEssenceCoding {

constexpr std::string_view arriraw_hde_12bit() { return "ARRIRAW HDE Compressed Picture Coding 12bit"; }
constexpr std::string_view arriraw_hde_12bit_reverse() { return "ARRIRAW HDE Compressed Picture Coding 12bit Reverse"; }
constexpr std::string_view arriraw_hde_13bit() { return "ARRIRAW HDE Compressed Picture Coding 13bit"; }

constexpr bool IsHde(std::string_view coding) {
    return coding == arriraw_hde_12bit() || coding == arriraw_hde_12bit_reverse() || coding == arriraw_hde_13bit();
}

} // namespace ArriRaw::PictureEssenceCoding

#pragma once

#include <cstdint>
#include <iterator>
#include <string>

/// The words of the usage analytics for the settings of raw clips.
namespace Pakrill::RawSDMUtility {

/// Empty for a number that is no gamma curve.
inline std::string FromSonyRawColorSpaceToString(uint32_t gammaCurve) {
    constexpr const char* kNames[] = {"Rec. 709", "S-Gamut/S-Log2", "S-Gamut3/S-Log3", "S-Gamut3.Cine/S-Log3"};
    return gammaCurve < std::size(kNames) ? kNames[gammaCurve] : "";
}

} // namespace Pakrill::RawSDMUtility

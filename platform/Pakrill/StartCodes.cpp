/*
 * Searches for the bytes 00 00 01; `FindUnit` goes from hit to hit with `FindNextUnit` until a
 * unit's first byte fits.
 */
#include "Pakrill/StartCodes.h"

#include <algorithm>

namespace Pakrill {

size_t FindNextUnit(std::span<const uint8_t> stream, size_t from) {
    constexpr uint8_t kStartCode[] = {0, 0, 1};
    const auto start = std::search(stream.begin() + std::min(from, stream.size()), stream.end(), std::begin(kStartCode),
                                   std::end(kStartCode));
    const size_t unit = start - stream.begin() + std::size(kStartCode);
    // Without a hit the search ends at the stream's size, and the three added bytes would pass it.
    return std::min(unit, stream.size());
}

size_t FindUnit(std::span<const uint8_t> stream, uint8_t mask, uint8_t kind) {
    size_t unit = FindNextUnit(stream, 0);
    while (unit < stream.size() && (stream[unit] & mask) != kind) unit = FindNextUnit(stream, unit);
    return unit;
}

} // namespace Pakrill

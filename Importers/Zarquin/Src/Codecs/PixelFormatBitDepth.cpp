/*
 * Takes the depth index from the upper 32 bits of a format and looks it up in a table: index 1
 * gives 10 bits, while other classes and indexes past the table give 0.
 */
#include "Codecs/PixelFormatBitDepth.h"

#include <iterator>

namespace Zarquin {

uint32_t GetPixelFormatBitDepth(zelmediatypes::PixelFormat format) {
    using namespace zelmediatypes::PixelAttribute;
    constexpr uint32_t kBits[] = {8, 10, 16, 16, 24, 32};
    const auto attributes = static_cast<uint32_t>(format >> 32);
    const uint32_t depth = attributes >> kDepthShift & kDepthMask;
    const bool isPicture = (attributes >> kClassShift & kClassMask) == 1;
    return isPicture && depth < std::size(kBits) ? kBits[depth] : 0;
}

} // namespace Zarquin

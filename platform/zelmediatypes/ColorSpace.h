#pragma once

#include <cstdint>

/** The host's 16-byte identifier of a colour space; all zero when there is none. Packed as the
 *  host records that hold it are. */
struct [[gnu::packed]] VmSDKGuid {
    uint8_t bytes[16] = {};

    bool operator==(const VmSDKGuid&) const = default;
};

namespace zelmediatypes::color {

/** What the numbers of a picture mean as colours, in the code points of ITU-T H.273. */
struct ColorSpace {
    uint16_t primaries = 0;
    uint16_t transfer = 0;
    uint16_t matrix = 0;

    /** No colour space was given. */
    bool empty() const { return *this == ColorSpace(); }

    bool operator==(const ColorSpace&) const = default;
};

/** The user's colour-management choices. */
class ColorManagementSettings {};

} // namespace zelmediatypes::color

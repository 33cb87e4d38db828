/*
 * Translates a host's four-character pixel format code into precision, channel order and the
 * presence of alpha, by searching a small table. Codes are compared as bytes in memory, and case
 * matters: for one channel order, capital letters alone tell the precisions apart.
 */
#include "frame_buffers/GxHostPixelFormat.h"

#include "frame_buffers/FrameBufferCodes.h"

#include <cstring>

namespace {

struct HostFormat {
    const char* withAlpha;
    const char* withoutAlpha;
    uint32_t precision;
    uint32_t channelOrder;
};

constexpr HostFormat kHostFormats[] = {
    {"bgra", "bgrx", GxPrecision::k8Bit, GxChannelOrder::kBGRA},
    {"Bgra", "Bgrx", GxPrecision::k15Bit, GxChannelOrder::kBGRA},
    {"BGra", "BGrx", GxPrecision::kFloat, GxChannelOrder::kBGRA},
    {"argb", "xrgb", GxPrecision::k8Bit, GxChannelOrder::kARGB},
    {"Argb", "Xrgb", GxPrecision::k15Bit, GxChannelOrder::kARGB},
    {"ARgb", "XRgb", GxPrecision::kFloat, GxChannelOrder::kARGB},
};

} // namespace

bool bGxMapHostPixelFormat(uint32_t fourCC, uint32_t& precision, uint32_t& channelOrder, bool& hasAlpha) {
    // Only the four bytes of the code are compared, not the terminating null of the string.
    const auto is = [fourCC](const char* characters) { return std::memcmp(&fourCC, characters, sizeof fourCC) == 0; };
    for (const HostFormat& format : kHostFormats) {
        if (!is(format.withAlpha) && !is(format.withoutAlpha)) continue;
        precision = format.precision;
        channelOrder = format.channelOrder;
        hasAlpha = is(format.withAlpha);
        return true;
    }
    // An unknown code leaves all three outputs as the caller set them.
    return false;
}

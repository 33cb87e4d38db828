#include "foundation/GxAscii.h"
#include "foundation/GxSaturate.h"
#include "foundation/GxString.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t kOpaqueBlack = 0xFF000000;

struct NamedColor {
    std::string_view name;
    uint32_t rgba;
};
constexpr NamedColor kNamedColors[] = {
    {"black", 0xFF000000}, {"white", 0xFFFFFFFF}, {"red", 0xFF0000FF},     {"green", 0xFF00FF00},
    {"blue", 0xFFFF0000},  {"cyan", 0xFFFFFF00},  {"magenta", 0xFFFF00FF}, {"yellow", 0xFF00FFFF},
};

struct Shade {
    std::string_view word;
    uint32_t clearedBits, setBits;
};
constexpr Shade kShades[] = {{"medium", 0, 0}, {"dark", 0x7F7F7F, 0}, {"light", 0, 0x808080}};
constexpr uint32_t kHalfTransparentMask = 0x80FFFFFF;

bool bGetChannel(CGxString text, uint8_t& out) {
    text.Trim();
    if (text.bCutPrefix("0x", false)) return text.bGetBinary(&out, 1);
    unsigned nValue;
    if (!text.bGetUInt(nValue)) {
        double fValue;
        if (!text.bGetDouble(fValue)) return false;
        nValue = nGxSaturateToInt(fValue * UINT8_MAX);
    }
    out = static_cast<uint8_t>(std::min<unsigned>(nValue, UINT8_MAX));
    return true;
}

bool bGetChannels(CGxString& text, uint32_t& rgba) {
    uint8_t channels[4] = {0, 0, 0, UINT8_MAX};
    CGxString token;
    for (uint8_t& channel : channels)
        if (text.bExtractToken(",", token) && !bGetChannel(token, channel)) return false;
    memcpy(&rgba, channels, sizeof rgba);
    return true;
}

bool bGetNamedColor(CGxString& text, uint32_t& rgba) {
    uint32_t mask = ~0u;
    Shade shade = kShades[0];
    for (unsigned nBefore = 0; nBefore != text.nGetLength(); text.Trim()) {
        nBefore = text.nGetLength();
        if (text.bCutPrefix("transparent", false)) mask = kHalfTransparentMask;
        for (const Shade& candidate : kShades)
            if (text.bCutPrefix(candidate.word, false)) shade = candidate;
    }
    for (const NamedColor& color : kNamedColors) {
        if (!bGxEqualNoCase(text, color.name)) continue;
        rgba = (color.rgba & mask & ~shade.clearedBits) | shade.setBits;
        return true;
    }
    return false;
}

} // namespace

bool CGxString::bGetColor(uint32_t& rgba) const {
    CGxString text(*this);
    text.Trim();
    if (text.nFindChar(',') >= 0) return bGetChannels(text, rgba);
    if (text.nGetBinarySize() != 0) {
        rgba = kOpaqueBlack;
        return text.bGetBinary(&rgba, sizeof rgba);
    }
    return text.bGetUInt(rgba) || bGetNamedColor(text, rgba);
}

uint32_t CGxString::nGetColor() const {
    uint32_t rgba = 0;
    bGetColor(rgba);
    return rgba;
}

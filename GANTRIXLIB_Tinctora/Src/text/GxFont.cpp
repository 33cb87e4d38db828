#include "text/GxFontState.h"

#include "foundation/GxSaturate.h"
#include "foundation/GxString.h"

#include <charconv>
#include <limits>

using namespace KUB_T_MT;

CGxFont::CGxFont(FNFontDict font) : poState(std::make_unique<SState>(std::move(font))) {
    using I = FNFontDictInterface;
    U16 units = 0;
    if (Call(I::GetUnitsPerEm, poState->hFont, kOut, &units)) nUnitsPerEm = units;

    float descender = 0, ascender = 0, unused[2] = {};
    Call(I::GetPlatformHorizontalMetrics, poState->hFont, 1, &descender, &ascender, &unused[0], &unused[1]);
    nDescent = nGxSaturateToInt(-descender * float(nUnitsPerEm));
    nAscent = nGxSaturateToInt(float(nUnitsPerEm) * ascender);
    nLineHeight = nGxSaturateToInt(double(nAscent) + nDescent);
}

CGxFont::~CGxFont() = default;

std::shared_ptr<CGxFont::SGlyph> CGxFont::psGetGlyph(const CGxString& text, float size) {
    return poState->psGetGlyph(text.View(), size);
}

std::shared_ptr<CGxFont::SGlyph> CGxFont::SState::psGetGlyph(std::string_view text, float size) {
    constexpr int kDecimals = 3;
    char digits[std::numeric_limits<float>::max_exponent10 + kDecimals + sizeof "-1."];
    const char* const end = std::to_chars(digits, std::end(digits), size, std::chars_format::fixed, kDecimals).ptr;
    const KeyView key{text, {digits, end}};
    if (const auto found = oGlyphCache.find(key); found != oGlyphCache.end()) return found->second;

    const std::shared_ptr<SGlyph> glyph = psRender(text, size);
    if (!glyph) return nullptr;
    const size_t bytes = size_t(glyph->nWidth) * glyph->nHeight * kGxGlyphPixelBytes;
    if (nCachedBytes + bytes > kMostCachedBytes) {
        oGlyphCache.clear();
        nCachedBytes = 0;
    }
    oGlyphCache.emplace(Key(key), glyph);
    nCachedBytes += bytes;
    return glyph;
}

int32_t CGxFont::nCountLines(const char* text) {
    const auto isBreak = [](char c) { return c == '\r' || c == '\n'; };
    int32_t lines = 0;
    for (; text && *text; ++lines) {
        while (*text && !isBreak(*text)) ++text;
        if (*text) text += isBreak(text[1]) && text[1] != text[0] ? 2 : 1;
    }
    return lines;
}

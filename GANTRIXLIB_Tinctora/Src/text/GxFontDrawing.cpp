// Measuring a text, placing its picture and blending it into a canvas.
#include "text/GxFontState.h"

#include "foundation/GxSaturate.h"
#include "frame_buffers/GxFrameBuffer.h"
#include "services/GxRect.h"
#include "zelcore/Memory.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <emmintrin.h>
#include <optional>

namespace {

/// A metric of the font in whole pixels.
int64_t InPixels(const CGxFont& font, int32_t units, float size) {
    return font.nUnitsPerEm ? nGxSaturateToInt(std::ceil(float(units) * size / float(font.nUnitsPerEm))) : 0;
}

std::optional<int64_t> LastBaseline(const CGxFont& font, const char* text, float size, int64_t y, int32_t alignment) {
    const int64_t descent = InPixels(font, font.nDescent, size);
    const auto blockHeight = [&] { return CGxFont::nCountLines(text) * (InPixels(font, font.nLineHeight, size) + 1); };
    switch (alignment) {
    case CGxFont::kMiddle:
        return y - blockHeight() / 2 + descent;
    case CGxFont::kBottom:
        return y + descent;
    case CGxFont::kBaseline:
        return y;
    case CGxFont::kTop:
        return y - blockHeight() + descent;
    }
    return std::nullopt;
}

std::optional<int64_t> LeftEdge(int64_t x, int64_t width, int32_t alignment) {
    switch (alignment) {
    case CGxFont::kLeft:
        return x;
    case CGxFont::kRight:
        return x - width;
    case CGxFont::kCenter:
        return x - width / 2;
    }
    return std::nullopt;
}

/// The four bytes of a pixel in 16 bits each.
__m128i Widen(uint32_t bytes) { return _mm_unpacklo_epi8(_mm_cvtsi32_si128(int(bytes)), _mm_setzero_si128()); }

/** Lays one colour over pixels, by their coverage.
 *
 *  With W = coverage + 1 and k = W alpha / 256, a colour byte d becomes (d (256 - k) + W c) / 256, and an alpha byte
 *  ((255 - d) k + 256 d) / 256, which is the same with 255 k in the place of W c. Only rounding takes a sum past 16
 *  bits, and it then stays at white. */
class CBlender {
public:
    explicit CBlender(uint32_t color)
        : mAlpha(color >> 24),
          mColor(_mm_srli_epi16(_mm_mullo_epi16(Widen(color & 0xFFFFFF), _mm_set1_epi16(short(mAlpha + 1))), 8)) {}

    template <size_t kPixelBytes>
    void BlendRow(uint8_t* pixels, const uint8_t* image, size_t count) const {
        for (size_t x = 0; x < count; ++x, pixels += kPixelBytes) {
            const uint32_t coverage = image[x * kGxGlyphPixelBytes];
            if (!coverage) continue;
            uint32_t pixel = pixels[0] | pixels[1] << 8 | pixels[2] << 16;
            if constexpr (kPixelBytes == 4) pixel |= uint32_t(pixels[3]) << 24;
            pixel = Blend(pixel, coverage + 1);
            std::memcpy(pixels, &pixel, kPixelBytes);
        }
    }

private:
    uint32_t Blend(uint32_t pixel, uint32_t weight) const {
        const uint32_t k = weight * mAlpha >> 8;
        const __m128i kept = _mm_mullo_epi16(Widen(pixel), _mm_set1_epi16(short(256 - k)));
        const __m128i added =
            _mm_insert_epi16(_mm_mullo_epi16(mColor, _mm_set1_epi16(short(weight))), short(255 * k), 3);
        const __m128i blended = _mm_srli_epi16(_mm_adds_epu16(kept, added), 8);
        return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(blended, blended)));
    }

    const uint32_t mAlpha;
    /// Premultiplied.
    const __m128i mColor;
};

/// The part of a span that lies between two limits and on the canvas.
std::pair<int32_t, int32_t> Visible(int64_t start, uint32_t length, int32_t low, int32_t high, uint32_t canvasLength) {
    const int64_t first = std::max<int64_t>({start, low, 0});
    const int64_t end = std::min<int64_t>({start + length, high, canvasLength});
    return first < end ? std::pair(int32_t(first), int32_t(end)) : std::pair(0, 0);
}

/// Gives the rectangle that was written, with rows counted upward.
CGxRect Blend(CGxFrameBuffer& canvas, const CGxFont::SGlyph& glyph, int64_t left, int64_t bottom, const int32_t clip[4],
              uint32_t color) {
    const uint32_t pixelBytes = canvas.nGetBytesPerPixel(), height = canvas.nGetHeight();
    const auto [x0, x1] = Visible(left, glyph.nWidth, clip[0], clip[2], canvas.nGetWidth());
    const auto [y0, y1] = Visible(bottom, glyph.nHeight, clip[1], clip[3], height);
    const CGxRect written{x0, y0, x1, y1};
    if (written.bIsEmpty() || (pixelBytes != 3 && pixelBytes != 4)) return {};
    uint8_t* const* const rows = canvas.ppGetWritableRows();
    if (!rows) return {};

    const CBlender blender(color);
    const auto blendRow = pixelBytes == 4 ? &CBlender::BlendRow<4> : &CBlender::BlendRow<3>;
    for (int32_t y = y0; y < y1; ++y) {
        const size_t imagePixel = size_t(y - bottom) * glyph.nWidth + size_t(x0 - left);
        (blender.*blendRow)(rows[height - 1 - y] + size_t(x0) * pixelBytes,
                            glyph.spImage->GetData() + imagePixel * kGxGlyphPixelBytes, size_t(x1 - x0));
    }
    return written;
}

} // namespace

CGxFont::SExtent CGxFont::ptTextExtent(const char* text, float size) {
    const CGxScopedLock lock(poState->oLock);
    const std::shared_ptr<SGlyph> glyph = poState->psGetGlyph(text ? text : "", size);
    if (!glyph) GX_FONT_FAILED("CGxFont::ptTextExtent", "false", "Invalid glyph pointer received");
    const int64_t height = InPixels(*this, nAscent, size) + 1 + InPixels(*this, nDescent, size);
    return {glyph ? glyph->nWidth : 0, uint32_t(std::max<int64_t>(height, 0))};
}

void CGxFont::DrawTextToCanvas(CGxFrameBuffer* canvas, const char* text, const int32_t position[2],
                               const int32_t clip[4], float size, uint32_t color, int32_t hAlign, int32_t vAlign,
                               CGxRect* pBounds) {
    const CGxScopedLock lock(poState->oLock);
    const std::optional<int64_t> baseline = LastBaseline(*this, text, size, position[1], vAlign);
    if (!baseline) return;

    const std::shared_ptr<SGlyph> glyph = poState->psGetGlyph(text ? text : "", size);
    if (!glyph) {
        GX_FONT_FAILED("CGxFont::DrawTextToCanvas", "false", "Invalid glyph pointer received");
        return;
    }
    const std::optional<int64_t> left = LeftEdge(position[0], glyph->nWidth, hAlign);
    if (!left) return;

    const CGxRect written = Blend(*canvas, *glyph, *left, *baseline + glyph->nBottom, clip, color);
    if (pBounds && !written.bIsEmpty()) pBounds->Unite(written);
}

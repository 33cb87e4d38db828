/*
 * Adds the coverage of shaped text to the pixels of a client's buffer. Add turns the strength into
 * a whole number, and the text's rasterizer then calls AddSpans with runs of coverage for the
 * rows.
 */
#include "Kestrel/raster_manager/Image.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace kestrel {
namespace {

constexpr uint32_t kFullStrength = 256;
constexpr uint32_t kEveryByte = 0x01010101;

struct Target {
    Byte* pixels;
    size_t rowBytes;
    uint32_t strength;
};

void AddSpans(int y, int count, const FT_Span* spans, void* context) {
    const Target target = *static_cast<const Target*>(context);
    Byte* const row = target.pixels + size_t(y) * target.rowBytes;
    for (const FT_Span& span : std::span(spans, size_t(count))) {
        // 256 stands for full strength, so 255 * 256 / 256 stays 255, and half strength gives 255
        // * 128 / 256 = 127.
        const uint32_t coverage = span.coverage * target.strength / kFullStrength;
        Byte* pixel = row + size_t(span.x) * sizeof(uint32_t);
        for (unsigned left = span.len; left > 0; --left, pixel += sizeof(uint32_t)) {
            // The four bytes are equal, so reading one is enough. The sum stops at 255, which lets
            // the multiplication repeat it without a carry: 0x80 becomes 0x80808080.
            const uint32_t bytes = std::min(*pixel + coverage, 255u) * kEveryByte;
            std::memcpy(pixel, &bytes, sizeof bytes);
        }
    }
}

} // namespace

Image::Image(const Box& bounds, BufferObject& pixels)
    : Container(kSignature, FirstReference::kAdopted), mBounds(bounds), mPixels(pixels) {
    CheckBoxSize(bounds);
    if (pixels.size < GetBytes()) throw Failure("buffer too small");
}

void Image::Fill(Byte value) { std::memset(mPixels->data, value, GetBytes()); }

void Image::Add(const ShapedText& text, float strength) {
    Target target{mPixels->data, GetRowBytes(), uint32_t(std::lround(strength * kFullStrength))};
    text.Rasterize(mBounds, &AddSpans, &target);
}

} // namespace kestrel

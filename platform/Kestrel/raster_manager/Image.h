#pragma once

#include "Kestrel/font_engine/ShapedText.h"

namespace kestrel {

/// Coverage in a client's buffer: 4 equal bytes a pixel, the lowest row first, without padding.
class Image : public Container {
public:
    static constexpr Text kSignature = "kestrel.Image";
    static constexpr U32 kBitsPerPixel = 32;

    /// Fails when the buffer is too small for the box.
    Image(const Box& bounds, BufferObject& pixels);

    void Fill(Byte value);
    /// Adds the text's coverage, times a strength of 0 to 1. Glyphs that touch leave no seam so.
    void Add(const ShapedText& text, float strength);

private:
    size_t GetRowBytes() const { return size_t(mBounds.x1 - mBounds.x0) * (kBitsPerPixel / 8); }
    size_t GetBytes() const { return GetRowBytes() * size_t(mBounds.y1 - mBounds.y0); }

    const Box mBounds;
    const Kept<BufferObject> mPixels;
};

} // namespace kestrel

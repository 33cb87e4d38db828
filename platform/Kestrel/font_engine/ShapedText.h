#pragma once

#include "Kestrel/font_engine/Font.h"

#include <functional>

namespace kestrel {

inline constexpr Matrix kIdentity{1, 0, 0, 1, 0, 0};

/// Fails for a box that is inside out, or has more than 32,767 pixels a side or 2^26 in all.
void CheckBoxSize(const Box& box);

/// Lines of glyphs. Each starts at x = 0; the last lies on the origin's baseline, and the earlier ones above it.
class ShapedText : public Container {
public:
    static constexpr Text kSignature = "kestrel.Text";

    /// `matrix` maps the em to pixels.
    ShapedText(Font& font, const Matrix& matrix, std::string_view utf8);

    /// The ink after a further matrix, rounded outward. Sideways it reaches from the lines' start to where their pen
    /// ends, so that a clock's box doesn't depend on its digits. Without ink it has no height.
    Box GetBoundingBox(const Matrix& matrix) const;

    /// Pixels of equal coverage, counted from the lower left corner of the box that is drawn into.
    using SpanSink = void (*)(int y, int count, const FT_Span* spans, void* context);
    /// Reports what each glyph covers inside the box, one glyph after the other.
    void Rasterize(const Box& box, SpanSink sink, void* context) const;

private:
    /// Visits each glyph in 64ths of a pixel. Fails unless the size is finite and positive.
    void ForEachOutline(const Matrix& matrix, const std::function<void(FT_Outline&)>& visit) const;

    const Kept<Font> mFont;
    const Matrix mMatrix;
    std::vector<ShapedLine> mLines;
};

class TextList : public Container {
public:
    static constexpr Text kSignature = "kestrel.TextList";

    explicit TextList(ShapedText& text) : Container(kSignature, FirstReference::kCounted), text(text) {}

    const Kept<ShapedText> text;
};

} // namespace kestrel

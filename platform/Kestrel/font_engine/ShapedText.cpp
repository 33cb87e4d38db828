/*
 * Shapes a text line by line, then measures it or turns it into spans of coverage. The constructor
 * has the font shape each line and only stores the matrix. Measuring and drawing share one walk
 * over the glyphs, which scales font units to the em, applies the text's matrix, raises the line
 * to its baseline, applies a further matrix and rounds to 64ths of a pixel. That walk also checks
 * the text size, so a bad size fails there and not in the constructor.
 */
#include "Kestrel/font_engine/ShapedText.h"

#include FT_BBOX_H
#include FT_OUTLINE_H

#include <algorithm>
#include <cmath>
#include <optional>

namespace kestrel {
namespace {

constexpr int kSubpixelBits = 6;
constexpr FT_Pos kSubpixels = 1 << kSubpixelBits;
constexpr int64_t kLongestSide = 32767;
constexpr int64_t kLargestArea = 1 << 26;
/// In pixels from the origin: whatever is nearer fits a box.
constexpr double kFarthestPoint = 1 << 24;

[[noreturn]] void ThrowTooLarge() { throw Failure("box too large"); }

/// Takes the first line off the text, with its break: CR, LF, CR LF or LF CR.
std::string_view TakeLine(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(line.size());
    // A pair counts as one break, while LF LF is two and leaves a blank line. From a, CR, LF, b
    // the line is a, and b remains. A break at the very end starts no further line, since the
    // caller stops at an empty text.
    const bool isPair = text.starts_with("\r\n") || text.starts_with("\n\r");
    text.remove_prefix(std::min<size_t>(isPair ? 2 : 1, text.size()));
    return line;
}

struct Point {
    double x, y;
};

Point Apply(const Matrix& m, Point p) { return {m.a * p.x + m.c * p.y + m.tx, m.b * p.x + m.d * p.y + m.ty}; }

FT_Pos ToSubpixels(double pixels) {
    // Written as a negation so that NaN fails too. Within the limit the result stays within 2^30,
    // which fits even a 32-bit FT_Pos.
    if (!(std::abs(pixels) < kFarthestPoint)) ThrowTooLarge();
    return std::lrint(pixels * kSubpixels);
}

// The shift rounds toward minus infinity: -1 gives -1, where a division by 64 would give 0. The
// ceiling of 64 is 1, and that of 65 is 2.
int32_t Floor(FT_Pos subpixels) { return int32_t(subpixels >> kSubpixelBits); }
int32_t Ceiling(FT_Pos subpixels) { return Floor(subpixels + kSubpixels - 1); }

/// FreeType's view of an outline with other points. It only reads the tags and contours.
FT_Outline ViewOf(const Outline& outline, std::vector<FT_Vector>& points) {
    // FT_Outline has only non-const pointers, hence the cast. The tags and contours are the font's
    // cached ones, shared by all uses of the glyph, so a visitor may move the points but must
    // leave these alone.
    Outline& shared = const_cast<Outline&>(outline);
    FT_Outline view{};
    view.n_contours = decltype(view.n_contours)(shared.contours.size());
    view.n_points = decltype(view.n_points)(points.size());
    view.points = points.data();
    view.tags = shared.tags.data();
    view.contours = shared.contours.data();
    view.flags = shared.flags;
    return view;
}

} // namespace

void CheckBoxSize(const Box& box) {
    // Widened before the subtraction, which could overflow for edges far apart on both sides of 0.
    const int64_t width = int64_t(box.x1) - box.x0, height = int64_t(box.y1) - box.y0;
    if (width < 0 || height < 0) throw Failure("box inside out");
    if (width > kLongestSide || height > kLongestSide || width * height > kLargestArea) ThrowTooLarge();
}

ShapedText::ShapedText(Font& font, const Matrix& matrix, std::string_view utf8)
    : Container(kSignature, FirstReference::kCounted), mFont(font), mMatrix(matrix) {
    while (!utf8.empty()) mLines.push_back(font.Shape(TakeLine(utf8)));
}

void ShapedText::ForEachOutline(const Matrix& matrix, const std::function<void(FT_Outline&)>& visit) const {
    for (const float size : {mMatrix.a, mMatrix.d})
        if (!std::isfinite(size) || size <= 0) throw Failure("invalid text size");

    const double em = 1.0 / mFont->GetUnitsPerEm(), lineStep = mFont->GetLineStep(mMatrix.d);
    std::vector<FT_Vector> points;
    for (size_t line = 0; line < mLines.size(); ++line) {
        // The first line is the highest: with three lines and a step of 20, the baselines are 40,
        // 20 and 0.
        const double baseline = double(mLines.size() - 1 - line) * lineStep;
        for (const ShapedGlyph& glyph : mLines[line].glyphs) {
            // The outline passed to the visitor points into this reused vector, so it is valid
            // only during the visit.
            points.clear();
            for (const FT_Vector& point : glyph.outline->points) {
                const Point inLine = Apply(mMatrix, {double(glyph.x + point.x) * em, double(glyph.y + point.y) * em});
                const Point placed = Apply(matrix, {inLine.x, inLine.y + baseline});
                points.push_back({ToSubpixels(placed.x), ToSubpixels(placed.y)});
            }
            FT_Outline outline = ViewOf(*glyph.outline, points);
            visit(outline);
        }
    }
}

Box ShapedText::GetBoundingBox(const Matrix& matrix) const {
    std::optional<FT_BBox> ink;
    ForEachOutline(matrix, [&](FT_Outline& outline) {
        FT_BBox glyph;
        // A flat glyph covers nothing and must not stretch the box.
        if (FT_Outline_Get_BBox(&outline, &glyph) || glyph.xMin == glyph.xMax || glyph.yMin == glyph.yMax) return;
        const FT_BBox all = ink.value_or(glyph);
        ink = {std::min(all.xMin, glyph.xMin), std::min(all.yMin, glyph.yMin), std::max(all.xMax, glyph.xMax),
               std::max(all.yMax, glyph.yMax)};
    });
    const auto penAt = [&](int64_t x) {
        return ToSubpixels(Apply(matrix, Apply(mMatrix, {double(x) / mFont->GetUnitsPerEm(), 0})).x);
    };
    // Without ink the box begins as a point at the pen's start, and the loop below widens it.
    FT_BBox all = ink.value_or(FT_BBox{penAt(0), 0, penAt(0), 0});
    for (const ShapedLine& line : mLines)
        for (const FT_Pos x : {penAt(0), penAt(line.width)}) {
            all.xMin = std::min(all.xMin, x);
            all.xMax = std::max(all.xMax, x);
        }
    const Box box{Floor(all.xMin), Floor(all.yMin), Ceiling(all.xMax), Ceiling(all.yMax)};
    CheckBoxSize(box);
    return box;
}

void ShapedText::Rasterize(const Box& box, SpanSink sink, void* context) const {
    const FT_Pos width = box.x1 - box.x0, height = box.y1 - box.y0;
    ForEachOutline(kIdentity, [&](FT_Outline& outline) {
        // Moves the box's lower left corner to 0, where both the clip and the sink's coordinates
        // start.
        FT_Outline_Translate(&outline, -(box.x0 * kSubpixels), -(box.y0 * kSubpixels));
        FT_BBox hull;
        // The box of the control points encloses the curves, so a clip made from it cuts off no
        // ink, and it is cheaper than the exact box.
        FT_Outline_Get_CBox(&outline, &hull);

        FT_Raster_Params raster{};
        raster.flags = FT_RASTER_FLAG_AA | FT_RASTER_FLAG_DIRECT | FT_RASTER_FLAG_CLIP;
        raster.gray_spans = sink;
        raster.user = context;
        // The rasteriser walks all rows of its clip, so it gets no more than the glyph can cover.
        FT_BBox& clip = raster.clip_box;
        clip = {std::max<FT_Pos>(Floor(hull.xMin), 0), std::max<FT_Pos>(Floor(hull.yMin), 0),
                std::min<FT_Pos>(Ceiling(hull.xMax), width), std::min<FT_Pos>(Ceiling(hull.yMax), height)};
        if (clip.xMin >= clip.xMax || clip.yMin >= clip.yMax) return;
        if (FT_Outline_Render(mFont->GetLibrary(), &outline, &raster)) throw Failure("a glyph cannot be drawn");
    });
}

} // namespace kestrel

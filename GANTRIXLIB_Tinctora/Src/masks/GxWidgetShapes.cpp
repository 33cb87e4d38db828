/*
 * Builds the triangles, outline and fill of the transformation widget once and gives every caller
 * the same set. Arc and Circle make lists of points, Fan and Strip turn these into triangles, and
 * DrawUp assigns them to handles. Several of the lists also feed the outline, so changing one
 * moves what is hit along with what is drawn.
 */
#include "masks/GxWidgetShapes.h"

#include "masks/GxTransformationWidget.h"

#include <numbers>

namespace {

using Line = std::vector<CGx2Vector>;
using Triangles = std::vector<std::array<CGx2Vector, 3>>;
using Widget = CGxTransformationWidget;

constexpr float kFaint = 0.2f, kStrong = 0.3f;

// Gives steps + 1 points, both ends included, so steps must be at least 1. Circle(0.5, 45, 225,
// 20) has 21 points, 9 degrees apart.
Line Arc(CGx2Vector centre, CGx2Vector radii, double fromDegrees, double toDegrees, int steps) {
    Line arc;
    for (int i = 0; i <= steps; ++i) {
        const double angle = std::lerp(fromDegrees, toDegrees, double(i) / steps) * std::numbers::pi / 180;
        arc.push_back(centre + radii * CGx2Vector{std::cos(angle), std::sin(angle)});
    }
    return arc;
}

Line Circle(double radius, double fromDegrees, double toDegrees, int steps) {
    return Arc({}, {radius, radius}, fromDegrees, toDegrees, steps);
}

template <class List>
List operator+(List front, const List& back) {
    front.insert(front.end(), back.begin(), back.end());
    return front;
}

// A rim of n points gives n - 1 triangles. The last point is not joined to the first.
Triangles Fan(CGx2Vector apex, const Line& rim) {
    Triangles fan;
    for (size_t i = 1; i < rim.size(); ++i) fan.push_back({apex, rim[i - 1], rim[i]});
    return fan;
}

Triangles Strip(const Line& one, const Line& other) {
    Triangles strip;
    // Both lines need the same number of points, as `other` is read at the indices of `one`. Each
    // step is a quadrilateral, cut in two from one[i - 1].
    for (size_t i = 1; i < one.size(); ++i) strip = strip + Fan(one[i - 1], {other[i - 1], other[i], one[i]});
    return strip;
}

/// A disc to move. From it an arm goes up, with a rounded head, to scale one axis; between the arms a square scales
/// both, and a fading rim around that adjusts. On the other side a ring with a tip rotates, and a wedge behind it
/// shears.
SGxWidgetShapes DrawUp() {
    // From 45 to 225 degrees is the half of the disc above the diagonal, and the mirrored copy
    // completes it.
    const Line disc = Circle(0.5, 45, 225, 20), ring = Circle(1, 225, 135, 8), ringInside = Circle(0.5, 225, 135, 8);
    const Line tip = {ring.back(), {-0.505, 0.863}, ringInside.back()};
    const auto head = [](int steps) { return Arc({0.15, 1.5}, {0.8, 0.5}, 90, 180, steps); };
    const Line shaft = {{0.15, 0.15}, {0.15, 1.5}, {-0.15, 1.5}, {-0.15, 0.15}};
    const Line square = Line{{0.35, 0.35}} + Circle(0.5, 54, 90, 4) + Line{{0, 1.25}};
    const Line rimStart = {{-0.05, 1.25}, {-0.05, 1.5}, {-0.05, 1.75}},
               rimEnd = {{1.25, 1.25}, {1.5, 1.5}, {1.75, 1.75}};
    const CGx2Vector wedgeCorner{-1, 1.366}, wedgeEnd{-0.5, 1.366};

    SGxWidgetShapes shapes;
    constexpr auto kAlways = SGxWidgetShapes::kAlways;
    // The shaft's triangles start at the centre and overlap the disc. The disc must come first, or
    // the middle would scale instead of move.
    shapes.handles = {
        {Widget::kMoveHandle, Widget::kMoveHandle, kAlways, kFaint, Fan({}, disc)},
        {Widget::kScaleYHandle, Widget::kScaleXHandle, kAlways, kStrong, Fan({}, shaft) + Fan({0.15, 1.5}, head(9))},
        {Widget::kScaleHandle, Widget::kScaleHandle, kAlways, kFaint, Fan({1.25, 1.25}, square)},
        {Widget::kRotateHandle, Widget::kRotateHandle, kAlways, kStrong,
         Strip(ring, ringInside) + Triangles{{tip[0], tip[1], tip[2]}}},
        {Widget::kAdjustHandle, Widget::kAdjustHandle, SGxWidgetShapes::kAdjustOption, 0, Strip(rimStart, rimEnd)},
        {Widget::kShiftYHandle, Widget::kShiftXHandle, SGxWidgetShapes::kShiftOption, kFaint,
         Fan(wedgeCorner, Circle(1, 180, 120, 6) + Line{wedgeEnd})},
    };
    // The corners go around the quadrilateral, so the end points come in the opposite order to the
    // start points.
    for (size_t i = 1; i < rimStart.size(); ++i)
        shapes.adjustFill.push_back({rimStart[i - 1], rimEnd[i - 1], rimEnd[i], rimStart[i]});

    const auto trace = [&](const Line& line, SGxWidgetShapes::ENeeds needs) {
        for (size_t i = 1; i < line.size(); ++i) shapes.outline.push_back({line[i - 1], line[i], needs});
    };
    trace({{-1, 0}, wedgeCorner, wedgeEnd}, SGxWidgetShapes::kShiftOption);
    trace({{0.15, 1.75}, rimEnd.back()}, SGxWidgetShapes::kAdjustOption);
    // At 0.15 beside the axis, a disc of radius 0.5 ends at the height sqrt(0.25 - 0.0225), about
    // 0.477.
    constexpr double kShaftLeavesDisc = 0.477;
    const Line arm = Line{{0.15, kShaftLeavesDisc}} + head(6) + Line{{-0.15, 1.5}, {-0.15, kShaftLeavesDisc}};
    for (const Line& line : {disc, ring, tip, arm, Line{{0.15, 1.25}, {1.25, 1.25}}}) trace(line, kAlways);
    return shapes;
}

} // namespace

const SGxWidgetShapes& GxGetWidgetShapes() {
    static const SGxWidgetShapes shapes = DrawUp();
    return shapes;
}

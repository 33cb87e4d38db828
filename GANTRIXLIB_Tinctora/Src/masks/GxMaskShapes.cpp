#include "masks/GxMaskContour.h"

#include <algorithm>
#include <numbers>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using Shape = std::vector<SGxMaskPointValues>;

/// A tangent of this share of the radius takes a segment through the middle of the quarter circle.
constexpr double kArcTangent = (std::numbers::sqrt2 / 2 - 0.5) * 4 / 3;
constexpr double kPresetShareOfFrame = 0.25;
constexpr CGx2Vector kRight{1, 0}, kUp{0, -1}, kLeft{-1, 0}, kDown{0, 1};

/// One side of a point at which the shape faces `outward`, between arcs of these radii. Shapes run against the clock.
SGxMaskPointValues::SSide ArcSide(CGx2Vector position, CGx2Vector outward, double radiusBefore, double radiusAfter) {
    const CGx2Vector onward{outward.y, -outward.x};
    // Adding the null vector turns -0 into 0, which is how a document should have it.
    return {position, onward * (-kArcTangent * radiusBefore) + CGx2Vector(),
            onward * (kArcTangent * radiusAfter) + CGx2Vector()};
}

SGxMaskPointValues SmoothPoint(const SGxMaskPointValues::SSide& inner, const SGxMaskPointValues::SSide& outer,
                               bool isDetached) {
    return {.inner = inner, .outer = outer, .bDetached = isDetached, .bSpline = true, .bSmooth = true};
}

Shape Square(CGx2Vector centre, double halfSide) {
    Shape shape;
    for (const CGx2Vector corner : {kLeft + kDown, kRight + kDown, kRight + kUp, kLeft + kUp}) {
        SGxMaskPointValues& point = shape.emplace_back();
        point.inner.position = point.outer.position = centre + corner * halfSide;
    }
    return shape;
}

Shape Ellipse(CGx2Vector centre, CGx2Vector innerAxes, CGx2Vector outerAxes, bool isDetached) {
    Shape shape;
    for (const CGx2Vector outward : {kRight, kUp, kLeft, kDown}) {
        const auto side = [&](CGx2Vector axes) {
            const double radius = outward.x != 0 ? axes.y : axes.x;
            return ArcSide(centre + outward * axes, outward, radius, radius);
        };
        shape.push_back(SmoothPoint(side(innerAxes), side(outerAxes), isDetached));
    }
    return shape;
}

/// The frame's border with corners of `radius`. Where two of them would meet, they become one cap.
Shape RoundedFrame(CGx2Vector size, double radius, double growth, double featherShare) {
    const double w = size.x, h = size.y, r = radius;
    const double fitting = std::min({r, w / 2, h / 2}), margin = growth * fitting;
    const double across = fitting + margin, along = r + margin, feather = featherShare * across;
    const double left = -margin, right = w + margin, top = -margin, bottom = h + margin;

    Shape shape;
    const auto add = [&](CGx2Vector place, CGx2Vector outward, std::optional<double> before,
                         std::optional<double> after) {
        const auto side = [&](double offset) {
            return ArcSide(place + outward * offset, outward, before ? *before + offset : 0,
                           after ? *after + offset : 0);
        };
        shape.push_back(SmoothPoint(side(-feather), side(feather), true));
    };
    constexpr auto kStraight = std::nullopt;
    if (std::min(w, h) / 2 > r) {
        add({right, h - r}, kRight, along, kStraight);
        add({right, r}, kRight, kStraight, along);
        add({w - r, top}, kUp, along, kStraight);
        add({r, top}, kUp, kStraight, along);
        add({left, r}, kLeft, along, kStraight);
        add({left, h - r}, kLeft, kStraight, along);
        add({r, bottom}, kDown, along, kStraight);
        add({w - r, bottom}, kDown, kStraight, along);
    } else if (w <= h) {
        add({right, r}, kRight, kStraight, along);
        add({w / 2, top}, kUp, across, across);
        add({left, r}, kLeft, along, kStraight);
        add({left, h - r}, kLeft, kStraight, along);
        add({w / 2, bottom}, kDown, across, across);
        add({right, h - r}, kRight, along, kStraight);
    } else {
        add({w - r, bottom}, kDown, kStraight, along);
        add({right, h / 2}, kRight, across, across);
        add({w - r, top}, kUp, along, kStraight);
        add({r, top}, kUp, kStraight, along);
        add({left, h / 2}, kLeft, across, across);
        add({r, bottom}, kDown, along, kStraight);
    }
    return shape;
}

Shape Vignette(CGx2Vector size, const CGxShadingMask::SVignette& vignette) {
    // A document may hold any number. Not std::clamp, which lets a NaN pass.
    const auto limit = [](double value, double least) { return std::fmax(least, std::fmin(value, 100)); };
    const double featherShare = 0.01 * limit(vignette.fFeather, 0) * 0.89 + 0.01; // 1 % to 90 %
    const double roundness = 0.01 * limit(vignette.fRoundness, -100);
    const double growth = (limit(vignette.fMidpoint, 0) - 50) * 0.0075;
    if (roundness < 0)
        return RoundedFrame(size, std::max(size.x, size.y) * (1 + 0.9 * roundness) * 0.5, growth, featherShare);

    const CGx2Vector centre = size * 0.5;
    const double radius = (centre.x + centre.y) / 2;
    const CGx2Vector axes = ((CGx2Vector{radius, radius} - centre) * roundness + centre) * (1 + growth);
    const double feather = featherShare * std::min(axes.x, axes.y);
    return Ellipse(centre, axes - CGx2Vector{feather, feather}, axes + CGx2Vector{feather, feather}, true);
}

Shape ShapeOfKind(uint32_t kind, CGx2Vector size, const CGxShadingMask::SVignette& vignette) {
    const CGx2Vector centre = size * 0.5;
    const double half = kPresetShareOfFrame * std::min(size.x, size.y);
    const CGx2Vector axes = size * std::sqrt(0.1);
    switch (kind) {
    case CGxShadingMask::kSquare:
        return Square(centre, half);
    case CGxShadingMask::kCircle:
        return Ellipse(centre, {half, half}, {half, half}, false);
    case CGxShadingMask::kFeatheredEllipse:
        return Ellipse(centre, axes * 0.8, axes, true);
    case CGxShadingMask::kVignette:
        return Vignette(size, vignette);
    default:
        return {};
    }
}

} // namespace

void CContour::MakeShape(uint32_t kind, CGx2Vector size, const SVignette& vignette) {
    if (kind == kVignette) Points().clear();
    for (const SGxMaskPointValues& values : ShapeOfKind(kind, size, vignette)) {
        CPointPair& point = Points().emplace_back(values.inner.position, mTime);
        static_cast<SGxMaskPointValues&>(point) = values;
        SetKeys(point);
    }
    mGeometryValid = false;
    SelectionChanged(true);
}

void CContour::SetShape(uint32_t kind, CGx2Vector size) {
    uint8_t keyFlag;
    BeginPointSet(keyFlag);
    MakeShape(kind, size);
    MergePointSets(keyFlag);
}

void CContour::CopyShape(const CContour& other) {
    std::vector<CPointPair> copies = other.Points();
    for (CPointPair& point : copies) {
        point.Evaluate(mTime);
        point.ClearKeys();
        point.SetKeysAtTime(mTime);
        point.bGrabbed = false;
    }
    uint8_t keyFlag;
    BeginPointSet(keyFlag);
    Points() = std::move(copies);
    MergePointSets(keyFlag);
}

} // namespace Tinctora

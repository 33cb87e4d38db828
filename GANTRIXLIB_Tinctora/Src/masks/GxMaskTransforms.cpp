#include "masks/GxMaskContour.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using CPointPair = CGxShadingMask::CPointPair;
using SSide = CPointPair::SSide;

/// The mitre of a corner that nearly folds back stops at a thousand times the distance.
constexpr double kSharpestHalfSine = 0.001;
/// A leg that turns further from its tangent runs back.
constexpr double kFoldedCosine = -0.5;
constexpr double kLeastAhead = 1e-5;
constexpr double kShortestSquaredTangent = 1e-9;

/// Whether a ray leaves the polygon of the inner Bézier controls: it crosses an even number of its legs.
bool bPointsOutward(const std::vector<CPointPair>& points, CGx2Vector origin, CGx2Vector direction) {
    bool isEven = true;
    CGx2Vector from = points.back().inner.GetNextControl() - origin;
    for (const CPointPair& point : points)
        for (const CGx2Vector corner :
             {point.inner.GetPreviousControl(), point.inner.position, point.inner.GetNextControl()}) {
            const CGx2Vector to = corner - origin;
            // A corner on the ray counts for one of its two legs: from a square's corner the ray meets the opposite
            // one.
            const double fromSide = fGxCross(direction, from), toSide = fGxCross(direction, to);
            if ((fromSide > 0) != (toSide > 0) &&
                fGxDot(from + (to - from) * (fromSide / (fromSide - toSide)), direction) > kLeastAhead)
                isEven = !isEven;
            from = to;
        }
    return isEven;
}

/// Otherwise the direction of the legs turns round once.
bool bCrossesItself(const std::vector<CPointPair>& points) {
    if (points.size() < 3) return false;
    double angle = 0;
    CGx2Vector place = points.back().inner.position, leg = place - points[points.size() - 2].inner.position;
    for (const CPointPair& point : points) {
        const CGx2Vector next = point.inner.position - place;
        if (next.fGetSquaredLength() < kShortestSquaredTangent) continue;
        angle += std::atan2(fGxCross(leg, next), fGxDot(leg, next));
        place = point.inner.position;
        leg = next;
    }
    return std::abs(std::lround(angle / (2 * std::numbers::pi))) != 1;
}

/// With y down, by the sign of the inner curve's area. Its points alone may run the other way round: those of a
/// crescent with only one between its tips.
bool bRunsClockwise(const std::vector<CPointPair>& points) {
    double area = 0;
    const SSide* from = &points.back().inner;
    for (const CPointPair& point : points) {
        const SSide& to = point.inner;
        // From the first point, which keeps the numbers small.
        const CGx2Vector origin = points[0].inner.position, a = from->position - origin;
        const CGx2Vector b = from->GetNextControl() - origin, c = to.GetPreviousControl() - origin;
        const CGx2Vector d = to.position - origin;
        area += 6 * (fGxCross(a, b) + fGxCross(c, d)) + 3 * (fGxCross(a, c) + fGxCross(b, c) + fGxCross(b, d)) +
                fGxCross(a, d);
        from = &to;
    }
    return area > 0;
}

/// How a corner at `place` moves when both of its legs move outward by 1.
CGx2Vector CornerNormal(const std::vector<CPointPair>& points, CGx2Vector place, CGx2Vector incoming,
                        CGx2Vector outgoing) {
    const CGx2Vector a = incoming.Normalized(), b = outgoing.Normalized(), along = (a + b).Normalized();
    const double halfSine = std::sin(std::acos(std::clamp(-fGxDot(a, b), -1.0, 1.0)) / 2);
    const CGx2Vector normal = CGx2Vector{-along.y, along.x} * (1 / std::max(halfSine, kSharpestHalfSine));
    // The handles of near points cross, so a ray past them tells nothing. The way round does, except in an eight.
    const bool isOutward = bCrossesItself(points) ? bPointsOutward(points, place, normal) : !bRunsClockwise(points);
    return isOutward ? normal : -normal;
}

void WidenFeather(const std::vector<CPointPair>& points, const SSide& before, CPointPair& point, const SSide& after,
                  double distance) {
    const auto push = [&](CGx2Vector place, CGx2Vector incoming, CGx2Vector outgoing) {
        return CornerNormal(points, place, incoming, outgoing) * distance;
    };
    const SSide& inner = point.inner;
    const CGx2Vector controlBefore = before.GetNextControl(), controlAfter = after.GetPreviousControl();
    if (!point.bSpline) {
        point.outer.position += push(inner.position, inner.position - controlBefore, controlAfter - inner.position);
        return;
    }

    // The handles of two near points overlap, and the leg between them runs back. There only the tangent tells the way.
    const auto isNull = [](CGx2Vector v) { return v.fGetSquaredLength() < kShortestSquaredTangent; };
    const auto unlessFolded = [&](CGx2Vector leg, CGx2Vector tangent) {
        return isNull(leg) || fGxDot(leg.Normalized(), tangent.Normalized()) < kFoldedCosine ? tangent : leg;
    };
    const CGx2Vector first = inner.GetPreviousControl(), second = inner.GetNextControl();
    // Beside a point at the same place there is no handle, but a smooth point's other one tells the way.
    const CGx2Vector arriving = point.bSmooth && isNull(inner.previous) ? inner.next : -inner.previous;
    const CGx2Vector leaving = point.bSmooth && isNull(inner.next) ? -inner.previous : inner.next;
    const CGx2Vector pushFirst = push(first, unlessFolded(first - controlBefore, arriving), arriving);
    const CGx2Vector pushSecond = push(second, leaving, unlessFolded(controlAfter - second, leaving));
    const double previousLength = inner.previous.fGetLength(), nextLength = inner.next.fGetLength();
    const auto unlessNull = [](CGx2Vector leg, CGx2Vector instead) {
        return leg.fGetSquaredLength() < kShortestSquaredTangent ? instead : leg;
    };
    // A smooth point stays on the line between its two controls.
    const CGx2Vector pushPoint =
        point.bSmooth && previousLength + nextLength > 0
            ? (pushSecond * previousLength + pushFirst * nextLength) * (1 / (previousLength + nextLength))
            : push(inner.position, unlessNull(inner.position - first, inner.position - before.position),
                   unlessNull(second - inner.position, after.position - inner.position));
    point.outer.position += pushPoint;
    point.outer.previous += (pushFirst - pushPoint) * 0.5;
    point.outer.next += (pushSecond - pushPoint) * 0.5;
}

} // namespace

bool CContour::bTransform(const SideEdit& edit, bool selectedOnly, bool setKeys) {
    bool anyChanged = false;
    for (CPointPair& point : Points()) {
        if (!setKeys && !point.bKeyAtTime) continue;
        if (point.bOuterSelected && !point.bSelected) point.bDetached = true;
        const bool movesInner = !selectedOnly || point.bSelected;
        const bool movesOuter = point.bDetached && (!selectedOnly || point.bOuterSelected);
        if (movesInner) edit(point.inner, point.bSpline);
        if (movesOuter) edit(point.outer, point.bSpline);
        if (!point.bDetached) point.outer = point.inner;
        if (movesInner || movesOuter) Commit(point);
        anyChanged |= movesInner || movesOuter;
    }
    return anyChanged;
}

void CContour::Translate(CGx2Vector delta, bool selectedOnly, bool setKeys) {
    bTransform([&](SSide& side, bool) { side.position += delta; }, selectedOnly, setKeys);
    if (setKeys) CallEditor();
}

void CContour::MoveSelection(CGx2Vector delta, bool setKeys) {
    if (bTransform([&](SSide& side, bool) { side.position += delta; }, true, setKeys)) mWidget.MoveCentre(delta);
    if (setKeys) CallEditor();
}

void CContour::TransformAboutWidget(const std::function<CGx2Vector(CGx2Vector)>& map, bool movesCornerTangents,
                                    bool selectedOnly, bool setKeys) {
    const auto mapOffset = [&](CGx2Vector offset) { return mWidget.FromWidgetAxes(map(mWidget.ToWidgetAxes(offset))); };
    const auto edit = [&](SSide& side, bool isSpline) {
        side.position = mWidget.GetCentre() + mapOffset(side.position - mWidget.GetCentre());
        if (!isSpline && !movesCornerTangents) return;
        side.previous = mapOffset(side.previous);
        side.next = mapOffset(side.next);
    };
    bTransform(edit, selectedOnly, setKeys);
    if (setKeys) CallEditor();
}

void CContour::Scale(CGx2Vector factors, bool selectedOnly, bool setKeys) {
    TransformAboutWidget([&](CGx2Vector v) { return v * factors; }, true, selectedOnly, setKeys);
}

void CContour::Shift(CGx2Vector amounts, bool selectedOnly, bool setKeys) {
    TransformAboutWidget([&](CGx2Vector v) { return v + CGx2Vector{v.y, v.x} * amounts; }, true, selectedOnly, setKeys);
}

void CContour::Rotate(double angle, bool selectedOnly, bool setKeys) {
    const double cosine = std::cos(angle), sine = std::sin(angle);
    TransformAboutWidget([&](CGx2Vector v) { return v.Turned(cosine, -sine); }, false, selectedOnly, setKeys);
}

void CContour::Adjust(double distance, bool selectedOnly, bool setKeys) {
    if (Points().size() < 2) return;
    for (size_t i = 0; i < Points().size(); ++i) {
        CPointPair& point = Points()[i];
        if (!point.bTakesPart(selectedOnly) || (!setKeys && !point.bKeyAtTime)) continue;
        WidenFeather(Points(), PointBefore(i).inner, point, PointAfter(i).inner, distance);
        point.bDetached = true;
        Commit(point);
    }
    if (setKeys) CallEditor();
}

void CContour::MoveTangent(CGx2Vector delta, bool setKeys) {
    const auto point = std::find_if(Points().begin(), Points().end(), std::mem_fn(&CPointPair::bGrabbed));
    if (point == Points().end() || (!setKeys && !point->bKeyAtTime)) return;

    SSide& side = point->GetSide(mGrabbedInner);
    CGx2Vector &moved = mGrabbedNext ? side.next : side.previous, &opposite = mGrabbedNext ? side.previous : side.next;
    moved += delta;
    if (point->bSmooth) opposite = moved.Normalized() * -opposite.fGetLength();
    if (!point->bDetached) point->outer = point->inner;
    Commit(*point);
    if (setKeys) CallEditor();
}

bool CContour::CWidget::bIsActive() const { return mContour.bIsWidgetActive(); }

void CContour::CWidget::Translate(CGx2Vector delta, bool selectedOnly, bool setKeys) {
    mContour.Translate(delta, selectedOnly, setKeys);
}

void CContour::CWidget::Scale(CGx2Vector factors, bool selectedOnly, bool setKeys) {
    mContour.Scale(factors, selectedOnly, setKeys);
}

void CContour::CWidget::Shift(CGx2Vector amounts, bool selectedOnly, bool setKeys) {
    mContour.Shift(amounts, selectedOnly, setKeys);
}

void CContour::CWidget::Rotate(double angle, bool selectedOnly, bool setKeys) {
    mContour.Rotate(angle, selectedOnly, setKeys);
}

void CContour::CWidget::Adjust(double amount, bool selectedOnly, bool setKeys) {
    mContour.Adjust(amount, selectedOnly, setKeys);
}

} // namespace Tinctora

#include "masks/GxMaskContour.h"

#include <algorithm>
#include <cmath>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using CPointPair = CGxShadingMask::CPointPair;
using SSide = CPointPair::SSide;

/// The mitre of a corner that nearly folds back stops at a thousand times the distance.
constexpr double kSharpestHalfSine = 0.001;
/// Beside a leg that is short against the other, such as the one that closes an outline a little past its first point,
/// the mitre stops at twice the distance.
constexpr double kHalfSineBesideStub = 0.5;
constexpr double kLongestStub = 0.2;
/// A leg that turns further from its tangent runs back.
constexpr double kFoldedCosine = -0.5;
/// A short leg to a corner that turns further from the line between the two points tells nothing.
constexpr double kStrayCosine = 0.5;
constexpr double kLeastAhead = 1e-5;
constexpr size_t kLegsOfCurve = 8;
/// Of what an outline sweeps about its centre.
constexpr double kLeastShareOfOneWay = 0.95;
constexpr double kShortestSquaredTangent = 1e-9;

/// The inner outline in short legs, kLegsOfCurve from each point to the next.
std::vector<CGx2Vector> TraceOutline(const std::vector<CPointPair>& points) {
    std::vector<CGx2Vector> outline;
    outline.reserve(points.size() * kLegsOfCurve);
    for (size_t i = 0; i < points.size(); ++i) {
        const CPointPair &from = points[i], &to = points[(i + 1) % points.size()];
        const CGx2Vector a = from.inner.position, d = to.inner.position;
        const bool isCurve = from.bSpline || to.bSpline;
        const CGx2Vector b = isCurve ? from.inner.GetNextControl() : a, c = isCurve ? to.inner.GetPreviousControl() : d;
        for (size_t leg = 0; leg < kLegsOfCurve; ++leg) {
            const double t = double(leg) / kLegsOfCurve, u = 1 - t;
            outline.push_back(a * (u * u * u) + b * (3 * u * u * t) + c * (3 * u * t * t) + d * (t * t * t));
        }
    }
    return outline;
}

/// Whether a ray leaves the outline: it crosses an even number of its legs.
bool bPointsOutward(const std::vector<CGx2Vector>& outline, CGx2Vector origin, CGx2Vector direction) {
    bool isEven = true;
    CGx2Vector from = outline.back() - origin;
    for (const CGx2Vector corner : outline) {
        const CGx2Vector to = corner - origin;
        // A corner on the ray counts for one of its two legs: from a square's corner the ray meets the opposite one.
        const double fromSide = fGxCross(direction, from), toSide = fGxCross(direction, to);
        if ((fromSide > 0) != (toSide > 0) &&
            fGxDot(from + (to - from) * (fromSide / (fromSide - toSide)), direction) > kLeastAhead)
            isEven = !isEven;
        from = to;
    }
    return isEven;
}

/// 1 when the outline runs round its centre with the hands of a clock, -1 when against them. 0 when it also runs back,
/// by more than the small loop of a last point that was set past the first.
int nGetWayRound(const std::vector<CGx2Vector>& outline) {
    CGx2Vector centre;
    for (const CGx2Vector place : outline) centre += place * (1.0 / outline.size());
    double area = 0, sweptArea = 0;
    CGx2Vector from = outline.back();
    for (const CGx2Vector to : outline) {
        const double swept = fGxCross(from - centre, to - centre);
        area += swept;
        sweptArea += std::abs(swept);
        from = to;
    }
    return std::abs(area) < kLeastShareOfOneWay * sweptArea ? 0 : area > 0 ? 1 : -1;
}

/// To the right of one who walks along two legs, with y down.
CGx2Vector SideOf(CGx2Vector incoming, CGx2Vector outgoing) {
    const CGx2Vector along = (incoming.Normalized() + outgoing.Normalized()).Normalized();
    return {-along.y, along.x};
}

/// Whether the outside lies on that side of a point. The handles of near points cross, so only the outline tells.
bool bIsOutsideAtRight(const std::vector<CGx2Vector>& outline, size_t point) {
    const size_t count = outline.size(), index = point * kLegsOfCurve;
    const auto legTo = [&](size_t step) { // to the next place that is another
        CGx2Vector leg;
        for (size_t i = 1; i < count && leg.fGetSquaredLength() < kShortestSquaredTangent; ++i)
            leg = outline[(index + i * step) % count] - outline[index];
        return leg;
    };
    return bPointsOutward(outline, outline[index], SideOf(-legTo(count - 1), legTo(1)));
}

/// How a corner moves when both of its legs move to the right by 1.
CGx2Vector CornerNormal(CGx2Vector incoming, CGx2Vector outgoing, double sharpest = kSharpestHalfSine) {
    const double cosine = std::clamp(-fGxDot(incoming.Normalized(), outgoing.Normalized()), -1.0, 1.0);
    return SideOf(incoming, outgoing) * (1 / std::max(std::sin(std::acos(cosine) / 2), sharpest));
}

/// Moves the outer side by `distance` to the right.
void WidenFeather(const SSide& before, CPointPair& point, const SSide& after, double distance) {
    const auto push = [&](CGx2Vector incoming, CGx2Vector outgoing) {
        return CornerNormal(incoming, outgoing) * distance;
    };
    const SSide& inner = point.inner;
    const CGx2Vector controlBefore = before.GetNextControl(), controlAfter = after.GetPreviousControl();
    if (!point.bSpline) {
        // The handle of a near neighbour ends about here, and what is left of the leg may point anywhere.
        const auto unlessAstray = [](CGx2Vector leg, CGx2Vector chord) {
            const double leastCosine = leg.fGetLength() < chord.fGetLength() / 2 ? kStrayCosine : kFoldedCosine;
            return fGxDot(leg.Normalized(), chord.Normalized()) < leastCosine ? chord : leg;
        };
        const CGx2Vector arriving = inner.position - before.position, leaving = after.position - inner.position;
        const auto [shorter, longer] = std::minmax({arriving.fGetLength(), leaving.fGetLength()});
        const bool hasStub = shorter < kLongestStub * longer;
        point.outer.position += CornerNormal(unlessAstray(inner.position - controlBefore, arriving),
                                             unlessAstray(controlAfter - inner.position, leaving),
                                             hasStub ? kHalfSineBesideStub : kSharpestHalfSine) *
                                distance;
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
    const CGx2Vector pushFirst = push(unlessFolded(first - controlBefore, arriving), arriving);
    const CGx2Vector pushSecond = push(leaving, unlessFolded(controlAfter - second, leaving));
    const double previousLength = inner.previous.fGetLength(), nextLength = inner.next.fGetLength();
    const auto unlessNull = [](CGx2Vector leg, CGx2Vector instead) {
        return leg.fGetSquaredLength() < kShortestSquaredTangent ? instead : leg;
    };
    // A smooth point stays on the line between its two controls.
    const CGx2Vector pushPoint =
        point.bSmooth && previousLength + nextLength > 0
            ? (pushSecond * previousLength + pushFirst * nextLength) * (1 / (previousLength + nextLength))
            : push(unlessNull(inner.position - first, inner.position - before.position),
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
    const std::vector<CGx2Vector> outline = TraceOutline(Points());
    const int wayRound = nGetWayRound(outline);
    for (size_t i = 0; i < Points().size(); ++i) {
        CPointPair& point = Points()[i];
        if (!point.bTakesPart(selectedOnly) || (!setKeys && !point.bKeyAtTime)) continue;
        const bool isOutsideAtRight = wayRound ? wayRound < 0 : bIsOutsideAtRight(outline, i);
        WidenFeather(PointBefore(i).inner, point, PointAfter(i).inner, isOutsideAtRight ? distance : -distance);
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

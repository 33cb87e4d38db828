#include "masks/GxMaskContour.h"

#include <algorithm>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using CPointPair = CGxShadingMask::CPointPair;

constexpr size_t kRememberedPlacements = 5;

/// Calls `visit(position, selected)` for those sides of each point, the inner first.
template <class Points, class Visit>
void ForEachHandle(Points& points, uint32_t side, Visit visit) {
    for (auto& point : points) {
        if (side != CGxShadingMask::kOuter) visit(point.inner.position, point.bSelected);
        if (side != CGxShadingMask::kInner) visit(point.outer.position, point.bOuterSelected);
    }
}

void Pick(bool& selected, uint32_t mode) {
    selected = mode == CContour::kToggle ? !selected : mode != CContour::kRemove;
}

/// The middle of the selected places; of all, when fewer than two are.
CGx2Vector MiddleOf(const std::vector<CPointPair>& points) {
    struct SSum {
        CGx2Vector total;
        double count = 0;
    } all, selected;
    const auto add = [&](CGx2Vector place, bool isSelected) {
        all = {all.total + place, all.count + 1};
        if (isSelected) selected = {selected.total + place, selected.count + 1};
    };
    for (const CPointPair& point : points) {
        add(point.inner.position, point.bSelected);
        if (point.bDetached) add(point.outer.position, point.bOuterSelected);
    }
    const SSum& sum = selected.count >= 2 ? selected : all;
    return sum.total / CGx2Vector{sum.count, sum.count};
}

} // namespace

void CContour::SelectionChanged(bool recentre) {
    UpdateSelection(recentre);
    CallEditor();
}

void CContour::SelectAll(bool selected) {
    for (CPointPair& point : Points()) point.bSelected = point.bOuterSelected = selected;
    SelectionChanged();
}

void CContour::DeselectInnerPoints() {
    for (CPointPair& point : Points()) point.bSelected = false;
    SelectionChanged();
}

void CContour::SelectNearest(CGx2Vector position, double maxDistance, uint32_t mode, uint32_t side) {
    if (mode == kReplace) ForEachHandle(Points(), kBothSides, [](CGx2Vector, bool& selected) { selected = false; });
    bool* nearest = nullptr;
    ForEachHandle(Points(), side, [&](CGx2Vector place, bool& selected) {
        const double distance = (position - place).fGetLength();
        if (!(distance < maxDistance)) return;
        maxDistance = distance;
        nearest = &selected;
    });
    if (nearest) Pick(*nearest, mode);
    if (nearest || (mode == kReplace && !Points().empty())) SelectionChanged();
}

void CContour::SelectInRect(CGx2Vector corner, CGx2Vector otherCorner, uint32_t mode, uint32_t side) {
    const auto isBetween = [](double value, double a, double b) {
        return std::min(a, b) <= value && value <= std::max(a, b);
    };
    ForEachHandle(Points(), side, [&](CGx2Vector place, bool& selected) {
        if (isBetween(place.x, corner.x, otherCorner.x) && isBetween(place.y, corner.y, otherCorner.y))
            Pick(selected, mode);
        else if (mode == kReplace)
            selected = false;
    });
    SelectionChanged();
}

bool CContour::bHitPoint(CGx2Vector position, double maxDistance, uint32_t side, bool selectedOnly) const {
    bool isHit = false;
    ForEachHandle(Points(), side, [&](CGx2Vector place, bool selected) {
        isHit |= (selected || !selectedOnly) && (position - place).fGetLength() < maxDistance;
    });
    return isHit;
}

bool CContour::bGrabTangent(CGx2Vector position, double maxDistance, uint32_t side) {
    for (SPointSet& set : mSets)
        for (CPointPair& point : set.points) point.bGrabbed = false;

    CPointPair* nearest = nullptr;
    const auto tryHandles = [&](CPointPair& point, bool isInner) {
        const CPointPair::SSide& handles = point.GetSide(isInner);
        for (const bool isNext : {false, true}) {
            const double distance =
                (handles.position + (isNext ? handles.next : handles.previous) - position).fGetLength();
            if (!(distance < maxDistance)) continue;
            maxDistance = distance;
            nearest = &point;
            mGrabbedInner = isInner;
            mGrabbedNext = isNext;
        }
    };
    for (CPointPair& point : Points()) {
        if (point.bSpline && side != kOuter) tryHandles(point, true);
        if (point.bSpline && side != kInner && point.bDetached) tryHandles(point, false);
    }
    if (nearest) nearest->bGrabbed = true;
    return nearest;
}

void CContour::UpdateSelection(bool recentre) {
    SPointSet& set = mSets[mEditSet];
    set.bHasSelection = std::any_of(set.points.begin(), set.points.end(), std::mem_fn(&CPointPair::bIsAnySelected));
    if (set.points.empty()) return;

    std::vector<bool> selection;
    for (const CPointPair& point : set.points)
        selection.insert(selection.end(), {point.bSelected, point.bOuterSelected && point.bDetached});

    auto& placements = set.placements;
    recentre |= placements.empty();
    if (!placements.empty())
        placements[0] = {std::move(placements[0].selection), mWidget.GetCentre(), mWidget.fGetAngle()};
    const auto known = std::find_if(placements.begin(), placements.end(),
                                    [&](const SWidgetPosition& placement) { return placement.selection == selection; });
    if (known != placements.end())
        std::rotate(placements.begin(), known, known + 1);
    else
        placements.insert(placements.begin(), {std::move(selection), mWidget.GetCentre(), mWidget.fGetAngle()});
    if (placements.size() > kRememberedPlacements) placements.pop_back();

    SWidgetPosition& latest = placements.front();
    if (recentre) {
        latest.centre = MiddleOf(set.points);
        latest.fAngle = 0;
    }
    mWidget.SetPosition(latest.centre, latest.fAngle);
}

bool CContour::bIsWidgetActive() const {
    return std::any_of(Points().begin(), Points().end(), [this](const CPointPair& point) {
        return point.bKeyAtTime && point.bTakesPart(GetEditSet().bHasSelection);
    });
}

} // namespace Tinctora

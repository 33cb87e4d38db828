#include "masks/GxMaskContour.h"

#include <algorithm>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using CPointPair = CGxShadingMask::CPointPair;
using SSide = CPointPair::SSide;

/// In pixels.
constexpr double kTangentOfLonePoint = 10, kLongestNewTangent = 20;

CGx2Vector Mix(CGx2Vector a, CGx2Vector b, double u) { return a + (b - a) * u; }

/// De Casteljau's construction of the point at `u`.
SSide SplitCurve(const SSide& from, const SSide& to, double u) {
    const CGx2Vector middle = Mix(from.GetNextControl(), to.GetPreviousControl(), u);
    const CGx2Vector before = Mix(Mix(from.position, from.GetNextControl(), u), middle, u);
    const CGx2Vector after = Mix(middle, Mix(to.GetPreviousControl(), to.position, u), u);
    const CGx2Vector place = Mix(before, after, u);
    return {place, (before - place) * 0.5, (after - place) * 0.5};
}

SGxMaskPointValues SplitSegment(const SGxMaskPointValues& from, const SGxMaskPointValues& to, double u) {
    const auto split = [&](const SSide& a, const SSide& b) {
        return from.bSpline || to.bSpline ? SplitCurve(a, b, u) : SSide{Mix(a.position, b.position, u), {}, {}};
    };
    return {.inner = split(from.inner, to.inner),
            .outer = split(from.outer, to.outer),
            .fFalloffWeight = std::lerp(from.fFalloffWeight, to.fFalloffWeight, u),
            .fFalloffExponent = std::lerp(from.fFalloffExponent, to.fFalloffExponent, u),
            .bDetached = from.bDetached || to.bDetached,
            .bSpline = from.bSpline || to.bSpline,
            .bSmooth = from.bSpline || to.bSpline};
}

/// Without keys. Tangents that were set belong to keys, so the new curve finds its own.
CGxAnimation CurveOfKind(const CGxAnimation& model) {
    const uint32_t interpolation = model.nGetInterpolation();
    return CGxAnimation(interpolation == CGxAnimation::kHermite ? CGxAnimation::kFiniteDiff : interpolation,
                        model.nGetExtrapolation());
}

double fGetNextTimeOfEither(const CPointPair& a, const CPointPair& b, double time) {
    return std::min(a.fGetNextTimeOfAnyCurve(time), b.fGetNextTimeOfAnyCurve(time));
}

/// Whether the values of either point glide towards `time`, rather than hold or stand still.
bool bAnyGlidesTo(double time, std::initializer_list<const CPointPair*> points) {
    return std::any_of(points.begin(), points.end(), [&](const CPointPair* point) {
        return std::any_of(point->curves.begin(), point->curves.begin() + CPointPair::kValueCurveCount,
                           [&](const CGxAnimation& curve) {
                               const CGxAnimation::SKey* key = curve.pGetKeyAt(time);
                               if (!key) key = curve.pGetKeyAfter(time);
                               return key && key->nFlag;
                           });
    });
}

CGx2Vector TangentTowards(CGx2Vector offset) {
    return offset.fGetLength() > 2 * kLongestNewTangent ? offset.Normalized() * kLongestNewTangent : offset * 0.5;
}

void AlignTangents(SSide& side) {
    if (bGxAreParallel(side.next, side.previous)) return;
    const CGx2Vector backward = (side.previous - side.next).Normalized();
    side.previous = backward * side.previous.fGetLength();
    side.next = backward * -side.next.fGetLength();
}

} // namespace

CPointPair* CContour::poInsertPoint(uint32_t index, double u) {
    if (index >= Points().size()) return nullptr;
    CPointPair from = Points()[index], to = PointAfter(index);
    CPointPair added(CGx2Vector(), mTime);
    std::transform(from.curves.begin(), from.curves.end(), added.curves.begin(), CurveOfKind);
    for (double time = -DBL_MAX; (time = fGetNextTimeOfEither(from, to, time)) < DBL_MAX;) {
        from.Evaluate(time);
        to.Evaluate(time);
        static_cast<SGxMaskPointValues&>(added) = SplitSegment(from, to, u);
        added.SetKeysAtTime(time);
        added.SetKeyFlagsAtTime(time, bAnyGlidesTo(time, {&from, &to}));
    }

    // The tangents that reach towards the new point are shorter by one factor at all times, which needs no new keys.
    for (const uint32_t axis : {0, 1})
        for (const auto& [next, previous] : {std::pair(CPointPair::kInnerNext, CPointPair::kInnerPrevious),
                                             std::pair(CPointPair::kOuterNext, CPointPair::kOuterPrevious)}) {
            Points()[index].curves[next + axis].ScaleValues(u);
            PointAfter(index).curves[previous + axis].ScaleValues(1 - u);
        }
    const auto place = Points().insert(Points().begin() + index + 1, std::move(added));
    EvaluatePoints();
    return &*place;
}

void CContour::AddPoint(CGx2Vector position, double tolerance, uint32_t side) {
    if (GetEditSet().bHasSelection) SelectAll(false);
    CGx2Vector hit;
    int index;
    double parameter;
    CPointPair& added = bSnap(hit, position, tolerance, side, index, parameter)
                            ? *poInsertPoint(index, parameter)
                            : Points().emplace_back(position, mTime);
    added.bSelected = true;
    mSets[0].fStart = std::min(mSets[0].fStart, mTime);
    mGeometryValid = false;
    SelectionChanged(true);
}

void CContour::DeleteSelectedPoints(bool setKeys) {
    if (std::erase_if(Points(), std::mem_fn(&CPointPair::bSelected)) > 0) mGeometryValid = false;
    for (CPointPair& point : Points()) {
        if (!point.bOuterSelected || (!setKeys && !point.bKeyAtTime)) continue;
        point.bDetached = point.bOuterSelected = false;
        point.outer = point.inner;
        Commit(point);
    }
    SelectionChanged();
}

void CContour::MakeSpline(size_t index) {
    CPointPair& point = Points()[index];
    point.bSpline = true;
    for (const bool isInner : {true, false}) {
        SSide& side = point.GetSide(isInner);
        const bool isAlone = Points().size() == 1;
        side.previous = isAlone ? CGx2Vector{-kTangentOfLonePoint, 0}
                                : TangentTowards(PointBefore(index).GetSide(isInner).position - side.position);
        side.next = isAlone ? CGx2Vector{kTangentOfLonePoint, 0}
                            : TangentTowards(PointAfter(index).GetSide(isInner).position - side.position);
    }
}

void CContour::SetPointType(bool spline, bool smooth, bool setKeys) {
    for (size_t i = 0; i < Points().size(); ++i) {
        CPointPair& point = Points()[i];
        if (!point.bIsAnySelected() || (!setKeys && !point.bKeyAtTime)) continue;
        if (point.bSpline == spline && (!spline || point.bSmooth == smooth)) continue;

        if (!spline) {
            point.bSpline = false;
            point.inner.previous = point.inner.next = point.outer.previous = point.outer.next = {};
        } else if (!point.bSpline) {
            MakeSpline(i);
        }
        if (spline && smooth && !point.bSmooth && Points().size() > 1) {
            AlignTangents(point.inner);
            AlignTangents(point.outer);
        }
        point.bSmooth = spline && smooth;
        if (!point.bDetached) point.outer = point.inner;
        Commit(point);
    }
    if (setKeys) CallEditor();
}

void CContour::SetAllPointTypes(bool spline, bool smooth, bool setKeys) {
    SelectAll(true);
    SetPointType(spline, smooth, setKeys);
}

void CContour::GetAverageFalloff(double& exponent, double& weight, bool& isMixed, bool selectedOnly) const {
    exponent = weight = 0;
    isMixed = false;
    const CPointPair* first = nullptr;
    double count = 0;
    for (const CPointPair& point : Points()) {
        if (!point.bTakesPart(selectedOnly)) continue;
        if (!first) first = &point;
        isMixed |= std::abs(point.fFalloffExponent - first->fFalloffExponent) > kGxKeyTolerance ||
                   std::abs(point.fFalloffWeight - first->fFalloffWeight) > kGxKeyTolerance;
        exponent += point.fFalloffExponent;
        weight += point.fFalloffWeight;
        ++count;
    }
    if (!first) return;
    exponent /= count;
    weight /= count;
}

void CContour::AdjustFalloff(double exponent, double weight, bool selectedOnly, bool setKeys) {
    double meanExponent, meanWeight;
    bool isMixed;
    GetAverageFalloff(meanExponent, meanWeight, isMixed, selectedOnly);
    for (CPointPair& point : Points()) {
        if (!point.bTakesPart(selectedOnly) || (!setKeys && !point.bKeyAtTime)) continue;
        point.fFalloffExponent = std::clamp(point.fFalloffExponent + (exponent - meanExponent), 0.0, 1.0);
        point.fFalloffWeight = std::clamp(point.fFalloffWeight + (weight - meanWeight), 0.0, 1.0);
        SetKeys(point);
    }
    UpdateOutlineFalloff();
}

} // namespace Tinctora

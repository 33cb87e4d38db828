#include "masks/GxMaskContour.h"

#include <algorithm>
#include <utility>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using CPointPair = CGxShadingMask::CPointPair;

/// What parts the start of a set from the keys on either side of it: one frame.
constexpr double kGap = 1;

std::optional<double> FirstKeyAfter(const CContour::SPointSet& set, double time) {
    double first = DBL_MAX;
    for (const CPointPair& point : set.points) first = std::min(first, point.fGetNextTimeOfAnyCurve(time));
    return first < DBL_MAX ? std::optional(first) : std::nullopt;
}

/// False, and nothing, unless both have equally many points.
bool bMergeKeys(CContour::SPointSet& target, const CContour::SPointSet& source) {
    if (target.points.size() != source.points.size()) return false;
    for (size_t i = 0; i < target.points.size(); ++i) target.points[i].MergeKeys(source.points[i]);
    return true;
}

/// Between neighbours that leave no room it stays.
double fMoveBetween(double from, double to, double lower, double upper) {
    return lower > upper ? from : std::clamp(to, lower, upper);
}

bool bHaveSameTimes(const CGxAnimation& a, const CGxAnimation& b) {
    return std::equal(a.GetKeys().begin(), a.GetKeys().end(), b.GetKeys().begin(), b.GetKeys().end(),
                      [](const auto& x, const auto& y) { return std::abs(x.fTime - y.fTime) <= kGxKeyTolerance; });
}

/// The inner curves of the points that are keyed like the first.
std::vector<CGxAnimation*> InnerCurvesKeyedAlike(std::vector<CPointPair>& points) {
    std::vector<CGxAnimation*> curves;
    for (CPointPair& point : points) {
        const std::span<CGxAnimation> inner(point.curves.data(), CPointPair::kInnerCurveCount);
        const auto isAlike = [&](const CGxAnimation& curve) { return bHaveSameTimes(curve, points[0].curves[0]); };
        if (std::all_of(inner.begin(), inner.end(), isAlike))
            for (CGxAnimation& curve : inner) curves.push_back(&curve);
    }
    return curves;
}

} // namespace

size_t CContour::nGetSetAt(double time) const {
    size_t index = 0;
    while (index + 1 < mSets.size() && mSets[index + 1].fStart <= time + kGxKeyTolerance) ++index;
    return index;
}

CContour::SPointSet* CContour::pFindSet(double time) {
    SPointSet& set = mSets[nGetSetAt(time)];
    return set.fStart <= time + kGxKeyTolerance ? &set : nullptr;
}

CContour::SPointSet* CContour::pFindSetStartingAt(double time) {
    SPointSet* set = pFindSet(time);
    return set && set->fStart >= time - kGxKeyTolerance ? set : nullptr;
}

double CContour::fGetNextSetStart() const { return mEditSet + 1 < mSets.size() ? mSets[mEditSet + 1].fStart : DBL_MAX; }

void CContour::EvaluatePoints() {
    for (CPointPair& point : Points()) point.Evaluate(mTime);
    mGeometryValid = false;
}

void CContour::Reevaluate() {
    mEditSet = nGetSetAt(mTime);
    EvaluatePoints();
    UpdateSelection(false);
}

void CContour::FollowTime() {
    if (nGetSetAt(mTime) == mEditSet)
        EvaluatePoints();
    else
        Reevaluate();
}

void CContour::SetTime(double time) {
    if (std::abs(time - mTime) <= kGxKeyTolerance) return;
    mTime = time;
    FollowTime();
}

void CContour::BeginPointSet(uint8_t& keyFlag) {
    // The first shape holds also before its start.
    if (mTime < GetEditSet().fStart - kGxKeyTolerance && !Points().empty()) mSets[0].fStart = mTime - kGap;

    keyFlag = 0;
    for (CPointPair& point : Points()) {
        uint8_t flag;
        if (point.bGetKeyFlagAtTime(mTime, flag)) keyFlag |= flag;
        point.bGrabbed = false;
    }

    std::vector<SPointSet> added(1);
    added[0].fStart = mTime;
    if (FirstKeyAfter(GetEditSet(), mTime) && mTime + kGap < fGetNextSetStart()) {
        SPointSet& later = added.emplace_back();
        later.fStart = mTime + kGap;
        later.points = Points();
        for (CPointPair& point : later.points) {
            if (point.fGetLastTimeOfAnyCurve() < later.fStart) point.SetKeysAtTime(later.fStart);
            point.TruncateBefore(later.fStart);
        }
    }

    if (mTime - kGxKeyTolerance > GetEditSet().fStart) {
        for (CPointPair& point : Points()) {
            uint32_t kind;
            if (point.fGetFirstKeyTime(kind) > mTime - kGap) point.SetKeysAtTime(mTime - kGap);
            point.TruncateAfter(mTime - kGap);
        }
        ++mEditSet;
    } else {
        mSets.erase(mSets.begin() + mEditSet);
    }
    mSets.insert(mSets.begin() + mEditSet, std::make_move_iterator(added.begin()),
                 std::make_move_iterator(added.end()));
    mGeometryValid = false;
}

void CContour::MergePointSets(uint8_t keyFlag) {
    if (!Points().empty()) {
        if (mEditSet + 1 < mSets.size() && bMergeKeys(mSets[mEditSet], mSets[mEditSet + 1]))
            mSets.erase(mSets.begin() + mEditSet + 1);
        if (mEditSet > 0 && bMergeKeys(mSets[mEditSet - 1], mSets[mEditSet])) mSets.erase(mSets.begin() + mEditSet);
    }
    Reevaluate();
    for (CPointPair& point : Points()) point.SetKeyFlagsAtTime(mTime, keyFlag);
    CallEditor();
}

bool CContour::bIsAnimated() const {
    return mSets.size() > 1 || std::any_of(Points().begin(), Points().end(), std::mem_fn(&CPointPair::bIsAnimated));
}

double CContour::fGetFirstKeyTime(bool selectedOnly, uint32_t& kind) const {
    const SPointSet& first = mSets.front();
    std::pair best(first.fStart + kGxKeyTolerance, GxKeyKind::kPointSetStartWithSelection);
    for (const CPointPair& point : first.points) {
        uint32_t keyKind = GxKeyKind::kInterpolated;
        const double time = point.fGetFirstKeyTime(keyKind);
        if (point.bIsAnySelected()) best = std::min(best, {time, keyKind});
    }
    kind = selectedOnly ? best.second : GxKeyKind::kPointSetStart;
    return kind <= GxKeyKind::kHeld ? best.first : first.fStart;
}

double CContour::fGetNextKeyTime(double time, bool selectedOnly, uint32_t& kind) const {
    const size_t index = nGetSetAt(time);
    std::optional<std::pair<double, uint32_t>> best;
    for (const CPointPair& point : mSets[index].points) {
        uint32_t keyKind = GxKeyKind::kInterpolated;
        const double next = point.fGetNextKeyTime(time, keyKind);
        const std::pair key(next, point.bTakesPart(selectedOnly) ? keyKind : GxKeyKind::kOutsideSelection);
        if (next > time && (!best || key < *best)) best = key;
    }
    if (best) {
        kind = best->second;
        return best->first;
    }
    if (index + 1 == mSets.size()) return time - 1;
    kind = selectedOnly ? GxKeyKind::kPointSetStartWithSelection : GxKeyKind::kPointSetStart;
    return mSets[index + 1].fStart;
}

void CContour::ToggleKey(bool selectedOnly) {
    if (std::abs(mTime - GetEditSet().fStart) <= kGxKeyTolerance) return;
    if (Points().empty()) SetShape(kFree, {});

    bool anyKeyed = false, allHeld = true;
    for (const CPointPair& point : Points()) {
        uint8_t flag;
        if (!point.bTakesPart(selectedOnly) || !point.bGetKeyFlagAtTime(mTime, flag)) continue;
        anyKeyed = true;
        allHeld &= flag == 0;
    }
    for (CPointPair& point : Points()) {
        if (!point.bTakesPart(selectedOnly)) continue;
        if (anyKeyed)
            point.SetKeyFlagsAtTime(mTime, allHeld);
        else
            point.SetKeysAtTime(mTime);
    }
    mSets[mEditSet].fStart = std::min(GetEditSet().fStart, mTime);
    CallEditor();
}

void CContour::DeleteSetStart(size_t index) {
    SPointSet& set = mSets[index];
    if (const std::optional<double> next = FirstKeyAfter(set, set.fStart)) {
        for (CPointPair& point : set.points) {
            point.Evaluate(*next);
            point.SetKeysAtTime(*next);
            point.DeleteKeyAt(set.fStart);
        }
        set.fStart = *next;
    } else {
        if (index > 0 && index + 1 < mSets.size()) bMergeKeys(mSets[index - 1], set);
        mSets.erase(mSets.begin() + index);
        if (mSets.empty()) mSets.emplace_back();
    }
    Reevaluate();
}

void CContour::DeleteKey(double time, bool selectedOnly) {
    if (const SPointSet* starting = pFindSetStartingAt(time); starting && !selectedOnly)
        return DeleteSetStart(size_t(starting - mSets.data()));

    SPointSet* set = pFindSet(time);
    if (!set) return;
    for (CPointPair& point : set->points)
        if (point.bTakesPart(selectedOnly)) point.DeleteKeyAt(time);
    EvaluatePoints();
}

void CContour::DeleteKeyAtCurrentTime(bool selectedOnly) {
    DeleteKey(mTime, selectedOnly);
    CallEditor();
}

void CContour::MoveSetStart(size_t index, double to) {
    SPointSet& set = mSets[index];
    const double nextStart = index + 1 < mSets.size() ? mSets[index + 1].fStart : DBL_MAX;
    double taken = -DBL_MAX;
    if (index > 0) {
        taken = mSets[index - 1].fStart;
        for (const CPointPair& point : mSets[index - 1].points) taken = std::max(taken, point.fGetLastTimeOfAnyCurve());
    }
    const double target =
        fMoveBetween(set.fStart, to, taken + kGap, FirstKeyAfter(set, set.fStart).value_or(nextStart) - kGap);
    if (std::abs(target - set.fStart) >= kGxKeyTolerance) {
        for (CPointPair& point : set.points) point.MoveKey(set.fStart, target);
        set.fStart = target;
    }
    Reevaluate();
}

void CContour::MoveKey(double from, double to, bool selectedOnly) {
    if (const SPointSet* starting = pFindSetStartingAt(from); starting && !selectedOnly)
        return MoveSetStart(size_t(starting - mSets.data()), to);

    SPointSet* set = pFindSet(from);
    if (!set) return;
    const double target =
        fMoveBetween(from, to, set->fStart + kGap, set == &mSets.back() ? DBL_MAX : set[1].fStart - kGap);
    if (std::abs(target - from) <= kGxKeyTolerance) return;
    for (CPointPair& point : set->points)
        if (point.bTakesPart(selectedOnly)) point.MoveKey(from, target);
    EvaluatePoints();
}

void CContour::CopyKey(double from, double to, uint8_t flag) {
    const SPointSet* source = pFindSet(from);
    SPointSet* target = pFindSet(to);
    if (!source || !target || source->points.size() != target->points.size()) return;
    for (size_t i = 0; i < source->points.size(); ++i) target->points[i].CopyKey(source->points[i], from, to, flag);
    EvaluatePoints();
}

void CContour::RemoveAnimation(bool keepSets) {
    if (!keepSets) {
        std::swap(mSets[0], mSets[mEditSet]);
        mSets.resize(1);
        mEditSet = 0;
        mSets[0].fStart = 0;
    }
    for (CPointPair& point : Points()) {
        if (!point.bTakesPart(keepSets)) continue;
        point.ClearKeys();
        point.SetKeysAtTime(GetEditSet().fStart);
    }
    CallEditor();
}

void CContour::ReduceKeys(double start, double time, double tolerance) {
    SPointSet* set = pFindSet(time);
    if (!set || set->fStart > start + kGxKeyTolerance) return;

    const std::vector<CGxAnimation*> curves = InnerCurvesKeyedAlike(set->points);
    std::vector<double> errors;
    CGxAnimation::ComputeKeyReductionErrors({curves.data(), curves.size()}, errors, tolerance, true);
    for (size_t key = errors.size(); key-- > 0;)
        if (errors[key] < DBL_MAX)
            for (CGxAnimation* curve : curves) curve->DeleteKey(uint32_t(key));
    EvaluatePoints();
    CallEditor();
}

bool CContour::bIsStatic() const {
    return mSets.size() == 1 && std::all_of(Points().begin(), Points().end(), std::mem_fn(&CPointPair::bIsStatic));
}

void CContour::ShiftKeyTimes(double offset, bool skipStatic) {
    if (skipStatic && bIsStatic()) return;
    for (SPointSet& set : mSets) {
        set.fStart += offset;
        for (CPointPair& point : set.points) point.ShiftKeyTimes(offset);
    }
    FollowTime();
}

void CContour::RemapKeyTimes(const IGxTimeMapping& mapping, bool forward, bool skipStatic) {
    if (skipStatic && bIsStatic()) return;
    for (SPointSet& set : mSets) {
        set.fStart = mapping.fMap(set.fStart, forward);
        for (CPointPair& point : set.points) point.RemapKeyTimes(mapping, forward);
    }
    FollowTime();
}

} // namespace Tinctora

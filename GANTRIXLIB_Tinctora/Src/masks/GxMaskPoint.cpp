/*
 * Keeps a mask point as one curve per number, beside plain fields that hold the values at a single
 * time. Evaluate fills the fields from the curves, and SetKeysAtTime writes them back as keys
 * through GetNumbers. Whether there is a key at some time is asked of the curve for the inner
 * position's x, which stands for the rest. Edits of keys do not refresh the values in the fields,
 * so Evaluate has to follow them.
 */
#include "masks/GxMaskPoint.h"

#include <algorithm>

namespace Tinctora {
namespace {

using CPointPair = CGxShadingMask::CPointPair;

constexpr uint32_t kUndoBytesOfPoint = 1520;

uint32_t nKindOf(const CGxAnimation::SKey& key) { return key.nFlag ? GxKeyKind::kInterpolated : GxKeyKind::kHeld; }

} // namespace

CPointPair::CPointPair(CGx2Vector position, double time) {
    inner.position = outer.position = position;
    // Keys first: the flags can be set only where a key exists. A new key starts with flag 1, and
    // the next call turns it into a held one.
    SetKeysAtTime(time);
    SetKeyFlagsAtTime(time, 0);
}

// The order must match the curve indices, as SetKeysAtTime pairs number i with curve i. Six
// vectors and five single numbers make 17, which kCurveCount has to equal.
std::array<double, CPointPair::kCurveCount> CPointPair::GetNumbers() const {
    std::array<double, kCurveCount> numbers;
    auto next = numbers.begin();
    for (const CGx2Vector v :
         {inner.position, inner.previous, inner.next, outer.position, outer.previous, outer.next}) {
        *next++ = v.x;
        *next++ = v.y;
    }
    for (const double v : {fFalloffWeight, fFalloffExponent, double(bDetached), double(bSpline), double(bSmooth)})
        *next++ = v;
    return numbers;
}

void CPointPair::Evaluate(double time) {
    const auto number = [&](uint32_t curve) { return curves[curve].fEvaluate(time); };
    const auto pair = [&](uint32_t x) { return CGx2Vector{number(x), number(x + 1)}; };
    fFalloffWeight = std::clamp(number(kFalloffWeight), 0.0, 1.0);
    fFalloffExponent = std::clamp(number(kFalloffExponent), 0.0, 1.0);
    // Between keys that differ, the freer state holds.
    bDetached = number(kDetached) > kGxKeyTolerance;
    bSpline = number(kSpline) > kGxKeyTolerance;
    // Halfway between keys of 0 and 1, the number 0.5 makes a point detached and a spline, but not
    // smooth.
    bSmooth = number(kSmooth) > 1 - kGxKeyTolerance;
    inner = {pair(kInnerPosition), pair(kInnerPrevious), pair(kInnerNext)};
    // While the point is not detached its outer curves are ignored, and keys set now store the
    // inner side in them.
    outer = bDetached ? SSide{pair(kOuterPosition), pair(kOuterPrevious), pair(kOuterNext)} : inner;
    bKeyAtTime = curves[kInnerPosition].pGetKeyAt(time);
}

void CPointPair::SetKeysAtTime(double time) {
    // An existing key keeps its flag; this default is for a new one. Curves from kValueCurveCount
    // on get 1 in either case.
    uint8_t flag = 1;
    bGetKeyFlagAtTime(time, flag);
    const auto numbers = GetNumbers();
    for (uint32_t i = 0; i < kCurveCount; ++i) curves[i].nSetKey(numbers[i], time, i < kValueCurveCount ? flag : 1);
    bKeyAtTime = true;
}

void CPointPair::SetKeyFlagsAtTime(double time, uint8_t flag) {
    if (!curves[kInnerPosition].pGetKeyAt(time)) return;
    for (uint32_t i = 0; i < kValueCurveCount; ++i) curves[i].SetKeyFlagAt(time, flag);
}

// Without a key `flag` stays as it was, which lets SetKeysAtTime pass in its default.
bool CPointPair::bGetKeyFlagAtTime(double time, uint8_t& flag) const {
    const CGxAnimation::SKey* key = curves[kInnerPosition].pGetKeyAt(time);
    if (key) flag = key->nFlag;
    return key;
}

double CPointPair::fGetFirstKeyTime(uint32_t& kind) const {
    if (GetKeys().empty()) return DBL_MAX;
    kind = nKindOf(GetKeys().front());
    return GetKeys().front().fTime;
}

// With no later key the answer is `time` - 1, so a result before `time` means none, and `kind` is
// left alone.
double CPointPair::fGetNextKeyTime(double time, uint32_t& kind) const {
    const CGxAnimation::SKey* key = curves[kInnerPosition].pGetKeyAfter(time);
    if (!key) return time - 1;
    kind = nKindOf(*key);
    return key->fTime;
}

// Counts keys, not changes: two with equal values are enough.
bool CPointPair::bIsAnimated() const {
    return std::any_of(curves.begin(), curves.end(), [](const auto& curve) { return curve.nGetKeyCount() > 1; });
}

// Asks each curve, so it also finds keys that the inner position lacks. DBL_MAX means there is
// none.
double CPointPair::fGetNextTimeOfAnyCurve(double time) const {
    double next = DBL_MAX;
    for (const CGxAnimation& curve : curves)
        if (const CGxAnimation::SKey* key = curve.pGetKeyAfter(time)) next = std::min(next, key->fTime);
    return next;
}

double CPointPair::fGetLastTimeOfAnyCurve() const {
    double last = -DBL_MAX;
    for (const CGxAnimation& curve : curves)
        if (curve.nGetKeyCount() > 0) last = std::max(last, curve.GetKeys().back().fTime);
    return last;
}

// The last key stays, so that the point keeps a value to evaluate.
void CPointPair::DeleteKeyAt(double time) {
    if (GetKeys().size() < 2 || !curves[kInnerPosition].pGetKeyAt(time)) return;
    for (CGxAnimation& curve : curves) curve.DeleteKeyAt(time);
}

void CPointPair::MoveKey(double from, double to) {
    if (!curves[kInnerPosition].pGetKeyAt(from)) return;
    for (CGxAnimation& curve : curves) curve.MoveKeyAt(from, to);
}

// The flags are joined, so `flag` can make a held key interpolated but never the reverse. A curve
// without a key at `from` in the source leaves its counterpart unchanged.
void CPointPair::CopyKey(const CPointPair& source, double from, double to, uint8_t flag) {
    if (!source.curves[kInnerPosition].pGetKeyAt(from)) return;
    for (uint32_t i = 0; i < kCurveCount; ++i)
        if (const CGxAnimation::SKey* key = source.curves[i].pGetKeyAt(from))
            curves[i].nSetKey(key->fValue, to, key->nFlag | flag);
}

void CPointPair::MergeKeys(const CPointPair& other) {
    for (uint32_t i = 0; i < kCurveCount; ++i) curves[i].AddKeys(other.curves[i]);
}

// The fields keep their values, so SetKeysAtTime can key them afresh.
void CPointPair::ClearKeys() {
    for (CGxAnimation& curve : curves) curve.RemoveAllKeys();
    bKeyAtTime = false;
}

void CPointPair::Truncate(double time, void (CGxAnimation::*removeKeys)(double)) {
    for (CGxAnimation& curve : curves) {
        // Read before the removal, which may take the keys it comes from. Only a curve left empty
        // gets it back, as a single key at `time`.
        const double value = curve.fEvaluate(time);
        (curve.*removeKeys)(time);
        if (curve.nGetKeyCount() == 0) curve.nSetKey(value, time);
        // Tangents are not stored. One that still pointed at a key that went would change the motion at the next load.
        for (const uint32_t end : {0u, curve.nGetKeyCount() - 1}) curve.SetKeyValue(end, curve.GetKeys()[end].fValue);
    }
}

void CPointPair::TruncateAfter(double time) { Truncate(time, &CGxAnimation::RemoveKeysAfter); }
void CPointPair::TruncateBefore(double time) { Truncate(time, &CGxAnimation::RemoveKeysBefore); }

// A single key counts as static only if it lies at time 0.
bool CPointPair::bIsStatic() const {
    return GetKeys().empty() || (!bIsAnimated() && curves[kInnerPosition].pGetKeyAt(0));
}

void CPointPair::ShiftKeyTimes(double offset) {
    for (CGxAnimation& curve : curves) curve.ShiftTimes(offset);
}

void CPointPair::RemapKeyTimes(const IGxTimeMapping& mapping, bool forward) {
    for (CGxAnimation& curve : curves) curve.RemapTimes(mapping, forward);
}

// Goes by the room reserved for keys, which may exceed the number in use.
uint32_t CPointPair::nGetMemoryUsage() const {
    uint32_t keys = 0;
    for (const CGxAnimation& curve : curves) keys += curve.nGetKeyCapacity();
    return keys * CGxAnimation::kUndoBytesPerKey + kUndoBytesOfPoint;
}

} // namespace Tinctora

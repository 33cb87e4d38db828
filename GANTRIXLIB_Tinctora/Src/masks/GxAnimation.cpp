/*
 * Edits the keys of a curve, which have to stay sorted by time because nFindKey searches them by
 * halves. Edits of single keys go through UpdateKeys or SetKeyTangents and so mark the prepared
 * spline as stale. UpdateKeys also derives the tangents around the change anew when the mode
 * computes them. The editing functions that end in At look for a key within kGxKeyTolerance and do
 * nothing when there is none.
 */
#include "masks/GxAnimation.h"

#include "masks/GxKeyframeEditorInterface.h"

#include <algorithm>
#include <cmath>
#include <new>

void CGxAnimation::GetKey(uint32_t index, double* value, double* time, double* inTangent, double* outTangent,
                          uint8_t* flag) const {
    const SKey& key = mKeys[index];
    if (value) *value = key.fValue;
    if (time) *time = key.fTime;
    if (inTangent) *inTangent = key.fInTangent;
    if (outTangent) *outTangent = key.fOutTangent;
    if (flag) *flag = key.nFlag;
}

// For keys at 0, 10 and 20 and the time 14, the modes give index 1 (at or before), 1 (nearest) and
// 2 (at or after). At 15 the tie goes to the earlier key. Where no key lies on the wanted side the
// result is -1, but nearest gives an end key unless the curve is empty.
int CGxAnimation::nFindKey(double time, int mode) const {
    if (mKeys.empty()) return -1;
    const auto isNotLater = [time](const SKey& key) { return key.fTime <= time; };
    const int before = int(std::partition_point(mKeys.begin(), mKeys.end(), isNotLater) - mKeys.begin()) - 1;
    const int after = before + 1 < int(mKeys.size()) ? before + 1 : -1;

    if (mode < kNearest) return before;
    if (before < 0) return 0;
    if (mode > kNearest) return mKeys[before].fTime == time ? before : after;
    return after >= 0 && mKeys[after].fTime - time < time - mKeys[before].fTime ? after : before;
}

int CGxAnimation::nFindKeyAt(double time) const {
    const int nearest = nFindKey(time, kNearest);
    return nearest >= 0 && std::abs(mKeys[nearest].fTime - time) <= kGxKeyTolerance ? nearest : -1;
}

const CGxAnimation::SKey* CGxAnimation::pGetKeyAt(double time) const {
    const int index = nFindKeyAt(time);
    return index < 0 ? nullptr : &mKeys[index];
}

const CGxAnimation::SKey* CGxAnimation::pGetKeyAfter(double time) const {
    // Not the first key at or after the sum: from 2^24 on, adding the tolerance changes no time.
    const size_t index = size_t(nFindKey(time + kGxKeyTolerance, kAtOrBefore) + 1);
    return index < mKeys.size() ? &mKeys[index] : nullptr;
}

double CGxAnimation::fGetSlopeBefore(size_t index) const {
    return (mKeys[index].fValue - mKeys[index - 1].fValue) / (mKeys[index].fTime - mKeys[index - 1].fTime);
}

// Averages the slopes of the segments at the key that are not held. An end key has at most one,
// and with none the tangent is 0.
void CGxAnimation::UpdateAutoTangents(size_t index) {
    double tangent = 0;
    int sides = 0;
    // The segments that meet smoothly at the key, each named by the key at its end.
    const auto forEachSide = [&](auto visit) {
        for (const size_t end : {index, index + 1})
            if (end > 0 && end < mKeys.size() && mKeys[end].nFlag) visit(end);
    };
    forEachSide([&](size_t end) {
        tangent += fGetSlopeBefore(end);
        ++sides;
    });
    if (sides > 0) tangent /= sides;

    if (mInterpolation == kKeepConst)
        forEachSide([&](size_t end) {
            if (std::abs(mKeys[end].fValue - mKeys[end - 1].fValue) < kGxKeyTolerance) tangent = 0;
        });
    else if (mInterpolation != kFiniteDiff)
        forEachSide([&](size_t end) {
            // Slopes 1 and 10 average to 5.5, which the first side cuts to 3. Slopes of opposite
            // signs leave 0, so a peak is not overshot.
            const double steepest = 3 * fGetSlopeBefore(end); // up to here a cubic segment is monotonic
            tangent = std::clamp(tangent, std::min(steepest, 0.0), std::max(steepest, 0.0));
        });
    mKeys[index].fInTangent = mKeys[index].fOutTangent = tangent;
}

void CGxAnimation::UpdateKeys(int64_t first, int64_t end) {
    // This comes before the early return, since the spline depends on the keys in modes without
    // automatic tangents too.
    mSplinePrepared = false;
    if (!bHasAutoTangents()) return;
    // Callers pass index - 1 and index + 2 unchecked; signed 64-bit values let the range be cut to
    // the existing keys here.
    for (int64_t i = std::max<int64_t>(first, 0); i < std::min<int64_t>(end, nGetKeyCount()); ++i)
        UpdateAutoTangents(size_t(i));
}

void CGxAnimation::SetInterpolation(uint32_t interpolation) {
    if (interpolation == mInterpolation) return;
    mInterpolation = interpolation;
    UpdateKeys(0, nGetKeyCount());
}

int CGxAnimation::nSetKey(double value, double time, uint8_t flag) {
    int index = nFindKeyAt(time);
    if (index < 0) {
        index = nFindKey(time, kAtOrBefore) + 1;
        try {
            mKeys.insert(mKeys.begin() + index, SKey{value, time});
        } catch (const std::bad_alloc&) {
            return -1;
        }
    }
    // The flag comes before the value, because SetKeyValue recomputes tangents that depend on it.
    // A key found within the tolerance keeps its own time.
    mKeys[index].nFlag = flag;
    SetKeyValue(index, value);
    return index;
}

void CGxAnimation::SetKeyValue(uint32_t index, double value) {
    mKeys[index].fValue = value;
    UpdateKeys(int64_t(index) - 1, int64_t(index) + 2);
}

void CGxAnimation::SetKeyFlag(uint32_t index, uint8_t flag) {
    mKeys[index].nFlag = flag;
    SetKeyValue(index, mKeys[index].fValue);
}

void CGxAnimation::SetKeyTangents(uint32_t index, double inTangent, double outTangent) {
    // In a mode with automatic tangents the next UpdateKeys would overwrite the given ones.
    if (bHasAutoTangents()) mInterpolation = kHermite;
    mKeys[index].fInTangent = inTangent;
    mKeys[index].fOutTangent = outTangent;
    mSplinePrepared = false;
}

void CGxAnimation::DeleteKey(uint32_t index) {
    mKeys.erase(mKeys.begin() + index);
    UpdateKeys(int64_t(index) - 1, int64_t(index) + 1);
}

int CGxAnimation::nMoveKey(uint32_t index, double time) {
    const SKey key = mKeys[index];
    // Deleting first keeps nSetKey from finding the old key when the move is shorter than the
    // tolerance. A different key already at the new time is overwritten.
    DeleteKey(index);
    const int moved = nSetKey(key.fValue, time, key.nFlag);
    if (moved >= 0 && mInterpolation == kHermite) SetKeyTangents(moved, key.fInTangent, key.fOutTangent);
    return moved;
}

void CGxAnimation::AddKeys(const CGxAnimation& other) {
    for (const SKey key : other.mKeys) {
        const int index = nSetKey(key.fValue, key.fTime, key.nFlag);
        if (index >= 0 && mInterpolation == kHermite) SetKeyTangents(index, key.fInTangent, key.fOutTangent);
    }
}

void CGxAnimation::RemoveAllKeys() {
    mKeys.clear();
    mSplinePrepared = false;
}

void CGxAnimation::RemoveKeysAfter(double time) {
    std::erase_if(mKeys, [time](const SKey& key) { return key.fTime > time + kGxKeyTolerance; });
}

void CGxAnimation::RemoveKeysBefore(double time) {
    std::erase_if(mKeys, [time](const SKey& key) { return key.fTime < time - kGxKeyTolerance; });
}

void CGxAnimation::SetKeyFlagAt(double time, uint8_t flag) {
    if (const int index = nFindKeyAt(time); index >= 0) SetKeyFlag(index, flag);
}

void CGxAnimation::MoveKeyAt(double time, double to) {
    if (const int index = nFindKeyAt(time); index >= 0) nMoveKey(index, to);
}

void CGxAnimation::DeleteKeyAt(double time) {
    // The last key stays, since an empty curve evaluates to 0.
    if (const int index = nFindKeyAt(time); index >= 0 && mKeys.size() > 1) DeleteKey(index);
}

void CGxAnimation::ShiftTimes(double offset) {
    for (SKey& key : mKeys) key.fTime += offset;
}

void CGxAnimation::ScaleTimes(double origin, double factor) {
    // Zero and negative factors become the tolerance, so the divisions below stay defined and the
    // keys keep their order.
    factor = std::max(factor, kGxKeyTolerance);
    for (SKey& key : mKeys) {
        key.fTime = (key.fTime - origin) * factor + origin;
        key.fInTangent /= factor;
        key.fOutTangent /= factor;
    }
}

void CGxAnimation::ScaleValues(double factor) {
    for (SKey& key : mKeys) {
        key.fValue *= factor;
        key.fInTangent *= factor;
        key.fOutTangent *= factor;
    }
}

void CGxAnimation::RemapTimes(const IGxTimeMapping& mapping, bool forward) {
    // The mapping has to keep the order of the times, since the keys are not sorted again.
    for (SKey& key : mKeys) key.fTime = mapping.fMap(key.fTime, forward);
    UpdateKeys(0, nGetKeyCount());
}

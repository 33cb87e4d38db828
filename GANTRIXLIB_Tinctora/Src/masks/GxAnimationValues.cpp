/*
 * Computes a curve's value at a time, and the error that dropping keys would cause. fEvaluate
 * prepares the cubic spline when it is stale, then passes the time to fEvaluateInside or
 * fEvaluateOutside; the repeating modes of the latter fold the time back into the range of the
 * keys and call the former. Key reduction works on copies, deleting the cheapest key again and
 * again and measuring each loss by sampling.
 */
#include "masks/GxAnimation.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace {

/// A tangent from here on stands for a vertical one, along which no curve goes on.
constexpr double kVerticalSlope = 1e6;
constexpr int kSamplesOfSegment = 8;

/// Where dropping key `index` is felt: in the segments at it, and in those next to them when their tangents follow.
std::vector<double> TimesAround(std::span<const CGxAnimation::SKey> keys, size_t index, bool hasAutoTangents) {
    // With automatic tangents, dropping index 3 of eight keys samples from key 1 to key 5: four
    // segments of 8 steps and the end, 33 times in all. Near the ends of the curve the range is
    // cut.
    const size_t reach = hasAutoTangents ? 2 : 1, last = std::min(index + reach, keys.size() - 1);
    std::vector<double> times = {keys[last].fTime};
    for (size_t i = index - std::min(index, reach); i < last; ++i)
        for (int step = 0; step < kSamplesOfSegment; ++step)
            times.push_back(std::lerp(keys[i].fTime, keys[i + 1].fTime, double(step) / kSamplesOfSegment));
    return times;
}

} // namespace

void CGxAnimation::PrepareSpline() const {
    mSplinePrepared = true;
    const size_t count = mKeys.size();
    if (count < 3) return;

    // The tridiagonal system, reduced to rows of the form M[i] + upper[i] * M[i + 1] = right[i].
    std::vector<double> upper(count), right(count);
    // Each M is a second derivative, 0 at both ends. Keys with (time, value) of (0, 0), (1, 1) and
    // (2, 0) give diagonal 2/3, upper 0.25 and right -3, so M is -3 in the middle.
    for (size_t i = 1; i + 1 < count; ++i) {
        const double before = mKeys[i].fTime - mKeys[i - 1].fTime, after = mKeys[i + 1].fTime - mKeys[i].fTime;
        const double diagonal = (before + after) / 3 - before / 6 * upper[i - 1];
        upper[i] = after / 6 / diagonal;
        right[i] = (fGetSlopeBefore(i + 1) - fGetSlopeBefore(i) - before / 6 * right[i - 1]) / diagonal;
    }
    mKeys.front().fInTangent = mKeys.back().fInTangent = 0;
    // For a cubic curve fInTangent holds M. The loop runs backwards, because each row needs the M
    // after it.
    for (size_t i = count - 2; i > 0; --i) mKeys[i].fInTangent = right[i] - upper[i] * mKeys[i + 1].fInTangent;
}

double CGxAnimation::fEvaluate(double time) const {
    if (mKeys.size() < 2) return mKeys.empty() ? 0 : mKeys[0].fValue;
    if (mInterpolation == kCubic && !mSplinePrepared) PrepareSpline();
    return time < mKeys.front().fTime || time > mKeys.back().fTime ? fEvaluateOutside(time) : fEvaluateInside(time);
}

double CGxAnimation::fEvaluateInside(double time) const {
    const size_t index = size_t(std::max(nFindKey(time, kAtOrBefore), 0));
    const SKey& a = mKeys[index];
    if (index + 1 == mKeys.size()) return a.fValue;

    const SKey& b = mKeys[index + 1];
    // Documents round the times, which must not delay a jump to the next frame.
    if (!b.nFlag || mInterpolation == kStep) return b.fTime <= time + kGxKeyTolerance ? b.fValue : a.fValue;
    const double d = b.fTime - a.fTime, s = (time - a.fTime) / d, u = 1 - s, s2 = s * s, s3 = s2 * s;
    // This covers the modes with automatic tangents as well, which are numbered after kHermite.
    // Tangents are per unit of time, so d brings them to the range of s, 0 to 1.
    if (mInterpolation >= kHermite)
        return (2 * s3 - 3 * s2 + 1) * a.fValue + (s3 - 2 * s2 + s) * d * a.fOutTangent + (3 * s2 - 2 * s3) * b.fValue +
               (s3 - s2) * d * b.fInTangent;
    if (mInterpolation == kCubic && mKeys.size() > 2)
        return ((u * u * u - u) * a.fInTangent + (s3 - s) * b.fInTangent) * d * d / 6 + u * a.fValue + s * b.fValue;
    return u * a.fValue + s * b.fValue;
}

double CGxAnimation::fEvaluateOutside(double time) const {
    const SKey &first = mKeys.front(), &last = mKeys.back();
    const bool isBefore = time < first.fTime;
    const SKey& end = isBefore ? first : last;
    const double elapsed = time - first.fTime, period = last.fTime - first.fTime;
    const auto repeated = [&] {
        // fmod keeps the sign: with keys from 10 to 14, time 7 gives -3, then 1, and is read at
        // 11.
        const double rest = std::fmod(elapsed, period);
        return fEvaluateInside(first.fTime + (rest < 0 ? rest + period : rest));
    };

    switch (mExtrapolation) {
    case kSlope:
        if (!(std::abs(isBefore ? end.fInTangent : end.fOutTangent) < kVerticalSlope)) return end.fValue;
        return end.fValue + (time - end.fTime) * (isBefore ? end.fOutTangent : end.fInTangent);
    case kRepeat:
        return repeated();
    case kMirror: {
        // With the same keys, time 7 is read at 13 here: the mirrored curve is symmetric about the
        // first key, so the sign can go.
        const double rest = std::abs(std::fmod(elapsed, 2 * period));
        return fEvaluateInside(first.fTime + (rest < period ? rest : 2 * period - rest));
    }
    case kOffset:
        // floor, unlike truncation, counts time 7 as one period back, so the curve joins on at the
        // first key.
        return repeated() + std::floor(elapsed / period) * (last.fValue - first.fValue);
    default:
        return end.fValue;
    }
}

double CGxAnimation::fGetKeyRemovalError(uint32_t index) {
    if (index == 0 || index >= mKeys.size()) return DBL_MAX;
    const std::vector<double> times = TimesAround(mKeys, index, bHasAutoTangents());
    const SKey key = mKeys[index];

    DeleteKey(index);
    std::vector<double> without;
    for (const double time : times) without.push_back(fEvaluate(time));
    mKeys.insert(mKeys.begin() + index, key);
    UpdateKeys(int64_t(index) - 1, int64_t(index) + 2);

    double error = 0;
    for (size_t i = 0; i < times.size(); ++i) error = std::max(error, std::abs(fEvaluate(times[i]) - without[i]));
    return error;
}

void CGxAnimation::ComputeKeyReductionErrors(std::vector<double>& errors, double tolerance, bool keepFlagged) const {
    const CGxAnimation* const curves[] = {this};
    ComputeKeyReductionErrors(curves, errors, tolerance, keepFlagged);
}

void CGxAnimation::ComputeKeyReductionErrors(std::span<const CGxAnimation* const> curves, std::vector<double>& errors,
                                             double tolerance, bool keepFlagged) {
    errors.assign(curves.empty() ? 0 : curves[0]->nGetKeyCount(), DBL_MAX);
    std::vector<CGxAnimation> copies;
    for (const CGxAnimation* curve : curves) copies.push_back(*curve);
    const auto costAt = [&](size_t position) {
        double cost = 0;
        // A curve without this key gives DBL_MAX, so a key is dropped only where all the curves
        // have it.
        for (CGxAnimation& copy : copies) cost = std::max(cost, copy.fGetKeyRemovalError(uint32_t(position)));
        return cost;
    };

    struct SCandidate {
        double cost;
        size_t key;
    };
    // left[i] stands for key i of the copies, so both have to lose the same position; the
    // candidate's key keeps the original index.
    std::vector<SCandidate> left;
    for (size_t key = 0; key < errors.size(); ++key)
        left.push_back({keepFlagged && !curves[0]->mKeys[key].nFlag ? DBL_MAX : costAt(key), key});

    while (!left.empty()) {
        const auto cheapest = std::min_element(
            left.begin(), left.end(), [](const SCandidate& a, const SCandidate& b) { return a.cost < b.cost; });
        // The second test stops at keys that must stay, even when the tolerance is DBL_MAX.
        if (cheapest->cost > tolerance || cheapest->cost >= DBL_MAX) return;
        const size_t position = size_t(cheapest - left.begin());
        // The cost is measured against the curve as already thinned, not as it was at first. Keys
        // that stay keep DBL_MAX.
        errors[cheapest->key] = cheapest->cost;
        left.erase(cheapest);
        for (CGxAnimation& copy : copies) copy.DeleteKey(uint32_t(position));
        // Two on each side: a key counts what its neighbours' tangents do to the segments behind them.
        for (size_t near = position - std::min<size_t>(position, 2); near < std::min(position + 2, left.size()); ++near)
            if (left[near].cost != DBL_MAX) left[near].cost = costAt(near);
    }
}

/*
 * Keeps gradings sorted by time and works out which of them applies at the current time and how
 * far it has blended into the next. UpdateBlend derives that state from mKeys and mTime, so the
 * functions that change the list or the time call it before they return. Lookups compare times
 * with a tolerance where a stored time may have drifted. Code that alters a key's time from
 * outside must keep the order and call UpdateBlend itself.
 */
#include "grading/GxGradingAnimation.h"

#include "grading/GxGradingRules.h"
#include "masks/GxSearchByTime.h"

#include <algorithm>

namespace Tinctora {

using Keys = CGxGradingAnimation::CData;
using Key = CGxGradingAnimation::Key;

namespace {

constexpr uint32_t kUndoBytesPerBlock = 168;

Key poOrEmpty(Key key) { return key ? key : Key::Adopt(new CGxGradingParamStorage); }

uint32_t nSearchByTime(double time, std::span<const Key> keys, EGxSearchMode mode) {
    // The wanted time is passed as a pointer, which lets the overloads tell it from a key.
    struct STimeOf {
        double operator()(const double* wanted) const { return *wanted; }
        double operator()(const Key& key) const { return key->dKeyTime; }
    };
    return uint32_t(nGxSearchByTime(&time, keys.data(), uint32_t(keys.size()), mode, STimeOf()));
}

// Finds the first match. The index is written on a hit alone, and may be null when just the answer
// matters.
template <class Predicate>
bool bFindKey(std::span<const Key> keys, uint32_t* index, Predicate holds) {
    const auto found = std::find_if(keys.begin(), keys.end(), holds);
    if (found != keys.end() && index) *index = uint32_t(found - keys.begin());
    return found != keys.end();
}

/// The cubic from 0 to 1 that starts and ends with these slopes.
double fEase(double u, double startSlope, double endSlope) {
    // With both slopes 0 this is a smooth step, 0.15625 at u = 0.25; with both slopes 1 it reduces
    // to u itself.
    const double square = u * u, cube = square * u;
    return (cube - 2 * square + u) * startSlope + (3 * square - 2 * cube) + (cube - square) * endSlope;
}

} // namespace

Keys::CData(Key key) : mKeys{poOrEmpty(std::move(key))} {
    AddClassId<CData>();
    UpdateBlend();
}

// Each grading is copied too, so editing a key in the copy leaves the source alone.
Keys::CData(const CData& other) : CGxUndoData(), sName(other.sName), mTime(other.mTime) {
    AddClassId<CData>();
    for (const Key& key : other.mKeys) mKeys.push_back(Key::Adopt(new CGxGradingParamStorage(*key)));
    UpdateBlend();
}

uint32_t Keys::nGetUndoSize() const {
    uint32_t bytes = kUndoBytesPerBlock + uint32_t(mKeys.capacity() * sizeof(Key));
    for (const Key& key : mKeys) bytes += key->nGetUndoSize();
    // Holders that share the data each report their part, so the sum does not count it several
    // times.
    return bytes / nGetRefCount();
}

void Keys::SetTime(double time) {
    if (time == mTime) return;
    mTime = time;
    UpdateBlend();
}

void Keys::UpdateBlend() {
    // A stored time may come back a little later than it was.
    const auto isReached = [this](const Key& key) { return key->dKeyTime <= mTime || bGxIsNear(key->dKeyTime, mTime); };
    // Counts the keys at or before the current time, which needs the list sorted. Counts 0 and 1
    // both give index 0, so before the first key that key is used without blending.
    const auto reached = uint32_t(std::ranges::partition_point(mKeys, isReached) - mKeys.begin());
    mKeyIndex = std::max(reached, 1u) - 1;
    mBlends = false;
    mBlend = 0;
    if (reached == 0) return;

    // Of several keys at nearly the same time the last one becomes the left key. Otherwise the
    // next one could be so close that the division below is by almost zero.
    while (poGetKey(mKeyIndex + 1) && bGxIsNear(mKeys[mKeyIndex + 1]->dKeyTime, mKeys[mKeyIndex]->dKeyTime))
        ++mKeyIndex;
    const CGxGradingParamStorage* const right = poGetKey(mKeyIndex + 1);
    // The right key decides whether the span before it blends or holds.
    if (!right || !right->bTween) return;
    // With keys at 10 and 20 and a time of 12.5, u is 0.25. Values below the tolerance count as
    // still being on the left key. Both slopes come from the right key.
    const double start = mKeys[mKeyIndex]->dKeyTime, u = (mTime - start) / (right->dKeyTime - start);
    mBlends = u >= kGxGradingTolerance;
    if (mBlends) mBlend = fEase(u, right->dEaseOut, right->dEaseIn);
}

bool Keys::bIsOnKey() const { return !mKeys.empty() && bGxIsNear(poGetLeftKey()->dKeyTime, mTime); }

// An exact hit is tried first; the requested mode is the fallback.
uint32_t Keys::nSearchKey(double time, std::span<const Key> keys, EGxSearchMode mode) {
    const uint32_t equal = nSearchByTime(time, keys, EGxSearchMode::kEqual);
    return equal != kNoKey ? equal : nSearchByTime(time, keys, mode);
}

uint32_t Keys::nFindNearestKey(double time) const {
    const uint32_t before = nSearchKey(time, mKeys, EGxSearchMode::kEqualOrLastSmaller);
    // No key lies at or before the time, so the first one is nearest if there is one.
    if (before == kNoKey) return mKeys.empty() ? kNoKey : 0;
    const CGxGradingParamStorage* const next = poGetKey(before + 1);
    // A tie goes to the earlier key: between 10 and 20, time 15 gives 10 and time 16 gives 20.
    return next && next->dKeyTime - time < time - mKeys[before]->dKeyTime ? before + 1 : before;
}

uint32_t Keys::nFindKeyAt(double time) const {
    const uint32_t nearest = nFindNearestKey(time);
    return nearest != kNoKey && bGxIsNear(mKeys[nearest]->dKeyTime, time) ? nearest : kNoKey;
}

bool Keys::bFindKeyOfLayer(const CGxShaderParamStorage* layer, uint32_t* index) const {
    return bFindKey(mKeys, index, [&](const Key& key) { return key->GetLayers().nFind(layer) >= 0; });
}

bool Keys::bFindKeyOfMask(const CGxShadingMask* mask, uint32_t* index) const {
    return bFindKey(mKeys, index, [&](const Key& key) { return key->bUsesMask(mask); });
}

bool Keys::bHasToAlpha() const {
    return bFindKey(mKeys, nullptr, [](const Key& key) { return key->bHasToAlpha(); });
}

// Several keys count as depending on time even if they are alike, and an empty list does not. A
// single key does if it is away from time 0 or has an animated mask.
bool Keys::bDependsOnTime() const {
    if (mKeys.size() != 1) return !mKeys.empty();
    return !bGxIsNear(mKeys[0]->dKeyTime, 0) || mKeys[0]->bHasAnimatedMask();
}

double Keys::dGetFirstKeyTime() const { return mKeys.empty() ? 0 : mKeys[0]->dKeyTime; }

double Keys::dGetNextKeyTime(double time, bool& hold) const {
    // At a large time the tolerance is lost in the sum, and the key at that time would be its own successor.
    const auto isLater = [&](const Key& key) {
        return key->dKeyTime >= time + kGxGradingTolerance && key->dKeyTime > time;
    };
    uint32_t next;
    // A result before the given time means that no key follows; hold is then left as it was.
    if (!bFindKey(mKeys, &next, isLater)) return time - 1;
    hold = !mKeys[next]->bTween;
    return mKeys[next]->dKeyTime;
}

// Clamps the index, so a large one appends. Running out of memory is reported as -1.
int Keys::nInsertKey(uint32_t index, Key key) try {
    index = std::min(index, nGetKeyCount());
    mKeys.insert(mKeys.begin() + index, std::move(key));
    UpdateBlend();
    return int(index);
} catch (const std::bad_alloc&) {
    return -1;
}

// Keeps the list sorted. Adding a key at 10 to 5, 10, 10, 20 gives index 3 with afterEqual and
// index 1 without.
int Keys::InsertKeySorted(Key key, bool afterEqual) {
    uint32_t index = nSearchByTime(key->dKeyTime, mKeys, EGxSearchMode::kFirstGreater);
    // The search stops at any of several equal keys, so the first of them is found from behind.
    for (index = std::min(index, nGetKeyCount());
         !afterEqual && index > 0 && mKeys[index - 1]->dKeyTime == key->dKeyTime;)
        --index;
    return nInsertKey(index, std::move(key));
}

int Keys::nAppendKey(Key key) { return nInsertKey(nGetKeyCount(), std::move(key)); }

// An index past the end yields null, which tells MoveKey that there was nothing to move.
Key Keys::poDetachKeyAt(uint32_t index) {
    if (index >= mKeys.size()) return nullptr;
    Key key = std::move(mKeys[index]);
    mKeys.erase(mKeys.begin() + index);
    UpdateBlend();
    return key;
}

// Replacing a key keeps the time of its slot, so the order holds. With an index past the end, the
// key is inserted by its own time.
void Keys::SetKeyAt(uint32_t index, Key key) {
    key = poOrEmpty(std::move(key));
    if (index >= mKeys.size()) {
        InsertKeySorted(std::move(key), /*afterEqual=*/true);
        return;
    }
    key->dKeyTime = mKeys[index]->dKeyTime;
    mKeys[index] = std::move(key);
    UpdateBlend();
}

void Keys::DeleteKey(uint32_t index) {
    const Key deleted = poDetachKeyAt(index);
    // Deleting the last remaining key leaves an empty grading behind, so callers still find one.
    if (mKeys.empty()) nAppendKey(poOrEmpty(nullptr));
}

void Keys::DeleteKeyAt(double time) { DeleteKey(nFindKeyAt(time)); }

void Keys::MoveKey(double from, double to) {
    if (Key key = poDetachKeyAt(nFindKeyAt(from))) {
        // The key is out of the list while its time changes, and goes back in at its sorted place,
        // behind others with the same time.
        key->dKeyTime = to;
        InsertKeySorted(std::move(key), /*afterEqual=*/true);
    }
    UpdateBlend();
}

} // namespace Tinctora

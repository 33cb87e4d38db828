/*
 * Edits a list of graded keys on behalf of a keyframe editor and tells listeners about it. The
 * keys live in a reference counted CData that undo snapshots share, so an edit first calls
 * MakeDataUnique and then changes the data. NotifyChanged closes an edit: it refreshes the blend,
 * then calls the editor, then broadcasts. DeleteKey and MoveKey leave that last step to their
 * caller.
 */
#include "grading/GxGradingAnimation.h"

#include "masks/GxTypedNotify.h"

namespace Tinctora {

CGxGradingAnimation::CGxGradingAnimation(Key key) : mData(CGxRef<CData>::Adopt(new CData(std::move(key)))) {
    AddClassId<CGxGradingAnimation>();
}

// Copies the key data deeply instead of sharing it, so the two animations can be edited
// independently.
CGxGradingAnimation::CGxGradingAnimation(const CGxGradingAnimation& other)
    : CGxKeyframeEditorInterface(),
      CGxUndoData(),
      mData(CGxRef<CData>::Adopt(new CData(*other.mData))),
      mTimeMapping(other.mTimeMapping) {
    AddClassId<CGxGradingAnimation>();
}

CGxGradingAnimation::~CGxGradingAnimation() {
    CGxTypedNotifyDistributor& distributor = GxGetGradingAnimationDistributor();
    // The lock is held until the data is released as well, so the notice and the teardown happen
    // as one step for others using this mutex.
    const CGxScopedLock lock(distributor.GetMutex());
    distributor.OnObjectDestroyed(this);
    mData = nullptr;
}

void CGxGradingAnimation::MakeDataUnique() {
    if (mData->nGetRefCount() > 1) mData = CGxRef<CData>::Adopt(new CData(*mData));
}

// A snapshot costs one more reference, which passes to the caller. The next edit sees a count
// above 1 and copies.
CGxUndoData* CGxGradingAnimation::poGetUndoData() { return CGxRef(mData).poDetach(); }

void CGxGradingAnimation::poSetUndoData(CGxUndoData* data) {
    if (CData* snapshot = poGxCast<CData>(data)) mData = CGxRef<CData>::Share(snapshot);
}

uint32_t CGxGradingAnimation::nGetUndoSize() const {
    constexpr uint32_t kUndoBytesOfItsOwn = 96;
    return mData->nGetUndoSize() + kUndoBytesOfItsOwn;
}

double CGxGradingAnimation::fGetFirstKeyTime(uint32_t&) const { return mData->dGetFirstKeyTime(); }

double CGxGradingAnimation::fGetNextKeyTime(double time, uint32_t& kind) const {
    bool hold = false;
    const double next = mData->dGetNextKeyTime(time, hold);
    // Without a later key the data returns a time before the given one, and kind stays as the
    // caller set it.
    if (next > time) kind = hold ? GxKeyKind::kHeld : GxKeyKind::kInterpolated;
    return next;
}

void CGxGradingAnimation::DeleteKey(double time) {
    MakeDataUnique();
    mData->DeleteKeyAt(time);
}

void CGxGradingAnimation::MoveKey(double from, double to) {
    MakeDataUnique();
    mData->MoveKey(from, to);
}

void CGxGradingAnimation::NotifyChanged() {
    mData->UpdateBlend();
    CallEditor();
    GxGetGradingAnimationDistributor().BroadcastChanged(this);
}

void CGxGradingAnimation::ResetKeys() {
    MakeDataUnique();
    // Deletes from the back, so no remaining index shifts. Deleting key 0 last empties the list,
    // and DeleteKey then puts a fresh empty grading in its place.
    for (uint32_t index = mData->nGetKeyCount(); index > 1;) mData->DeleteKey(--index);
    mData->DeleteKey(0);
    NotifyChanged();
}

void CGxGradingAnimation::DeleteCurrentKey() {
    if (!mData->bIsOnKey()) return;
    MakeDataUnique();
    mData->DeleteKey(mData->nGetKeyIndex());
    NotifyChanged();
}

void CGxGradingAnimation::ToggleKey() {
    MakeDataUnique();
    // Fetched after MakeDataUnique, since a pointer taken earlier could belong to the shared data.
    CGxGradingParamStorage* const left = mData->poGetLeftKey();
    if (mData->bIsOnKey()) {
        left->bTween = !left->bTween;
    } else if (left) {
        // The new key starts as a copy of the left one, its time included, so the time has to be
        // set before the sorted insertion.
        Key key = Key::Adopt(new CGxGradingParamStorage(*left));
        key->dKeyTime = mData->dGetTime();
        key->bTween = true;
        mData->InsertKeySorted(std::move(key), /*afterEqual=*/true);
    }
    NotifyChanged();
}

template <class Retime>
void CGxGradingAnimation::RetimeKeys(bool onlyIfAnimated, bool notify, Retime retime) {
    if (onlyIfAnimated && !mData->bDependsOnTime()) return;
    if (notify) MakeDataUnique();
    // Nothing sorts the keys afterwards, so retime must keep their order, on which the search in
    // UpdateBlend relies. With notify off, the keys are changed in place even if the data is
    // shared.
    for (const Key& key : mData->GetKeys()) retime(*key);
    mData->UpdateBlend();
    if (notify) NotifyChanged();
}

void CGxGradingAnimation::ShiftKeyTimes(double offset, bool onlyIfAnimated, bool notify) {
    RetimeKeys(onlyIfAnimated, notify, [&](CGxGradingParamStorage& key) {
        key.dKeyTime += offset;
        key.ShiftMaskKeyTimes(offset, notify);
    });
}

void CGxGradingAnimation::RemapKeyTimes(const IGxTimeMapping& mapping, bool forward, bool onlyIfAnimated, bool notify) {
    RetimeKeys(onlyIfAnimated, notify, [&](CGxGradingParamStorage& key) {
        key.dKeyTime = mapping.fMap(key.dKeyTime, forward);
        key.RemapMaskKeyTimes(mapping, forward, notify);
    });
}

} // namespace Tinctora

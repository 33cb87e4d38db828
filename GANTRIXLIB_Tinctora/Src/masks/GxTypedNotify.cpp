/*
 * Passes news about an object on to registered listeners, with a separate distributor for layers,
 * gradings, grading animations and masks. The On methods walk the list through Forward under the
 * read lock; the Broadcast methods do so while holding mMutex, and thus run one at a time. Adding
 * and removing take mMutex first and then mLock for writing, the same order as a broadcast.
 */
#include "masks/GxTypedNotify.h"

#include <algorithm>

void CGxTypedNotifyDistributor::Forward(void (CGxTypedNotify::*operation)(CGxRunTimeTypeInfo*),
                                        CGxRunTimeTypeInfo* object, const CGxTypedNotify* except) {
    const CGxScopedReadWriteLock reading(mLock, CGxScopedReadWriteLock::kRead);
    // The listeners are called with the read lock held, so the list cannot change during the walk.
    for (CGxTypedNotify* listener : mListeners)
        if (listener != except) (listener->*operation)(object);
}

void CGxTypedNotifyDistributor::OnObjectChanged(CGxRunTimeTypeInfo* object) {
    Forward(&CGxTypedNotify::OnObjectChanged, object);
}

void CGxTypedNotifyDistributor::OnObjectEvent(CGxRunTimeTypeInfo* object) {
    Forward(&CGxTypedNotify::OnObjectEvent, object);
}

void CGxTypedNotifyDistributor::OnObjectDestroyed(CGxRunTimeTypeInfo* object) {
    Forward(&CGxTypedNotify::OnObjectDestroyed, object);
}

void CGxTypedNotifyDistributor::OnObjectChangedExcept(CGxRunTimeTypeInfo* object, const CGxTypedNotify* sender) {
    Forward(&CGxTypedNotify::OnObjectChanged, object, sender);
}

void CGxTypedNotifyDistributor::BroadcastChanged(CGxRunTimeTypeInfo* object) {
    const CGxScopedLock lock(mMutex);
    OnObjectChanged(object);
}

void CGxTypedNotifyDistributor::BroadcastDestroyed(CGxRunTimeTypeInfo* object) {
    const CGxScopedLock lock(mMutex);
    OnObjectDestroyed(object);
}

void CGxTypedNotifyDistributor::AddListener(CGxTypedNotify* listener) {
    const CGxScopedLock lock(mMutex);
    const CGxScopedReadWriteLock writing(mLock, CGxScopedReadWriteLock::kWrite);
    mListeners.push_back(listener);
}

void CGxTypedNotifyDistributor::RemoveListener(CGxTypedNotify* listener) {
    const CGxScopedLock lock(mMutex);
    const CGxScopedReadWriteLock writing(mLock, CGxScopedReadWriteLock::kWrite);
    // Takes out the first match only, so a listener added twice needs two removals. An unknown one
    // is ignored.
    const auto found = std::find(mListeners.begin(), mListeners.end(), listener);
    if (found != mListeners.end()) mListeners.erase(found);
}

namespace {

enum ESender { kLayers, kGradings, kGradingAnimations, kMasks, kSenderCount };

CGxTypedNotifyDistributor& DistributorOf(ESender sender) {
    // Created at the first use and never deleted, so the distributors still exist while static
    // objects are being destroyed.
    static auto* const distributors = new CGxTypedNotifyDistributor[kSenderCount];
    return distributors[sender];
}

} // namespace

CGxTypedNotifyDistributor& GxGetLayerDistributor() { return DistributorOf(kLayers); }
CGxTypedNotifyDistributor& GxGetGradingDistributor() { return DistributorOf(kGradings); }
CGxTypedNotifyDistributor& GxGetGradingAnimationDistributor() { return DistributorOf(kGradingAnimations); }
CGxTypedNotifyDistributor& GxGetMaskDistributor() { return DistributorOf(kMasks); }

/*
 * Gathers the watched objects that report their destruction, until somebody asks for them. The
 * listener moves such an object's pointer from one set to another under a mutex; `TakeChanged`
 * hands over the second set and leaves it empty. A watched grading registers itself and its
 * layers, then looks for them in a set so taken.
 */
#include "shaders/GxChangeQueue.h"

#include "grading/GxGradingParamStorage.h"

#include <algorithm>
#include <utility>

namespace Tinctora {
namespace {

constexpr CGxTypedNotifyDistributor& (*kDistributors[])() = {GxGetLayerDistributor, GxGetGradingDistributor,
                                                             GxGetMaskDistributor};

} // namespace

CGxChangeQueue::CGxChangeQueue() {
    for (const auto distributor : kDistributors) distributor().AddListener(&mListener);
}

CGxChangeQueue::~CGxChangeQueue() {
    // The distributors were given the address of `mListener`, which must not outlive this object.
    for (const auto distributor : kDistributors) distributor().RemoveListener(&mListener);
}

void CGxChangeQueue::Watch(const CGxRunTimeTypeInfo* object) {
    const std::scoped_lock lock(mListener.mutex);
    mListener.watched.insert(object);
}

CGxChangeQueue::Objects CGxChangeQueue::TakeChanged() {
    const std::scoped_lock lock(mListener.mutex);
    return std::exchange(mListener.changed, {});
}

void CGxChangeQueue::SListener::OnObjectDestroyed(CGxRunTimeTypeInfo* object) {
    const std::scoped_lock lock(mutex);
    // For an object that is not watched, `extract` gives an empty node, and inserting that changes
    // nothing. A moved pointer is no longer watched, so a new object at the same address must be
    // registered again.
    changed.insert(watched.extract(object));
}

CGxWatchedGrading::CGxWatchedGrading(CGxChangeQueue& queue, const CGxGradingParamStorage& grading) {
    // This is a snapshot: layers that join the grading later are neither watched nor found.
    mSources.push_back(&grading);
    for (uint32_t i = 0; i < grading.nGetLayerCount(); ++i) mSources.push_back(grading.poGetLayer(i));
    for (const CGxRunTimeTypeInfo* const source : mSources) queue.Watch(source);
}

bool CGxWatchedGrading::bIsAmong(const CGxChangeQueue::Objects& changed) const {
    return std::any_of(mSources.begin(), mSources.end(), [&](const auto* source) { return changed.contains(source); });
}

} // namespace Tinctora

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
    for (const auto distributor : kDistributors) distributor().AddListener(this);
}

CGxChangeQueue::~CGxChangeQueue() {
    for (const auto distributor : kDistributors) distributor().RemoveListener(this);
}

void CGxChangeQueue::Watch(const CGxRunTimeTypeInfo* object) {
    const std::scoped_lock lock(mMutex);
    mWatched.insert(object);
}

CGxChangeQueue::Objects CGxChangeQueue::TakeChanged() {
    const std::scoped_lock lock(mMutex);
    return std::exchange(mChanged, {});
}

void CGxChangeQueue::OnObjectDestroyed(CGxRunTimeTypeInfo* object) {
    const std::scoped_lock lock(mMutex);
    mChanged.insert(mWatched.extract(object));
}

CGxWatchedGrading::CGxWatchedGrading(CGxChangeQueue& queue, const CGxGradingParamStorage& grading) {
    mSources.push_back(&grading);
    for (uint32_t i = 0; i < grading.nGetLayerCount(); ++i) mSources.push_back(grading.poGetLayer(i));
    for (const CGxRunTimeTypeInfo* const source : mSources) queue.Watch(source);
}

bool CGxWatchedGrading::bIsAmong(const CGxChangeQueue::Objects& changed) const {
    return std::any_of(mSources.begin(), mSources.end(), [&](const auto* source) { return changed.contains(source); });
}

} // namespace Tinctora

#include "shaders/GxChangeQueue.h"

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

} // namespace Tinctora

/*
 * Keeps functions that create transforms, found by the pair of platform and transform ID. One
 * mutex guards the map for registering, asking and creating.
 */
#include "CameraRaw/TransformCreatorRegistry.h"

using zelcore::threads::ScopedLock;

TransformCreatorRegistry& TransformCreatorRegistry::GetInstance() {
    static TransformCreatorRegistry registry;
    return registry;
}

void TransformCreatorRegistry::RegisterCreator(const UUID& platform, const UUID& transform, Creator creator) {
    ScopedLock lock(mMutex);
    // A second registration for the same pair replaces the first.
    mCreators[{platform, transform}] = std::move(creator);
}

bool TransformCreatorRegistry::HasCreator(const UUID& platform, const UUID& transform) const {
    ScopedLock lock(mMutex);
    return mCreators.contains({platform, transform});
}

ArriImageSdk::Transform::InstancePtr
TransformCreatorRegistry::CreateInstance(const UUID& platform, const UUID& transform,
                                         ArriImageSdk::Metadata::MetaElementPtr metadata) const {
    ScopedLock lock(mMutex);
    const auto found = mCreators.find({platform, transform});
    // The creator runs while the lock is held, so calls from other threads wait for it. An unknown
    // pair gives null.
    return found == mCreators.end() ? nullptr : found->second(std::move(metadata));
}

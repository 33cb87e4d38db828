#pragma once

#include "ArriImageSdk/Transform.h"
#include "zelcore/Threads.h"

/** Who makes the transforms that the image library does not have, on which platform. The importer itself registers
 *  nobody. Any thread may call; a creator runs under the registry's lock. */
class TransformCreatorRegistry {
public:
    using UUID = ArriImageSdk::Types::UUID;
    /// Gets the metadata of the transform's input.
    using Creator = std::function<ArriImageSdk::Transform::InstancePtr(ArriImageSdk::Metadata::MetaElementPtr)>;

    static TransformCreatorRegistry& GetInstance();

    /// Replaces the one before.
    void RegisterCreator(const UUID& platform, const UUID& transform, Creator creator);
    bool HasCreator(const UUID& platform, const UUID& transform) const;
    /// Empty when there is no creator. An empty one throws std::bad_function_call.
    ArriImageSdk::Transform::InstancePtr CreateInstance(const UUID& platform, const UUID& transform,
                                                        ArriImageSdk::Metadata::MetaElementPtr metadata) const;

private:
    mutable zelcore::threads::RecursiveMutex mMutex;
    std::map<std::pair<UUID, UUID>, Creator> mCreators;
};

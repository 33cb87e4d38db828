/*
 * Builds the shared, immutable sample that enters the transforms; `development` starts empty, and
 * a missing block is refused with `out` already set to null.
 */
#include "ArriImageSdk/Transform.h"

namespace ArriImageSdk::Transform {

Result makeSample(uint64_t frame, Types::Rational duration, Metadata::MetaElementPtr metadata,
                  SharedPtr<Platform::IMemoryBlock> block, SamplePtr& out) {
    out = nullptr;
    if (!block) return {Result::kInvalidArgument, "A sample needs a memory block"};
    out = std::make_shared<Sample>(Sample{frame, duration, std::move(metadata), std::move(block), nullptr});
    return {};
}

} // namespace ArriImageSdk::Transform

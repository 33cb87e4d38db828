#pragma once

#include "ArriImageSdk/Transform.h"

namespace ArriRaw {

class ArriRawAllocator;

/// The transform in front of the decoder that makes plain ARRIRAW of HDE frames. TransformCreatorRegistry supplies it.
namespace Transform::HdeDecoder {

using ArriImageSdk::Result;
using ArriImageSdk::Metadata::MetaElementPtr;
using ArriImageSdk::Transform::InstancePtr;
using ArriImageSdk::Types::UUID;

const UUID& GetHdeDecoderTransformId();

class HdeDecoderFactory final : public ArriImageSdk::Transform::ITransformFactory {
public:
    const ArriImageSdk::Metadata::MetaElement* metadata() const override { return mMetadata.get(); }
    const ArriImageSdk::Metadata::MetaElement* parameters() const override { return nullptr; }
    Result setMetadata(MetaElementPtr metadata) override;
    const ArriImageSdk::Metadata::Reflect::MetaDescriptor* metadataDescriptor() const override { return nullptr; }
    const ArriImageSdk::Metadata::Reflect::MetaDescriptor* parameterDescriptor() const override { return nullptr; }
    Result setParameters(MetaElementPtr) override { return {}; }
    Result validate() const override;
    size_t outputCount() const override { return mOutputMetadata ? 1 : 0; }
    Result output(size_t, MetaElementPtr& out) const override;
    Result createAbstraction(const MetaElementPtr&,
                             ArriImageSdk::SharedPtr<ArriImageSdk::Transform::ITransformAbstraction>& out) override;
    Result resetParameters() override { return {}; }

private:
    MetaElementPtr mMetadata, mOutputMetadata;
};

class HdeDecoderAbstraction final : public ArriImageSdk::Transform::ITransformAbstraction {
public:
    /// Lists the platforms that have a creator now.
    explicit HdeDecoderAbstraction(MetaElementPtr metadata);

    const UUID& transformId() const override { return GetHdeDecoderTransformId(); }
    size_t scratchBytes() const override { return 0; }
    bool worksInPlace() const override { return false; }
    size_t platformCount() const override { return mPlatforms.size(); }
    UUID platform(size_t index) const override { return mPlatforms.at(index); }
    bool supportsPlatform(const UUID& platform) const override;
    bool canTransferMemory(const UUID& from, const UUID& to) const override;
    uint32_t queueDepth() const override { return 5; }
    /// Succeeds with an empty instance when the execution platform has no creator.
    Result createInstance(const UUID& input, const UUID& execution, const UUID& output, uint32_t flags,
                          InstancePtr& out) override;
    Result createInstanceOn(const UUID& input, const UUID& execution, const UUID& output, uint32_t flags,
                            const ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IComputeDevice>&,
                            InstancePtr& out) override {
        return createInstance(input, execution, output, flags, out);
    }

private:
    const MetaElementPtr mMetadata;
    std::vector<UUID> mPlatforms;
};

} // namespace Transform::HdeDecoder

/// True: the CPU decodes HDE frames, not the platform of the chain. "ArriRaw.HdeDecoder.UseCpuDecoding" forces that.
bool UseCpuHdeDecoding(bool isHde, bool isMetalOrCuda);

/// Takes the first transform off the chain and runs it on the device of a record. 0 or host::kOperationFailed.
int32_t PushFrameForHdeDecoding(std::vector<ArriImageSdk::Transform::InstancePtr>& chain,
                                ArriImageSdk::Transform::SamplePtr sample,
                                ArriImageSdk::Transform::SamplePtr& destination, const ArriRawAllocator& devices,
                                int32_t deviceRecord);

} // namespace ArriRaw

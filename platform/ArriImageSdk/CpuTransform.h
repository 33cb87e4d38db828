#pragma once

#include "ArriImageSdk/Transform.h"

namespace ArriImageSdk::Transform {

/** What the library's own factories share. Their instances work on the CPU, for whichever platform they are made. */
class CpuTransformFactory : public ITransformFactory {
public:
    /// Fills in what is to be done to a sample; `development` starts as the sample's own, if it has one.
    using Step = std::function<Result(const Sample& sample, Development& development)>;

    const Metadata::MetaElement* metadata() const override { return mMetadata.get(); }
    const Metadata::MetaElement* parameters() const override { return mParameters.get(); }
    const Metadata::Reflect::MetaDescriptor* metadataDescriptor() const override;
    const Metadata::Reflect::MetaDescriptor* parameterDescriptor() const override;
    Result setMetadata(Metadata::MetaElementPtr metadata) override;
    Result setParameters(Metadata::MetaElementPtr parameters) override;
    Result resetParameters() override;
    Result validate() const override;
    size_t outputCount() const override { return mMetadata ? 1 : 0; }
    Result output(size_t index, Metadata::MetaElementPtr& out) const override;
    Result createAbstraction(const Metadata::MetaElementPtr& output, SharedPtr<ITransformAbstraction>& out) override;

protected:
    /// The names are those of the elements that it takes.
    CpuTransformFactory(std::string_view transformId, std::string_view metadataName, std::string_view parametersName);

    // Both are called with metadata only.

    /// Gets an element with D65 for its white point.
    virtual void describeOutput(Metadata::MetaElement& picture) const = 0;
    /// It may not refer to the factory.
    virtual Step makeStep() const = 0;

    /// Copies that nobody changes; the parameters are never empty.
    SharedPtr<const Metadata::MetaElement> mMetadata, mParameters;

private:
    const Types::UUID mTransformId;
    const std::string_view mMetadataName, mParametersName;
};

} // namespace ArriImageSdk::Transform

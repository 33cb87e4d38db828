/*
 * Carries out what the CPU transforms have in common: a factory keeps its metadata and parameters,
 * makes a step from them and wraps it in an abstraction, whose instances run it on the samples
 * pushed to them. Running a step computes no pixels; it only adds to the Development that travels
 * with the sample, so transforms in a row build up one description. Metadata has to be set before
 * an output or an abstraction can be had.
 */
#include "ArriImageSdk/CpuTransform.h"

#include "ArriImageSdk/Development.h"

namespace ArriImageSdk::Transform {

using namespace Metadata;
using Types::UUID;

namespace {

class Instance final : public ITransformInstance {
public:
    explicit Instance(CpuTransformFactory::Step step) : mStep(std::move(step)) {}

    // The step works on a copy of the sample's Development, and the outcome goes into a new
    // Sample. The one given stays as it was, and after a failure `destination` is null.
    Result push(SamplePtr sample, const SharedPtr<Platform::CommandQueue>&,
                const SharedPtr<Platform::IMemoryAllocator>&, const SharedPtr<Platform::IMemoryAllocator>&,
                SamplePtr& destination) override {
        destination = nullptr;
        if (!sample || !sample->block) return {Result::kInvalidArgument, "There is no ARRIRAW frame"};
        Development development = sample->development ? *sample->development : Development{};
        if (Result result = mStep(*sample, development); !result) return result;
        auto next = std::make_shared<Sample>(*sample);
        next->development = std::make_shared<Development>(development);
        destination = std::move(next);
        return {};
    }

private:
    const CpuTransformFactory::Step mStep;
};

class Abstraction final : public ITransformAbstraction {
public:
    Abstraction(const UUID& id, CpuTransformFactory::Step step) : mId(id), mStep(std::move(step)) {}

    const UUID& transformId() const override { return mId; }
    size_t scratchBytes() const override { return 0; }
    bool worksInPlace() const override { return false; }
    size_t platformCount() const override { return 1; }
    UUID platform(size_t index) const override { return index == 0 ? Platform::Cpu::platformId() : UUID(); }
    bool supportsPlatform(const UUID& platform) const override { return platform == Platform::Cpu::platformId(); }
    bool canTransferMemory(const UUID&, const UUID&) const override { return false; }
    uint32_t queueDepth() const override { return 1; }

    // Instances get their own copy of the step, so they can outlive the abstraction.
    Result createInstance(const UUID&, const UUID&, const UUID&, uint32_t, InstancePtr& out) override {
        out = std::make_shared<Instance>(mStep);
        return {};
    }
    Result createInstanceOn(const UUID& input, const UUID& execution, const UUID& output, uint32_t flags,
                            const SharedPtr<Platform::IComputeDevice>&, InstancePtr& out) override {
        return createInstance(input, execution, output, flags, out);
    }

private:
    const UUID mId;
    const CpuTransformFactory::Step mStep;
};

// Null or an element of another name is refused, and `kept` then holds its former value. Cloning
// shields the factory from later changes by the caller; putting a new pointer in place leaves
// steps with the old element undisturbed.
Result keepCopy(const MetaElementPtr& given, std::string_view name, SharedPtr<const MetaElement>& kept) {
    if (!given || given->name() != name)
        return {Result::kInvalidArgument, "An element '" + std::string(name) + "' is needed"};
    kept = given->clone();
    return {};
}

} // namespace

// mParameters is declared, and so initialised, before mParametersName, hence the use of the
// argument. The names are kept as views, so their characters have to outlive the factory.
CpuTransformFactory::CpuTransformFactory(std::string_view transformId, std::string_view metadataName,
                                         std::string_view parametersName)
    : mParameters(makeMetaElement(parametersName)),
      mTransformId(transformId),
      mMetadataName(metadataName),
      mParametersName(parametersName) {}

const Reflect::MetaDescriptor* CpuTransformFactory::metadataDescriptor() const {
    return Reflect::metaDescriptor(mMetadataName);
}

const Reflect::MetaDescriptor* CpuTransformFactory::parameterDescriptor() const {
    return Reflect::metaDescriptor(mParametersName);
}

Result CpuTransformFactory::setMetadata(MetaElementPtr metadata) {
    return keepCopy(metadata, mMetadataName, mMetadata);
}

Result CpuTransformFactory::setParameters(MetaElementPtr parameters) {
    return keepCopy(parameters, mParametersName, mParameters);
}

// Goes through the virtual setter, so a derived class's checks see the empty element too.
Result CpuTransformFactory::resetParameters() { return setParameters(makeMetaElement(mParametersName)); }

Result CpuTransformFactory::validate() const {
    return mMetadata ? Result() : Result(Result::kMissingMetadata, "Missing Metadata");
}

Result CpuTransformFactory::output(size_t index, MetaElementPtr& out) const {
    out = nullptr;
    // outputCount() is 0 without metadata, so this check also keeps describeOutput from running
    // with a null mMetadata.
    if (index >= outputCount()) return {Result::kInvalidArgument, "There is no such output"};
    out = makeMetaElement(Structural::Elements::rgbPictureTrackDescriptor());
    out->makeSubElement(Structural::Elements::colorSpace())
        .set(Structural::Properties::whitePoint(), Structural::WhitePoint::d65());
    describeOutput(*out);
    return {};
}

Result CpuTransformFactory::createAbstraction(const MetaElementPtr&, SharedPtr<ITransformAbstraction>& out) {
    const Result result = validate();
    // makeStep is reached only after validation, as it relies on metadata being there. On failure
    // `out` becomes null.
    out = result ? std::make_shared<Abstraction>(mTransformId, makeStep()) : nullptr;
    return result;
}

} // namespace ArriImageSdk::Transform

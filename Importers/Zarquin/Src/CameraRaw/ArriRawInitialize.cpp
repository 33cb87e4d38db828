/*
 * Builds and caches the chain of ArriImageSdk transforms for a clip: an HDE decoder where needed,
 * the ARRIRAW decoder and, for Rec. 709, a color space converter. SetupProcessingChain is the way
 * in. Under its lock, SetupFactories configures one factory per stage and passes the output
 * description of each on to the next, then CreateTransformInstances turns the factories into
 * instances. The two decoder factories are members and outlast a chain, so a change of only color
 * space or platform can reuse them. If a stage fails the chain stays empty, and the next call
 * tries again.
 */
#include "CameraRaw/ArriRawInitialize.h"

#include "CameraRaw/ArriDeviceRegistry.h"
#include "CameraRaw/ArriRawDecoderParameters.h"
#include "CameraRaw/ArriRawHdeCodings.h"
#include "CameraRaw/HdeDecoder.h"
#include "CameraRaw/MetaPath.h"
#include "zelcore/Trace.h"

namespace ArriRaw {

using ArriImageSdk::Transform::FactoryPtr;
using ArriImageSdk::Types::UUID;
namespace Structural = ArriImageSdk::Metadata::Structural;

namespace {

// The mColorSpace value that adds the converter stage. With other values the chain ends at the
// ARRIRAW decoder.
constexpr uint32_t kRec709 = 0;

/// Traces, and answers what is empty or false.
template <class Answer>
Answer Fail(std::string_view why) {
    ZEL_TRACE("ArriRawInitialize", 7, why);
    return {};
}

/// Empty after a failure.
ArriImageSdk::Transform::InstancePtr CreateInstance(ArriImageSdk::Transform::ITransformFactory& factory,
                                                    const UUID& input, const UUID& execution, const UUID& chain) {
    MetaElementPtr output;
    ArriImageSdk::SharedPtr<ArriImageSdk::Transform::ITransformAbstraction> abstraction;
    if (!factory.output(0, output) || !factory.createAbstraction(output, abstraction)) return nullptr;
    // A missing transfer path is only traced, here and below. The outcome is decided by
    // createInstance at the end.
    if (input != chain && !abstraction->canTransferMemory(input, chain))
        ZEL_TRACE("Pakrill", 7, "Transform does not support transferring memory from Cpu to GPU");
    if (execution != chain && !abstraction->canTransferMemory(chain, execution))
        ZEL_TRACE("Pakrill", 7, "Transform does not support transferring memory from GPU to CPU");
    ArriImageSdk::Transform::InstancePtr instance;
    return abstraction->createInstance(input, execution, execution, 0, instance) ? instance : nullptr;
}

} // namespace

// Returns a copy of the chain made while the lock is held, so a later rebuild does not change what
// a caller already has. The result is empty when there is no clip or a stage failed.
ArriRawInitialize::Chain ArriRawInitialize::SetupProcessingChain(Element clip, const Settings& settings, uint32_t width,
                                                                 uint32_t height, const UUID& platform) {
    zelcore::threads::ScopedLock lock(mMutex, "ArriRawInitialize::SetupProcessingChain");
    // The test for an empty chain matters: after a failure the members already hold the new
    // settings, and without it the empty chain would pass as current.
    if (!mInstances.empty() && IsChainCurrent(width, height, settings, platform)) return mInstances;
    mInstances.clear();
    if (!clip) return {};
    const std::string coding = clip->get<std::string>(Structural::Properties::pictureEssenceCoding()).value_or("");
    // Has to be set before SetupFactories and CreateTransformInstances, which both read it.
    mDecoderMode = PictureEssenceCoding::IsHde(coding) ? DecoderMode::hde : DecoderMode::plain;
    const Factories factories = SetupFactories(std::move(clip), width, height, settings);
    // Color space and platform are recorded here, whereas SetupDecoder records the values that the
    // decoder depends on. CreateTransformInstances reads mPlatform, so this must come first.
    mColorSpace = settings.mColorSpace;
    mPlatform = platform;
    CreateTransformInstances(factories);
    return mInstances;
}

// Covers just the values that go into the decoder parameters. Color space and platform are left to
// IsChainCurrent, because they do not require a new decoder factory.
bool ArriRawInitialize::IsDecoderCurrent(uint32_t width, uint32_t height, const Settings& settings) const {
    return mExposureIndex == settings.mExposureIndex && mTint == settings.mTint &&
           mWhiteBalance == settings.mWhiteBalance && mWidth == width && mHeight == height;
}

bool ArriRawInitialize::IsChainCurrent(uint32_t width, uint32_t height, const Settings& settings,
                                       const UUID& platform) const {
    return IsDecoderCurrent(width, height, settings) && mColorSpace == settings.mColorSpace && mPlatform == platform;
}

// The local metadata pointer starts as the clip and is replaced by each decoder's output 0, so
// every stage is configured with what the stage before it delivers. The list is either complete or
// empty, never partial.
ArriRawInitialize::Factories ArriRawInitialize::SetupFactories(Element metadata, uint32_t width, uint32_t height,
                                                               const Settings& settings) {
    Factories factories;
    // Both conditions are needed: the coding must be HDE and the element must be the picture track
    // descriptor. Otherwise the ARRIRAW decoder is the first stage and gets the clip's metadata
    // directly.
    if (mDecoderMode == DecoderMode::hde && metadata->name() == Structural::Elements::arriRawPictureTrackDescriptor()) {
        if (!CreateHdeDecoderFactory(metadata)) return Fail<Factories>("ArriRawHdeDecoder creation failed");
        factories.push_back(mHdeDecoderFactory);
        if (!mHdeDecoderFactory->output(0, metadata))
            return Fail<Factories>("HdeDecoder did not return any output capabilities");
    }
    if (!SetupDecoder(metadata, width, height, settings)) return Fail<Factories>("ArriRawDecoder creation failed");
    factories.push_back(mDecoderFactory);
    if (!mDecoderFactory->output(0, metadata))
        return Fail<Factories>("ArriRawDecoder did not return any output capabilities");
    if (settings.mColorSpace != kRec709) return factories;
    // emplace_back returns the new entry, so a null converter is noticed here and the whole list
    // is dropped.
    return factories.emplace_back(SetupConverter(metadata)) ? factories : Factories();
}

bool ArriRawInitialize::CreateHdeDecoderFactory(const Element& clip) {
    if (mHdeDecoderFactory) return true;
    // The member is assigned only after the metadata has been accepted, so a failed attempt leaves
    // it null and is repeated on the next call.
    auto factory = std::make_shared<Transform::HdeDecoder::HdeDecoderFactory>();
    if (!factory->setMetadata(clip)) return false;
    mHdeDecoderFactory = std::move(factory);
    return true;
}

bool ArriRawInitialize::SetupDecoder(Element clip, uint32_t width, uint32_t height, const Settings& settings) {
    if (mDecoderFactory && IsDecoderCurrent(width, height, settings)) return true;
    // Cleared before the new values are recorded. If a step below fails, the null factory keeps
    // IsDecoderCurrent from being trusted on the next call.
    mDecoderFactory = nullptr;
    mWidth = width;
    mHeight = height;
    mExposureIndex = settings.mExposureIndex;
    mTint = settings.mTint;
    mWhiteBalance = settings.mWhiteBalance;

    FactoryPtr factory = ArriImageSdk::Transform::ArriRawDecoder::makeFactory();
    Element parameters;
    FillDecoderParameters(parameters, clip, width, height, settings);
    if (const auto result = factory->setMetadata(clip); !result)
        return Fail<bool>("Error in setting metadata in decoder factory: " + result.msg());
    // Both adjustments have to precede setParameters, which hands the parameters to the factory.
    ApplyDeflip(parameters, clip);
    DisableTextureGen1NoiseReduction(parameters, clip);
    if (!factory->setParameters(parameters)) return Fail<bool>("Error in setting parameters in decoder factory");
    if (factory->outputCount() == 0) return Fail<bool>("ARRIRAW SDK decoder didn't return any output capabilities.");
    mDecoderFactory = std::move(factory);
    return true;
}

// Takes the white point and transfer curve from the converter's own Rec. 709 output instead of
// fixing them here, so the three values requested belong to one output that the converter offers.
FactoryPtr ArriRawInitialize::SetupConverter(const Element& input) {
    ZEL_TRACE("ArriRawInitialize", 7, "Color transform factory creation.");
    FactoryPtr converter = ArriImageSdk::Transform::ColorSpaceConverter::makeFactory();
    if (!converter) return Fail<FactoryPtr>("Failed to create ColorSpaceConverter transform factory.");
    if (!converter->setMetadata(input))
        return Fail<FactoryPtr>("Failed to set metadata in ColorSpaceConverter transform factory.");
    const auto colors = FindColorSpaceOutput(*converter, Structural::ColorPrimaries::rec709());
    if (!colors) return Fail<FactoryPtr>("ColorSpaceConverter has no output in Rec.709.");

    const Element parameters = ArriImageSdk::Metadata::makeMetaElement(Structural::Elements::colorSpace());
    parameters->set(Structural::Properties::colorPrimaries(), colors->primaries);
    parameters->set(Structural::Properties::whitePoint(), colors->whitePoint);
    parameters->set(Structural::Properties::transferCurve(), colors->transferCurve);
    if (!converter->setParameters(parameters))
        return Fail<FactoryPtr>("Failed to set parameters ColorSpaceConverter transform factory.");
    return converter;
}

std::optional<ArriRawInitialize::ColorSpace>
ArriRawInitialize::FindColorSpaceOutput(const ArriImageSdk::Transform::ITransformFactory& converter,
                                        std::string_view primaries) {
    using namespace Structural::Properties;
    // The first output with the wanted primaries wins. Outputs that cannot be read are skipped,
    // and nullopt means that none matched.
    for (size_t index = 0; index < converter.outputCount(); ++index) {
        Element output;
        if (!converter.output(index, output)) continue;
        const MetaPath colors = FindColorSpaceConstraint(FindElementConstraint(output));
        const auto read = [&](std::string_view name) { return GetStringAt(FindSubElementConstraint(colors, name)); };
        if (read(colorPrimaries()) == primaries)
            return ColorSpace{std::string(primaries), read(whitePoint()), read(transferCurve())};
    }
    return std::nullopt;
}

void ArriRawInitialize::CreateTransformInstances(const Factories& factories) {
    const UUID& cpu = ArriImageSdk::Platform::Cpu::platformId();
    const bool cpuHde = UseCpuHdeDecoding(mDecoderMode == DecoderMode::hde, IsMetalOrCuda(mPlatform));
    // Collected locally and moved to the member only when complete. On an early return mInstances
    // stays empty, as SetupProcessingChain left it.
    Chain instances;
    for (size_t stage = 0; stage < factories.size(); ++stage) {
        // The first stage reads from CPU memory. With cpuHde and three stages on a GPU platform,
        // stage 0 reads and runs on the CPU, stage 1 reads from the CPU but runs on the GPU, and
        // stage 2 stays on the GPU. Without cpuHde, only the input of stage 0 is on the CPU.
        const bool readsFromCpu = stage == 0 || (stage == 1 && cpuHde), runsOnCpu = stage == 0 && cpuHde;
        instances.push_back(
            CreateInstance(*factories[stage], readsFromCpu ? cpu : mPlatform, runsOnCpu ? cpu : mPlatform, mPlatform));
        // Without one of its stages the chain would give a wrong picture, such as log for Rec. 709.
        if (!instances.back()) return;
    }
    mInstances = std::move(instances);
}

} // namespace ArriRaw

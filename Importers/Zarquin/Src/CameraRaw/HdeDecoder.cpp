/*
 * Offers HDE decoding to the ARRI Image SDK as a transform, and pushes frames through it. The
 * factory needs its metadata first; it then describes the unpacked output and makes an
 * abstraction, which creates instances through the TransformCreatorRegistry under one transform
 * id. When a frame is decoded, the first instance of a chain is taken as the decoder and removed,
 * which leaves the later steps in the chain for the caller.
 */
#include "CameraRaw/HdeDecoder.h"

#include "CameraRaw/ArriDeviceRegistry.h"
#include "CameraRaw/ArriRawHdeCodings.h"
#include "CameraRaw/TransformCreatorRegistry.h"
#include "Codecs/DebugDatabaseFlag.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace ArriRaw {

namespace Sdk = ArriImageSdk::Platform;

namespace Transform::HdeDecoder {

const UUID& GetHdeDecoderTransformId() {
    static const UUID id("d7c49835-c6c6-41d1-9f8f-fedeea6311a0");
    return id;
}

Result HdeDecoderFactory::setMetadata(MetaElementPtr metadata) {
    using namespace ArriImageSdk::Metadata::Structural;
    namespace Uncompressed = ArriImageSdk::Metadata::Structural::PictureEssenceCoding;
    if (!metadata) return {Result::kMissingMetadata, "Missing Metadata"};
    // Only 13 bit is told apart. Every other coding is announced as reverse 12-bit output,
    // whichever 12-bit order the input has.
    const bool has13Bits = metadata->get<std::string>(Properties::pictureEssenceCoding()) ==
                           ArriRaw::PictureEssenceCoding::arriraw_hde_13bit();
    // The changes go into a clone because the decoder still needs the original metadata, which
    // describes the compressed input.
    mOutputMetadata = metadata->clone();
    mOutputMetadata->set(Properties::bitPackingType(), BitPackingType::unpacked_LSB_16bit());
    mOutputMetadata->set(Properties::pictureEssenceCoding(), has13Bits
                                                                 ? Uncompressed::arriraw_uncompressed_13bit()
                                                                 : Uncompressed::arriraw_uncompressed_12bit_reverse());
    mMetadata = std::move(metadata);
    return {};
}

// Fails until setMetadata has been given metadata that is not null.
Result HdeDecoderFactory::validate() const {
    return mMetadata ? Result() : Result(Result::kMissingMetadata, "Missing Metadata");
}

Result HdeDecoderFactory::output(size_t, MetaElementPtr& out) const {
    out = mOutputMetadata;
    return {};
}

Result
HdeDecoderFactory::createAbstraction(const MetaElementPtr&,
                                     ArriImageSdk::SharedPtr<ArriImageSdk::Transform::ITransformAbstraction>& out) {
    out = std::make_shared<HdeDecoderAbstraction>(mMetadata);
    return {};
}

// The registry is asked once, here. A creator registered later is not seen by supportsPlatform of
// this object.
HdeDecoderAbstraction::HdeDecoderAbstraction(MetaElementPtr metadata) : mMetadata(std::move(metadata)) {
    for (const UUID& platform : {Sdk::Cpu::platformId(), Sdk::Cuda::platformId(), Sdk::Metal::platformId()})
        if (TransformCreatorRegistry::GetInstance().HasCreator(platform, GetHdeDecoderTransformId()))
            mPlatforms.push_back(platform);
}

bool HdeDecoderAbstraction::supportsPlatform(const UUID& platform) const {
    return std::ranges::find(mPlatforms, platform) != mPlatforms.end();
}

// Allows just the way from the CPU to another platform; reading back and CPU to CPU are both
// refused.
bool HdeDecoderAbstraction::canTransferMemory(const UUID& from, const UUID& to) const {
    return from == Sdk::Cpu::platformId() && to != Sdk::Cpu::platformId();
}

// Of the platform ids passed in, only the one for execution chooses the creator.
Result HdeDecoderAbstraction::createInstance(const UUID&, const UUID& execution, const UUID&, uint32_t,
                                             InstancePtr& out) {
    out = TransformCreatorRegistry::GetInstance().CreateInstance(execution, GetHdeDecoderTransformId(), mMetadata);
    return {};
}

} // namespace Transform::HdeDecoder

// The debug flag comes first and gives true even for frames that are not HDE. Without it, the CPU
// is chosen for HDE frames when neither Metal nor CUDA is in use.
bool UseCpuHdeDecoding(bool isHde, bool isMetalOrCuda) {
    if (Zarquin::GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "ArriRaw.HdeDecoder.UseCpuDecoding",
                                      false)) {
        ZEL_TRACE("ArriRawDecode", 6, "HDE CPU decoding forced via debug flag");
        return true;
    }
    return isHde && !isMetalOrCuda;
}

int32_t PushFrameForHdeDecoding(std::vector<ArriImageSdk::Transform::InstancePtr>& chain,
                                ArriImageSdk::Transform::SamplePtr sample,
                                ArriImageSdk::Transform::SamplePtr& destination, const ArriRawAllocator& devices,
                                int32_t deviceRecord) {
    const auto fail = [](const char* why) {
        ZEL_TRACE("ArriRawDecode", 7, why);
        return host::kOperationFailed;
    };
    if (chain.empty()) return fail("No transform instances available for HDE decoding");
    // The copied pointer keeps the decoder alive once it has left the chain. It is removed before
    // the push, so a later failure also leaves the chain one instance shorter.
    const ArriImageSdk::Transform::InstancePtr decoder = chain.front();
    chain.erase(chain.begin());

    ArriImageSdk::SharedPtr<Sdk::CommandQueue> queue;
    if (!devices.GetComputeDevice(deviceRecord)->makeCommandQueue(queue))
        return fail("Failed to create command queue!");
    // The sample is moved into the decoder, so the local pointer is not to be used after this
    // call. The decoded sample comes back through destination.
    if (!decoder->push(std::move(sample), queue, devices.GetSampleAllocator(deviceRecord),
                       devices.GetDeviceAllocator(deviceRecord), destination))
        return fail("Failed to push frame for HDE decoding!");
    return host::kNoError;
}

} // namespace ArriRaw

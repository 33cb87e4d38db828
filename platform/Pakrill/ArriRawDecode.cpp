/*
 * Develops ARRIRAW frames with a chain of the library's transforms and writes the result into a
 * host picture. RunChain pushes a sample through the transforms in order, and WritePicture
 * converts the rows of the last one. The decompressor builds sample, device and transforms anew
 * for each frame in Develop, while a frame of CreateArriRawVideoFrame gets them ready-made through
 * its fill function. Both ways end in Succeeded, which reports a failure under the importer's ID
 * and turns the result into a bool.
 */
#include "Pakrill/ArriRawDecode.h"

#include "Plexon/HardwareResidentVideoFrame.h"
#include "Sorvane/RowConverter.h"
#include "host/HostReports.h"
#include "zelcore/ResultCodes.h"

#include <cmath>

namespace Pakrill {
namespace {

using namespace ArriImageSdk;
using Metadata::MetaElementPtr;

/// Red, green and blue in rows of their own, as the library gives them.
SV::ChannelFormat DescribeDevelopedRows() {
    SV::ChannelFormat format = SV::DescribeChannels(SV::DecodedFormat());
    format.sampleType = SV::kFloatSample;
    // The samples are floats that need no scaling: a factor of 1 and an offset of 0 leave them as
    // they are.
    std::ranges::fill(format.dequantisers, SV::Dequantiser{1, 0});
    return format;
}

Result WritePicture(const Transform::Sample& sample, const host::Picture& picture) {
    // Rows arrive in bands, and the converter works in steps of kRowStep rows. A band size that is
    // no multiple of it would end in the middle of a step.
    static_assert(Transform::kBandRows % SV::RowConverter::kRowStep == 0);
    // The upper 32 bits of the pixel format describe the channels.
    const auto format = SV::DescribeChannels(static_cast<uint32_t>(picture.pixelFormat >> 32));
    if (!format || !picture.pixels) return {Result::kUnsupported, "ARRIRAW pictures do not come in this pixel format"};
    const int width = picture.bounds.GetWidth(), height = picture.bounds.GetHeight();
    const SV::Planes target(picture.pixels.get(), picture.rowBytes, format->planes, height);
    // readRows gets a function that makes sinks, and each sink owns a converter, so sinks share no
    // converter state. They hold `target` by reference and therefore must not outlive this call.
    return Transform::readRows(sample, width, height, [&]() -> Transform::RowSink {
        const auto converter =
            std::make_shared<SV::RowConverter>(DescribeDevelopedRows(), *format, width, height, SV::GetRowKernels());
        return [converter, &target](uint32_t y, const float* const* channels) {
            // The pointers already stand at the row to convert, so strides of 0 keep the row
            // number from moving them.
            constexpr int kSameRow[3] = {};
            const uint8_t* rows[3];
            for (int c = 0; c < 3; ++c) rows[c] = reinterpret_cast<const uint8_t*>(channels[c]);
            converter->Convert(static_cast<int>(y), {rows, kSameRow, 3}, target);
        };
    });
}

Result RunChain(const ArriRawDecodeParams& params, const host::Picture& picture) {
    if (params.mTransforms.empty() || !params.mSample || !params.mDevice)
        return {Result::kFailed, "The development of ARRIRAW pictures could not be set up"};
    SharedPtr<Platform::CommandQueue> queue;
    Result result = params.mDevice->makeCommandQueue(queue);
    // This local pointer moves along the chain: what one transform puts out is the next one's
    // input. `params` stays unchanged, so the same chain can be run again.
    Transform::SamplePtr sample = params.mSample;
    // After the first failure the remaining transforms are skipped, and that failure is what the
    // caller gets.
    for (const Transform::InstancePtr& transform : params.mTransforms)
        if (result) result = transform->push(sample, queue, params.mSampleAllocator, params.mDeviceAllocator, sample);
    return result ? WritePicture(*sample, picture) : result;
}

bool Succeeded(const Result& result, uint32_t importerID) {
    if (!result) host::HostReports::Instance().AddRefusal(importerID, result.msg());
    return static_cast<bool>(result);
}

// ---- The decompressor sets up a chain of its own

/// Bytes that the caller keeps while the block lives. Nobody writes to them.
class BorrowedBlock final : public Platform::IMemoryBlock {
public:
    // The interface hands out a writable pointer, hence the cast. Writing through it would change
    // the caller's own frame data.
    BorrowedBlock(const void* data, size_t size) : mData(static_cast<uint8_t*>(const_cast<void*>(data))), mSize(size) {}
    uint8_t* data() const override { return mData; }
    size_t size() const override { return mSize; }

private:
    uint8_t* const mData;
    const size_t mSize;
};

MetaElementPtr MakeDecoderParameters(const ArriRawFrameSettings& frame, const zelmediatypes::Rect& bounds) {
    using namespace Transform::ArriRawDecoder;
    namespace Clip = Metadata::Structural;
    // Clip metadata without the entry counts as 0, which means not mirrored.
    const auto isMirrored = [&](std::string_view way) {
        return (frame.mClipMetadata->get<uint8_t>(way).value_or(0) & Clip::FlipFlopMode::mustBeMirrored) != 0;
    };
    const MetaElementPtr parameters = Metadata::makeMetaElement(Elements::arriRawDecoderParameters());
    parameters->set(Properties::exposureIndexOverride(), static_cast<uint32_t>(frame.mSourceSettings->mExposureIndex));
    parameters->set(Properties::colorTemperatureOverride(), GetKelvin(*frame.mSourceSettings));
    parameters->set(Properties::tintOverride(), static_cast<float>(frame.mSourceSettings->mTint));
    parameters->set(Properties::applyFlip(), isMirrored(Clip::Properties::flip()));
    parameters->set(Properties::applyFlop(), isMirrored(Clip::Properties::flop()));
    // The decoder does the scaling. Its target is the size of the picture, the same width and
    // height that WritePicture asks readRows for.
    Metadata::MetaElement& scaling = parameters->makeSubElement(Elements::outputScaling());
    scaling.set(Properties::targetWidth(), static_cast<uint32_t>(bounds.GetWidth()));
    scaling.set(Properties::targetHeight(), static_cast<uint32_t>(bounds.GetHeight()));
    return parameters;
}

/// `metadata` describes its input, and afterwards its output.
Result AppendTransform(Transform::ITransformFactory& factory, MetaElementPtr& metadata, ArriRawDecodeParams& params) {
    const Types::UUID& cpu = Platform::Cpu::platformId();
    SharedPtr<Transform::ITransformAbstraction> abstraction;
    Result result = factory.setMetadata(metadata);
    if (result) result = factory.output(0, metadata);
    if (result) result = factory.createAbstraction(metadata, abstraction);
    // createInstance fills the new last element, so the transforms keep the order in which they
    // were appended. If it fails an unfilled element remains, but the failed result keeps Develop
    // from running the chain.
    return result ? abstraction->createInstance(cpu, cpu, cpu, 0, params.mTransforms.emplace_back()) : result;
}

Result Develop(const ArriRawFrameSettings& frame, const void* data, size_t size, const host::Picture& picture) {
    constexpr uint32_t kRec709 = 0;
    ArriRawDecodeParams params;
    // A pointer of its own, because AppendTransform replaces it with the description of each
    // output. The frame's pointer must keep describing the clip.
    MetaElementPtr metadata = frame.mClipMetadata;
    const Transform::FactoryPtr decoder = Transform::ArriRawDecoder::makeFactory();
    Result result = decoder->setParameters(MakeDecoderParameters(frame, picture.bounds));
    if (result) result = AppendTransform(*decoder, metadata, params);
    // The converter has to be appended after the decoder, as it takes the metadata that the
    // decoder's output left behind. Other color space values get the decoder's output as it is.
    if (result && frame.mSourceSettings->mColorSpace == kRec709)
        result = AppendTransform(*Transform::ColorSpaceConverter::makeFactory(), metadata, params);
    if (result) result = deviceManager().device(Platform::Cpu::platformId(), 0, params.mDevice);
    // The sample borrows the compressed bytes without a copy. They have to stay valid until this
    // function returns and `params` lets go of the sample.
    if (result)
        result = Transform::makeSample(frame.mFrame, {frame.mDurationNumerator, frame.mDurationDenominator}, nullptr,
                                       std::make_shared<BorrowedBlock>(data, size), params.mSample);
    return result ? RunChain(params, picture) : result;
}

class ArriRawDecompressor final : public DecompressorBase {
public:
    /// Every frame brings all that it needs.
    CodecErrorType Open(uint32_t, uint32_t, zelmediatypes::PixelFormat, const std::vector<uint8_t>&,
                        const zelcore::proplist::PropList&) override {
        return kCodecNoError;
    }

    CodecErrorType Decode(const void* data, uint64_t size, uint32_t width, uint32_t height,
                          zelmediatypes::PixelFormat format, QPixHandle* holder,
                          const DecoderFrameBlock* block) override {
        // The block carries an untyped pointer, so its size is compared with the 48 bytes of the
        // settings before the cast below.
        if (!data || !block || block->mDataSize != sizeof(ArriRawFrameSettings)) return kCodecFailed;
        const auto& frame = *static_cast<const ArriRawFrameSettings*>(block->mData);
        if (!frame.mClipMetadata || !frame.mSourceSettings || frame.mSourceSettingsSize != host::kArriRawSettingsSize ||
            !AreArriRawSettingsUsable(*frame.mSourceSettings, frame.mNoColorFilterArray))
            return kCodecFailed;
        if (!holder) return kCodecBadDestination;
        // A picture that is already in the holder is used at its own size and format; the
        // arguments count only for a new one.
        host::Picture picture =
            *holder ? host::GetPicture(*holder)
                    : host::AllocatePicture(format, static_cast<int32_t>(width), static_cast<int32_t>(height));
        if (!picture.pixels) return kCodecBadDestination;
        if (!Succeeded(Develop(frame, data, size, picture), frame.mImporterID)) return kCodecFailed;
        // A new picture reaches the holder only after success, so a failed decode leaves the
        // holder null.
        if (!*holder) *holder = host::NewQPix(std::move(picture));
        return kCodecNoError;
    }
};

} // namespace

bool AreArriRawSettingsUsable(const host::ArriRawSourceSettings& settings, bool noColorFilterArray) {
    const double tint = settings.mTint;
    // Without a filter array an exposure index of 800 is enough. With one, a white balance of 0.5
    // is refused because GetKelvin cuts it to 0, and so is a tint of NaN.
    return settings.mExposureIndex > 0 && (noColorFilterArray || (GetKelvin(settings) > 0 && std::isfinite(tint)));
}

uint32_t GetKelvin(const host::ArriRawSourceSettings& settings) {
    const double kelvin = settings.mWhiteBalance;
    // Converting a double outside the target's range is undefined, so NaN and the infinities give
    // 0 and the rest is clamped first: 5600.9 becomes 5600, and -100 becomes 0.
    return std::isfinite(kelvin) ? static_cast<uint32_t>(std::clamp<double>(kelvin, 0, UINT32_MAX)) : 0;
}

std::shared_ptr<DecompressorBase> MakeArriRawDecompressor() { return std::make_shared<ArriRawDecompressor>(); }

int32_t CreateArriRawVideoFrame(PX::VideoFrameRef& out, zelmediatypes::PixelFormat format, uint32_t width,
                                uint32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio,
                                const zelmediatypes::color::ColorSpace& colorSpace, const zelcore::utility::Guid&) {
    // The pointer arrives untyped, so whoever supplies it has to supply ArriRawDecodeParams. Null
    // fails without a message, since there is no importer ID to report it under.
    const auto fill = [](const std::shared_ptr<void>& given, const host::Picture& picture) {
        const auto* params = static_cast<const ArriRawDecodeParams*>(given.get());
        return params && Succeeded(RunChain(*params, picture), params->mImporterID) ? host::kNoError
                                                                                    : host::kOperationFailed;
    };
    return PX::CreateHardwareResidentVideoFrame(out, format, static_cast<int32_t>(width), static_cast<int32_t>(height),
                                                pixelAspectRatio, colorSpace, fill);
}

} // namespace Pakrill

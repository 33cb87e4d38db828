/*
 * Turns the metadata of an ARRIRAW clip and of one frame, together with the user's parameters,
 * into a Development: the description of how the frame is to be unpacked, cropped, coloured and
 * scaled. No pixel is computed here. Factory hands out a Decoder as its step; run on a pushed
 * sample, it checks the numbers against the frame and stops at the first refusal. The factory asks
 * the same Decoder for the output's size and colour space, so what is announced and what is
 * developed follow the same rules.
 */
#include "ArriImageSdk/CpuTransform.h"
#include "ArriImageSdk/Development.h"
#include "zelcore/Processor.h"

#include <algorithm>
#include <cmath>

namespace ArriImageSdk::Transform::ArriRawDecoder {
namespace {

using Metadata::MetaElement;
using namespace Metadata::Structural::Elements;
using namespace Metadata::Structural::Properties;
using namespace Elements;
using namespace Properties;
namespace Structural = Metadata::Structural;

constexpr uint32_t kLongestSide = 65535;
// Far beyond what a camera offers; further out the curve and the gains lose their meaning.
constexpr uint32_t kHighestExposureIndex = 102400;
// findWhiteBalance counts 16 units to a stop, so 128 lets the gain of green range from 1/256 to
// 256.
constexpr float kStrongestTint = 128;

// Both strings have to match: a known coding with another bit packing is refused.
struct Unpacker {
    std::string_view coding, bitPacking;
    Packing packing;
};
/// The bit order of reversed 12-bit frames and the curve of 13-bit codes are not published.
constexpr Unpacker kUnpackers[] = {{Structural::PictureEssenceCoding::arriraw_uncompressed_12bit(), "", kPacked12Bit},
                                   {Structural::PictureEssenceCoding::arriraw_uncompressed_12bit_reverse(),
                                    Structural::BitPackingType::unpacked_LSB_16bit(), kWords12Bit}};

// Where red lies in the first 2 x 2 cell of the stored picture. With gbrg the rows are green, blue
// and red, green, so red is in column 0 of row 1.
struct Layout {
    std::string_view name;
    uint32_t redColumn, redRow;
};
constexpr Layout kLayouts[] = {{Structural::ColorFilterArrayLayout::rggb(), 0, 0},
                               {Structural::ColorFilterArrayLayout::grbg(), 1, 0},
                               {Structural::ColorFilterArrayLayout::gbrg(), 0, 1},
                               {Structural::ColorFilterArrayLayout::bggr(), 1, 1},
                               {Structural::ColorFilterArrayLayout::none(), 0, 0}};

Result refuse(const std::string& what) { return {Result::kUnsupported, what + " cannot be decoded here"}; }

// A missing element and a missing property both give `otherwise`, so the result of subElement()
// can be passed unchecked. A stored size left out becomes 0, which placeWindow refuses; an offset
// left out counts as none.
uint32_t number(const MetaElement* element, std::string_view name, uint32_t otherwise = 0) {
    return element ? element->get<uint32_t>(name).value_or(otherwise) : otherwise;
}

std::string text(const MetaElement* element, std::string_view name) {
    return element ? element->get<std::string>(name).value_or("") : "";
}

/// One clip with one set of parameters.
class Decoder {
public:
    Decoder(SharedPtr<const MetaElement> clip, SharedPtr<const MetaElement> parameters)
        : mClip(std::move(clip)), mParameters(std::move(parameters)) {}

    // One of the two properties is enough; a clip without a colour space element counts as LogC3
    // in AWG3.
    bool isLogC4() const {
        const MetaElement* colors = mClip->subElement(colorSpace());
        return text(colors, colorPrimaries()) == Structural::ColorPrimaries::awg4() ||
               text(colors, transferCurve()) == Structural::TransferCurve::logc4();
    }
    // Width and height fall back separately: a target width of 1440 alone turns a window of 2880 x
    // 1620 into 1440 x 1620.
    uint32_t outputWidth() const {
        return number(mParameters->subElement(outputScaling()), targetWidth(), shownWidth());
    }
    uint32_t outputHeight() const {
        return number(mParameters->subElement(outputScaling()), targetHeight(), shownHeight());
    }

    // placeWindow looks up the group size by the packing, so chooseUnpacker has to come first.
    // After a failure `job` is partly filled, and Instance::push drops it.
    Result operator()(const Sample& sample, Development& job) const {
        job.kernels = zelcore::processor::Has(zelcore::processor::Extensions::kAVX2) ? &avx2DevelopKernels()
                                                                                     : &plainDevelopKernels();
        if (Result result = chooseUnpacker(job); !result) return result;
        if (Result result = placeWindow(sample.block->size(), job); !result) return result;
        return chooseColors(sample, job);
    }

private:
    uint32_t ofClip(std::string_view name) const { return number(mClip.get(), name); }
    // An override changes the size only; the corner stays where the clip's offsets put it.
    uint32_t shownWidth() const {
        return number(mParameters->subElement(inputCrop()), displayWidthOverride(), ofClip(displayWidth()));
    }
    uint32_t shownHeight() const {
        return number(mParameters->subElement(inputCrop()), displayHeightOverride(), ofClip(displayHeight()));
    }

    /// The parameters count before the frame's own metadata, and those before the clip's.
    template <class T>
    T setting(const Sample& sample, std::string_view parameter, std::string_view recorded) const {
        // Only absence passes the question on, so a 0 in the frame still hides the clip's value.
        // Found nowhere, the value is T{}: chooseColors refuses that as exposure index or colour
        // temperature, but takes it as a neutral tint.
        auto value = mParameters->get<T>(parameter);
        if (!value && sample.metadata) value = sample.metadata->get<T>(recorded);
        return value ? *value : mClip->get<T>(recorded).value_or(T{});
    }

    Result chooseUnpacker(Development& job) const {
        const std::string coding = text(mClip.get(), pictureEssenceCoding());
        const std::string bitPacking = text(mClip.get(), bitPackingType());
        const auto found = std::ranges::find_if(kUnpackers, [&](const Unpacker& known) {
            return known.coding == coding && known.bitPacking == bitPacking;
        });
        if (found == std::end(kUnpackers))
            return refuse(coding.empty() ? "ARRIRAW pictures of an unknown coding" : "Pictures in " + coding);
        job.packing = found->packing;
        return {};
    }

    Result placeWindow(size_t bytes, Development& job) const {
        // 64 bits keep the sums below from wrapping: in 32 bits an offset of 4294967295 plus a
        // width of 2 would be 1 and pass for a window inside the picture.
        const uint64_t width = job.storedWidth = ofClip(storedWidth()), height = ofClip(storedHeight());
        const uint64_t left = uint64_t{ofClip(sampledXOffset())} + ofClip(displayXOffset());
        const uint64_t top = uint64_t{ofClip(sampledYOffset())} + ofClip(displayYOffset());
        job.width = shownWidth();
        job.height = shownHeight();
        if (std::max(width, height) > kLongestSide || width * height % kGroup != 0 ||
            std::min(job.width, job.height) < 2 || left + job.width > width || top + job.height > height)
            return refuse("ARRIRAW pictures with impossible sizes");
        // 2880 x 1620 stored pixels are 583200 groups: 6998400 bytes when packed, 9331200 as
        // 16-bit words. The unpacking loops are told a number of groups and no length, so the size
        // has to be right before they run.
        if (bytes != width * height / kGroup * kGroupBytes[job.packing])
            return refuse("ARRIRAW frames whose length does not fit their picture");
        job.left = static_cast<uint32_t>(left);
        job.top = static_cast<uint32_t>(top);

        job.flips = mParameters->get<bool>(applyFlip()).value_or(false);
        job.flops = mParameters->get<bool>(applyFlop()).value_or(false);
        job.targetWidth = outputWidth();
        job.targetHeight = outputHeight();
        const auto [shorter, longer] = std::minmax(job.targetWidth, job.targetHeight);
        return shorter == 0 || longer > kLongestSide ? Result(Result::kInvalidArgument, "No picture has this size")
                                                     : Result();
    }

    Result chooseColors(const Sample& sample, Development& job) const {
        const auto layout = std::ranges::find(kLayouts, text(mClip.get(), colorFilterArrayLayout()), &Layout::name);
        if (layout == std::end(kLayouts)) return refuse("ARRIRAW pictures with an unknown colour filter array");
        job.hasFilterArray = layout->name != Structural::ColorFilterArrayLayout::none();
        job.redColumn = layout->redColumn;
        job.redRow = layout->redRow;

        const auto index = setting<uint32_t>(sample, exposureIndexOverride(), exposureIndex());
        if (index == 0 || index > kHighestExposureIndex) return refuse("ARRIRAW pictures with this exposure index");
        job.exposureScale = exposureScale(index);
        job.gamut = isLogC4() ? Gamut::awg4 : Gamut::awg3;
        job.curve = isLogC4() ? logC4Curve() : logC3Curve(index);
        // Without a filter array neither temperature nor tint is needed. The balance stays as it
        // came, which in a new Development means gains of 1 and an identity matrix.
        if (!job.hasFilterArray) return {};

        const auto kelvin = setting<uint32_t>(sample, colorTemperatureOverride(), colorTemperature());
        const auto shift = setting<float>(sample, tintOverride(), tint());
        // The comparison is negated so that a NaN tint is refused too.
        if (kelvin == 0 || !(std::abs(shift) <= kStrongestTint))
            return refuse("ARRIRAW pictures with this white balance");
        job.balance = findWhiteBalance(kelvin, shift);
        return {};
    }

    SharedPtr<const MetaElement> mClip, mParameters;
};

class Factory final : public CpuTransformFactory {
public:
    Factory()
        : CpuTransformFactory("8b52e0c7-41f9-4a36-b1d8-07c6a3f5e201", arriRawPictureTrackDescriptor(),
                              arriRawDecoderParameters()) {}

private:
    // A clip marked as LogC4 by one property alone is announced with both.
    void describeOutput(MetaElement& picture) const override {
        const Decoder decoder(mMetadata, mParameters);
        picture.set(displayWidth(), decoder.outputWidth());
        picture.set(displayHeight(), decoder.outputHeight());
        MetaElement& colors = picture.makeSubElement(colorSpace());
        const bool isLogC4 = decoder.isLogC4();
        colors.set(colorPrimaries(), isLogC4 ? Structural::ColorPrimaries::awg4() : Structural::ColorPrimaries::awg3());
        colors.set(transferCurve(), isLogC4 ? Structural::TransferCurve::logc4() : Structural::TransferCurve::logc3());
    }

    // The Decoder shares ownership of both elements, and the setters replace them instead of
    // changing them, so a step already made keeps its values.
    Step makeStep() const override { return Decoder(mMetadata, mParameters); }
};

} // namespace

FactoryPtr makeFactory() { return std::make_shared<Factory>(); }

} // namespace ArriImageSdk::Transform::ArriRawDecoder

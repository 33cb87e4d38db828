/*
 * Builds and adjusts the parameter element that controls the ARRIRAW decoder, using the clip's
 * metadata and the user's source settings. Each function that changes parameters first creates the
 * element if the caller's pointer is still null, so any of them may come first. Two of them write
 * the target size, and there the later call wins. An input crop is never added here; one that is
 * already present changes the aspect ratio and the derived size.
 */
#include "CameraRaw/ArriRawDecoderParameters.h"

#include "CameraRaw/MetaPath.h"
#include "Pakrill/ArriRawDecode.h"
#include "zelcore/Trace.h"

#include <algorithm>

namespace ArriRaw {

using ArriImageSdk::Types::Rational;
using namespace ArriImageSdk::Transform::ArriRawDecoder::Elements;
using namespace ArriImageSdk::Transform::ArriRawDecoder::Properties;
namespace Clip = ArriImageSdk::Metadata::Structural;

namespace {

// Takes the pointer by reference so that a newly made element reaches the caller.
MetaPath Open(MetaElementPtr& parameters) {
    if (!parameters) parameters = ArriImageSdk::Metadata::makeMetaElement(arriRawDecoderParameters());
    return FindElementConstraint(parameters);
}

uint32_t GetNumber(const MetaPath& element, std::string_view name) {
    return GetU32At(FindSubElementConstraint(element, name));
}

void SetTargetSize(const MetaPath& parameters, uint32_t width, uint32_t height) {
    const MetaPath scaling = EnterSubElement(parameters, outputScaling());
    SetU32At(FindSubElementConstraint(scaling, targetWidth()), width);
    SetU32At(FindSubElementConstraint(scaling, targetHeight()), height);
}

Rational GetDisplayShape(const MetaElementPtr& clip) {
    const MetaPath root = FindElementConstraint(clip);
    return {GetNumber(root, Clip::Properties::displayWidth()), GetNumber(root, Clip::Properties::displayHeight())};
}

// Falls back to the plain ratio of display width to height, that is to square pixels, when the
// clip records no aspect ratio.
Rational GetAspectRatio(const MetaElementPtr& clip) {
    const auto ratio = clip->get<Rational>(Clip::Properties::aspectRatio());
    return ratio ? *ratio : GetDisplayShape(clip);
}

} // namespace

bool HasNoColorFilterArray(const ArriImageSdk::Metadata::MetaElement& clip) {
    // A clip that states no layout compares unequal to none, and so counts as having a color
    // filter array.
    return clip.get<std::string>(Clip::Properties::colorFilterArrayLayout()) == Clip::ColorFilterArrayLayout::none();
}

void FillDecoderParameters(MetaElementPtr& parameters, MetaElementPtr& clip, uint32_t width, uint32_t height,
                           const Zarquin::ArriRawSourceSettings& settings) {
    const MetaPath root = Open(parameters);
    SetTargetSize(root, width, height);
    // Temperature and tint are overridden only for pictures with a color filter array. The
    // exposure index applies to both kinds.
    if (!HasNoColorFilterArray(*clip)) {
        SetProperty(root, colorTemperatureOverride(), Pakrill::GetKelvin(settings));
        SetProperty(root, tintOverride(), static_cast<float>(settings.mTint));
    }
    SetProperty(root, exposureIndexOverride(), static_cast<uint32_t>(settings.mExposureIndex));
    // Tested before EnterSubElement, so the code below runs only for a crop the caller has
    // supplied.
    if (!parameters->subElement(inputCrop())) return;

    const MetaPath crop = EnterSubElement(root, inputCrop());
    const Rational ratio = ComputeDisplayAspectRatio(clip, GetNumber(crop, displayWidthOverride()),
                                                     GetNumber(crop, displayHeightOverride()));
    // The new ratio goes into a clone and the caller's pointer is redirected to it; the original
    // metadata element keeps its own ratio.
    clip = clip->clone();
    clip->set(Clip::Properties::aspectRatio(), ratio);
}

void ApplyDeflip(MetaElementPtr& parameters, const MetaElementPtr& clip) {
    constexpr struct {
        std::string_view recorded, parameter, word;
    } kMirrors[] = {{Clip::Properties::flip(), applyFlip(), "flipping"},
                    {Clip::Properties::flop(), applyFlop(), "flopping"}};

    const MetaPath root = Open(parameters);
    for (const auto& mirror : kMirrors) {
        // A missing flip or flop entry reads as 0, meaning no mirroring.
        if (!(clip->get<uint8_t>(mirror.recorded).value_or(0) & Clip::FlipFlopMode::mustBeMirrored)) continue;
        // An unset parameter counts as permission. An explicit false is respected, and the
        // conflict is merely traced.
        if (parameters->get<bool>(mirror.parameter).value_or(true)) {
            SetProperty(root, mirror.parameter, true);
        } else {
            ZEL_TRACE("ARRIRAW", 7,
                      "Failed to apply deflip as decoder parameters already have " << mirror.word
                                                                                   << " explicitly disabled.");
        }
    }
}

void DisableTextureGen1NoiseReduction(MetaElementPtr& parameters, const MetaElementPtr& clip) {
    const MetaPath root = Open(parameters);
    const MetaPath texture = FindSubElementConstraint(FindElementConstraint(clip), Clip::Elements::textureGen1());
    // Clips with another texture element have no such noise reduction to switch off and get no
    // override.
    if (!clip->subElement(texture.mProperty)) return;
    SetProperty(EnterSubElement(root, textureGen1Override()), noiseReductionModeOverride(),
                Clip::NoiseReductionMode::off());
}

Rational ComputeDisplayAspectRatio(const MetaElementPtr& clip, uint32_t cropWidth, uint32_t cropHeight) {
    const Rational shape = GetDisplayShape(clip);
    // Aspect ratio divided by display shape gives the pixel squeeze, which then scales the crop's
    // shape. For 2880x2160 shown at 8/3 the squeeze is 2, so a 2160x2160 crop is shown at 2/1.
    return GetAspectRatio(clip) / shape * Rational(cropWidth, cropHeight);
}

// Keeps the width and derives the height: 2880 wide at 8/3 gives 1080. With a crop, the clip must
// already carry the cropped ratio, as FillDecoderParameters leaves it.
void SetTargetSizeFromAspectRatio(MetaElementPtr& parameters, const MetaElementPtr& clip) {
    const MetaPath root = Open(parameters);
    const uint32_t width = parameters->subElement(inputCrop())
                               ? GetNumber(EnterSubElement(root, inputCrop()), displayWidthOverride())
                               : GetNumber(FindElementConstraint(clip), Clip::Properties::displayWidth());
    const int64_t height = (Rational(width, 1) / GetAspectRatio(clip)).round();
    // Clamping keeps an extreme ratio from wrapping around in the conversion to 32 bits.
    SetTargetSize(root, width, static_cast<uint32_t>(std::clamp<int64_t>(height, 0, UINT32_MAX)));
}

} // namespace ArriRaw

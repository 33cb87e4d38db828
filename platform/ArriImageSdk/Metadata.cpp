/*
 * Stores named properties and nested elements, and separately holds the tables of which names may
 * stand in which element. A MetaElement takes what it is given without consulting the tables, so a
 * caller that wants a check asks metaDescriptor for the element and then constraint for the names
 * inside it. The tables are constants built from the bottom up, inner elements before those that
 * hold them, and the lookups return pointers into them.
 */
#include "ArriImageSdk/Metadata.h"

#include <algorithm>

namespace ArriImageSdk::Metadata {

const PropertyValue* MetaElement::property(std::string_view name) const {
    // The map's comparator is transparent, so the search needs no temporary string. The pointer
    // leads to the stored value itself and shows a later setProperty of the same name.
    const auto found = mProperties.find(name);
    return found == mProperties.end() ? nullptr : &found->second;
}

void MetaElement::setProperty(std::string_view name, PropertyValue value) {
    // Replaces the whole variant, so a property that held a number can hold a text afterwards.
    mProperties.insert_or_assign(std::string(name), std::move(value));
}

const MetaElement* MetaElement::subElement(std::string_view name) const {
    const auto found = std::ranges::find(mSubElements, name, &MetaElement::mName);
    return found == mSubElements.end() ? nullptr : &*found;
}

const MetaElement* MetaElement::subElement(size_t index) const {
    return index < mSubElements.size() ? &mSubElements[index] : nullptr;
}

MetaElement* MetaElement::subElement(size_t index) {
    return index < mSubElements.size() ? &mSubElements[index] : nullptr;
}

MetaElement& MetaElement::makeSubElement(std::string_view name) {
    const auto found = std::ranges::find(mSubElements, name, &MetaElement::mName);
    // emplace_back may move the vector's contents and leave references to earlier siblings
    // dangling: fill one sub-element before making the next, or fetch it again.
    return found == mSubElements.end() ? mSubElements.emplace_back(name) : *found;
}

MetaElementPtr makeMetaElement(std::string_view name) { return std::make_shared<MetaElement>(name); }

namespace Reflect {
namespace {

using namespace Structural::Elements;
using namespace Structural::Properties;
using namespace Transform::ArriRawDecoder::Elements;
using namespace Transform::ArriRawDecoder::Properties;

// Takes the array by reference, so that Count comes from the table itself. The descriptor keeps
// just a pointer, so the table must outlive it.
template <size_t Count>
constexpr MetaDescriptor element(std::string_view name, const MetaDescriptor (&members)[Count]) {
    return {name, members, Count};
}

// clang-format off
constexpr MetaDescriptor kColorSpace[] = {{colorPrimaries()}, {whitePoint()}, {transferCurve()}};  // texts
constexpr MetaDescriptor kTextureGen1[] = {
    {temporalProcessingApplied()},                                                       // bool
    {noiseReductionMode()},                                                              // text
    {noiseReductionStrength()}, {imageSharpness()}, {imageDetail()}};                    // float
constexpr MetaDescriptor kTextureGen2[] = {{temporalProcessingApplied()}, {textureData()}};  // bool, blob
constexpr MetaDescriptor kRawTrack[] = {
    {storedWidth()}, {storedHeight()},                                                   // unsigned
    {sampledXOffset()}, {sampledYOffset()}, {sampledWidth()}, {sampledHeight()},
    {displayXOffset()}, {displayYOffset()}, {displayWidth()}, {displayHeight()},
    {flip()}, {flop()}, {exposureIndex()}, {colorTemperature()}, {ndFilterIndex()},
    {tint()},                                                                            // float
    {aspectRatio()},                                                                     // rational
    {unitCalibrationData()},                                                             // blob
    {colorimetricDataSet()}, {pictureEssenceCoding()}, {bitPackingType()},               // texts
    {colorFilterArrayLayout()}, {imageProcessingModel()}, {minimumRequiredImageProcessingVersion()},
    element(colorSpace(), kColorSpace), element(textureGen1(), kTextureGen1), element(textureGen2(), kTextureGen2)};
constexpr MetaDescriptor kCaptureSet[] = {{exposureIndex()}, {colorTemperature()}, {ndFilterIndex()}, {tint()}};
constexpr MetaDescriptor kRgbTrack[] = {{displayWidth()}, {displayHeight()}, element(colorSpace(), kColorSpace)};

constexpr MetaDescriptor kOutputScaling[] = {{targetWidth()}, {targetHeight()}};               // unsigned
constexpr MetaDescriptor kInputCrop[] = {{displayWidthOverride()}, {displayHeightOverride()}};  // unsigned
constexpr MetaDescriptor kTextureGen1Override[] = {{noiseReductionModeOverride()}};            // text
// The null and the 0 fill members and memberCount to reach numericRange, which the other entries
// leave unset.
constexpr MetaDescriptor kDecoderParameters[] = {
    {exposureIndexOverride(), nullptr, 0, {{160, 3200}}}, {colorTemperatureOverride()},  // unsigned
    {tintOverride()},                                                                    // float
    {applyFlip()}, {applyFlop()},                                                        // bool
    element(outputScaling(), kOutputScaling), element(inputCrop(), kInputCrop),
    element(textureGen1Override(), kTextureGen1Override)};
// clang-format on

constexpr MetaDescriptor kElements[] = {
    element(arriRawPictureTrackDescriptor(), kRawTrack), element(arriRawFrameCaptureSet(), kCaptureSet),
    element(rgbPictureTrackDescriptor(), kRgbTrack), element(colorSpace(), kColorSpace),
    element(arriRawDecoderParameters(), kDecoderParameters)};

} // namespace

const MetaDescriptor* MetaDescriptor::constraint(std::string_view name) const {
    const MetaDescriptor* end = members + memberCount;
    // A plain property has null members and a count of 0, so the range is empty and the answer is
    // null.
    const MetaDescriptor* found = std::ranges::find(members, end, name, &MetaDescriptor::tag);
    return found == end ? nullptr : found;
}

const MetaDescriptor* metaDescriptor(std::string_view elementName) {
    // The descriptor made here is temporary, but the result points into kElements. Elements that
    // stand just inside others, such as textureGen1 or outputScaling, are not found here but
    // through constraint of the element around them.
    return element({}, kElements).constraint(elementName);
}

} // namespace Reflect
} // namespace ArriImageSdk::Metadata

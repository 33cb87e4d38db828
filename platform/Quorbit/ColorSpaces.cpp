/*
 * Translates colour spaces to and from SDK identifiers and names by searching one constant table.
 * The key differs with the question: the identifier, primaries together with transfer, or the
 * transfer curve alone.
 */
#include "Quorbit/ColorSpaces.h"

namespace QB {
namespace {

using zelmediatypes::color::ColorSpace;

struct NamedSpace {
    ColorSpace space;
    VmSDKGuid id;
    const char* name;
};

// The first match wins. The four curves differ, so the order has no effect now, but it would for
// GetEffectRenderingColorSpace if two entries shared a curve.
constexpr NamedSpace kNamedSpaces[] = {
    {ColorSpaces::OR709, kRec709SDKColorSpaceID, "Rec. 709"},
    {ColorSpaces::OR2100PQ, kRec2100PQSDKColorSpaceID, "Rec. 2100 PQ"},
    {ColorSpaces::OR2100HLG, kRec2100HLGSDKColorSpaceID, "Rec. 2100 HLG"},
    {ColorSpaces::ORACEScct, kACEScctSDKColorSpaceID, "ACEScct"},
};

/// The matrix says nothing about pictures in RGB.
bool HaveSameColors(const ColorSpace& a, const ColorSpace& b) {
    return a.primaries == b.primaries && a.transfer == b.transfer;
}

} // namespace

ColorSpace VmSDKColorSpaceIDtoZELColorSpace(const VmSDKGuid& id) {
    // Must come before the search, which would end in the empty space meant for unknown
    // identifiers.
    if (id == VmSDKGuid()) return ColorSpaces::OR709;
    for (const NamedSpace& named : kNamedSpaces)
        if (named.id == id) return named.space;
    return {};
}

VmSDKGuid ZELColorSpaceToVmSDKColorSpaceID(const ColorSpace& space) {
    for (const NamedSpace& named : kNamedSpaces)
        if (HaveSameColors(named.space, space)) return named.id;
    // The reverse function reads this value as Rec. 709, so a space without a name does not
    // survive a round trip.
    return {};
}

TaggedColorSpace TaggedColorSpaceFromID(const ColorSpace& id) {
    // Both enums have a fixed underlying type, so code points without an enumerator keep their
    // value.
    return {ColorTags::ColorPrimaries{id.primaries}, ColorTags::TransferCharacteristic{id.transfer}};
}

ColorTags::VideoColorimetry GetSupportedColorimetryForTransferCharacteristic(ColorTags::TransferCharacteristic curve) {
    using enum ColorTags::TransferCharacteristic;
    const bool isScene = curve == kPQ || curve == kHLG || curve == kACEScct;
    return isScene ? ColorTags::VideoColorimetry::kSceneReferred : ColorTags::VideoColorimetry::kDisplayReferred;
}

namespace ColorSpaceUtils {

bool IsRec709ColorSpace(const ColorSpace& space) { return HaveSameColors(space, ColorSpaces::OR709); }
bool IsRec2100PQColorSpace(const ColorSpace& space) { return HaveSameColors(space, ColorSpaces::OR2100PQ); }
bool IsRec2100HLGColorSpace(const ColorSpace& space) { return HaveSameColors(space, ColorSpaces::OR2100HLG); }

ColorSpace GetEffectRenderingColorSpace(const ColorSpace& frameSpace, bool colorAware) {
    // Primaries are ignored: primaries 1 with transfer 16 render in Rec. 2100 PQ, and primaries 9
    // with transfer 1 in Rec. 709.
    for (const NamedSpace& named : kNamedSpaces)
        if (colorAware && named.space.transfer == frameSpace.transfer) return named.space;
    return ColorSpaces::OR709;
}

std::string ZELColorSpaceToString(const ColorSpace& space) {
    for (const NamedSpace& named : kNamedSpaces)
        if (HaveSameColors(named.space, space)) return named.name;
    return "primaries " + std::to_string(space.primaries) + ", transfer " + std::to_string(space.transfer);
}

} // namespace ColorSpaceUtils
} // namespace QB

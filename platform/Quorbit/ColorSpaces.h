#pragma once

#include "zelmediatypes/ColorSpace.h"

#include <cstdint>
#include <string>

namespace QB {

/** The code points of ITU-T H.273 that have a meaning here. Those from 900 on are the host's own. */
namespace ColorTags {
enum class ColorPrimaries : uint16_t { kBT709 = 1, kBT2020 = 9, kACESAP1 = 900 };
enum class TransferCharacteristic : uint16_t { kBT709 = 1, kLinear = 8, kPQ = 16, kHLG = 18, kACEScct = 900 };
/** Whether linear values stand for the light of a display or for that of the scene. */
enum class VideoColorimetry : int32_t { kDisplayReferred = 0, kSceneReferred = 1 };
/** What two colour spaces must have in common to count as one. */
enum MatchColorSpaceFlag : uint32_t { kMatchPrimaries = 1, kMatchTransfer = 2, kMatchPrimariesAndTransfer = 3 };
} // namespace ColorTags

/** The four colour spaces in which effects render. */
namespace ColorSpaces {
constexpr zelmediatypes::color::ColorSpace OR709{1, 1, 1};
constexpr zelmediatypes::color::ColorSpace OR2100PQ{9, 16, 9};
constexpr zelmediatypes::color::ColorSpace OR2100HLG{9, 18, 9};
constexpr zelmediatypes::color::ColorSpace ORACEScct{900, 900, 0};
} // namespace ColorSpaces

/** Their identifiers, which documents store. An all-zero one stands for the first. */
constexpr VmSDKGuid kRec709SDKColorSpaceID{
    {0x70, 0x9a, 0x5e, 0x1c, 0x0b, 0x34, 0x4d, 0x27, 0x9f, 0x61, 0x3e, 0x88, 0xc2, 0x15, 0x70, 0x9d}};
constexpr VmSDKGuid kRec2100PQSDKColorSpaceID{
    {0x21, 0x00, 0x20, 0x84, 0x6c, 0xd1, 0x47, 0x0e, 0xa3, 0x52, 0x19, 0xf7, 0x4b, 0xe0, 0x8a, 0x36}};
constexpr VmSDKGuid kRec2100HLGSDKColorSpaceID{
    {0x21, 0x00, 0x0b, 0x67, 0x93, 0x2f, 0x4a, 0xc8, 0x86, 0x0d, 0x75, 0x3a, 0xe9, 0x41, 0xbc, 0x52}};
constexpr VmSDKGuid kACEScctSDKColorSpaceID{
    {0xac, 0xe5, 0xcc, 0x70, 0x58, 0xb6, 0x41, 0x9d, 0xb2, 0x7e, 0x04, 0x6f, 0xd3, 0x28, 0x95, 0xc1}};

/** An empty colour space when the identifier is unknown. */
zelmediatypes::color::ColorSpace VmSDKColorSpaceIDtoZELColorSpace(const VmSDKGuid& id);
/** All zero for a colour space without one. */
VmSDKGuid ZELColorSpaceToVmSDKColorSpaceID(const zelmediatypes::color::ColorSpace& space);

struct TaggedColorSpace {
    ColorTags::ColorPrimaries mPrimaries;
    ColorTags::TransferCharacteristic mTransferCharacteristic;
};

/** A colour space's code points are its identifier. Those without a name pass as they are. */
TaggedColorSpace TaggedColorSpaceFromID(const zelmediatypes::color::ColorSpace& id);

/** Scene referred for PQ, HLG and ACEScct. */
ColorTags::VideoColorimetry GetSupportedColorimetryForTransferCharacteristic(ColorTags::TransferCharacteristic);

namespace ColorSpaceUtils {
bool IsRec709ColorSpace(const zelmediatypes::color::ColorSpace& space);
bool IsRec2100PQColorSpace(const zelmediatypes::color::ColorSpace& space);
bool IsRec2100HLGColorSpace(const zelmediatypes::color::ColorSpace& space);

/** The one of `ColorSpaces` that has the frame's curve; Rec. 709 for any other curve, and unless `colorAware`. */
zelmediatypes::color::ColorSpace GetEffectRenderingColorSpace(const zelmediatypes::color::ColorSpace& frameSpace,
                                                              bool colorAware);

/** For traces: "Rec. 2100 PQ", or the code points of a space without a name. */
std::string ZELColorSpaceToString(const zelmediatypes::color::ColorSpace& space);
} // namespace ColorSpaceUtils

} // namespace QB

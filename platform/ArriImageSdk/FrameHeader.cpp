/*
 * Translates the binary header in front of an ARRIRAW frame into metadata elements.
 * translateCapture checks the header and writes the exposure values, which is all that a frame's
 * capture set gets; the track descriptor adds sizes, coding, filter layout and colour space. The
 * decoder looks for the exposure values under the same names in a frame's metadata and in the
 * clip's, so either element can supply them.
 */
#include "ArriImageSdk/FrameHeader.h"

namespace ArriImageSdk::Metadata::Structural {
namespace {

using ArriRawMeta::ArriFileHeaderV3;
using namespace Properties;

// The 13-bit coding is named here although the decoder has no unpacker for it: such a clip can be
// described, but its frames are refused.
constexpr std::pair<uint32_t, std::string_view> kCodings[] = {
    {ArriFileHeaderV3::k12Bit, PictureEssenceCoding::arriraw_uncompressed_12bit()},
    {ArriFileHeaderV3::k12BitReverse, PictureEssenceCoding::arriraw_uncompressed_12bit_reverse()},
    {ArriFileHeaderV3::k13Bit, PictureEssenceCoding::arriraw_uncompressed_13bit()}};
constexpr std::string_view kLayouts[] = {ColorFilterArrayLayout::grbg(), ColorFilterArrayLayout::gbrg(),
                                         ColorFilterArrayLayout::bggr(), ColorFilterArrayLayout::rggb()};

/// Both elements tell how the frame was exposed.
Result translateCapture(const ArriFileHeaderV3& header, std::string_view name, MetaElementPtr& out) {
    // Cleared before the checks, so a refused header leaves no older element behind. The signature
    // has no terminating zero, hence the explicit length.
    out = nullptr;
    if (std::string_view(header.signature, sizeof(header.signature)) != "ARRI" ||
        header.byteOrder != ArriFileHeaderV3::kByteOrder || header.version != ArriFileHeaderV3::kVersion)
        return {Result::kInvalidArgument, "This is no ARRIRAW frame header of version 3"};
    out = makeMetaElement(name);
    out->set(exposureIndex(), header.exposureIndex);
    out->set(colorTemperature(), header.kelvin);
    out->set(tint(), header.tint);
    out->set(ndFilterIndex(), uint16_t{0});
    return {};
}

} // namespace

Result translateArriRawFrameCaptureSet(const ArriFileHeaderV3& header, MetaElementPtr& out) {
    return translateCapture(header, Elements::arriRawFrameCaptureSet(), out);
}

Result translateArriRawPictureTrack(const ArriFileHeaderV3& header, MetaElementPtr& out) {
    if (Result result = translateCapture(header, Elements::arriRawPictureTrackDescriptor(), out); !result)
        return result;
    // The sampled area is the whole stored picture with offsets of 0. The decoder adds sampled and
    // display offsets, so an activeLeft of 32 gives 0 + 32 and is not counted twice.
    const std::pair<std::string_view, uint32_t> sizes[] = {{storedWidth(), header.storedWidth},
                                                           {storedHeight(), header.storedHeight},
                                                           {sampledXOffset(), 0},
                                                           {sampledYOffset(), 0},
                                                           {sampledWidth(), header.storedWidth},
                                                           {sampledHeight(), header.storedHeight},
                                                           {displayXOffset(), header.activeLeft},
                                                           {displayYOffset(), header.activeTop},
                                                           {displayWidth(), header.activeWidth},
                                                           {displayHeight(), header.activeHeight}};
    for (const auto& [name, value] : sizes) out->set(name, value);
    for (const auto& [dataType, coding] : kCodings)
        if (header.dataType == dataType) out->set(pictureEssenceCoding(), coding);
    // Both entries are tried, and if both hold a known layout the second one wins. An entry that
    // matches nothing changes nothing.
    for (const auto& letters : header.layout)
        for (const std::string_view layout : kLayouts)
            if (std::string_view(letters, sizeof(letters)) == layout) out->set(colorFilterArrayLayout(), layout);
    // These are fixed and not read from the header, so the decoder takes such a clip for LogC3.
    MetaElement& colors = out->makeSubElement(Elements::colorSpace());
    colors.set(colorPrimaries(), ColorPrimaries::awg3());
    colors.set(whitePoint(), WhitePoint::d65());
    colors.set(transferCurve(), TransferCurve::logc3());
    return {};
}

} // namespace ArriImageSdk::Metadata::Structural

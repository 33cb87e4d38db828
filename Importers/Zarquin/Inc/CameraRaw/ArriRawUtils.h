#pragma once

#include "ArriImageSdk/FrameHeader.h"

/// For ARRIRAW frames that come with a header of their own, and for pictures as other decoders give them.
namespace ArriRawUtils {

/// The start of what stands in front of an HDE frame.
struct HdeFrameHeader {
    char signature[4]; ///< "HXAR"
    uint8_t unknown[11];
    uint8_t dataType; ///< as in the frame header
};

/// Of the active picture, with the lens's squeeze undone. 0/1 without a height or a squeeze.
ArriImageSdk::Types::Rational ComputeAspectRatioFromHeader(const ArriRawMeta::ArriFileHeaderV3& header);

// The headers of HDE frames are patched to look like plain ones. The elements are empty after a failure.

ArriImageSdk::Metadata::MetaElementPtr TranslateFrameCaptureSet(ArriRawMeta::ArriFileHeaderV3& header);
/// `hdeHeader` is read only with `isHde`.
ArriImageSdk::Metadata::MetaElementPtr TranslatePictureTrack(ArriRawMeta::ArriFileHeaderV3& header,
                                                             const HdeFrameHeader& hdeHeader, bool isHde);
/// False for an unknown data type.
bool SetHdeCodingFromHeader(ArriImageSdk::Metadata::MetaElement& element, const HdeFrameHeader& hdeHeader);

// These turn the picture upside down: `lastRow` is where the first row of the source goes. Rows have no padding.

/// v to v, v, v, 0, of 32 bits each.
void ExpandGrayToRgb0(const void* source, uint32_t width, int32_t height, void* lastRow);
/// Of 16 bits each.
void SwapRgba64ToBgra64(const void* source, uint32_t width, int32_t height, void* lastRow);
/// Of 32 bits each.
void ExpandRgbToBgr0(const void* source, uint32_t width, int32_t height, void* lastRow);

} // namespace ArriRawUtils

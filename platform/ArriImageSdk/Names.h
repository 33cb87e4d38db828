#pragma once

#include <cstdint>
#include <string_view>

// The names of elements, properties and values. Metadata.cpp has the table of what may stand where, and of which type.

#define ARRI_TEXT(function, text)                                                                                      \
    constexpr std::string_view function() { return text; }
#define ARRI_NAME(function) ARRI_TEXT(function, #function)

namespace ArriImageSdk::Metadata::Structural {

namespace Elements {
ARRI_NAME(arriRawPictureTrackDescriptor)
ARRI_NAME(arriRawFrameCaptureSet)
ARRI_NAME(rgbPictureTrackDescriptor)
ARRI_NAME(colorSpace)
ARRI_NAME(textureGen1)
ARRI_NAME(textureGen2)
} // namespace Elements

/// The sampled offsets count from the stored picture, the display offsets from the sampled one.
namespace Properties {
ARRI_NAME(storedWidth)
ARRI_NAME(storedHeight)
ARRI_NAME(sampledXOffset)
ARRI_NAME(sampledYOffset)
ARRI_NAME(sampledWidth)
ARRI_NAME(sampledHeight)
ARRI_NAME(displayXOffset)
ARRI_NAME(displayYOffset)
ARRI_NAME(displayWidth)
ARRI_NAME(displayHeight)
ARRI_NAME(aspectRatio)
ARRI_NAME(colorimetricDataSet)
ARRI_NAME(pictureEssenceCoding)
ARRI_NAME(bitPackingType)
ARRI_NAME(colorFilterArrayLayout)
ARRI_NAME(flip)
ARRI_NAME(flop)
ARRI_NAME(unitCalibrationData)
ARRI_NAME(imageProcessingModel)
ARRI_NAME(minimumRequiredImageProcessingVersion)
ARRI_NAME(exposureIndex)
ARRI_NAME(colorTemperature)
ARRI_NAME(tint)
ARRI_NAME(ndFilterIndex)
ARRI_NAME(temporalProcessingApplied)
ARRI_NAME(textureData)
ARRI_NAME(noiseReductionMode)
ARRI_NAME(noiseReductionStrength)
ARRI_NAME(imageSharpness)
ARRI_NAME(imageDetail)
ARRI_NAME(colorPrimaries)
ARRI_NAME(whitePoint)
ARRI_NAME(transferCurve)
} // namespace Properties

/// The first two sites of the stored picture's first two rows.
namespace ColorFilterArrayLayout {
ARRI_TEXT(grbg, "GRBG")
ARRI_TEXT(gbrg, "GBRG")
ARRI_TEXT(bggr, "BGGR")
ARRI_TEXT(rggb, "RGGB")
ARRI_TEXT(none, "None")
} // namespace ColorFilterArrayLayout

namespace PictureEssenceCoding {
ARRI_TEXT(arriraw_uncompressed_12bit, "ARRIRAW Uncompressed Picture Coding 12bit")
ARRI_TEXT(arriraw_uncompressed_12bit_reverse, "ARRIRAW Uncompressed Picture Coding 12bit Reverse")
ARRI_TEXT(arriraw_uncompressed_13bit, "ARRIRAW Uncompressed Picture Coding 13bit")
} // namespace PictureEssenceCoding

/// Without this property the samples are packed as the coding says.
namespace BitPackingType {
ARRI_NAME(unpacked_LSB_16bit)
} // namespace BitPackingType

namespace ColorimetricDataSet {
ARRI_NAME(a3_rev_b)
ARRI_NAME(a3_rev_b_fsnd)
ARRI_NAME(a3_rev_c)
ARRI_NAME(a3_rev_c_fsnd)
ARRI_NAME(a2_x)
ARRI_NAME(a2_x_fsnd)
ARRI_NAME(a3_x)
ARRI_NAME(a4_rev_a)
ARRI_NAME(a4_rev_a_fsnd)
ARRI_NAME(camera_specific)
} // namespace ColorimetricDataSet

namespace ImageProcessingModel {
ARRI_NAME(gen1)
ARRI_NAME(gen2)
ARRI_NAME(gen3)
} // namespace ImageProcessingModel

namespace NoiseReductionMode {
ARRI_NAME(off)
ARRI_NAME(anr1)
} // namespace NoiseReductionMode

namespace ColorPrimaries {
ARRI_TEXT(awg3, "AWG3")
ARRI_TEXT(awg4, "AWG4")
ARRI_TEXT(rec709, "Rec.709")
ARRI_TEXT(rec2020, "Rec.2020")
ARRI_TEXT(p3, "P3")
} // namespace ColorPrimaries

namespace WhitePoint {
ARRI_TEXT(d65, "D65")
ARRI_TEXT(d60, "D60")
ARRI_TEXT(dci, "DCI")
} // namespace WhitePoint

namespace TransferCurve {
ARRI_TEXT(logc3, "LogC3")
ARRI_TEXT(logc4, "LogC4")
ARRI_TEXT(bt1886, "BT.1886")
ARRI_TEXT(hlg, "HLG")
ARRI_TEXT(pq, "PQ")
ARRI_TEXT(dci, "DCI")
} // namespace TransferCurve

/// Bits of `flip` (top and bottom) and `flop` (left and right).
namespace FlipFlopMode {
constexpr uint8_t mustBeMirrored = 1;
}

} // namespace ArriImageSdk::Metadata::Structural

namespace ArriImageSdk::Transform::ArriRawDecoder {

namespace Elements {
ARRI_NAME(arriRawDecoderParameters)
ARRI_NAME(outputScaling)
ARRI_NAME(inputCrop)
ARRI_NAME(textureGen1Override)
} // namespace Elements

namespace Properties {
ARRI_NAME(exposureIndexOverride)
ARRI_NAME(colorTemperatureOverride)
ARRI_NAME(tintOverride)
ARRI_NAME(applyFlip)
ARRI_NAME(applyFlop)
ARRI_NAME(targetWidth)
ARRI_NAME(targetHeight)
ARRI_NAME(displayWidthOverride)
ARRI_NAME(displayHeightOverride)
ARRI_NAME(noiseReductionModeOverride)
} // namespace Properties

} // namespace ArriImageSdk::Transform::ArriRawDecoder

#undef ARRI_NAME
#undef ARRI_TEXT

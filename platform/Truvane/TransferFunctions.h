#pragma once

#include "Quorbit/ColorSpaces.h"

#include <functional>

/** Between a signal and linear light. No curve clips. Below zero ACEScct goes on straight, and the others are mirrored.
 *
 *  Rec. 709    a pure power, whose exponent is the parameter; the other curves ignore that
 *  PQ          display referred: cd/m². Scene referred: 0 to 1, through the reference rendering of ITU-R BT.2100
 *  HLG         scene light from 0 to 1
 *  ACEScct     1.0 is diffuse white
 *
 *  Any other characteristic leaves the values as they are. */
namespace TRV {

/// Converts three floats in place.
using TransferFn = std::function<void(float* rgb, float parameter)>;

TransferFn GetSignalToLinearTransferFn(QB::ColorTags::TransferCharacteristic, QB::ColorTags::VideoColorimetry);
TransferFn GetLinearToSignalTransferFn(QB::ColorTags::TransferCharacteristic, QB::ColorTags::VideoColorimetry);

/// The linear value of graphics white, in the unit of those functions. 203 cd/m² is the signal 0.75 in HLG.
float GetLinearGraphicsWhite(QB::ColorTags::TransferCharacteristic, QB::ColorTags::VideoColorimetry,
                             const zelmediatypes::color::ColorManagementSettings& settings);

} // namespace TRV

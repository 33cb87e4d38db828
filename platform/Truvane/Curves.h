#pragma once

#include "Quorbit/ColorSpaces.h"

namespace TRV {

/** One curve of TransferFunctions.h, for one value. */
struct Curve {
    double (*toLinear)(double signal, double exponent);
    double (*toSignal)(double linear, double exponent);
    /// The linear value of a graphics white of so many cd/m².
    double (*white)(double luminance);
};

/// Null for a characteristic without a name.
const Curve* FindCurve(QB::ColorTags::TransferCharacteristic, QB::ColorTags::VideoColorimetry);

} // namespace TRV

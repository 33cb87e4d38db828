#pragma once

#include "ArriImageSdk/DevelopKernels.h"
#include "Truvane/Primaries.h"

#include <array>

/// The published colour science: white balance, gamuts and curves.
namespace ArriImageSdk::Transform {

using TRV::Matrix3;

enum class Gamut { awg3, awg4, rec709 };
/// `colors` lead to AWG3; the result leads to `gamut`.
Matrix3 leadToGamut(const Matrix3& colors, Gamut gamut);

struct WhiteBalance {
    std::array<double, 3> gains{1, 1, 1};              ///< red, green, blue
    Matrix3 toAwg3{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}; ///< from the balanced sensor
};
/// Temperatures outside the table get its first or last entry.
WhiteBalance findWhiteBalance(uint32_t kelvin, double tint);

/// What a balanced sensor value is multiplied by, so that middle grey is 0.18.
double exposureScale(uint32_t exposureIndex);

Curve logC3Curve(uint32_t exposureIndex);
Curve logC4Curve();
Curve rec709Curve();

} // namespace ArriImageSdk::Transform

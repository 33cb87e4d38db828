#pragma once

#include "Quorbit/ColorSpaces.h"

#include <array>
#include <optional>

namespace TRV {

/// Row by row.
using Matrix3 = std::array<std::array<double, 3>, 3>;

/// From linear R, G, B to linear R, G, B, so that white stays white. Nothing for primaries without a name.
std::optional<Matrix3> GetPrimariesMatrix(QB::ColorTags::ColorPrimaries from, QB::ColorTags::ColorPrimaries to);

/// The published weights of R, G and B; those of Rec. 709 for primaries without a name.
std::array<double, 3> GetLumaCoefficients(QB::ColorTags::ColorPrimaries primaries);

Matrix3 Invert(const Matrix3& matrix);

} // namespace TRV

#pragma once

#include "Quorbit/ColorSpaces.h"

#include <array>
#include <optional>

namespace TRV {

using Vector3 = std::array<double, 3>;
/// Row by row.
using Matrix3 = std::array<Vector3, 3>;

Vector3 operator*(const Matrix3& matrix, const Vector3& column);
Matrix3 operator*(const Matrix3& left, const Matrix3& right);
Matrix3 Invert(const Matrix3& matrix);

/// CIE 1931.
struct Chromaticity {
    double x, y;
    /// Of light with the luminance 1.
    Vector3 ToXYZ() const { return {x / y, 1, (1 - x - y) / y}; }
};
constexpr Chromaticity kD65{0.3127, 0.3290};

/// From linear R, G, B to XYZ, so that 1, 1, 1 is `white` with the luminance 1.
Matrix3 GetMatrixToXYZ(const Chromaticity (&primaries)[3], const Chromaticity& white = kD65);

/// From linear R, G, B to linear R, G, B, so that white stays white. Nothing for primaries without a name.
std::optional<Matrix3> GetPrimariesMatrix(QB::ColorTags::ColorPrimaries from, QB::ColorTags::ColorPrimaries to);

/// The published weights of R, G and B; those of Rec. 709 for primaries without a name.
Vector3 GetLumaCoefficients(QB::ColorTags::ColorPrimaries primaries);

} // namespace TRV

/*
 * Derives the matrices between linear RGB spaces from chromaticities, and looks up luma weights. A
 * conversion takes the source's RGB through XYZ to cone responses relative to its white, then runs
 * the target's same path backwards, which adapts one white to the other.
 */
#include "Truvane/Primaries.h"

namespace TRV {
namespace {

using QB::ColorTags::ColorPrimaries;

struct Gamut {
    ColorPrimaries code;
    Chromaticity primaries[3], white;
    Vector3 luma;
};

constexpr Chromaticity kACESWhite{0.32168, 0.33767};

// The first entry also serves as the fallback of GetLumaCoefficients, so Rec. 709 must stay in
// front.
constexpr Gamut kGamuts[] = {
    {ColorPrimaries::kBT709, {{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}}, kD65, {0.2126, 0.7152, 0.0722}},
    {ColorPrimaries::kBT2020, {{0.708, 0.292}, {0.170, 0.797}, {0.131, 0.046}}, kD65, {0.2627, 0.6780, 0.0593}},
    {ColorPrimaries::kACESAP1,
     {{0.713, 0.293}, {0.165, 0.830}, {0.128, 0.044}},
     kACESWhite,
     {0.27223, 0.67408, 0.05369}},
};

/// From XYZ to the cone responses in which one white is adapted to another.
constexpr Matrix3 kBradford{{{0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}}};

const Gamut* FindGamut(ColorPrimaries code) {
    for (const Gamut& gamut : kGamuts)
        if (gamut.code == code) return &gamut;
    return nullptr;
}

Matrix3 Transpose(const Matrix3& m) {
    return {{{m[0][0], m[1][0], m[2][0]}, {m[0][1], m[1][1], m[2][1]}, {m[0][2], m[1][2], m[2][2]}}};
}

Matrix3 Diagonal(const Vector3& v) { return {{{v[0], 0, 0}, {0, v[1], 0}, {0, 0, v[2]}}}; }

/// From R, G, B to cone responses that are 1 for the gamut's own white.
Matrix3 GetMatrixToCones(const Gamut& gamut) {
    // Read from right to left: RGB to XYZ, XYZ to cones, then division by the cone responses of
    // the white.
    return Invert(Diagonal(kBradford * gamut.white.ToXYZ())) * kBradford * GetMatrixToXYZ(gamut.primaries, gamut.white);
}

} // namespace

Vector3 operator*(const Matrix3& m, const Vector3& v) {
    Vector3 product;
    for (int row = 0; row < 3; ++row) product[row] = m[row][0] * v[0] + m[row][1] * v[1] + m[row][2] * v[2];
    return product;
}

Matrix3 operator*(const Matrix3& a, const Matrix3& b) {
    const Matrix3 columns = Transpose(b);
    // Each row of the transpose is a column of b, so each product here is one finished row of the
    // result.
    return {columns * a[0], columns * a[1], columns * a[2]};
}

Matrix3 Invert(const Matrix3& m) {
    const auto cofactor = [&](int row, int column) {
        // Counting the indices round in a circle builds in the alternating sign: cofactor(0, 1) is
        // m12 * m20 - m10 * m22, already negated.
        const int r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
        return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    };
    const double determinant = m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
    Matrix3 inverse;
    // Row and column are swapped in the call, since the inverse is the transposed cofactors over
    // the determinant, which must not be 0.
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) inverse[row][column] = cofactor(column, row) / determinant;
    return inverse;
}

Matrix3 GetMatrixToXYZ(const Chromaticity (&primaries)[3], const Chromaticity& white) {
    const Matrix3 colors = Transpose({primaries[0].ToXYZ(), primaries[1].ToXYZ(), primaries[2].ToXYZ()});
    // Solves for the amount of each primary that adds up to white, then scales the columns by it.
    // For Rec. 709 the amounts are about 0.2126, 0.7152 and 0.0722.
    return colors * Diagonal(Invert(colors) * white.ToXYZ());
}

std::optional<Matrix3> GetPrimariesMatrix(ColorPrimaries from, ColorPrimaries to) {
    const Gamut *source = FindGamut(from), *target = FindGamut(to);
    if (!source || !target) return std::nullopt;
    // Gives the exact identity, free of the rounding that an inversion and a product would leave.
    if (source == target) return Diagonal({1, 1, 1});
    return Invert(GetMatrixToCones(*target)) * GetMatrixToCones(*source);
}

Vector3 GetLumaCoefficients(ColorPrimaries primaries) {
    const Gamut* gamut = FindGamut(primaries);
    return (gamut ? *gamut : kGamuts[0]).luma;
}

} // namespace TRV

/*
 * Provides 3x3 matrices for the plane and 4x4 matrices for space. Vectors are rows multiplied from
 * the left, so translation sits in the last row, and in a.Multiply(b) the effect of a comes first.
 * The setters replace the whole matrix, while the scaling and adding methods change part of it.
 * Both inversions divide the adjugate by the determinant and leave the matrix alone if that is too
 * small.
 */
#include "services/GxMatrix.h"

#include <algorithm>
#include <cmath>
#include <type_traits>
#include <utility>

namespace {

// Applies to the 3x3 inversion: a uniform scale of 0.0005 has the determinant 0.00000025 and is
// refused.
constexpr double kLeastPlaneDeterminant = 1e-6;
// Bounds the 4x4 determinant, and also the sums and lengths that are too small to divide by.
constexpr double kTolerance = 1e-9;
enum Axis { kX, kY, kZ };

template <class Matrix>
Matrix Product(const Matrix& a, const Matrix& b) {
    constexpr size_t kSize = std::extent_v<decltype(Matrix::m)>;
    // Collects the result apart from the operands, so a matrix can be multiplied by itself.
    Matrix product;
    for (size_t row = 0; row < kSize; ++row) {
        for (size_t column = 0; column < kSize; ++column) {
            double sum = 0;
            for (size_t k = 0; k < kSize; ++k) sum += a.m[row][k] * b.m[k][column];
            product.m[row][column] = sum;
        }
    }
    return product;
}

template <size_t N>
void TransposeValues(double (&m)[N][N]) {
    // Visits only the entries below the diagonal. Going over the full square would swap each pair
    // back.
    for (size_t row = 1; row < N; ++row)
        for (size_t column = 0; column < row; ++column) std::swap(m[row][column], m[column][row]);
}

/// The rotation that turns one axis toward another.
template <class Matrix>
Matrix Rotation(Axis from, Axis toward, double angle) {
    // Four entries are set here, so the default matrix has to be the identity. With row vectors, a
    // quarter turn takes the from axis (1, 0) to (cos, sin) = (0, 1).
    Matrix rotation;
    rotation.m[from][from] = rotation.m[toward][toward] = std::cos(angle);
    rotation.m[from][toward] = std::sin(angle);
    rotation.m[toward][from] = -std::sin(angle);
    return rotation;
}

template <size_t N>
void SetInverse(double (&m)[N][N], const double (&adjugate)[N][N], double determinant) {
    const double factor = 1 / determinant;
    for (size_t row = 0; row < N; ++row)
        for (size_t column = 0; column < N; ++column) m[row][column] = adjugate[row][column] * factor;
}

double Length(const double* vector) {
    return std::sqrt(vector[kX] * vector[kX] + vector[kY] * vector[kY] + vector[kZ] * vector[kZ]);
}

GxVector3 Cross(const GxVector3& a, const GxVector3& b) {
    return {a[kY] * b[kZ] - a[kZ] * b[kY], a[kZ] * b[kX] - a[kX] * b[kZ], a[kX] * b[kY] - a[kY] * b[kX]};
}

/// The determinants of two rows, for the column pairs 01, 02, 03, 12, 13 and 23.
std::array<double, 6> Minors(const double (&upper)[4], const double (&lower)[4]) {
    const auto minor = [&](int a, int b) { return upper[a] * lower[b] - upper[b] * lower[a]; };
    return {minor(0, 1), minor(0, 2), minor(0, 3), minor(1, 2), minor(1, 3), minor(2, 3)};
}

/// A column of the adjugate, but for its sign: from the other row of its pair and the minors of the other pair.
std::array<double, 4> Cofactors(const double (&row)[4], const std::array<double, 6>& minors) {
    return {row[1] * minors[5] - row[2] * minors[4] + row[3] * minors[3],
            -row[0] * minors[5] + row[2] * minors[2] - row[3] * minors[1],
            row[0] * minors[4] - row[1] * minors[2] + row[3] * minors[0],
            -row[0] * minors[3] + row[1] * minors[1] - row[2] * minors[0]};
}

} // namespace

// Answers the length from before the change: (3, 0, 4) gives 5 and becomes (0.6, 0, 0.8). A zero
// vector stays as it is, which avoids dividing by 0.
double GxNormalizeVector(GxVector3& vector) {
    const double length = Length(vector.data());
    if (length != 0 && length != 1)
        for (double& component : vector) component /= length;
    return length;
}

CGx3x3Matrix::CGx3x3Matrix(const GxVector2& row0, const GxVector2& row1)
    : m{{row0[kX], row0[kY], 0}, {row1[kX], row1[kY], 0}, {0, 0, 1}} {}

void CGx3x3Matrix::SetRotation(double angle) { *this = Rotation<CGx3x3Matrix>(kX, kY, angle); }

void CGx3x3Matrix::SetScale(const GxVector2& scale) { *this = CGx3x3Matrix({scale[kX], 0}, {0, scale[kY]}); }

void CGx3x3Matrix::SetUniformScale(double scale) { SetScale({scale, scale}); }

void CGx3x3Matrix::SetTranslation(const GxVector2& distance) {
    SetIdentity();
    std::copy(distance.begin(), distance.end(), m[2]);
}

CGx3x3Matrix CGx3x3Matrix::Multiply(const CGx3x3Matrix& other) const { return Product(*this, other); }

// The third component decides whether translation counts: 1 adds the last row and 0 leaves it out,
// as for a direction. The result is not divided by its own third component.
GxVector3 CGx3x3Matrix::Transform(const GxVector3& vector) const {
    GxVector3 result;
    for (int column = 0; column < 3; ++column)
        result[column] = vector[0] * m[0][column] + vector[1] * m[1][column] + vector[2] * m[2][column];
    return result;
}

void CGx3x3Matrix::Transpose() { TransposeValues(m); }

bool CGx3x3Matrix::bInvert() {
    double adjugate[3][3];
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            // Taking the other rows and columns round the ring gives each cofactor its sign.
            const int r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
            // The swapped indices transpose the cofactors, as the adjugate requires. For a scale
            // of 2 and 4 the first entry is 4, and 4 / 8 gives 0.5.
            adjugate[column][row] = m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
        }
    }
    const double determinant = m[0][0] * adjugate[0][0] + m[0][1] * adjugate[1][0] + m[0][2] * adjugate[2][0];
    // The negated comparison also refuses a determinant that is not a number, since comparing it
    // gives false.
    if (!(std::abs(determinant) >= kLeastPlaneDeterminant)) return false;
    SetInverse(m, adjugate, determinant);
    return true;
}

// Moves the plane's third row and column to the fourth, so its translation stays in the last row
// and z passes through unchanged.
CGx4x4Matrix::CGx4x4Matrix(const CGx3x3Matrix& plane)
    : m{{plane.m[0][0], plane.m[0][1], 0, plane.m[0][2]},
        {plane.m[1][0], plane.m[1][1], 0, plane.m[1][2]},
        {0, 0, 1, 0},
        {plane.m[2][0], plane.m[2][1], 0, plane.m[2][2]}} {}

// The last row and column keep the values of the default matrix.
CGx4x4Matrix::CGx4x4Matrix(const GxVector3& row0, const GxVector3& row1, const GxVector3& row2) {
    std::copy(row0.begin(), row0.end(), m[0]);
    std::copy(row1.begin(), row1.end(), m[1]);
    std::copy(row2.begin(), row2.end(), m[2]);
}

void CGx4x4Matrix::SetRotationX(double angle) { *this = Rotation<CGx4x4Matrix>(kY, kZ, angle); }

// Turning z toward x, not x toward z, keeps the cyclic order of the axes, so the three rotations
// share one sense.
void CGx4x4Matrix::SetRotationY(double angle) { *this = Rotation<CGx4x4Matrix>(kZ, kX, angle); }

void CGx4x4Matrix::SetRotationZ(double angle) { *this = Rotation<CGx4x4Matrix>(kX, kY, angle); }

void CGx4x4Matrix::SetScale(const GxVector3& scale) {
    *this = CGx4x4Matrix({scale[kX], 0, 0}, {0, scale[kY], 0}, {0, 0, scale[kZ]});
}

void CGx4x4Matrix::SetUniformScale(double scale) { SetScale({scale, scale, scale}); }

void CGx4x4Matrix::SetTranslation(const GxVector3& distance) {
    SetIdentity();
    std::copy(distance.begin(), distance.end(), m[3]);
}

void CGx4x4Matrix::SetBasis(GxVector3 a, GxVector3 b) {
    GxNormalizeVector(a);
    GxNormalizeVector(b);
    *this = CGx4x4Matrix(a, Cross(a, b), b);
}

void CGx4x4Matrix::AddTranslation(const GxVector3& distance) {
    for (int column = 0; column < 3; ++column) m[3][column] += distance[column];
}

// The last row is left out, so a translation keeps its distance. Multiplying by a scale matrix
// from the right would scale it too.
void CGx4x4Matrix::ScaleColumns(const GxVector3& scale) {
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) m[row][column] *= scale[column];
}

void CGx4x4Matrix::ScaleLinear(double scale) { ScaleColumns({scale, scale, scale}); }

void CGx4x4Matrix::GetColumnSums(GxVector3& sums, bool normalize) {
    for (int column = 0; column < 3; ++column) {
        // The sums are those from before normalizing. A column that adds up to 4 is multiplied by
        // 0.25, its translation entry included, and one that adds up to nearly 0 stays.
        sums[column] = m[0][column] + m[1][column] + m[2][column] + m[3][column];
        if (normalize && std::abs(sums[column]) > kTolerance)
            for (auto& row : m) row[column] *= 1 / sums[column];
    }
}

void CGx4x4Matrix::GetScale(GxVector3& scale, bool normalize) {
    for (int row = 0; row < 3; ++row) {
        // Under the row convention the length of a row is the scale of its axis. It is never
        // negative, so a mirrored axis does not show: (0, -2, 0) gives 2 and normalizes to (0, -1,
        // 0).
        scale[row] = Length(m[row]);
        if (normalize && scale[row] > kTolerance)
            for (int column = 0; column < 3; ++column) m[row][column] *= 1 / scale[row];
    }
}

void CGx4x4Matrix::GetTranslation(GxVector3& distance, bool remove) {
    std::copy_n(m[3], distance.size(), distance.begin());
    if (remove) std::fill_n(m[3], distance.size(), 0.0);
}

CGx4x4Matrix CGx4x4Matrix::Multiply(const CGx4x4Matrix& other) const { return Product(*this, other); }

void CGx4x4Matrix::Transpose() { TransposeValues(m); }

bool CGx4x4Matrix::bInvert() {
    // Expands by pairs of rows: each minor of rows 0 and 1 meets the one of rows 2 and 3 for the
    // remaining columns. The same twelve minors then serve the cofactors.
    const auto upper = Minors(m[0], m[1]);
    const auto lower = Minors(m[2], m[3]);
    const double determinant = upper[0] * lower[5] - upper[1] * lower[4] + upper[2] * lower[3] + upper[3] * lower[2] -
                               upper[4] * lower[1] + upper[5] * lower[0];
    if (!(std::abs(determinant) > kTolerance)) return false;

    double adjugate[4][4];
    for (int column = 0; column < 4; ++column) {
        // column ^ 1 is the other row of the pair, 0 with 1 and 2 with 3. The minors come from the
        // opposite pair, and odd columns take the opposite sign.
        const auto cofactors = Cofactors(m[column ^ 1], column < 2 ? lower : upper);
        for (int row = 0; row < 4; ++row) adjugate[row][column] = column % 2 ? -cofactors[row] : cofactors[row];
    }
    // m is overwritten only here, because the cofactors of every column still read its old rows.
    SetInverse(m, adjugate, determinant);
    return true;
}

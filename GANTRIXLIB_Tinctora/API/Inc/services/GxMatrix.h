#pragma once

#include <array>

using GxVector2 = std::array<double, 2>;
using GxVector3 = std::array<double, 3>;

/// Scales the vector to length 1, unless it has none. Returns the length it had.
double GxNormalizeVector(GxVector3& vector);

/** A transform of the plane. Points are row vectors, (x, y, 1) × M: the translation lies in row 2, and A × B applies A
 *  first. Angles are radians. Each Set... replaces the whole matrix. */
struct CGx3x3Matrix {
    double m[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}; ///< [row][column]

    CGx3x3Matrix() = default;
    CGx3x3Matrix(const GxVector2& row0, const GxVector2& row1);

    void SetIdentity() { *this = CGx3x3Matrix(); }
    void SetRotation(double angle);
    void SetScale(const GxVector2& scale);
    void SetUniformScale(double scale);
    void SetTranslation(const GxVector2& distance);

    /// this × other
    [[nodiscard]] CGx3x3Matrix Multiply(const CGx3x3Matrix& other) const;
    CGx3x3Matrix& operator*=(const CGx3x3Matrix& other) { return *this = Multiply(other); }
    /// vector × this
    [[nodiscard]] GxVector3 Transform(const GxVector3& vector) const;
    void Transpose();
    /// False, with the matrix unchanged, when the determinant is below 1e-6 in magnitude.
    bool bInvert();

    bool operator==(const CGx3x3Matrix&) const = default;
};

/// A colour matrix: channel r becomes m[r][0] × R + m[r][1] × G + m[r][2] × B + m[r][3].
struct CGx3x4Matrix {
    double m[3][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};

    void SetIdentity() { *this = CGx3x4Matrix(); }

    bool operator==(const CGx3x4Matrix&) const = default;
};

/** A transform of space, for row vectors like CGx3x3Matrix: the translation lies in row 3. So the sixteen values are
 *  also the column-major array that OpenGL takes. */
struct CGx4x4Matrix {
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}; ///< [row][column]

    CGx4x4Matrix() = default;
    /// The transform of the plane, which lets z pass.
    explicit CGx4x4Matrix(const CGx3x3Matrix& plane);
    CGx4x4Matrix(const GxVector3& row0, const GxVector3& row1, const GxVector3& row2);

    void SetIdentity() { *this = CGx4x4Matrix(); }
    void SetRotationX(double angle);
    void SetRotationY(double angle);
    void SetRotationZ(double angle);
    void SetScale(const GxVector3& scale);
    void SetUniformScale(double scale);
    void SetTranslation(const GxVector3& distance);
    /// Rows 0 and 2 become `a` and `b` at length 1, row 1 their cross product. They are not made orthogonal.
    void SetBasis(GxVector3 a, GxVector3 b);

    void AddTranslation(const GxVector3& distance);
    /// These two scale the upper left 3 × 3 values only.
    void ScaleColumns(const GxVector3& scale);
    void ScaleLinear(double scale);

    /// The sums of the first three columns. With `normalize`, each is divided by its sum, unless that is within 1e-9 of
    /// 0.
    void GetColumnSums(GxVector3& sums, bool normalize);
    /// The lengths of the three axes. With `normalize`, each that is longer than 1e-9 gets length 1.
    void GetScale(GxVector3& scale, bool normalize);
    void GetTranslation(GxVector3& distance, bool remove);

    /// this × other
    [[nodiscard]] CGx4x4Matrix Multiply(const CGx4x4Matrix& other) const;
    CGx4x4Matrix& operator*=(const CGx4x4Matrix& other) { return *this = Multiply(other); }
    void Transpose();
    /// False, with the matrix unchanged, unless the determinant is above 1e-9 in magnitude.
    bool bInvert();

    bool operator==(const CGx4x4Matrix&) const = default;
};

#pragma once

#include <cmath>

/// A place or a direction in the plane.
struct CGx2Vector {
    double x = 0;
    double y = 0;

    double fGetSquaredLength() const { return x * x + y * y; }
    double fGetLength() const { return std::sqrt(fGetSquaredLength()); }
    /// The null vector stays as it is.
    CGx2Vector Normalized() const {
        const double length = fGetLength();
        return length == 0 ? *this : CGx2Vector{x / length, y / length};
    }
    /// Turned by the angle with this cosine and sine, from the x axis towards the y axis.
    CGx2Vector Turned(double cosine, double sine) const { return {x * cosine - y * sine, y * cosine + x * sine}; }

    CGx2Vector operator-() const { return {-x, -y}; }
    CGx2Vector operator+(CGx2Vector other) const { return {x + other.x, y + other.y}; }
    CGx2Vector operator-(CGx2Vector other) const { return {x - other.x, y - other.y}; }
    CGx2Vector operator*(double factor) const { return {x * factor, y * factor}; }
    /// Axis by axis.
    CGx2Vector operator*(CGx2Vector factors) const { return {x * factors.x, y * factors.y}; }
    CGx2Vector operator/(CGx2Vector divisors) const { return {x / divisors.x, y / divisors.y}; }
    CGx2Vector& operator+=(CGx2Vector other) { return *this = *this + other; }
    CGx2Vector& operator-=(CGx2Vector other) { return *this = *this - other; }
    bool operator==(const CGx2Vector&) const = default;
};

inline double fGxDot(CGx2Vector a, CGx2Vector b) { return a.x * b.x + a.y * b.y; }
inline double fGxCross(CGx2Vector a, CGx2Vector b) { return a.x * b.y - a.y * b.x; }
inline double fGxSquaredDistance(CGx2Vector a, CGx2Vector b) { return (a - b).fGetSquaredLength(); }

/// Of `p` from the line through `a` and `b`; from `a` when those are one point.
inline double fGxSquaredLineDistance(CGx2Vector p, CGx2Vector a, CGx2Vector b) {
    const double squaredLength = fGxSquaredDistance(a, b), area = fGxCross(b - a, p - a);
    return squaredLength == 0 ? fGxSquaredDistance(p, a) : area * area / squaredLength;
}

/// In the same or the opposite direction. The null vector is parallel to none.
inline bool bGxAreParallel(CGx2Vector a, CGx2Vector b) {
    return std::abs(fGxDot(a.Normalized(), b.Normalized())) > 0.999999999;
}

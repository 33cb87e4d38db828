#pragma once

#include <array>
#include <cstdint>

class CGxString;

/// A pixel: x, y.
using GxPoint = std::array<int32_t, 2>;

/// Which edge of a rectangle is put on a point. A value that makes no sense for an axis means left or top.
enum class EGxAlign : uint32_t { kLeft = 0, kRight = 1, kCenter = 2, kTop = 3, kBottom = 4, kNone = 5 };

/** A rectangle of pixels; `right` and `bottom` lie just outside it.
 *  Divisions truncate toward zero, and a result that does not fit into 32 bits saturates. */
struct CGxRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    /// Negative when the edges have crossed.
    int32_t nGetWidth() const;
    int32_t nGetHeight() const;
    bool bIsEmpty() const { return left >= right || top >= bottom; }

    /// Grows to the bounds of both, even when `other` is empty. An empty rectangle becomes `other`.
    void Unite(const CGxRect& other);
    /// Grows to hold a pixel.
    void Include(int32_t x, int32_t y);
    /// Shrinks to what both have in common. False when that is empty.
    bool bIntersect(const CGxRect& other);

    /// Moves an edge or the centre onto the point.
    void AlignTo(const GxPoint& point, EGxAlign horizontal, EGxAlign vertical);
    /// Moves into `other`. Where it is too large for that, only its left or top edge is brought in.
    void MoveInside(const CGxRect& other);
    /// Takes the largest size of its own shape that fits into `other`, and the centre of `other`.
    void FitInto(const CGxRect& other);
    /// Scale all four edges by 2, or else by 1.5.
    void ScaleUp(bool byTwo);
    void ScaleDown(bool byTwo);

    /// "16:9" while both terms stay below 20, else "2.39:1" or "1:3.01". Without height "1:0".
    CGxString sGetAspectRatio() const;

    bool operator==(const CGxRect&) const = default;
};

uint32_t GxGreatestCommonDivisor(uint32_t a, uint32_t b);

#pragma once

// Small steps that kernels of several families take.

#include "cpu_kernels/formulas/Transfer.h"

GX_INLINE Lanes Component(Pixel p, int k) { return k == 0 ? p.x : k == 1 ? p.y : k == 2 ? p.z : p.w; }
GX_INLINE Pixel Rgb(Lanes r, Lanes g, Lanes b) { return MakePixel(r, g, b, 0.0f); }
GX_INLINE Lanes Largest(Pixel c) { return MaxC(MaxC(c.x, c.y), c.z); }
GX_INLINE Lanes Smallest(Pixel c) { return MinC(MinC(c.x, c.y), c.z); }
GX_INLINE Lanes Luma601(Pixel c) { return Dp3C(c, Rgb(0.299f, 0.587f, 0.114f)); }
/// Of a whole number: 1 or 0.
GX_INLINE Lanes IsOdd(Lanes n) { return FrcC(n * 0.5f) * 2.0f; }
GX_INLINE Pixel Log10(Pixel c) { return Lg2(c) * 0.30102999566398f; }

/// A colour with the alpha of the pixel that the kernel reads.
GX_INLINE Pixel WithInputAlpha(Site s, Pixel c) { return WithAlpha(c, Input(s, 0, 0).w); }

/// The matrix is given by its rows. Alpha stays.
GX_INLINE Pixel Transform(Pixel c, Pixel x, Pixel y, Pixel z) {
    return MakePixel(Dp3C(c, x), Dp3C(c, y), Dp3C(c, z), c.w);
}

/// Scales the distance from the grey of the same luma.
GX_INLINE Pixel Saturated(Pixel c, Pixel lumaWeights, Pixel saturation) {
    const Pixel grey = Dp3(c, lumaWeights);
    return Mad(c - grey, saturation, grey);
}

/// Where a value from 0 to 1 lies in a curve table of 1024 texels.
GX_INLINE Lanes CurveAddress(Lanes value) { return MadC(value, 0.999755859375f, 0.00048828125f); }
/// The four curves in one row of a table, which `row` names as a fraction of the table's height.
GX_INLINE Pixel CurvesAt(Site s, int unit, float row, Lanes value) { return Tex2D(s, unit, CurveAddress(value), row); }
/// Each of the first three components through its own curve.
GX_INLINE Pixel OwnCurves(Site s, int unit, float row, Pixel c) {
    return MakePixel(CurvesAt(s, unit, row, c.x).x, CurvesAt(s, unit, row, c.y).y, CurvesAt(s, unit, row, c.z).z, c.w);
}

/// Three parameters in a row: where the low range ends and the high one begins.
enum { kRcpLowMid, kMidHigh, kRcpOneMinusMidHigh, kCrossoverCount };

/// The shares of the low, mid and high range. Above white the high one grows beyond 1.
GX_INLINE Pixel RangeWeights(Site s, int crossovers, Lanes luma) {
    const Lanes low = SatC(1.0f - luma * Parameter(s, crossovers + kRcpLowMid).x);
    const Lanes high =
        SatC(luma - Parameter(s, crossovers + kMidHigh).x) * Parameter(s, crossovers + kRcpOneMinusMidHigh).x;
    return Rgb(low, SatC(1.0f - low - high), high);
}

/// Of `count` parameters in a row, by the components of `weights`.
GX_INLINE Pixel WeightedParameters(Site s, int first, int count, Pixel weights) {
    Pixel sum = weights.x * Parameter(s, first);
    for (int k = 1; k < count; ++k) sum = Mad(Component(weights, k), Parameter(s, first + k), sum);
    return sum;
}

/// The sum of each range's c x gain + offset, by weight.
GX_INLINE Pixel GainAndOffsetByRange(Site s, Pixel c, int gains, int offsets, int count, Pixel weights) {
    return Mad(c, WeightedParameters(s, gains, count, weights), WeightedParameters(s, offsets, count, weights));
}

/// Scotopic luminance, of CIE X (positive), Y and Z.
GX_INLINE Lanes NightVision(Pixel xyz) { return xyz.y * MadC(1.0f + (xyz.y + xyz.z) / xyz.x, 1.33f, -1.68f); }
GX_INLINE Pixel NightXyz(Pixel c) {
    return Transform(c, Rgb(0.5149f, 0.3244f, 0.1607f), Rgb(0.2654f, 0.6704f, 0.0642f), Rgb(0.0248f, 0.1248f, 0.8504f));
}

/*
 * Turns a pixel from one encoding of colour to another by matrices, tables and log or power
 * curves. The longest path is ColorSpaceStep: an input table, a curve to linear, exposure, a
 * matrix and an output table, in that order, with all but the curve optional. The matching kernels
 * clamp the colour, take it to a logarithmic space of one light and two colour axes, apply gains
 * and offsets there and come back. LumaToAlpha and RgbToLAlphaBeta replace the alpha.
 */
#pragma once

// From one encoding of colour to another: curves, matrices, tables, and the space in which pictures are matched.

#include "cpu_kernels/formulas/Common.h"

/// Three parameters in a row are the matrix, with the offsets as their w.
GX_INLINE Pixel Affine(Site s, int rows, Pixel c) {
    // DphC adds the row's w to the dot product of the first three components, so each offset
    // travels with its row and the colour's alpha has no part in the sum.
    return MakePixel(DphC(c, Parameter(s, rows)), DphC(c, Parameter(s, rows + 1)), DphC(c, Parameter(s, rows + 2)),
                     c.w);
}
GX_INLINE Pixel ColorMatrix(Site s) { return Affine(s, 0, Input(s, 0, 0)); }

enum { kLumaToAlphaWeights };
GX_INLINE Pixel LumaToAlpha(Site s) {
    const Pixel c = Input(s, 0, 0);
    // All four components count, so the w of the weights decides how much of the old alpha enters
    // the new one.
    return WithAlpha(c, SatC(Dp4C(Parameter(s, kLumaToAlphaWeights), c)));
}

/// A cube with a shaper lies on the unit after the shaper's.
GX_INLINE Pixel ThroughTable(Site s, int unit, bool cube, bool shaper, Pixel c) {
    // Each component is an address of its own and is read from its own channel, so the three
    // curves stay independent. Before a cube this is the shaper.
    if (!cube || shaper) c = Rgb(Tex1D(s, unit, c.x).x, Tex1D(s, unit, c.y).y, Tex1D(s, unit, c.z).z);
    return cube ? Tex3D(s, shaper ? unit + 1 : unit, c) : c;
}

enum { kLUTScale, kLUTOffset };
GX_INLINE Pixel ThroughLUT(Site s, bool cube, bool shaper) {
    // The clamp follows the scaling, so a colour beyond the table's range takes the value at its
    // end. The table is on unit 1, which puts a cube behind a shaper on unit 2.
    const Pixel at = Sat(Mad(Input(s, 0, 0), Parameter(s, kLUTScale), Parameter(s, kLUTOffset)));
    return WithInputAlpha(s, ThroughTable(s, 1, cube, shaper, at));
}
GX_INLINE Pixel LUT1D(Site s) { return ThroughLUT(s, false, false); }
GX_INLINE Pixel LUT3D(Site s) { return ThroughLUT(s, true, false); }
GX_INLINE Pixel LUT1D3D(Site s) { return ThroughLUT(s, true, true); }

/// gain x 10^(slope x v + shift) + offset
GX_CALLED Pixel FromLog(Pixel v, float slope, float shift, float gain, float offset) {
    return WithAlpha(Mad(Pow(10.0f, Mad(v, slope, shift)), gain, offset), v.w);
}

/// In the order of the list of transfer curves.
enum {
    kCurveLinear,
    kCurveArriscan,
    kCurveLogCV2,
    kCurveLogCV3,
    kCurveSLog,
    kCurveCineon,
    kCurveRedLog,
    kCurvePanalog
};

// Some of these formulas change alpha as well, so a caller has to restore it, as ColorSpaceStep
// does. A number outside the list gets the plain power of 2.2.
GX_INLINE Pixel FromInputCurve(unsigned curve, Pixel v) {
    switch (curve) {
    case kCurveLinear:
        return v;
    case kCurveArriscan:
        return FromLog(v, 3.41f, -2.283333333333333f, 1.0f, 0.0f);
    case kCurveLogCV2:
        // A straight line below the cut and a power above it. At 0.131292 both give about 0.14066,
        // so there is no step, and the subtraction makes that point 0. Lower codes come out
        // negative.
        return Cmp(v - 0.131292f, Mad(0.20196704683223102f, v, 0.11414264595906015f),
                   FromLog(v, 4.0454776414541715f, -1.581809267056543f, 0.19758246872708593f, 0.12307694519940461f)) -
               0.140659344f;
    case kCurveLogCV3:
        // The pieces meet at 0.1496582, where both give about 0.1111. That leaves as 0.18 x 0.1111
        // - 0.0094, or about 0.0106.
        return Mad(Cmp(v - 0.1496582f, Mad(1.0350064004795805f, v, -0.04378604f),
                       FromLog(v, 4.0454776414541715f, -1.5596813134533167f, 1.0f, 0.0f)),
                   0.18f, -0.00937677f);
    case kCurveSLog:
        return FromLog(v, 2.69097816644789f, -1.6631777765388724f, 0.9f, -0.0338256f);
    case kCurveCineon:
        return FromLog(v, 3.41f, -2.283333333333333f, 1.0109156157307528f, -0.0109156157307529f);
    case kCurveRedLog:
        return FromLog(v, 2.0058823529411764f, -2.0058823529411764f, 2.2229302449168147f, -0.04874942991681485f);
    case kCurvePanalog:
        return FromLog(v, 3.41f, -2.2668866666666667f, 1.0089187265738195f, -0.008918726573819558f);
    default:
        return Pow(v, 2.2f);
    }
}

enum {
    kSpaceOutScale,
    kSpaceOutOffset,
    kSpaceExposure,
    kSpaceBlack,
    kSpaceMatrix,
    kSpaceInScale = kSpaceMatrix + 3,
    kSpaceInOffset
};
enum {
    kSpaceWithOutTable,
    kSpaceWithMatrix,
    kSpaceOutIsCube,
    kSpaceOutHasShaper,
    kSpaceWithInTable,
    kSpaceInIsCube,
    kSpaceInHasShaper,
    kSpaceWithExposure,
    kSpaceOptionCount
};
// A shaper moves its cube one unit up, so units 4 and 7 must stay free for the cubes.
enum { kSpaceOutUnit = 3, kSpaceInUnit = 6 };

GX_INLINE Pixel ColorSpaceStep(Site s) {
    Pixel c = Input(s, 0, 0);
    if (Option(s, kSpaceWithInTable))
        c = ThroughTable(s, kSpaceInUnit, Option(s, kSpaceInIsCube), Option(s, kSpaceInHasShaper),
                         Mad(c, Parameter(s, kSpaceInScale), Parameter(s, kSpaceInOffset)));
    c = FromInputCurve(KernelMode(s), c);
    if (Option(s, kSpaceWithExposure)) c = Mad(c, Parameter(s, kSpaceExposure), Parameter(s, kSpaceBlack));
    if (Option(s, kSpaceWithMatrix)) c = Affine(s, kSpaceMatrix, c);
    if (Option(s, kSpaceWithOutTable))
        c = ThroughTable(s, kSpaceOutUnit, Option(s, kSpaceOutIsCube), Option(s, kSpaceOutHasShaper),
                         Mad(c, Parameter(s, kSpaceOutScale), Parameter(s, kSpaceOutOffset)));
    return WithInputAlpha(s, c);
}

enum { kLinearizeGamma };
GX_INLINE Pixel Linearize(Site s) {
    return WithInputAlpha(s, SignedPow(Input(s, 0, 0), Parameter(s, kLinearizeGamma).x));
}
GX_INLINE Pixel LinearizeAware(Site s) { return DecodeColor(ColorMode(s), Input(s, 0, 0)); }
GX_INLINE Pixel DelinearizeAware(Site s) { return EncodeColor(ColorMode(s), Input(s, 0, 0)); }

/// To P3 primaries with white D65, at 100 cd/m².
GX_INLINE Pixel Rec709ToPQ(Site s) {
    // A PQ signal of 1 stands for 10000 cd/m², so the factor 0.01 places full white at 100.
    const Pixel p3 = Transform(SignedPow24(Input(s, 0, 0)) * 0.01f, Rgb(0.822457f, 0.177543f, 0.0f),
                               Rgb(0.0331932f, 0.966807f, -2e-07f), Rgb(0.017085f, 0.0724098f, 0.910505f));
    return WithInputAlpha(s, PQOfUnit(p3));
}

// The l, alpha, beta space of Reinhard and others, with log10(x + 1) as its logarithm.

GX_INLINE Pixel LAlphaBetaScales(void) { return Rgb(0.5773502691896f, 0.408248290463863f, 0.7071067811865475f); }

GX_INLINE Pixel ToLAlphaBeta(Pixel c) {
    // Adding 1 before the logarithm keeps black finite, at 0. For white each component of g is
    // near 0.301, so l ends near 0.903 x 0.577 = 0.52.
    const Pixel g = Log10(1.0f + Transform(Sat(c), Rgb(0.3811f, 0.5783f, 0.0402f), Rgb(0.1967f, 0.7244f, 0.0782f),
                                           Rgb(0.0241f, 0.1288f, 0.8444f)));
    return Rgb(g.x + g.y + g.z, g.x + g.y - 2.0f * g.z, g.x - g.y) * LAlphaBetaScales();
}
GX_INLINE Pixel FromLAlphaBeta(Pixel t) {
    // The scales are 1/√3, 1/√6 and 1/√2. They make the three axes perpendicular and of length 1,
    // so the way back needs the same scales, with rows and columns exchanged.
    const Pixel u = t * LAlphaBetaScales();
    const Pixel cones = Pow(10.0f, Rgb(u.x + u.y + u.z, u.x + u.y - u.z, u.x - 2.0f * u.y)) - 1.0f;
    return Sat(Transform(cones, Rgb(4.4679f, -3.5873f, 0.1193f), Rgb(-1.2186f, 2.3809f, -0.1624f),
                         Rgb(0.0497f, -0.2439f, 1.2045f)));
}

/// With the luma as alpha.
GX_INLINE Pixel RgbToLAlphaBeta(Site s) { return WithAlpha(ToLAlphaBeta(Input(s, 0, 0)), Luma601(Input(s, 0, 0))); }

enum { kTransferGains, kTransferOffsets = 3 };
enum { kTransferByRange, kTransferOptionCount };

GX_INLINE Pixel ColorTransfer(Site s, bool rangesByLuma) {
    const Pixel c = Input(s, 0, 0), t = ToLAlphaBeta(c);
    const Lanes level = rangesByLuma ? Luma601(c) : t.x;
    // The three shares add up to 1. A level of 0.25 is half low and half mid, 0.5 is all mid, and
    // 0.75 is half mid and half high.
    const Lanes low = SatC(MadC(level, -2.0f, 1.0f)), high = SatC(MadC(level, 2.0f, -1.0f));
    const Pixel moved =
        Option(s, kTransferByRange)
            ? GainAndOffsetByRange(s, t, kTransferGains, kTransferOffsets, 3, Rgb(low, SatC(1.0f - low - high), high))
            : Mad(t, Parameter(s, kTransferGains), Parameter(s, kTransferOffsets));
    return WithAlpha(FromLAlphaBeta(moved), c.w);
}
GX_INLINE Pixel AutoColorMatch(Site s) { return ColorTransfer(s, true); }
GX_INLINE Pixel StereoColorMatch(Site s) { return ColorTransfer(s, false); }

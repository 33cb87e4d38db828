/*
 * Edge, relief and smoothing effects that read up to three pixels to each side. SquaredGradient
 * feeds SobelOperator, CrayonDrawing and Outline, which take the root themselves after weighting
 * or summing the channels as they need. Emboss and Copperplate work from direct differences, and
 * the Kuwahara filters pick the least varied of four squares around the pixel.
 */
#pragma once

// Effects that look at a pixel's neighbours.

#include "cpu_kernels/formulas/Common.h"

/// Sobel's gradient, squared.
GX_INLINE Pixel SquaredGradient(Site s) {
    // Both diagonal differences serve both axes: their sum gives the corners' share of x, their
    // difference that of y.
    const Pixel falling = Input(s, 1, 1) - Input(s, -1, -1), rising = Input(s, 1, -1) - Input(s, -1, 1);
    const Pixel x = Mad(2.0f, Input(s, 1, 0) - Input(s, -1, 0), falling + rising);
    const Pixel y = Mad(2.0f, Input(s, 0, 1) - Input(s, 0, -1), falling - rising);
    return Mad(x, x, y * y);
}

GX_INLINE Pixel SobelOperator(Site s) {
    const Pixel g = SquaredGradient(s);
    // Nothing limits the result: an upright edge from 0 to 1 gives 4.
    return WithInputAlpha(s, Rgb(SqrtC(g.x), SqrtC(g.y), SqrtC(g.z)));
}

enum { kCrayonWeights };
GX_INLINE Pixel CrayonDrawing(Site s) {
    // The floor also replaces negative sums and not-a-number. Flat areas come out at 1 - 0.0001,
    // all but white.
    return WithInputAlpha(s, 1.0f - SatC(SqrtC(MaxC(Dp3C(SquaredGradient(s), Parameter(s, kCrayonWeights)), 1e-08f))));
}

enum { kOutlineWidth };
GX_INLINE Pixel Outline(Site s) {
    const Lanes edge = SqrtC(ClampC(SumOfThree(SquaredGradient(s)), 1e-08f, 1.0f));
    // A threshold, not a blend: at width 1.5 an edge of 0.5 floors to 0 and keeps the colour, one
    // of 0.8 floors to 1 and turns it black.
    return WithInputAlpha(s, (1.0f - FlrC(edge * Parameter(s, kOutlineWidth).x)) * Input(s, 0, 0));
}

enum { kEmbossLevel };
GX_INLINE Pixel Emboss(Site s) {
    // The weights 1.5, 1.5 and -3 cancel, so a flat area gives 0 and ends as the grey 1/3.
    const Pixel relief = Mad(1.5f, Input(s, 0, 1) + Input(s, -1, 0), -3.0f * Input(s, 0, 0));
    return WithInputAlpha(s, Dp3C(relief, Parameter(s, kEmbossLevel)) + 1.0f / 3.0f);
}

enum { kCopperExponent, kCopperAmbient, kCopperDiffuse, kCopperSpecular, kCopperLevel };
/// The picture as a relief, seen from straight above and lit from the side.
GX_INLINE Pixel Copperplate(Site s) {
    const Pixel level = Parameter(s, kCopperLevel);
    const Pixel across = Rgb(1.0f, 0.0f, Dp3C(Input(s, 1, 0) - Input(s, -1, 0), level));
    const Pixel upright = Xpd(across, Rgb(0.0f, 1.0f, Dp3C(Input(s, 0, -1) - Input(s, 0, 1), level)));
    // The cross product's z is 1 before scaling, so the length is never 0.
    const Pixel normal = upright * Rsq(Dp3C(upright, upright));
    const Pixel reflected = Mad(2.0f * normal.z, normal, Rgb(0.0f, 0.0f, -1.0f));
    const Lanes gleam = PowC(SatC(Dp3C(reflected, Rgb(0.35777f, 0.2683f, 0.8944f))), Parameter(s, kCopperExponent).x);
    // Depends on the pixel's own level, not on the slope; only the gleam sees the normal.
    const Pixel diffuse = Parameter(s, kCopperDiffuse) * Dp3(Input(s, 0, 0), level);
    return WithInputAlpha(
        s, Mad(gleam, Parameter(s, kCopperSpecular), Mad(diffuse, Parameter(s, kCopperAmbient), diffuse)));
}

/// The mean colour of a square, with its variance as w.
GX_CALLED Pixel QuadrantAt(Site s, int left, int top, int reach) {
    // A reach of 2 means 3 x 3 pixels, hence 1/9.
    const float share = 1.0f / ((reach + 1) * (reach + 1));
    Pixel mean = 0.0f;
    for (int dy = top; dy <= top + reach; ++dy)
        for (int dx = left; dx <= left + reach; ++dx) mean += Input(s, dx, dy);
    mean *= share;
    Pixel squares = 0.0f;
    // A second pass, as deviations need the finished mean.
    for (int dy = top; dy <= top + reach; ++dy)
        for (int dx = left; dx <= left + reach; ++dx) {
            const Pixel deviation = mean - Input(s, dx, dy);
            squares = Mad(deviation, deviation, squares);
        }
    return WithAlpha(mean, SumOfThree(squares) * share);
}
/// Of two that are equally calm, the second.
GX_INLINE Pixel Calmer(Pixel a, Pixel b) { return Cmp(a.w - b.w, a, b); }

GX_INLINE Pixel Kuwahara(Site s, int reach) {
    // All four squares include the pixel itself. When all tie, the one towards +x and -y wins,
    // because Calmer prefers its second argument.
    const Pixel upper = Calmer(QuadrantAt(s, -reach, -reach, reach), QuadrantAt(s, 0, -reach, reach));
    return WithInputAlpha(s, Calmer(Calmer(QuadrantAt(s, -reach, 0, reach), QuadrantAt(s, 0, 0, reach)), upper));
}
GX_INLINE Pixel Kuwahara5x5(Site s) { return Kuwahara(s, 2); }
GX_INLINE Pixel Kuwahara7x7(Site s) { return Kuwahara(s, 3); }

#pragma once

// Weighted sums over a pixel's neighbours.

#include "cpu_kernels/formulas/Transfer.h"

enum { kConvolveCenter, kConvolveSide, kConvolveCorner, kConvolveInvSum };

GX_INLINE Pixel ConvolveTap(Site s, int dx, int dy, bool aware) {
    return aware ? ToDisplayLike(ColorMode(s), Input(s, dx, dy)) : Input(s, dx, dy);
}

GX_INLINE Pixel Convolve3x3(Site s, bool aware) {
    const Pixel corner = Parameter(s, kConvolveCorner), side = Parameter(s, kConvolveSide);
    Pixel sum = ConvolveTap(s, 0, 0, aware) * Parameter(s, kConvolveCenter);
    sum = Mad(ConvolveTap(s, -1, -1, aware), corner, sum);
    sum = Mad(ConvolveTap(s, 1, -1, aware), corner, sum);
    sum = Mad(ConvolveTap(s, -1, 1, aware), corner, sum);
    sum = Mad(ConvolveTap(s, 1, 1, aware), corner, sum);
    sum = Mad(ConvolveTap(s, -1, 0, aware), side, sum);
    sum = Mad(ConvolveTap(s, 1, 0, aware), side, sum);
    sum = Mad(ConvolveTap(s, 0, -1, aware), side, sum);
    sum = Mad(ConvolveTap(s, 0, 1, aware), side, sum);
    return sum * Parameter(s, kConvolveInvSum);
}

GX_INLINE Pixel Convolve(Site s) { return Convolve3x3(s, false); }
GX_INLINE Pixel ConvolveAware(Site s) {
    return WithAlpha(FromDisplayLike(ColorMode(s), Convolve3x3(s, true)), Input(s, 0, 0).w);
}

#pragma once

// Between a sensor's mosaic, which has one sample for each pixel, and colour. Cells of 2 x 2 start at the top left.

enum { kRAWGainGains };

/// Negative for an even column or row.
GX_INLINE Lanes ParitySign(Lanes index) { return FrcC(index * 0.5f) - 0.25f; }

/// The first of each pair where `x` is negative, the first pair where `y` is.
GX_INLINE Pixel OneOfFour(Lanes x, Lanes y, Pixel a, Pixel b, Pixel c, Pixel d) {
    return Cmp(Splat(y), Cmp(Splat(x), a, b), Cmp(Splat(x), c, d));
}

/// The component of `values` that belongs to the pixel's place in its cell, in reading order.
GX_INLINE Lanes OfSiteInCell(Site s, Pixel values) {
    const Lanes x = ParitySign(Column(s));
    return CmpC(ParitySign(Row(s)), CmpC(x, values.x, values.y), CmpC(x, values.z, values.w));
}

GX_INLINE Pixel RAWGain(Site s) {
    return WithAlpha(Splat(InputC(s, 0, 0) * OfSiteInCell(s, Parameter(s, kRAWGainGains))), 1.0f);
}

GX_INLINE Pixel BayerMosaicGRBG(Site s) {
    const Pixel c = Input(s, 0, 0);
    return WithAlpha(Splat(OfSiteInCell(s, MakePixel(c.y, c.x, c.z, c.y))), c.w);
}

GX_INLINE Pixel DeBayerNONE(Site s) { return Splat(InputC(s, 0, 0)); }

GX_INLINE Lanes SamplesBeside(Site s, int distance) { return InputC(s, -distance, 0) + InputC(s, distance, 0); }
GX_INLINE Lanes SamplesAboveAndBelow(Site s, int distance) { return InputC(s, 0, -distance) + InputC(s, 0, distance); }
GX_INLINE Lanes SamplesAtCorners(Site s) {
    return InputC(s, -1, 1) + InputC(s, -1, -1) + InputC(s, 1, -1) + InputC(s, 1, 1);
}

/// Puts the sample together with estimates of what it lacks: green, and the colours that lie at its corners, beside it
/// and above it. The pattern is given by the place of red in the cell.
GX_INLINE Pixel ColorOfSite(Site s, int redColumn, int redRow, Lanes green, Lanes corner, Lanes beside, Lanes above) {
    const Lanes c = InputC(s, 0, 0), x = ParitySign(Column(s)), y = ParitySign(Row(s));
    return OneOfFour(redColumn ? -x : x, redRow ? -y : y, MakePixel(c, green, corner, 1.0f),
                     MakePixel(beside, c, above, 1.0f), MakePixel(above, c, beside, 1.0f),
                     MakePixel(corner, green, c, 1.0f));
}

GX_INLINE Pixel DeBayerBilinear(Site s, int redColumn, int redRow) {
    const Lanes beside = SamplesBeside(s, 1), above = SamplesAboveAndBelow(s, 1);
    return ColorOfSite(s, redColumn, redRow, beside * 0.25f + above * 0.25f, SamplesAtCorners(s) * 0.25f, beside * 0.5f,
                       above * 0.5f);
}

/// The gradient-corrected interpolation of Malvar, He and Cutler.
GX_INLINE Pixel DeBayerCorrected(Site s, int redColumn, int redRow) {
    const Lanes c = InputC(s, 0, 0), corners = SamplesAtCorners(s);
    const Lanes beside = SamplesBeside(s, 1), above = SamplesAboveAndBelow(s, 1);
    const Lanes farBeside = SamplesBeside(s, 2), farAbove = SamplesAboveAndBelow(s, 2);
    const Lanes atGreen = c * 0.625f - corners * 0.125f;
    return ColorOfSite(s, redColumn, redRow, c * 0.5f + (beside + above) * 0.25f - (farBeside + farAbove) * 0.125f,
                       c * 0.75f + corners * 0.25f - (farBeside + farAbove) * 0.1875f,
                       atGreen + beside * 0.5f - farBeside * 0.125f + farAbove * 0.0625f,
                       atGreen + above * 0.5f - farAbove * 0.125f + farBeside * 0.0625f);
}

GX_INLINE Pixel LQDeBayerRGGB(Site s) { return DeBayerBilinear(s, 0, 0); }
GX_INLINE Pixel LQDeBayerGRBG(Site s) { return DeBayerBilinear(s, 1, 0); }
GX_INLINE Pixel LQDeBayerGBRG(Site s) { return DeBayerBilinear(s, 0, 1); }
GX_INLINE Pixel LQDeBayerBGGR(Site s) { return DeBayerBilinear(s, 1, 1); }
GX_INLINE Pixel SQDeBayerRGGB(Site s) { return DeBayerCorrected(s, 0, 0); }
GX_INLINE Pixel SQDeBayerGRBG(Site s) { return DeBayerCorrected(s, 1, 0); }
GX_INLINE Pixel SQDeBayerGBRG(Site s) { return DeBayerCorrected(s, 0, 1); }
GX_INLINE Pixel SQDeBayerBGGR(Site s) { return DeBayerCorrected(s, 1, 1); }

/// Green at a red or blue site, along the direction in which the picture changes less; along both when that is close.
GX_INLINE Lanes GreenAlongEdges(Site s) {
    const float closeness = 0.0125f;
    const Lanes beside = SamplesBeside(s, 1), above = SamplesAboveAndBelow(s, 1);
    const Lanes farBeside = SamplesBeside(s, 2), farAbove = SamplesAboveAndBelow(s, 2);
    const Lanes bendAcross = InputC(s, 0, 0) * 2.0f - farBeside, bendDown = InputC(s, 0, 0) * 2.0f - farAbove;
    const Lanes across = beside * 0.5f + bendAcross * 0.25f, down = above * 0.5f + bendDown * 0.25f;
    const Lanes changeAcross = AbsC(InputC(s, -1, 0) - InputC(s, 1, 0)) + AbsC(bendAcross);
    const Lanes changeDown = AbsC(InputC(s, 0, 1) - InputC(s, 0, -1)) + AbsC(bendDown);
    const Lanes threshold = (beside + above + farBeside + farAbove) * closeness;
    return CmpC(AbsC(changeDown - changeAcross) - threshold, down * 0.5f + across * 0.5f,
                CmpC(changeDown - changeAcross, down, across));
}

/// The sample, green, and two signs for the second pass: of the columns that are green in even rows, and of those rows.
GX_INLINE Pixel DeBayerGreenPass(Site s, bool startsWithGreen) {
    const Lanes c = InputC(s, 0, 0), y = ParitySign(Row(s));
    const Lanes x = startsWithGreen ? ParitySign(Column(s)) : -ParitySign(Column(s));
    return MakePixel(c, CmpC(x * y, GreenAlongEdges(s), c), x, y);
}

GX_INLINE Pixel HQDeBayerCG(Site s) { return DeBayerGreenPass(s, false); }
GX_INLINE Pixel HQDeBayerGC(Site s) { return DeBayerGreenPass(s, true); }

GX_INLINE Lanes SampleOverGreen(Site s, int dx, int dy) {
    const Pixel neighbour = Input(s, dx, dy);
    return neighbour.x - neighbour.y;
}

/// Red and blue from the neighbours' differences to green, when red lies in the even rows.
GX_INLINE Pixel HQDeBayerRB(Site s) {
    const Pixel own = Input(s, 0, 0);
    const Lanes green = own.y;
    const Lanes beside = SatC(green + (SampleOverGreen(s, -1, 0) + SampleOverGreen(s, 1, 0)) * 0.5f);
    const Lanes above = SatC(green + (SampleOverGreen(s, 0, -1) + SampleOverGreen(s, 0, 1)) * 0.5f);
    const Lanes corners =
        SampleOverGreen(s, -1, -1) + SampleOverGreen(s, 1, -1) + SampleOverGreen(s, -1, 1) + SampleOverGreen(s, 1, 1);
    const Lanes corner = SatC(green + corners * 0.25f);
    return OneOfFour(own.z, own.w, MakePixel(beside, green, above, 1.0f), MakePixel(own.x, green, corner, 1.0f),
                     MakePixel(corner, green, own.x, 1.0f), MakePixel(above, green, beside, 1.0f));
}

GX_INLINE Pixel HQDeBayerBR(Site s) {
    const Pixel c = HQDeBayerRB(s);
    return MakePixel(c.z, c.y, c.x, c.w);
}

// Modules: VmColorToneCurves, PrimaryRGBCurves, ColorCurves

#include "Layouts.h"

#include "cpu_kernels/formulas/Curves.h"

constant int kAwareToneBlock[] = {kToneZero, kToneOne};

GX_INLINE Pixel ArrangedToneCurvesAware(Site s) {
    GX_ARRANGE(kAwareToneBlock);
    return ToneCurvesAware(s);
}

/// To and from luma and two colour differences of -0.5 to 0.5, with the luma of the working colour space.
GX_INLINE void ArrangeMatrices(Site s) {
    const Lanes r = site->color->luma[0], g = site->color->luma[1], b = site->color->luma[2];
    const Lanes blue = 2.0f * (1.0f - b), red = 2.0f * (1.0f - r);
    site->arranged[kColorCurvesToYUV] = Rgb(r, g, b);
    site->arranged[kColorCurvesToYUV + 1] = Rgb(-r, -g, 1.0f - b) / blue;
    site->arranged[kColorCurvesToYUV + 2] = Rgb(1.0f - r, -g, -b) / red;
    site->arranged[kColorCurvesToRGB] = Rgb(1.0f, 0.0f, red);
    site->arranged[kColorCurvesToRGB + 1] = Rgb(g, -b * blue, -r * red) / g;
    site->arranged[kColorCurvesToRGB + 2] = Rgb(1.0f, blue, 0.0f);
}

// The flags are `GxHSLCurves::EActive`, where the bits of the folded steps come before that of the isolation.
enum { kIsolationFlag = 7, kCurvesStepFlags = kHueIsolation, kCurvesStepBits = kColorCurvesOptionCount };
enum { kCurvesGammas = 2, kPlainIsolation = 4, kAwareIsolation = 2 };
constant int kColorCurvesBlock[] = {kColorCurvesLuma, kColorCurvesRange};

GX_INLINE Pixel ColorCurvesWithSteps(Site s) {
    const uint flags = site->options, curves = flags & ((1 << kHueIsolation) - 1);
    site->options =
        curves | (flags >> kIsolationFlag & 1) << kHueIsolation | (flags >> kCurvesStepFlags & 3) << kCurvesStepBits;
    GX_ARRANGE(kColorCurvesBlock);
    site->arranged[kColorCurvesIsolation] = site->block[site->isAware ? kAwareIsolation : kPlainIsolation];
    if (site->isAware) ArrangeMatrices(s);
    return GX_BETWEEN_STEPS(kCurvesStepBits, kCurvesGammas, site->isAware ? ColorCurvesAware(s) : ColorCurves(s));
}

GX_PROGRAM(VmColorToneCurves, ToneCurves, ToneCurves)
GX_PROGRAM(VmColorToneCurves_CSAware, VmColorCS, ArrangedToneCurvesAware)
GX_PROGRAM(PrimaryRGBCurves, TwoImages, PrimaryRGBCurves)
GX_PROGRAM(ColorCurves, ColorCurves, ColorCurvesWithSteps)
GX_PROGRAM(ColorCurves_CSAware, ColorCurvesCS, ColorCurvesWithSteps)

// Modules: Convolve, ConvolveH, ConvolveV, GaussianBlurRange, fxBloomH, fxBloomV, fxDay2NiteH, fxDay2NiteV

#include "Layouts.h"

#include "cpu_kernels/formulas/Convolutions.h"
#include "cpu_kernels/formulas/Ranges.h"

// The bits of the folded steps are the first, and their exponents follow the weights.
enum { kStepBits, k3x3Gammas = k3x3Count, kLineGammas = kShortReach + 1 };

GX_INLINE Pixel ConvolveWithSteps(Site s) {
    return GX_BETWEEN_STEPS(kStepBits, k3x3Gammas, site->isAware ? ConvolveAware(s) : Convolve(s));
}
GX_INLINE Pixel ConvolveHWithStep(Site s) {
    ObeyStepBefore(s, kStepBits, kLineGammas);
    return ConvolveH(s);
}
GX_INLINE Pixel ConvolveVWithStep(Site s) { return WithStepAfter(s, kStepBits, kLineGammas, ConvolveV(s)); }

GX_PROGRAM(Convolve, Convolve, ConvolveWithSteps)
GX_PROGRAM(Convolve_CSAware, ConvolveCS, ConvolveWithSteps)
GX_PROGRAM(ConvolveH, Convolve, ConvolveHWithStep)
GX_PROGRAM(ConvolveH_CSAware, ConvolveCS, ConvolveHWithStep)
GX_PROGRAM(ConvolveV, Convolve, ConvolveVWithStep)
GX_PROGRAM(ConvolveV_CSAware, ConvolveCS, ConvolveVWithStep)
GX_PROGRAM(GaussianBlurRange, TwoImages, BlurInRange)
GX_PROGRAM(fxBloomH, Image, BloomH)
GX_PROGRAM(fxBloomV, TwoImages, BloomV)
GX_PROGRAM(fxDay2NiteH, Image, Day2NiteH)
GX_PROGRAM(fxDay2NiteV, TwoImages, Day2NiteV)

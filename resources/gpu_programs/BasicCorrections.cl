// Modules: VmColorBasicCorrection, VmColorBasicCorrection2, VmColorBasicCorrection3

#include "Layouts.h"

#include "cpu_kernels/formulas/BasicCorrections.h"

constant int kFirstBlock[] = {kBasicTempTint, kBasicSaturation, kBasicLuma,        kBasicMin,
                              kBasicMax,      kBasicScale,      kBasicHDRExposure, kBasicSpecular};
enum { kFirstStepBits = kBasicWithSpecular + 1, kFirstGammas = 8 };

GX_INLINE Pixel FirstGeneration(Site s) {
    GX_ARRANGE(kFirstBlock);
    return GX_BETWEEN_STEPS(kFirstStepBits, kFirstGammas, BasicCorrectionOf(s, 1, site->isAware));
}

// Its block is in the formula's order; the slope, which stands for the lower limits, is not read. The last two are the
// exponents, unless the program is aware.
enum { kThirdStepBits = kBasicOptionCount, kThirdGammas = kBasicOne };

GX_INLINE Pixel ThirdGeneration(Site s) {
    return GX_BETWEEN_STEPS(kThirdStepBits, kThirdGammas, BasicCorrectionOf(s, 3, site->isAware));
}

GX_PROGRAM(VmColorBasicCorrection, VmColor, FirstGeneration)
GX_PROGRAM(VmColorBasicCorrection_CSAware, VmColorCS, FirstGeneration)
// Its block has no exponents, so no step is folded into it.
GX_PROGRAM(VmColorBasicCorrection2, Primary, BasicCorrection2)
GX_PROGRAM(VmColorBasicCorrection3, VmColor, ThirdGeneration)
GX_PROGRAM(VmColorBasicCorrection3_CSAware, VmColorCS, ThirdGeneration)

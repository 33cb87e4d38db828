// Modules: fxDithering, fxPaletteCut, fxInversion, fxTinting, fxNight, fxSepiaTone, fxLegalizeNTSC, fxLegalizePAL
// Modules: fxTechnicolor2strip, GANTRIXBadTexture

#include "Layouts.h"

#include "cpu_kernels/formulas/Effects.h"

GX_PROGRAM(fxDithering, Image, Dithering)
GX_PROGRAM(fxPaletteCut, Image, PaletteCut)
GX_PROGRAM(fxInversion, Image, Inversion)
GX_PROGRAM(fxTinting, Image, Tinting)
GX_PROGRAM(fxNight, Image, Night)
GX_PROGRAM(fxSepiaTone, Image, SepiaTone)
GX_PROGRAM(fxLegalizeNTSC, Image, LegalizeNTSC)
GX_PROGRAM(fxLegalizePAL, Image, LegalizePAL)
GX_PROGRAM(fxTechnicolor2strip, Image, TwoStrip)
GX_PROGRAM(GANTRIXBadTexture, Image, BadTexture)

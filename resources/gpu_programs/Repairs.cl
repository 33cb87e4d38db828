// Modules: fxMedianFilter3x3H, fxMedianFilter3x3V, fxMedianFilter5x5H, fxMedianFilter5x5V, fxMedianFilter7x7H
// Modules: fxMedianFilter7x7V, fxAntiAliasH, fxAntiAliasV, fxAntiAliasComposerH, fxAntiAliasComposerV, fxDegrainPass1
// Modules: fxDegrainPass2

#include "Layouts.h"

#include "cpu_kernels/formulas/Repairs.h"

GX_PROGRAM(fxMedianFilter3x3H, Image, Median3H)
GX_PROGRAM(fxMedianFilter3x3V, Image, Median3V)
GX_PROGRAM(fxMedianFilter5x5H, Image, Median5H)
GX_PROGRAM(fxMedianFilter5x5V, Image, Median5V)
GX_PROGRAM(fxMedianFilter7x7H, Image, Median7H)
GX_PROGRAM(fxMedianFilter7x7V, Image, Median7V)
GX_PROGRAM(fxAntiAliasH, Image, AntiAliasH)
GX_PROGRAM(fxAntiAliasV, Image, AntiAliasV)
GX_PROGRAM(fxAntiAliasComposerH, TwoImages, AntiAliasComposerH)
GX_PROGRAM(fxAntiAliasComposerV, TwoImages, AntiAliasComposerV)
GX_PROGRAM(fxDegrainPass1, Image, DegrainPass1)
GX_PROGRAM(fxDegrainPass2, TwoImages, DegrainPass2)

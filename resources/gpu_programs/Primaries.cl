// Modules: GANTRIXPrimary, GANTRIXSimplePrimary, ASCCombined

#include "Layouts.h"

#include "cpu_kernels/formulas/Primaries.h"

GX_PROGRAM(GANTRIXPrimary, Primary, Primary)
GX_PROGRAM(GANTRIXSimplePrimary, Convolve, SimplePrimary)
GX_PROGRAM(ASCCombined, Image, ASCCombined)

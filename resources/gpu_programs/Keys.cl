// Modules: SecondaryPass1, SecondaryPass2, SecondaryPass3, SecondaryPass4, fxKeyer

#include "Layouts.h"

#include "cpu_kernels/formulas/Keys.h"

GX_PROGRAM(SecondaryPass1, Image, DegrainPass1)
GX_PROGRAM(SecondaryPass2, OriginalAndTable, SecondaryPass2)
GX_PROGRAM(SecondaryPass3, Image, SecondaryPass3)
GX_PROGRAM(SecondaryPass4, TwoImages, SecondaryPass4)
GX_PROGRAM(fxKeyer, Image, Keyer)

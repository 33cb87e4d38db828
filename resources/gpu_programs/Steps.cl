// Modules: SolidFill, Gain, GANTRIXGainOffset, HDRLayer, BleachBypass, ColorMatch, ColorMatch2, Wheels

#include "Layouts.h"

#include "cpu_kernels/formulas/Fills.h"
#include "cpu_kernels/formulas/Steps.h"

GX_PROGRAM(SolidFill, Image, SolidFill)
GX_PROGRAM(Gain, Image, Gain)
GX_PROGRAM(GANTRIXGainOffset, Image, GainOffset)
GX_PROGRAM(HDRLayer, Image, HDRLayer)
GX_PROGRAM(BleachBypass, Image, BleachBypass)
GX_PROGRAM(ColorMatch, Image, ColorMatch)
GX_PROGRAM(ColorMatch2, Image, ColorMatch2)
GX_PROGRAM(Wheels, TwoImages, SimpleWheels)

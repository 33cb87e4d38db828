// Modules: ColorSpace, Rec709toPQ, COMPOP_LUT1D, GANTRIXAutoColorMatch, GANTRIXStereoColorMatch, Linearize, Delinearize

#include "Layouts.h"

#include "cpu_kernels/formulas/ColorSpaces.h"

GX_PROGRAM(ColorSpace, Image, ColorMatrix)
GX_PROGRAM(Rec709toPQ, Image, Rec709ToPQ)
GX_PROGRAM(COMPOP_LUT1D, TwoImages, LUT1D)
GX_PROGRAM(GANTRIXAutoColorMatch, Convolve, AutoColorMatch)
GX_PROGRAM(GANTRIXStereoColorMatch, Convolve, StereoColorMatch)

kernel void ShaderKernel_Linearize(GX_FRAME(source), GX_FRAME(target), Block none, GX_SIZE, float gamma) {
    if (!IsOutside(width, height)) GX_STORE(target, WithGamma(GX_LOAD(source), gamma));
}

kernel void ShaderKernel_Linearize_CSAware(GX_FROM_FRAME, GX_COLOR, GX_SIZE) {
    if (!IsOutside(width, height)) GX_STORE(target, DecodeColor(ColorModeOf(color), GX_LOAD(source)));
}

kernel void ShaderKernel_Delinearize_CSAware(GX_FROM_FRAME, GX_COLOR, GX_SIZE) {
    if (!IsOutside(width, height)) GX_STORE(target, EncodeColor(ColorModeOf(color), GX_LOAD(source)));
}

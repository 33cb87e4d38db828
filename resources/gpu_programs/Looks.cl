// Modules: VmColorLookAdjustments, VmColorWheels, VmColorSecondaryLayer, VmColorSecondaryKey

#include "Layouts.h"

#include "cpu_kernels/formulas/Looks.h"

constant int kLookBlock[] = {kLookVibrance, kLookSaturation, kLookLuma};
enum { kLookStepBits = kLookOptionCount, kLookGammas = 3 };

GX_INLINE Pixel LookWithSteps(Site s) {
    GX_ARRANGE(kLookBlock);
    return GX_BETWEEN_STEPS(kLookStepBits, kLookGammas, LookAdjustmentsOf(s, site->isAware));
}

/// Only the aware program has the last two.
constant int kLayerBlock[] = {kWheelsMinGain,       kWheelsMinOffset, kWheelsMaxGain, kWheelsMaxOffset,
                              kWheelsScale,         kWheelsSpecular,  kWheelsKnee,    kLayerTempTint,
                              kLayerContrastLimits, kLayerSaturation, kLayerLuma,     kWheelsOne,
                              kWheelsZero};

GX_INLINE Pixel ArrangedLayer(Site s) {
    ArrangeParameters(s, kLayerBlock, sizeof(kLayerBlock) / sizeof(int) - (site->isAware ? 0 : 2));
    return site->isAware ? SecondaryLayerAware(s) : SecondaryLayer(s);
}

GX_PROGRAM(VmColorLookAdjustments, VmColor, LookWithSteps)
GX_PROGRAM(VmColorLookAdjustments_CSAware, VmColorCS, LookWithSteps)
GX_PROGRAM(VmColorWheels, VmColor, Wheels)
GX_PROGRAM(VmColorWheels_CSAware, VmColorCS, WheelsAware)
GX_PROGRAM(VmColorSecondaryLayer, VmColor, ArrangedLayer)
GX_PROGRAM(VmColorSecondaryLayer_CSAware, VmColorCS, ArrangedLayer)

// A key has one float for each pixel, and no gap between its rows.
#define GX_KEY_FROM_IMAGE GX_IMAGE(input), uint isFloat, uint width, uint height, uint flags

kernel void ShaderKernel_VmColorSecondaryKey(GX_IMAGE(table), global float* key, Block block, GX_KEY_FROM_IMAGE) {
    if (IsOutside(width, height)) return;
    SiteOfProgram site;
    GX_OPEN_IMAGE(flags);
    key[IndexIn(width)] = SecondaryKey(&site, input, input, table, table).x;
}

kernel void ShaderKernel_VmColorSecondaryKey_CSAware(GX_IMAGE(table), global float* key, Block block, GX_COLOR,
                                                     GX_KEY_FROM_IMAGE) {
    if (IsOutside(width, height)) return;
    SiteOfProgram site;
    GX_OPEN_IMAGE(flags), GX_AWARE;
    // The block does not say what black is.
    const Lanes zero = flags >> kKeyDenoise & 1 ? DecodeColor(ColorModeOf(color), 0.0f).x : 0.0f;
    key[IndexIn(width)] = SecondaryKeyOf(&site, input, input, table, table, true, zero, block[kKeyOne]).x;
}

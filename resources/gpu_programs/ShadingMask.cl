// Modules: COMPOP_FADE, ShadingMask

#include "MaskRaster.h"

#include "Layouts.h"

GX_INLINE Pixel Fade(Site s) { return Mad(Original(s, 0, 0) - Input(s, 0, 0), Parameter(s, 0), Input(s, 0, 0)); }

GX_PROGRAM(COMPOP_FADE, TwoImages, Fade)

// How a mask, or the input's alpha, weighs.
enum { kIgnored, kNormal, kInverted };

GX_INLINE Lanes WeightOf(int mode, Lanes value) {
    return mode == kIgnored ? 1.0f : mode == kNormal ? value : 1.0f - value;
}

/// The processed alpha stays.
GX_INLINE Pixel Blended(Pixel input, Pixel processed, Lanes weight, int alphaMode) {
    return WithAlpha(Mad(processed - input, weight * WeightOf(alphaMode, input.w), input), processed.w);
}

// `pitch` and `isFloat` are those of the input, which has no descriptor.
#define GX_BLEND_FRAMES GX_FRAME(target), GX_FRAME(processed), global const void* input

#define GX_BLEND(Name, alphaMode)                                                                                      \
    kernel void Name(GX_BLEND_FRAMES, GX_SIZE, float opacity) {                                                        \
        if (IsOutside(width, height)) return;                                                                          \
        GX_STORE(target, Blended(Load(input, pitch, isFloat), GX_LOAD(processed), opacity, alphaMode));                \
    }

#define GX_MASK_BLEND(Name, maskMode, alphaMode)                                                                       \
    kernel void Name(GX_BLEND_FRAMES, global const float* mask, GX_SIZE, float opacity) {                              \
        if (IsOutside(width, height)) return;                                                                          \
        const Lanes weight = opacity * WeightOf(maskMode, mask[IndexIn(width)]);                                       \
        GX_STORE(target, Blended(Load(input, pitch, isFloat), GX_LOAD(processed), weight, alphaMode));                 \
    }

GX_BLEND(Blend_Normal, kNormal)
GX_BLEND(Blend_Inverted, kInverted)
GX_MASK_BLEND(Mask_Blend_Normal, kNormal, kIgnored)
GX_MASK_BLEND(Mask_Blend_Normal_ANormal, kNormal, kNormal)
GX_MASK_BLEND(Mask_Blend_Normal_AInverted, kNormal, kInverted)
GX_MASK_BLEND(Mask_Blend_Inverted, kInverted, kIgnored)
GX_MASK_BLEND(Mask_Blend_Inverted_ANormal, kInverted, kNormal)
GX_MASK_BLEND(Mask_Blend_Inverted_AInverted, kInverted, kInverted)

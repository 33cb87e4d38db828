/*
 * Turns a formula into an OpenCL kernel. From a layout's name `GX_PROGRAM` pastes together the
 * argument list, the expression that fills the site, and the images handed to the formula. Each
 * work item inside the frame opens its site with the center pixel, calls the formula once and
 * stores the result at its own place. The pieces meet only through plain argument names such as
 * `input`, `source`, `block` and `flags`, so the three macros of a layout must change together.
 */
#pragma once

// The argument lists of `gpu_compositing/GxKernelLaunch.h`, and the macro that makes a program of a formula.

#include "Site.h"

GX_INLINE int2 Place(void) { return (int2)(get_global_id(0), get_global_id(1)); }
// A global range may be larger than the frame, for instance when rounded up to whole work groups.
// The items beyond it must not touch the buffers.
GX_INLINE bool IsOutside(uint width, uint height) { return get_global_id(0) >= width || get_global_id(1) >= height; }
// The pitch counts pixels, not bytes: with a pitch of 1024, place (3, 2) has the index 2 * 1024 +
// 3 = 2051.
GX_INLINE size_t IndexIn(uint pitch) { return get_global_id(1) * pitch + get_global_id(0); }

GX_INLINE Pixel Load(global const void* frame, uint pitch, uint isFloat) {
    // vload_half4 counts its offset in groups of four halves, so the same pixel index serves both
    // formats.
    return isFloat ? ((global const Pixel*)frame)[IndexIn(pitch)]
                   : vload_half4(IndexIn(pitch), (global const half*)frame);
}

GX_INLINE void Store(global void* frame, uint pitch, uint isFloat, Pixel c) {
    if (isFloat)
        ((global Pixel*)frame)[IndexIn(pitch)] = c;
    else
        vstore_half4_rte(c, IndexIn(pitch), (global half*)frame);
}

/// An image descriptor.
#define GX_FRAME(name) global void *name, uint name##Width, uint name##Height, uint name##Pitch, uint name##IsFloat
#define GX_LOAD(name) Load(name, name##Pitch, name##IsFloat)
#define GX_STORE(name, c) Store(name, name##Pitch, name##IsFloat, c)

#define GX_COLOR global const ColorParams* color
#define GX_SIZE uint pitch, uint isFloat, uint width, uint height
#define GX_FROM_IMAGE global void *target, Block block, GX_IMAGE(input), GX_SIZE
// The source is read with its own pitch and format, but `GX_PROGRAM` stores with the plain `pitch`
// and `isFloat` of `GX_SIZE`, so those two must describe the target.
#define GX_FROM_FRAME GX_FRAME(target), GX_FRAME(source)

// Leaves `arranged`, `color` and `gamma` unset, so the flags that guard them start as false.
// Whatever sets one of them must run after this call, or its flag is cleared again.
GX_INLINE void OpenSite(SiteOfProgram* site, Pixel center, Block block, uint options) {
    site->place = Place();
    site->center = center;
    site->options = options;
    site->block = block;
    site->isArranged = site->isAware = site->linearizes = site->isTetrahedral = false;
}
#define GX_OPEN_IMAGE(flags) OpenSite(&site, read_imagef(input, kNearest, Place()), block, flags)
// Takes `flags` from the kernel's arguments, so a layout that uses this needs an argument of that
// name.
#define GX_OPEN_FRAME(block) OpenSite(&site, GX_LOAD(source), block, flags)
#define GX_AWARE (site.isAware = true, site.color = color)

// For each layout: its arguments; how they fill the site; and its images, as input, original, table and table of the
// third unit. One that a layout lacks is never read, and another holds its place.

#define GX_ARGUMENTS_Image GX_FROM_IMAGE
#define GX_OPEN_Image GX_OPEN_IMAGE(0)
#define GX_IMAGES_Image input, input, input, input

#define GX_ARGUMENTS_Convolve GX_FROM_IMAGE, uint flags
#define GX_OPEN_Convolve GX_OPEN_IMAGE(flags)
#define GX_IMAGES_Convolve GX_IMAGES_Image

#define GX_ARGUMENTS_ConvolveCS GX_COLOR, GX_FROM_IMAGE, uint flags
#define GX_OPEN_ConvolveCS GX_OPEN_IMAGE(flags), GX_AWARE
#define GX_IMAGES_ConvolveCS GX_IMAGES_Image

#define GX_ARGUMENTS_TwoImages GX_IMAGE(second), GX_FROM_IMAGE
#define GX_OPEN_TwoImages GX_OPEN_IMAGE(0)
// The second image fills three places, so a formula reaches it through Original as well as through
// the table lookups.
#define GX_IMAGES_TwoImages input, second, second, second

#define GX_ARGUMENTS_Primary GX_IMAGE(second), GX_FROM_IMAGE, uint flags
#define GX_OPEN_Primary GX_OPEN_IMAGE(flags)
#define GX_IMAGES_Primary GX_IMAGES_TwoImages

// "TwoImages" whose second image is a cube, and the two uses of "LUT1D3D".
#define GX_ARGUMENTS_Cube read_only image3d_t lattice, GX_FROM_IMAGE
#define GX_OPEN_Cube GX_OPEN_IMAGE(0)
// The lattice comes last, as in the list that `GX_SITE` declares when `GX_WITH_CUBE` is defined;
// the cube layouts need that definition.
#define GX_IMAGES_Cube GX_IMAGES_Image, lattice

#define GX_ARGUMENTS_ShaperAndCube GX_IMAGE(second), read_only image3d_t lattice, GX_FROM_IMAGE
#define GX_OPEN_ShaperAndCube GX_OPEN_IMAGE(0)
#define GX_IMAGES_ShaperAndCube GX_IMAGES_TwoImages, lattice

#define GX_ARGUMENTS_OriginalAndTable GX_IMAGE(original), GX_IMAGE(table), GX_FROM_IMAGE
#define GX_OPEN_OriginalAndTable GX_OPEN_IMAGE(0)
#define GX_IMAGES_OriginalAndTable input, original, table, table

#define GX_ARGUMENTS_VmColor GX_FROM_FRAME, GX_IMAGE(table), Block block, GX_SIZE, uint flags
#define GX_OPEN_VmColor GX_OPEN_FRAME(block)
// The input is a buffer here, and the table merely holds the input image's place. A formula may
// ask for Input only at offset (0, 0), which is the stored center; any other offset would read the
// table.
#define GX_IMAGES_VmColor table, table, table, table

#define GX_ARGUMENTS_VmColorCS GX_FROM_FRAME, GX_IMAGE(table), GX_COLOR, Block block, GX_SIZE, uint flags
#define GX_OPEN_VmColorCS GX_OPEN_FRAME(block), GX_AWARE
#define GX_IMAGES_VmColorCS GX_IMAGES_VmColor

#define GX_ARGUMENTS_ToneCurves GX_FROM_FRAME, GX_IMAGE(table), GX_SIZE, Pixel onlyParameter, uint flags
// There is no block, so its pointer is null and Parameter is sent to `arranged`, where only index
// 0 is filled. A formula for this layout must not read another index or the block itself.
#define GX_OPEN_ToneCurves GX_OPEN_FRAME(0), site.isArranged = true, site.arranged[0] = onlyParameter
#define GX_IMAGES_ToneCurves GX_IMAGES_VmColor

#define GX_ARGUMENTS_ColorCurves GX_FROM_FRAME, GX_IMAGE(table), GX_IMAGE(thirdUnit), Block block, GX_SIZE, uint flags
#define GX_OPEN_ColorCurves GX_OPEN_VmColor
// Tex2D reads the last image for unit 3 and the table for any other unit.
#define GX_IMAGES_ColorCurves table, table, table, thirdUnit

#define GX_ARGUMENTS_ColorCurvesCS                                                                                     \
    GX_FROM_FRAME, GX_IMAGE(table), GX_IMAGE(thirdUnit), GX_COLOR, Block block, GX_SIZE, uint flags
#define GX_OPEN_ColorCurvesCS GX_OPEN_VmColorCS
#define GX_IMAGES_ColorCurvesCS GX_IMAGES_ColorCurves

/// The entry "ShaderKernel_" `Name`.
#define GX_PROGRAM(Name, Layout, Formula)                                                                              \
    kernel void ShaderKernel_##Name(GX_ARGUMENTS_##Layout) {                                                           \
        if (IsOutside(width, height)) return;                                                                          \
        SiteOfProgram site;                                                                                            \
        GX_OPEN_##Layout;                                                                                              \
        Store(target, pitch, isFloat, Formula(&site, GX_IMAGES_##Layout));                                             \
    }

#pragma once

#include "foundation/GxList.h"
#include "foundation/GxString.h"

#include <cstdint>

class IGxCompositingEngine;

namespace Tinctora {

class CGx3DLUT;
class CGxGradingParamStorage;

/// The axes of a lattice, from the one that changes fastest. Any other number is kRGB.
namespace GxAxisOrder {
inline constexpr uint32_t kRGB = 0, kBGR = 1, kRBG = 2;
}

/** What a grading makes of a lattice of colours from 0 to 1: `size` cubed R, G, B triples, or without `is3D` `size`
 *  greys. They go into `output`, or for null into a new block that the caller frees with `delete[]`.
 *
 *  What depends on a pixel's place or neighbours is left out: masked layers, filters, and a secondary's sharpening,
 *  blur and denoising. A `lutName` that is not empty names a LUT to apply behind the grading. `luts`, which may be
 *  null, are found by their paths and names before any file is.
 *
 *  Null for a size below 2 or above that of a CGx3DLUT, a layer whose LUT is missing, want of memory, and a failed
 *  render, for which the engine has the reason. */
float* pfGxBakeGradingLUT(IGxCompositingEngine* engine, const CGxGradingParamStorage& grading, bool is3D, uint32_t size,
                          float* output, uint32_t axisOrder, const CGxString& lutName, const CGxList<CGx3DLUT>* luts);

} // namespace Tinctora

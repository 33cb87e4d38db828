#pragma once

#include "masks/GxMaskContour.h"

namespace Tinctora {

struct SGxTessellation {
    std::vector<CGxShadingMask::CContour::SPrimitive> primitives;
    uint32_t nCombinedVertices = 0;
};

/** The interior of a closed polygon by the nonzero rule, from the tessellator of libGLU, which needs no context.
 *
 *  The library is loaded at the first call, because it brings OpenGL with it. Without it, and for coordinates that it
 *  cannot work with, there are no primitives. */
SGxTessellation GxTessellate(std::span<const CGx2Vector> polygon);

} // namespace Tinctora

/*
 * Matches lookup tables with texture targets in both directions, where whatever is not 3D counts
 * as 1D.
 */
#pragma once

#include "cpu_context/GxTextureUnit.h"
#include "grading/Gx3DLUT.h"

namespace Tinctora {

inline uint32_t nGxGetTargetOf(const CGx3DLUT& lut) {
    return lut.bIs3D() ? GxTextureTarget::k3D : GxTextureTarget::k1D;
}

inline CGx3DLUT::EKind nGxGetLUTKindFor(uint32_t target) {
    return target == GxTextureTarget::k3D ? CGx3DLUT::kOnly3D : CGx3DLUT::kOnly1D;
}

} // namespace Tinctora

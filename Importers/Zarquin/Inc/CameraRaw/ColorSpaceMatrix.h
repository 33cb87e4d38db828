#pragma once

#include <array>

class CGxFrameBuffer;

namespace Tinctora {
class CGxShaderParamStorage;
}

// A matrix applied by the compositing engine, where the development of Sony RAW has its own step for it. Matrices go
// row by row; row r makes channel r of R, G, B.

namespace Zarquin {

/// Makes it the matrix of a "GANTRIX.ColorSpace" layer, without an offset.
void SetColorSpaceMatrixParameters(Tinctora::CGxShaderParamStorage& layer, const std::array<float, 9>& matrix);

/// Renders the whole frame through such a layer, into itself, on the calling thread. A failure leaves it as it was.
bool RenderColorSpaceMatrix(CGxFrameBuffer& frame, const std::array<float, 9>& matrix);

} // namespace Zarquin

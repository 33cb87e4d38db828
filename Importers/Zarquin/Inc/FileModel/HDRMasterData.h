#pragma once

namespace Zarquin {

/// The display on which HDR material was graded, in CIE x and y.
struct HDRMasterData {
    float mPrimaries[6] = {}; ///< red x, y, blue x, y, green x, y
    float mWhitePoint[2] = {};
    bool mIsPQ = false; ///< the picture is coded with the SMPTE ST 2084 curve
};

} // namespace Zarquin

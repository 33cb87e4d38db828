/*
 * Makes the index key of a texture from its name and target, so that "wood" as k2D becomes
 * "wood/2D" and stays apart from "wood/3D".
 */
#include "shaders/GxTextureKey.h"

const char* GxTextureTargetSuffix(unsigned nTarget) {
    switch (nTarget) {
    case GxTextureTarget::k1D:
        return "/1D";
    case GxTextureTarget::k2D:
        return "/2D";
    case GxTextureTarget::k3D:
        return "/3D";
    case GxTextureTarget::kRectangle:
        return "/RECT";
    default:
        return nullptr;
    }
}

CGxString sGxGetTextureIndexKey(const CGxString& sKey, unsigned nTarget) {
    return sKey + GxTextureTargetSuffix(nTarget);
}

#pragma once

#include "shaders/GxWorkingColorSpace.h"

class CGxScriptParser;
class CGxString;

/** Gives a shader's parser the constants of the working colour space.
 *
 *  Always: "oneInLinearSpace" and "zeroInLinearSpace", the light of the signals 1 and 0.
 *  With `bColorAware` and parameters also, by the shader's name:
 *  - "lumaCoeff" for "BasicCorrection3", "SecondaryLayer", "LookAdjustments", "Vignette" and "ColorCurves". For the
 *    first two, the "tempTint" that the parser holds now is scaled to the luma 1.
 *  - "Linearize", which is 1 to decode and 0 to encode. "HighlightRecovery" encodes, and so does a "Linearize" whose
 *    "Gamma" is below 1. */
void GxSetColorSpaceShaderConstants(bool bColorAware, const CGxString& sShaderName, CGxScriptParser& parser,
                                    const zelmediatypes::color::ColorSpace& frameSpace,
                                    const std::shared_ptr<ZV::ColorConvertParams>& params);

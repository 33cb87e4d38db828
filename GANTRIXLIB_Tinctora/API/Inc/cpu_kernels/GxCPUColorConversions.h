#pragma once

/** The colour conversions of the kernels, on a register of a context. Source and destination may be one register.
 *  Red, green and blue are converted; all but ACEScct convert the magnitude and keep the sign. */

class CGxCPUShaderContext;

using GxCPUConversion = void(const CGxCPUShaderContext& context, float* pDst, const float* pSrc);

/// Linear light to the signal of the context's colour mode, and back.
GxCPUConversion GxCPUEncodeColor, GxCPUDecodeColor;
GxCPUConversion GxCPUSignedRoot24, GxCPUSignedPow24;
/// Light in cd/m².
GxCPUConversion GxCPUPQEncode, GxCPUPQDecode;
GxCPUConversion GxCPUHLGEncode, GxCPUHLGDecode;
GxCPUConversion GxCPUACEScctEncode, GxCPUACEScctDecode;
/// Scene light of 1 is 10,000 cd/m² on the display.
GxCPUConversion GxCPUSceneToDisplay, GxCPUDisplayToScene;
/// Scene light to PQ through those two, and back.
GxCPUConversion GxCPULinearToPQ, GxCPUPQToLinear;

// The steps of the curves' hue isolation, on one colour. `weights` give its luma, and alpha is copied.

/// From 0 to 1, of the colour cut to the unit cube; -1 when red, green and blue are equal.
float GxHueFraction(const float rgb[3]);
float GxAbsLuma(const float rgb[3], const float weights[3]);
/// The grey between its largest and smallest channel at a saturation of 0, the colour at 1.
void GxMixWithLightness(float out[4], const float rgba[4], const float* pSaturation);
/// The same, scaled by 2/3 to 2.5 to keep `GxAbsLuma`.
void GxMixWithLightnessKeepLuma(float out[4], const float rgba[4], const float* pSaturation, const float weights[3]);
/// Keeps the more saturation the closer the colour is to the hue. Answers whether it lies within the width.
bool GxIsolateHue(const float rgba[4], const float weights[4], const float* pHue, const float* pWidth, float out[4]);

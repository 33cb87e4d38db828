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

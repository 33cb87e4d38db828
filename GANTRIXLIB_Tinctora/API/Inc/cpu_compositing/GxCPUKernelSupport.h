#pragma once

// Gets a shader context ready for a kernel: its colour state and its tables.

#include "zelmediatypes/ColorSpace.h"

#include <cstdint>
#include <memory>

class CGxCPUShaderContext;
class CGxFrameBuffer;
class CGxScriptParser;
class CGxShaderLookupTable;

namespace ZV {
struct ColorConvertParams;
}

namespace Tinctora {

class CGx3DLUT;
class CGxComplexFrameBuffer;
class CGxMetaDataStorage;

/// Rec. 709 for a frame that names none, and while the host's new colour management is off.
zelmediatypes::color::ColorSpace GxGetCPUFrameColorSpace(const CGxFrameBuffer& frame);
/// One of `GxColorMode`; 0 for null and for a working space that the kernels don't know.
uint32_t nGxColorConversionMode(const std::shared_ptr<ZV::ColorConvertParams>& params);
void GxSetCPUColorConversion(bool aware, const zelmediatypes::color::ColorSpace& colorSpace,
                             const std::shared_ptr<ZV::ColorConvertParams>& params, CGxCPUShaderContext& context);

/// On its own unit. False for null and for a table that has not been baked.
bool bGxBindLookupTable(CGxCPUShaderContext& context, const CGxShaderLookupTable* table);
/// Without its shaper.
bool bGxBindLUTTable(CGxCPUShaderContext& context, uint32_t unit, const CGx3DLUT& lut);
/// Only a cube's shaper counts.
bool bGxHasShaper(const CGx3DLUT& lut);
/// Declares "__scale" and "__offset" with the unit's number, which turn a colour into a place in the first table.
void GxDeclareLUTDomain(uint32_t unit, const CGx3DLUT& lut, CGxScriptParser& parser);
/// A shaper goes on `unit` and its cube on the next. Declares their domain.
bool bGxBindLUT(CGxCPUShaderContext& context, uint32_t unit, const CGx3DLUT& lut, CGxScriptParser& parser);
/// The kernel that applies a LUT which is bound on unit 1.
const char* pcGxGetLUTKernel(const CGx3DLUT& lut);

/// The five HSL curves of `values`, baked into the two tables. The last arguments mix as those of bGxRunCPUKernel do.
bool bGxRunColorCurvesCPUKernel(CGxComplexFrameBuffer* output, const CGxComplexFrameBuffer* input,
                                const CGxShaderLookupTable* firstTable, const CGxShaderLookupTable* secondTable,
                                const CGxMetaDataStorage& values, const CGxScriptParser& parser,
                                CGxCPUShaderContext& context, float opacity = 1, uint32_t blendMode = 0,
                                uint32_t maskMode = 0, const float* mask = nullptr);

/// Whether these leave a kernel's result as it is, so that it need not be mixed with its source.
inline bool bGxIsUnmixed(float opacity, uint32_t blendMode, uint32_t maskMode, const float* mask) {
    return opacity == 1 && blendMode == 0 && (maskMode == 0 || !mask);
}

} // namespace Tinctora

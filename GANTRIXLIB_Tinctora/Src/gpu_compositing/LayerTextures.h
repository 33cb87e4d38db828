#pragma once

// What a layer's kernels sample, as textures of a device. `module` and `name` say where CUDA binds them.

#include "Zorvik/Device.h"

#include <optional>

class CGxShaderLookupTable;

namespace Tinctora {

class CGxZVTexture;

/// Each is empty on failure, and for a null table.
using GxBoundTexture = std::optional<ZV::Texture>;

GxBoundTexture GxBindCurves(const ZV::DeviceRef& device, const char* module, const char* name,
                            const CGxShaderLookupTable* table, bool transpose);
GxBoundTexture GxBindLUT(const ZV::DeviceRef& device, const char* module, const char* name, CGxZVTexture* lut,
                         bool shaper);

} // namespace Tinctora

/*
 * Binds curve tables and LUTs as float textures for a kernel. The two public functions work out
 * size, identity and device memory, and BindTable turns these into one texture or an empty result.
 */
#include "gpu_compositing/LayerTextures.h"

#include "gpu_compositing/GxDeviceAssets.h"
#include "shaders/GxShaderLookupTable.h"
#include "shaders/GxZVTexture.h"

namespace Tinctora {
namespace {

constexpr uint32_t kTexelBytes = CGx3DLUT::kEntryBytes;

GxBoundTexture BindTable(const ZV::DeviceRef& device, const char* module, const char* name,
                         const std::shared_ptr<void>& memory, const zelcore::utility::Guid& identity, uint32_t width,
                         uint32_t height, uint32_t depth) {
    // Depth 0 marks a flat texture but still holds one slice. A cube of size 33 needs 33 * 33 rows
    // of 33 texels; a 1D table of that size needs one row.
    const uint32_t pitch = width * kTexelBytes, bytes = pitch * height * std::max(depth, 1u);
    ZV::Texture texture;
    if (!memory || !bGxInsertLookupTableTexture(device, nullptr, name, module, memory.get(), identity, bytes, pitch,
                                                width, height, depth, ZV::kFloatPixels, texture))
        return std::nullopt;
    return texture;
}

} // namespace

GxBoundTexture GxBindCurves(const ZV::DeviceRef& device, const char* module, const char* name,
                            const CGxShaderLookupTable* table, bool transpose) {
    if (!table) return std::nullopt;
    zelcore::utility::Guid identity;
    table->GetBoundTextureGuid(identity);
    uint32_t width = CGxShaderLookupTable::kWidth, height = table->nGetLineCount();
    // The size must follow the layout that pvOnDevice is asked for below.
    if (transpose) std::swap(width, height);
    return BindTable(device, module, name, pvOnDevice(device, table, transpose), identity, width, height, 0);
}

GxBoundTexture GxBindLUT(const ZV::DeviceRef& device, const char* module, const char* name, CGxZVTexture* lut,
                         bool shaper) {
    if (!lut) return std::nullopt;
    zelcore::utility::Guid identity;
    // A shaper is bound as a single row, even if its LUT is a cube. Ask for it only when the LUT
    // has one, since poGetShaper is dereferenced.
    const uint32_t size = (shaper ? lut->poGetShaper() : lut)->nGetSize();
    const bool isCube = !shaper && lut->bIs3D();
    return BindTable(device, module, name, lut->pvOnDevice(device, shaper), lut->GetAssetGuid(identity, shaper, true),
                     size, isCube ? size : 1, isCube ? size : 0);
}

} // namespace Tinctora

#pragma once

// What kernels read beside their pictures. Each thing goes to a device once, and is found again in its asset cache by
// its content. Any thread may call.

#include "Zorvik/ColorConvertParams.h"
#include "Zorvik/Device.h"
#include "zelcore/Logging.h"

#include <source_location>

class CGxShaderLookupTable;

namespace ZV {
/// The address of a CUDA module's global. 0 for the other frameworks, and when it cannot be had.
uint64_t LoadGlobal(const DeviceRef& device, const char* module, const char* name);
} // namespace ZV

namespace Tinctora {

/// Of so many vectors of four floats. Empty on failure.
std::shared_ptr<void> pvGxUploadParameters(const ZV::DeviceRef& device, const void* pVectors, uint64_t nCount);

/** The table's `nGetLineCount` lines, as they were last baked; with `bTranspose` entry after entry, each with all
 * lines. Empty for a table that is null or has no buffer, and on failure. */
std::shared_ptr<void> pvOnDevice(const ZV::DeviceRef& device, const CGxShaderLookupTable* poTable, bool bTranspose);

/// Makes a texture of a table that lies in the block `pData`. The second argument is not read.
bool bGxLoadLookupTableTexture(const ZV::DeviceRef& device, const void*, const char* sTexture, const char* sModule,
                               void* pData, uint32_t nPitch, uint32_t nWidth, uint32_t nHeight, uint32_t nDepth,
                               zelmediatypes::PixelFormat format, ZV::Texture& texture);
/// The same, cached under `identity`; but CUDA must bind its textures every time.
bool bGxInsertLookupTableTexture(const ZV::DeviceRef& device, const void*, const char* sTexture, const char* sModule,
                                 void* pData, const zelcore::utility::Guid& identity, uint32_t nBytes, uint32_t nPitch,
                                 uint32_t nWidth, uint32_t nHeight, uint32_t nDepth, zelmediatypes::PixelFormat format,
                                 ZV::Texture& texture);

/// `ZV::CopyColorParams` for the module `sLabel`. A failure is logged with that label, as one of the caller's place.
int32_t UploadColorParams(const char* sLabel, const ZV::DeviceRef& device, const zelcore::utility::Guid& identity,
                          const std::shared_ptr<ZV::ColorConvertParams>& params, std::shared_ptr<void>& block,
                          std::source_location where = std::source_location::current());

zelcore::logging::LogValue GxMakeLogValue(std::string sText);
/// A record for the host's log and a trace on "zelcore.StructuredLogging", both with the result and the vendor.
void GxLogDeviceFailure(const ZV::DeviceRef& device, const char* sMessage, int32_t nResult,
                        std::source_location where = std::source_location::current());

} // namespace Tinctora

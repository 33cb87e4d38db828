#pragma once

#include "zelcore/Guid.h"
#include "zelcore/InterfaceRef.h"

#include <memory>

class CGxScriptParser;
class CGxShaderLookupTable;

namespace QB {
class IVideoFrame;
}
namespace ZV {
class Device;
struct ColorConvertParams;
} // namespace ZV

namespace Tinctora {

class CGxMetaDataStorage;

/** Applies the five HSL curves of `storage` (null: none), baked into the two tables, to `*input`, which is not written.
 *
 *  When `*output` is the same frame, it afterwards refers to a new one with the result. After a failure it refers to
 *  what it did before. The converter and its identity count only when `colorSpaceAware`. */
bool InvokeHSLCurvesKernel(zelcore::classref::InterfaceRef<QB::IVideoFrame>* output,
                           const zelcore::classref::InterfaceRef<QB::IVideoFrame>* input,
                           const CGxShaderLookupTable* texture2Table, const CGxShaderLookupTable* texture3Table,
                           const CGxMetaDataStorage* storage, const CGxScriptParser* parser,
                           const std::shared_ptr<ZV::Device>& device, bool hardwareResident,
                           const std::shared_ptr<ZV::ColorConvertParams>& colorConverter,
                           const zelcore::utility::Guid* converterGuid, bool colorSpaceAware);

} // namespace Tinctora

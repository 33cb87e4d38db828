#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphixRasterPortInterface.h"

namespace KUB_T_MT {

/// Makes ports that draw graphics into a raster port. The caller adopts a new handle; it is null when the interface is
/// missing.
class CQRMNewGraphixRasterPort {
    using I = QRMNewGraphixRasterPortInterface;

public:
    static Handle NewPort(HandleArgument rasterPort) { return Create(I::NewPort, rasterPort); }
    static Handle NewWndPort(Word window) { return Create(I::NewWndPort, window); }
};

} // namespace KUB_T_MT

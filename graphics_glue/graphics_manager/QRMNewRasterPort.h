#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewRasterPortInterface.h"

namespace KUB_T_MT {

/// Makes ports that draw pixels. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewRasterPort {
    using I = QRMNewRasterPortInterface;

public:
    static Handle NewImagePort(HandleArgument image) { return CallIfAvailable(I::NewImagePort, image); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewResourcePortInterface.h"

namespace KUB_T_MT {

/// Makes ports that note what artwork uses. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewResourcePort {
    using I = QRMNewResourcePortInterface;

public:
    static Handle NewPort(bool b1) { return Create(I::NewPort, b1); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGStatePortInterface.h"

namespace KUB_T_MT {

/// Makes ports that keep a graphics state. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewGStatePort {
    using I = QRMNewGStatePortInterface;

public:
    static Handle NewPort() { return Create(I::NewPort); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphixToGStatePortInterface.h"

namespace KUB_T_MT {

/// Makes graphix ports that draw into a GState port. The caller adopts a new handle; it is null when the interface is
/// missing.
class CQRMNewGraphixToGStatePort {
    using I = QRMNewGraphixToGStatePortInterface;

public:
    static Handle NewPort(HandleArgument gStatePort, bool b2) { return Create(I::NewPort, gStatePort, b2); }
};

} // namespace KUB_T_MT

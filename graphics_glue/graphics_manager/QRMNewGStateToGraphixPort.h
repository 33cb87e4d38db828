#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGStateToGraphixPortInterface.h"

namespace KUB_T_MT {

/// Makes GState ports that draw into a graphix port. The caller adopts a new handle; it is null when the interface is
/// missing.
class CQRMNewGStateToGraphixPort {
    using I = QRMNewGStateToGraphixPortInterface;

public:
    static Handle NewPort(HandleArgument graphixPort, U32 k2) { return Create(I::NewPort, graphixPort, k2); }
};

} // namespace KUB_T_MT

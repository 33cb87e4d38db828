#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewPaintInterface.h"

namespace KUB_T_MT {

/// Makes paints. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewPaint {
    using I = QRMNewPaintInterface;

public:
    static Handle NewConstantServer(HandleArgument colorSpace, const float* values) {
        return Create(I::NewConstantServer, colorSpace, values);
    }
};

} // namespace KUB_T_MT

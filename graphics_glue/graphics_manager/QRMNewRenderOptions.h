#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewRenderOptionsInterface.h"

namespace KUB_T_MT {

/// Makes sets of options for rendering. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewRenderOptions {
    using I = QRMNewRenderOptionsInterface;

public:
    static Handle NewRenderOptions(U32 k1) { return Create(I::NewRenderOptions, k1); }
};

} // namespace KUB_T_MT

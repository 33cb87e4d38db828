#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewChangedAreaInterface.h"

namespace KUB_T_MT {

/// Makes records of what was drawn on. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewChangedArea {
    using I = QRMNewChangedAreaInterface;

public:
    static Handle NewChangedArea(U32 k1) { return Create(I::NewChangedArea, k1); }
};

} // namespace KUB_T_MT

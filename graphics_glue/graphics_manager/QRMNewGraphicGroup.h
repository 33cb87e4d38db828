#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphicGroupInterface.h"

namespace KUB_T_MT {

/// Makes groups of graphics. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewGraphicGroup {
    using I = QRMNewGraphicGroupInterface;

public:
    static Handle NewGroup(Word x1, U32 k2, Word x3) { return Create(I::NewGroup, x1, x3, k2, 0, 0, 0, 0, nullptr); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewPaintListInterface.h"

namespace KUB_T_MT {

/// Makes lists of paints. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewPaintList {
    using I = QRMNewPaintListInterface;

public:
    static Handle NewPaintList(Word x1) { return Create(I::NewPaintList, x1); }
};

} // namespace KUB_T_MT

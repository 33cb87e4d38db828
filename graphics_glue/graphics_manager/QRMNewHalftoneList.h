#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewHalftoneListInterface.h"

namespace KUB_T_MT {

/// Makes lists of halftones. The caller adopts a new handle. A missing interface throws KSTException.
class CQRMNewHalftoneList {
    using I = QRMNewHalftoneListInterface;

public:
    static Handle NewHalftoneList(Word x1, Word x2) { return Create(I::NewHalftoneList, x1, x2); }
};

} // namespace KUB_T_MT

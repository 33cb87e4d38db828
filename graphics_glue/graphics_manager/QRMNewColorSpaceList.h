#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewColorSpaceListInterface.h"

namespace KUB_T_MT {

/// Makes lists of colour spaces. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewColorSpaceList {
    using I = QRMNewColorSpaceListInterface;

public:
    static Handle NewColorSpaceList(Word x1) { return Create(I::NewColorSpaceList, x1); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphicIteratorInterface.h"

namespace KUB_T_MT {

/// Makes iterators over artwork. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewGraphicIterator {
    using I = QRMNewGraphicIteratorInterface;

public:
    static Handle NewQRMGraphicIterator(HandleArgument graphic, Word x2, Word x3) {
        return Create(I::NewQRMGraphicIterator, graphic, x2, x3);
    }
};

} // namespace KUB_T_MT

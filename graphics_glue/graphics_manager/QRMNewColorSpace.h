#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewColorSpaceInterface.h"

namespace KUB_T_MT {

/// Makes colour spaces. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewColorSpace {
    using I = QRMNewColorSpaceInterface;

public:
    static Handle NewBaseColorSpace(U32 family, bool b1, bool b2, bool b3, bool b4, bool b5, bool b6 = false) {
        return Create(I::NewBaseColorSpace, family, PackFlags(b1, b2, b3, b4, b5, b6));
    }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewColorConvertInfoInterface.h"

namespace KUB_T_MT {

/// Makes descriptions of colour conversions. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewColorConvertInfo {
    using I = QRMNewColorConvertInfoInterface;

public:
    static Handle NewColorConvertInfo(Word x1, Word x2, Word x3, Word x4) {
        return Create(I::NewColorConvertInfo, x1, x2, x3, x4);
    }
};

} // namespace KUB_T_MT

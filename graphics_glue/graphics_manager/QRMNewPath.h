#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewPathInterface.h"

namespace KUB_T_MT {

/// Makes paths. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewPath {
    using I = QRMNewPathInterface;

public:
    static Handle NewTextPath(HandleArgument textList, U32 k2, Word x3, Word x4, bool b5, bool b6, U32 k7,
                              HandleArgument h8) {
        return Create(I::NewTextPath, textList, k2, x3, x4, PackFlags(false, b6, b5), k7, h8);
    }
};

} // namespace KUB_T_MT

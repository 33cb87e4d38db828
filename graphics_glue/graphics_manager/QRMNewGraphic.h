#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphicInterface.h"

namespace KUB_T_MT {

/// Makes the leaves of artwork. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewGraphic {
    using I = QRMNewGraphicInterface;

public:
    static Handle NewQRMFullGraphicLeaf(HandleArgument fillPath, Word x2, HandleArgument fillPaint, Word x4,
                                        float alpha, bool b6, HandleArgument h7, Word x8, bool b9, bool b10, bool b11,
                                        bool b12, U32 k13, U32 k14, HandleArgument h15, HandleArgument h16,
                                        HandleArgument h17, HandleArgument h18, U32 count) {
        return Create(I::NewQRMFullGraphicLeaf, fillPath, x2, fillPaint, x4, alpha, b6, h7, x8, b9, b10, b11, b12, k13,
                      k14, h15, h16, h17, h18, count);
    }
};

} // namespace KUB_T_MT

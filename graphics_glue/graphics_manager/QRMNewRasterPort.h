#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewRasterPortInterface.h"

namespace KUB_T_MT {

/// Makes ports that draw pixels. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewRasterPort {
    using I = QRMNewRasterPortInterface;

public:
    static Handle NewImagePort(HandleArgument image) { return CallIfAvailable(I::NewImagePort, image); }
    static Handle NewWindowPort(Word window, U32 k2) { return CallIfAvailable(I::NewWindowPort, window, k2); }
    static Handle NewBitmapPort(U32 k1, Word bitmap) { return CallIfAvailable(I::NewBitmapPort, bitmap, k1); }
    static Handle NewCompositePort(HandleArgument h1, HandleArgument h2) {
        return CallIfAvailable(I::NewCompositePort, h1, h2);
    }
};

} // namespace KUB_T_MT

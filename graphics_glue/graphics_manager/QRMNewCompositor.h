#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewCompositorInterface.h"

namespace KUB_T_MT {

/// Makes compositors. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewCompositor {
    using I = QRMNewCompositorInterface;

public:
    static Handle NewWindow(Word x1, U32 k2, U32 k3, Word x4, Word x5, U32 k6) {
        return Create(I::NewWindow, x1, k2, k3, x4, x5, k6);
    }
    static Handle NewBounds(Word x1, U32 k2, U32 k3, Word x4, Word x5, U32 k6) {
        return Create(I::NewBounds, x1, k2, k3, x4, x5, k6);
    }
};

} // namespace KUB_T_MT

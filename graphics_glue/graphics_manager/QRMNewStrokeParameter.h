#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewStrokeParameterInterface.h"

namespace KUB_T_MT {

/// Makes the parameters of strokes. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewStrokeParameter {
    using I = QRMNewStrokeParameterInterface;

public:
    static Handle NewStrokeParameters(Word x1, U32 k2) { return Create(I::NewStrokeParameters, x1, k2); }
    static Handle NewStrokeStripesAndParameters(HandleArgument stripes, Word x2, U32 k3) {
        return Create(I::NewStrokeStripesAndParameters, stripes, x2, k3);
    }
};

} // namespace KUB_T_MT

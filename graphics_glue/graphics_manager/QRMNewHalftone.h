/*
 * Builds halftones through the manager's factory table, the counterpart of the getters in
 * `CQRMHalftone`. Spot and transfer functions, thresholds and lists are passed as handles, so they
 * are made before the halftone that uses them.
 */
#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewHalftoneInterface.h"

namespace KUB_T_MT {

/// Makes halftones of PostScript's dictionary types. The caller adopts a new handle; it is null when the interface is
/// missing.
class CQRMNewHalftone {
    using I = QRMNewHalftoneInterface;

public:
    static Handle NewHalftoneType1(float f1, float f2, HandleArgument spot, bool b4, HandleArgument transfer, Word x6) {
        return Create(I::NewHalftoneType1, f1, f2, spot, b4, transfer, x6);
    }
    // Both handles have the same type, so the compiler can't catch a swap: the halftone comes
    // first, then the list, as in `GetParametersType5`.
    static Handle NewHalftoneType5(HandleArgument halftone, HandleArgument list, Word x3) {
        return Create(I::NewHalftoneType5, halftone, list, x3);
    }
    static Handle NewHalftoneType6(U32 k1, U32 k2, HandleArgument thresholds, HandleArgument transfer, Word x5) {
        return Create(I::NewHalftoneType6, k1, k2, thresholds, transfer, x5);
    }
    static Handle NewHalftoneType10(U32 k1, U32 k2, HandleArgument thresholds, HandleArgument transfer, Word x5) {
        return Create(I::NewHalftoneType10, k1, k2, thresholds, transfer, x5);
    }
    // Takes four integers before the thresholds, where types 6 and 10 take two.
    static Handle NewHalftoneType16(U32 k1, U32 k2, U32 k3, U32 k4, HandleArgument thresholds, HandleArgument transfer,
                                    Word x7) {
        return Create(I::NewHalftoneType16, k1, k2, k3, k4, thresholds, transfer, x7);
    }
};

} // namespace KUB_T_MT

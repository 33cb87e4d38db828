/*
 * Passes requests for functions to the manager's factory table, one entry for each kind, with the
 * arguments unchanged and in order. No state is kept between calls.
 */
#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewFunctionInterface.h"

namespace KUB_T_MT {

/// Makes functions. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewFunction {
    using I = QRMNewFunctionInterface;

public:
    // Takes one word more than the other makers, which all share one signature; a mix-up among
    // those would still compile.
    static Handle NewSampledFunction(U32 k1, Word x2, U32 k3, Word x4, Word x5, Word x6) {
        return Create(I::NewSampledFunction, k1, x2, k3, x4, x5, x6);
    }
    static Handle NewInterpFunction(U32 k1, Word x2, U32 k3, Word x4, Word x5) {
        return Create(I::NewInterpFunction, k1, x2, k3, x4, x5);
    }
    static Handle NewStitchFunction(U32 k1, Word x2, U32 k3, Word x4, Word x5) {
        return Create(I::NewStitchFunction, k1, x2, k3, x4, x5);
    }
    static Handle NewPCFunction(U32 k1, Word x2, U32 k3, Word x4, Word x5) {
        return Create(I::NewPCFunction, k1, x2, k3, x4, x5);
    }
    static Handle NewPolynomialFunction(U32 k1, Word x2, U32 k3, Word x4, Word x5) {
        return Create(I::NewPolynomialFunction, k1, x2, k3, x4, x5);
    }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMDisplayListPort.h"
#include "tables/QRMNewPaintInterface.h"

namespace KUB_T_MT {

/// Makes paints. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewPaint {
    using I = QRMNewPaintInterface;

public:
    static Handle NewConstantServer(HandleArgument colorSpace, const float* values) {
        return Create(I::NewConstantServer, colorSpace, values);
    }
    static Handle NewAxialShadingServer(HandleArgument h1, Word x2, HandleArgument h3, Word x4, Word x5, Word x6,
                                        bool b7) {
        return Create(I::NewAxialShadingServer, h1, x2, h3, x4, x5, x6, b7);
    }
    static Handle NewRadialShadingServer(HandleArgument h1, Word x2, HandleArgument h3, Word x4, Word x5, Word x6,
                                         bool b7) {
        return Create(I::NewRadialShadingServer, h1, x2, h3, x4, x5, x6, b7);
    }
    static Handle NewFunctionShadingServer(HandleArgument h1, Word x2, HandleArgument h3, Word x4, Word x5, Word x6,
                                           bool b7) {
        return Create(I::NewFunctionShadingServer, h1, x2, h3, x4, x5, x6, b7);
    }
    static Handle NewMeshShadingServer(HandleArgument h1, U32 k2, HandleArgument h3, Word x4, HandleArgument h5,
                                       Word x6, Word x7, bool b8, bool b9) {
        return Create(I::NewMeshShadingServer, h1, k2, h3, x4, h5, x6, x7, b8, b9);
    }
    static Handle NewLatticeShadingServer(HandleArgument h1, HandleArgument h2, U32 k3, Word x4, HandleArgument h5,
                                          Word x6, Word x7, bool b8, bool b9) {
        return Create(I::NewLatticeShadingServer, h1, h2, k3, x4, h5, x6, x7, b8, b9);
    }
    static Handle NewPatternServer(HandleArgument displayList, Word x2, Word x3, Word x4, HandleArgument h5, Word x6,
                                   U32 k7, U32 k8) {
        return Create(I::NewPatternServer, displayList, x2, x3, x4, h5, x6, k7, k8);
    }
    /// From what the port has recorded.
    static Handle NewPatternServer(const CQRMDisplayListPort& port, Word x2, Word x3, Word x4, HandleArgument h5,
                                   Word x6, U32 k7, U32 k8) {
        return StaticTable<I>::Init() ? NewPatternServer(port.GetDisplayList(), x2, x3, x4, h5, x6, k7, k8) : nullptr;
    }
    static Handle NewPatternGroupServer(HandleArgument group, Word x2, Word x3, U32 k4, HandleArgument h5, U32 k6) {
        return Create(I::NewPatternGroupServer, group, x2, x3, k4, h5, k6);
    }
    static Handle NewSoftMaskServer(HandleArgument displayList, Word x2, Word x3, U32 k4, HandleArgument h5, Word x6,
                                    HandleArgument h7) {
        return Create(I::NewSoftMaskServer, displayList, x2, x3, k4, h5, x6, h7);
    }
    /// From what the port has recorded.
    static Handle NewSoftMaskServer(const CQRMDisplayListPort& port, Word x2, Word x3, U32 k4, HandleArgument h5,
                                    Word x6, HandleArgument h7) {
        return StaticTable<I>::Init() ? NewSoftMaskServer(port.GetDisplayList(), x2, x3, k4, h5, x6, h7) : nullptr;
    }
    static Handle NewSoftMaskGroupServer(HandleArgument group, Word x2, U32 k3, HandleArgument h4, Word x5,
                                         HandleArgument h6) {
        return Create(I::NewSoftMaskGroupServer, group, x2, k3, h4, x5, h6);
    }
    static Handle NewImageServer(HandleArgument image, Word x2, U32 k3, U32 k4) {
        return Create(I::NewImageServer, image, x2, k3, k4);
    }
    static Handle NewGradientServer(Word x1, Word x2, float f3, float f4, float f5, float f6, float f7, float f8,
                                    U32 k9, HandleArgument h10) {
        return Create(I::NewGradientServer, x1, x2, f3, f4, f5, f6, f7, f8, k9, h10);
    }
    static Handle NewCompositeServer(HandleArgument h1, Word x2) { return Create(I::NewCompositeServer, h1, x2); }
    static Handle NewCompositeServer2(HandleArgument h1) { return Create(I::NewCompositeServer2, h1); }
    static Handle NewEPSServer(HandleArgument epsClient, Word x2, Word x3, Word x4) {
        return Create(I::NewEPSServer, epsClient, x2, x3, x4);
    }
    static Handle NewEPSServer2(HandleArgument epsClient, HandleArgument h2, Word x3, Word x4, Word x5) {
        return Create(I::NewEPSServer2, epsClient, h2, x3, x4, x5);
    }
    static Handle NewEPSServer3(HandleArgument epsClient, Word x2, Word x3, Word x4) {
        return Create(I::NewEPSServer3, epsClient, x2, x3, x4);
    }
};

} // namespace KUB_T_MT

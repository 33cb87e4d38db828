#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewOPIInterface.h"

#include <array>

namespace KUB_T_MT {

/// Makes references to images that are replaced in print. The caller adopts a new handle; it is null when the interface
/// is missing.
class CQRMNewOPI {
    using I = QRMNewOPIInterface;

public:
    static Handle NewOPIV4(U32 k1, Word x2, Word x3, Word x4, bool b5, Word x6, U32 k7, U32 k8, float f9) {
        return Create(I::NewOPIV4, k1, x2, x3, x4, b5, x6, k7, k8, f9);
    }
    /// The manager gets each box as four floats.
    static Handle NewOPI(U32 k1, const Box& box2, const Box& box3, Word x4, bool b5, Word x6, U32 k7, U32 k8) {
        const auto floats = [](const Box& box) {
            return std::array{float(box.x0), float(box.y0), float(box.x1), float(box.y1)};
        };
        return Create(I::NewOPI, k1, floats(box2).data(), floats(box3).data(), x4, b5, x6, k7, k8);
    }
};

} // namespace KUB_T_MT

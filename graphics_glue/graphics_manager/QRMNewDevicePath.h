#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMPathPoints.h"
#include "tables/QRMNewDevicePathInterface.h"

namespace KUB_T_MT {

/// Makes paths in the pixels of a device. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewDevicePath {
    using I = QRMNewDevicePathInterface;

public:
    static Handle NewPathPoints(Word count, Word points, Word elements, U32 k4, Word x5, Word x6, U32 k7, U32 k8) {
        return Create(I::NewPathPoints, count, points, elements, k4, x5, x6, k7, k8);
    }
    static Handle NewPathPoints(const QRMPathPoints& path, U32 k2, Word x3, Word x4, U32 k5, U32 k6) {
        return NewPathPoints(path.GetElementCount(), Word(path.points), Word(path.start), k2, x3, x4, k5, k6);
    }
    static Handle NewPathPath(HandleArgument path, Word x2, Word x3, U32 k4, U32 k5) {
        return Create(I::NewPathPath, path, x2, x3, k4, k5);
    }
};

} // namespace KUB_T_MT

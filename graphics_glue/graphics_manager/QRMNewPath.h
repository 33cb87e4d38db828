#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMPathPoints.h"
#include "tables/QRMNewPathInterface.h"

namespace KUB_T_MT {

/// Makes paths. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewPath {
    using I = QRMNewPathInterface;

public:
    static Handle NewPath(Word count, Word points, Word elements, bool b4, Word x5, bool b6, bool b7, bool b8, U32 k9,
                          HandleArgument h10) {
        return Create(I::NewPath, count, points, elements, x5, PackFlags(b4, b8, b6, b7), k9, h10);
    }
    static Handle NewPath(const QRMPathPoints& path, bool b2, Word x3, bool b4, bool b5, bool b6, U32 k7,
                          HandleArgument h8) {
        return NewPath(path.GetElementCount(), Word(path.points), Word(path.start), b2, x3, b4, b5, b6, k7, h8);
    }
    static Handle NewTextPath(HandleArgument textList, U32 k2, Word x3, Word x4, bool b5, bool b6, U32 k7,
                              HandleArgument h8) {
        return Create(I::NewTextPath, textList, k2, x3, x4, PackFlags(false, b6, b5), k7, h8);
    }
};

} // namespace KUB_T_MT

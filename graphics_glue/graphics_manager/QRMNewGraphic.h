/*
 * Passes requests for graphic leaves and their metadata to the manager's factory table. A leaf can
 * be made from little more than a path and a paint, or with the full set of arguments in either of
 * two forms. Everything is handed on by position, so a signature here and its call must change
 * together.
 */
#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphicInterface.h"

namespace KUB_T_MT {

/// Makes the leaves of artwork. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewGraphic {
    using I = QRMNewGraphicInterface;

public:
    static Handle NewQRMGraphicLeaf(HandleArgument fillPath, Word x2, HandleArgument fillPaint, Word x4) {
        return Create(I::NewQRMGraphicLeaf, fillPath, x2, fillPaint, x4);
    }
    // `b9` to `b12` are neighbours of one type, as are `h15` to `h18`, so swapping two of them
    // would compile without a word.
    static Handle NewQRMFullGraphicLeaf(HandleArgument fillPath, Word x2, HandleArgument fillPaint, Word x4,
                                        float alpha, bool b6, HandleArgument h7, Word x8, bool b9, bool b10, bool b11,
                                        bool b12, U32 k13, U32 k14, HandleArgument h15, HandleArgument h16,
                                        HandleArgument h17, HandleArgument h18, U32 count) {
        return Create(I::NewQRMFullGraphicLeaf, fillPath, x2, fillPaint, x4, alpha, b6, h7, x8, b9, b10, b11, b12, k13,
                      k14, h15, h16, h17, h18, count);
    }
    // Has one integer more than `NewQRMFullGraphicLeaf`: `k15` comes after `k14` and moves the
    // last four handles from places 15 to 18 to places 16 to 19, with `count` as the 20th
    // argument.
    static Handle NewQRMFullGraphicLeafBPC(HandleArgument fillPath, Word x2, HandleArgument fillPaint, Word x4,
                                           float alpha, bool b6, HandleArgument h7, Word x8, bool b9, bool b10,
                                           bool b11, bool b12, U32 k13, U32 k14, U32 k15, HandleArgument h16,
                                           HandleArgument h17, HandleArgument h18, HandleArgument h19, U32 count) {
        return Create(I::NewQRMFullGraphicLeafBPC, fillPath, x2, fillPaint, x4, alpha, b6, h7, x8, b9, b10, b11, b12,
                      k13, k14, k15, h16, h17, h18, h19, count);
    }
    static Handle NewQRMGraphicMetadata(double d1, double d2, HandleArgument h3) {
        return Create(I::NewQRMGraphicMetadata, d1, d2, h3);
    }
    static Handle NewQRMGraphicMetadataDict(HandleArgument h1, HandleArgument h2) {
        return Create(I::NewQRMGraphicMetadataDict, h1, h2);
    }
};

} // namespace KUB_T_MT

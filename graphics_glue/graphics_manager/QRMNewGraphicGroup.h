/*
 * Makes groups through the manager's factory table. The overloads of `NewGroup` all end at the
 * same entry, whose order of arguments differs from theirs, and fill the places they don't use
 * with zero or null. The fill and stroke makers hand their arguments on in order.
 */
#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphicGroupInterface.h"

namespace KUB_T_MT {

/// Makes groups of graphics. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewGraphicGroup {
    using I = QRMNewGraphicGroupInterface;

public:
    static Handle NewGroup(Word x1, U32 k2, Word x3) { return NewGroup(nullptr, x1, k2, x3); }
    // The last two arguments change places and `h1` goes to the end: (h, 10, 2, 30) reaches the
    // manager as 10, 30, 2, four zeros, h.
    static Handle NewGroup(HandleArgument h1, Word x2, U32 k3, Word x4) {
        return Create(I::NewGroup, x2, x4, k3, 0, 0, 0, 0, h1);
    }
    /// The manager has no place for the fifth argument.
    static Handle NewGroup(U32 k1, Word x2, Word x3, Word x4, Word, Word x6, Word x7) {
        // The first place is zero and `k1` goes third: (1, 2, 3, 4, 5, 6, 7) becomes 0, 2, 1, 3,
        // 4, 6, 7, null.
        return Create(I::NewGroup, 0, x2, k1, x3, x4, x6, x7, nullptr);
    }
    static Handle NewFillAndStrokeGroup(HandleArgument h1, Word x2, HandleArgument h3, Word x4, float f5, bool b6,
                                        HandleArgument h7, Word x8, float f9, bool b10, HandleArgument h11, Word x12,
                                        bool b13, bool b14, bool b15, bool b16, U32 k17, U32 k18, HandleArgument h19,
                                        HandleArgument h20, HandleArgument h21, HandleArgument h22, U32 k23) {
        return Create(I::NewFillAndStrokeGroup, h1, x2, h3, x4, f5, b6, h7, x8, f9, b10, h11, x12, b13, b14, b15, b16,
                      k17, k18, h19, h20, h21, h22, k23);
    }
    // Like `NewFillAndStrokeGroup`, but with `k19` put in after `k18`, so that the four handles
    // and the final integer each move up one place.
    static Handle NewFillAndStrokeGroupBPC(HandleArgument h1, Word x2, HandleArgument h3, Word x4, float f5, bool b6,
                                           HandleArgument h7, Word x8, float f9, bool b10, HandleArgument h11, Word x12,
                                           bool b13, bool b14, bool b15, bool b16, U32 k17, U32 k18, U32 k19,
                                           HandleArgument h20, HandleArgument h21, HandleArgument h22,
                                           HandleArgument h23, U32 k24) {
        return Create(I::NewFillAndStrokeGroupBPC, h1, x2, h3, x4, f5, b6, h7, x8, f9, b10, h11, x12, b13, b14, b15,
                      b16, k17, k18, k19, h20, h21, h22, h23, k24);
    }
};

} // namespace KUB_T_MT

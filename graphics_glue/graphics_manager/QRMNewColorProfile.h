/*
 * Passes requests for colour profiles to the manager's factory table: some by colour model, some
 * from ICC profiles, some that join profiles in a sequence. Each method hands its arguments on
 * unchanged and in the same order, and the class keeps no state.
 */
#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewColorProfileInterface.h"

namespace KUB_T_MT {

/// Makes colour profiles. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewColorProfile {
    using I = QRMNewColorProfileInterface;

public:
    // The makers for RGB, gray, CMYK and Lab share one signature, so the compiler can't notice
    // when the wrong one is called.
    static Handle NewRGBProfile(Word x1, U32 k2, bool b3, U32 k4) { return Create(I::NewRGBProfile, x1, k2, b3, k4); }
    static Handle NewGrayProfile(Word x1, U32 k2, bool b3, U32 k4) { return Create(I::NewGrayProfile, x1, k2, b3, k4); }
    static Handle NewCMYKProfile(Word x1, U32 k2, bool b3, U32 k4) { return Create(I::NewCMYKProfile, x1, k2, b3, k4); }
    static Handle NewLabProfile(Word x1, U32 k2, bool b3, U32 k4) { return Create(I::NewLabProfile, x1, k2, b3, k4); }
    static Handle NewICCProfileFromData(U32 k1, HandleArgument h2, bool b3, U32 k4) {
        return Create(I::NewICCProfileFromData, k1, h2, b3, k4);
    }
    // The second argument is a plain word here, but a handle in `NewICCProfileFromData`.
    static Handle NewICCProfileV2(U32 k1, Word x2, bool b3, U32 k4) {
        return Create(I::NewICCProfileV2, k1, x2, b3, k4);
    }
    static Handle NewProfileSequence(HandleArgument h1, HandleArgument h2, bool b3) {
        return Create(I::NewProfileSequence, h1, h2, b3);
    }
    static Handle NewProfileSequenceTransform(HandleArgument h1, HandleArgument h2, Word x3) {
        return Create(I::NewProfileSequenceTransform, h1, h2, x3);
    }
};

} // namespace KUB_T_MT

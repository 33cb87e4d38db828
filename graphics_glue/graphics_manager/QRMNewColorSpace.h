/*
 * Turns typed arguments into calls on the manager's factory table for colour spaces. The
 * device-like and calibrated makers pack their switches into one argument, while the others pass
 * theirs one by one. No state is kept; a space that builds on a profile, a function or another
 * space gets it as a handle, which must be made first.
 */
#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewColorSpaceInterface.h"

namespace KUB_T_MT {

/// Makes colour spaces. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewColorSpace {
    using I = QRMNewColorSpaceInterface;

public:
    // The position of a switch in `PackFlags` is what counts, so the order must stay as it is.
    static Handle NewBaseColorSpace(U32 family, bool b1, bool b2, bool b3, bool b4, bool b5, bool b6 = false) {
        return Create(I::NewBaseColorSpace, family, PackFlags(b1, b2, b3, b4, b5, b6));
    }
    // The first two switches are fixed at false, and `b4` and `b5` take the third and fourth
    // places: true and false are packed as false, false, true, false.
    static Handle NewUcrBgColorSpace(U32 k1, HandleArgument underColorRemoval, HandleArgument blackGeneration, bool b4,
                                     bool b5) {
        return Create(I::NewUcrBgColorSpace, k1, underColorRemoval, blackGeneration, PackFlags(false, false, b4, b5));
    }
    static Handle NewCalColorSpace(HandleArgument profile, bool b1, bool b2, bool b3, bool b4, bool b5) {
        return Create(I::NewCalColorSpace, profile, PackFlags(b1, b2, b3, b4, b5));
    }
    static Handle NewSeparationColorSpace(Word x1, HandleArgument h2, Word x3, bool b4, bool b5, float f6) {
        return Create(I::NewSeparationColorSpace, x1, h2, x3, b4, b5, f6);
    }
    static Handle NewSeparation2ColorSpace(Word x1, HandleArgument h2, HandleArgument h3, bool b4, bool b5, float f6) {
        return Create(I::NewSeparation2ColorSpace, x1, h2, h3, b4, b5, f6);
    }
    static Handle NewSeparation3ColorSpace(HandleArgument h1, U32 k2, bool b3) {
        return Create(I::NewSeparation3ColorSpace, h1, k2, b3);
    }
    static Handle NewDeviceNColorSpace(Word x1, HandleArgument h2, HandleArgument h3, HandleArgument h4, bool b5) {
        return Create(I::NewDeviceNColorSpace, x1, h2, h3, h4, b5);
    }
    // The short form, chosen by its four arguments: it passes null as the fourth, and its own `b4`
    // becomes `b5` of the long form.
    static Handle NewDeviceNColorSpace(Word x1, HandleArgument h2, HandleArgument h3, bool b4) {
        return NewDeviceNColorSpace(x1, h2, h3, nullptr, b4);
    }
    static Handle NewNChannelColorSpace(HandleArgument h1, bool b2) { return Create(I::NewNChannelColorSpace, h1, b2); }
    static Handle NewIndexedColorSpace(HandleArgument base, Word palette, U32 entries, U32 components, U32 encoding) {
        return Create(I::NewIndexedColorSpace, base, palette, entries, components, encoding);
    }
};

} // namespace KUB_T_MT

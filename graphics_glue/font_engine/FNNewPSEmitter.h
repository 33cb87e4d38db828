#pragma once

#include "graphics_manager/Factory.h"
#include "tables/FNNewPSEmitterInterface.h"

namespace KUB_T_MT {

/// Makes the objects that write texts as PostScript.
class FNNewPSEmitter {
    using I = FNNewPSEmitterInterface;

public:
    FNNewPSEmitter() { GetFNNewPSEmitterProcs(); }

    static Handle NewPSEmitter(HandleArgument h1) { return Call(I::NewPSEmitter, kOut, h1); }
};

} // namespace KUB_T_MT

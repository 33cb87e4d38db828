#pragma once

#include "tables/FNGDICacheInterface.h"

namespace KUB_T_MT {

/// Makes caches of the window system's fonts.
class FNGDICache {
    using I = FNGDICacheInterface;

public:
    FNGDICache() { GetFNGDICacheProcs(); }

    static Handle NewGDICache() { return Call(I::NewGDICache, kOut); }
};

} // namespace KUB_T_MT

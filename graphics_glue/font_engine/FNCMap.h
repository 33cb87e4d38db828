#pragma once

#include "font_engine/FNWrapper.h"
#include "graphics_manager/Factory.h"
#include "tables/FNCMapInterface.h"

namespace KUB_T_MT {

/// A map from character codes to glyphs.
class FNCMap : public TFNWrapper<FNCMapInterface> {
    using I = FNCMapInterface;

public:
    using TFNWrapper::TFNWrapper;

    static Handle NewCMap(HandleArgument h1, HandleArgument h2) { return Call(I::NewCMap, kOut, h1, h2); }
};

} // namespace KUB_T_MT

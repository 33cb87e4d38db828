#pragma once

#include "font_engine/FNWrapper.h"
#include "graphics_manager/Factory.h"
#include "tables/FNFeatureHarvestInterface.h"

namespace KUB_T_MT {

/// The glyphs that a font's features can lead to.
class FNFeatureHarvest : public TFNWrapper<FNFeatureHarvestInterface> {
    using I = FNFeatureHarvestInterface;

public:
    using TFNWrapper::TFNWrapper;
    FNFeatureHarvest() { GetFNFeatureHarvestProcs(); }

    static Handle NewFeatureHarvest(HandleArgument h1, Word x2, Word x3) {
        return Call(I::NewFeatureHarvest, kOut, h1, x2, x3);
    }
};

} // namespace KUB_T_MT

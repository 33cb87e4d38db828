#pragma once

#include "font_engine/FNWrapper.h"
#include "tables/FNFontSetInterface.h"

namespace KUB_T_MT {

/// The fonts among which a font is looked for.
class FNFontSet : public TFNWrapper<FNFontSetInterface> {
public:
    using TFNWrapper::TFNWrapper;
};

} // namespace KUB_T_MT

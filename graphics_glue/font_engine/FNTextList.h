#pragma once

#include "font_engine/FNText.h"
#include "tables/_t_FNTextListInterface.h"

namespace KUB_T_MT {

/// Texts that are drawn together.
class FNTextList : public TWrapper<_t_FNTextListInterface> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

#pragma once

#include "component_layer/Wrapper.h"
#include "tables/_t_FNTextInterface.h"

namespace KUB_T_MT {

/// Glyphs of a font at their places.
class FNText : public TWrapper<_t_FNTextInterface> {
    using I = _t_FNTextInterface;

public:
    using TWrapper::TWrapper;

    Box GetBoundingBox(const Matrix& matrix) const { return CallOwn(I::GetBoundingBox, &matrix, kOut); }
};

} // namespace KUB_T_MT

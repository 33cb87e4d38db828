#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMPaintInterface.h"

namespace KUB_T_MT {

/// What a path is filled with.
class CQRMPaint : public TWrapper<QRMPaintInterface> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

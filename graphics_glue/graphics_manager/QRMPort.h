#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMPort.h"

namespace KUB_T_MT {

/// Something to draw into.
class CQRMPort : public TWrapper<QRMPort> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

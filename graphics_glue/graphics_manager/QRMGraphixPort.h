#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMGraphixPort.h"

namespace KUB_T_MT {

/// A port that takes whole graphics.
class CQRMGraphixPort : public TWrapper<QRMGraphixPort> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

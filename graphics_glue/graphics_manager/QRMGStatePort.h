#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMGStatePort.h"
#include "tables/QRMPort.h"

namespace KUB_T_MT {

/// A port that keeps a graphics state.
class CQRMGStatePort : public TWrapper<QRMPort, QRMGStatePort> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

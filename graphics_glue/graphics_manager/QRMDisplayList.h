#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMDisplayListInterface.h"

namespace KUB_T_MT {

/// Recorded drawing, to be played into a port.
class CQRMDisplayList : public TWrapper<QRMDisplayListInterface> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

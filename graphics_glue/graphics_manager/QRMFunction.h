#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMFunctionInterface.h"

namespace KUB_T_MT {

/// A function of colour values.
class CQRMFunction : public TWrapper<IfNotNull<QRMFunctionInterface>> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

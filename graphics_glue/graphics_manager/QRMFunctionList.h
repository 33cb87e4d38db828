#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMFunctionListInterface.h"

namespace KUB_T_MT {

/// Functions in a row.
class CQRMFunctionList : public TWrapper<IfNotNull<QRMFunctionListInterface>> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

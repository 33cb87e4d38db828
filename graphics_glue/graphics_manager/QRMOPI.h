#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMOPIInterface.h"

namespace KUB_T_MT {

/// A reference to an image that is replaced in print.
class CQRMOPI : public TWrapper<IfNotNull<QRMOPIInterface>> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

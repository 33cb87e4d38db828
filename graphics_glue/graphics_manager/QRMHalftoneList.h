#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMHalftoneListInterface.h"

namespace KUB_T_MT {

/// Halftones, each for a colorant.
class CQRMHalftoneList : public TWrapper<IfNotNull<QRMHalftoneListInterface>> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

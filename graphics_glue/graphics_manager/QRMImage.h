#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMImageInterface.h"

namespace KUB_T_MT {

/// Pixels and their colour space.
class CQRMImage : public TWrapper<IfNotNull<QRMImageInterface>> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

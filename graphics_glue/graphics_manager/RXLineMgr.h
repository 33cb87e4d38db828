#pragma once

#include "component_layer/Wrapper.h"
#include "tables/RXLineMgrInterface.h"

namespace KUB_T_MT {

/// The pipeline of line segments in front of a port.
class CRXLineMgr : public TWrapper<RXLineMgrInterface> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

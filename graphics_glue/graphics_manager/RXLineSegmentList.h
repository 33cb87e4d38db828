#pragma once

#include "component_layer/Wrapper.h"
#include "tables/RXLineSegmentListInterface.h"

namespace KUB_T_MT {

/// Line segments in a row.
class CRXLineSegmentList : public TWrapper<RXLineSegmentListInterface> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

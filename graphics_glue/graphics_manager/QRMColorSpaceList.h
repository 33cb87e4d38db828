#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMColorSpaceListInterface.h"

namespace KUB_T_MT {

/// Colour spaces in a row.
class CQRMColorSpaceList : public TWrapper<QRMColorSpaceListInterface> {
public:
    using TWrapper::TWrapper;

    /// Counted.
    CQRMColorSpaceList& operator=(Handle list) { return *this = CQRMColorSpaceList(list); }
};

} // namespace KUB_T_MT

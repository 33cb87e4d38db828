#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMVirtualImageTile.h"

namespace KUB_T_MT {

/// One piece of an image that is made on demand.
class CQRMVirtualImageTile : public TWrapper<QRMVirtualImageTile> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

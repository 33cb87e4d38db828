#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMGraphicBaseInterface.h"

namespace KUB_T_MT {

/// Any graphic: a leaf or a group.
class CQRMGraphicBase : public TWrapper<QRMGraphicBaseInterface> {
    using I = QRMGraphicBaseInterface;

public:
    using TWrapper::TWrapper;

    CQRMGraphicBase GetClone() const { return CQRMGraphicBase(CallOwn(I::GetClone, kOut)); }
};

} // namespace KUB_T_MT

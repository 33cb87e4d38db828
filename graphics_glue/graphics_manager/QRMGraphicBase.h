#pragma once

#include "component_layer/Wrapper.h"
#include "graphics_manager/QRMGraphicGroup.h"
#include "tables/QRMGraphicBaseInterface.h"

namespace KUB_T_MT {

/// Any graphic: a leaf or a group.
class CQRMGraphicBase : public TWrapper<QRMGraphicBaseInterface> {
    using I = QRMGraphicBaseInterface;

public:
    using TWrapper::TWrapper;

    CQRMGraphicBase GetClone() const { return CQRMGraphicBase(CallOwn(I::GetClone, kOut)); }

    /// Empty for a root, and for a parent that is no group.
    CQRMGraphicGroup GetParentGraphic() const { return CQRMGraphicGroup(CallOwn(I::GetParentGraphic, kOut)); }
};

} // namespace KUB_T_MT

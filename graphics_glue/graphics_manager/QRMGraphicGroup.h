#pragma once

#include "component_layer/Wrapper.h"
#include "graphics_manager/QRMGraphic.h"
#include "tables/QRMGraphicBaseInterface.h"
#include "tables/QRMGraphicGroupInterface.h"

namespace KUB_T_MT {

/// A graphic that holds others.
class CQRMGraphicGroup : public TWrapper<QRMGraphicBaseInterface, Later<QRMGraphicGroupInterface>> {
public:
    CQRMGraphicGroup() = default;
    /// Counted. Empty for null and for a graphic of another type, but with the table that every graphic has.
    explicit CQRMGraphicGroup(Handle graphic) : TWrapper(graphic, kCounted) {
        if (graphic && CQRMGraphic::GetType(graphic) == CQRMGraphic::kGroupType)
            CompleteTable<QRMGraphicGroupInterface>();
        else
            SetReference({});
    }
};

} // namespace KUB_T_MT

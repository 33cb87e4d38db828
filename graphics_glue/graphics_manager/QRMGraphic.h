#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMGraphicInterface.h"

namespace KUB_T_MT {

/// What the manager tells about any graphic. A missing interface raises.
class CQRMGraphic {
public:
    static constexpr U32 kGroupType = 1;

    static U32 GetType(HandleArgument graphic) { return Call(QRMGraphicInterface::GetType, graphic, kOut); }
};

} // namespace KUB_T_MT

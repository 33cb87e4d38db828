#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphixCapturePortInterface.h"

namespace KUB_T_MT {

/// Makes ports that capture what is drawn. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewGraphixCapturePort {
    using I = QRMNewGraphixCapturePortInterface;

public:
    static Handle NewPort(HandleArgument target) { return Create(I::NewPort, target); }
    /// A GState port that draws into a new capture port. Null when no such GState port can be made; without the
    /// interface of the capture port it raises "couldn't get signature".
    static Handle NewCapturePort(HandleArgument target, U32 k2);
};

} // namespace KUB_T_MT

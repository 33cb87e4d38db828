/*
 * Chains two factories: a new capture port becomes the target of a new GState port.
 */
#include "graphics_manager/QRMNewGraphixCapturePort.h"

#include "graphics_manager/QRMGraphixPort.h"
#include "graphics_manager/QRMNewGStateToGraphixPort.h"

namespace KUB_T_MT {

Handle CQRMNewGraphixCapturePort::NewCapturePort(HandleArgument target, U32 k2) {
    // Checked first, so that no capture port is made in vain.
    if (!StaticTable<QRMNewGStateToGraphixPortInterface>::Init()) return nullptr;
    const CQRMGraphixPort capture(NewPort(target), kAdopted);
    return CQRMNewGStateToGraphixPort::NewPort(capture, k2);
}

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/QRMConstDictionary.h"
#include "graphics_manager/QRMImage.h"
#include "graphics_manager/QRMPaint.h"

namespace KUB_T_MT {

/// Is asked while artwork is flattened, on any thread; the events are named by their place in the manager's table. What
/// an operation returns is handed over to the manager, and what it throws reaches it as an error.
class CQRMFlattenerEventsHandler {
public:
    virtual ~CQRMFlattenerEventsHandler() = default;

    virtual bool OnImage(const CQRMImage& image) = 0;
    virtual bool OnEvent5(U32 value) = 0;
    virtual ContainerRef OnEvent6() = 0;
    virtual ContainerRef OnEvent7(U32 value) = 0;
    virtual ContainerRef OnPaint(U32 value, const CQRMPaint& paint) = 0;
    /// `p` and `q` are further results, and empty on entry.
    virtual U32 OnDictionary(const CQRMConstDictionary& dictionary, U32 a, U32 b, ContainerRef& p, ContainerRef& q) = 0;
    virtual ContainerRef OnEvent10() = 0;
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/KUBPositionableStream.h"

namespace KUB_T_MT {

// The halftones that are made of thresholds. Values are in the order in which the graphics manager reports them, and a
// copy shares the stream.

struct QRMHalftoneType6Params {
    U32 first = 0, second = 0;
    CKUBPositionableStream thresholds;
};

struct QRMHalftoneType10Params {
    U32 first = 0, second = 0;
    CKUBPositionableStream thresholds;
};

struct QRMHalftoneType16Params {
    U32 first = 0, second = 0, third = 0, fourth = 0;
    CKUBPositionableStream thresholds;
};

} // namespace KUB_T_MT

#pragma once

#include "component_layer/References.h"

namespace KUB_T_MT {

/// A path that the client keeps: its elements from `start` to `end`, and their points. It owns nothing.
struct QRMPathPoints {
    const U32* start = nullptr;
    const U32* end = nullptr;
    const void* points = nullptr;

    Size GetElementCount() const { return end - start; }
};

} // namespace KUB_T_MT

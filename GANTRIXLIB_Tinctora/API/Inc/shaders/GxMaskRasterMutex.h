#pragma once

#include <mutex>

namespace Tinctora {

/// Scanning a shading mask changes it, and engines may share one: an engine holds this while it looks at a mask.
inline std::mutex& GxGetMaskRasterMutex() {
    static std::mutex mutex;
    return mutex;
}

} // namespace Tinctora

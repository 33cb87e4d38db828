#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewImageInterface.h"

namespace KUB_T_MT {

/// Makes images. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewImage {
    using I = QRMNewImageInterface;

public:
    static Handle NewImage(HandleArgument colorSpace, const Box* bounds, U32 bitsPerPixel,
                           const SharedBufferRef& pixels, U32 k5, U32 k6, Word x7, Word x8, HandleArgument h9,
                           Word x10) {
        return Create(I::NewImage, colorSpace, bounds, bitsPerPixel, pixels, k5, k6, x7, x8, h9, x10);
    }
};

} // namespace KUB_T_MT

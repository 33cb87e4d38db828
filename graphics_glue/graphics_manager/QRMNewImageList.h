#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewImageListInterface.h"

namespace KUB_T_MT {

/// Makes lists of images. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewImageList {
    using I = QRMNewImageListInterface;

public:
    static Handle NewImageList(Word x1) { return Create(I::NewImageList, x1); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/KUBContainerBase.h"
#include "graphics_manager/QRMImage.h"
#include "graphics_manager/QRMVirtualImageTile.h"
#include "tables/QRMVirtualImageIteratorContainer.h"

namespace KUB_T_MT {

/// Gives the tiles of an image that is made on demand. A result is empty when there is none.
class CQRMVirtualImageIterator : public TKUBContainerBase<QRMVirtualImageIteratorContainer> {
    using I = QRMVirtualImageIteratorContainer;

public:
    using TKUBContainerBase::TKUBContainerBase;

    virtual CQRMVirtualImageTile GetTile() { return WrapOrEmpty<CQRMVirtualImageTile>(CallOwn(I::GetTile, kOut)); }
    virtual CQRMImage GetTileImage() { return {CallOwn(I::GetTileImage, kOut), kCounted}; }
};

} // namespace KUB_T_MT

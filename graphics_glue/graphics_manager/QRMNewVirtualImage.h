#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMVirtualImageData.h"
#include "tables/QRMNewVirtualImageInterface.h"

#include <memory>

namespace KUB_T_MT {

/// Makes the containers of images that the client delivers tile by tile. A new handle has no reference yet; it is null
/// when the interface is missing.
class CQRMNewVirtualImage {
    using I = QRMNewVirtualImageInterface;

public:
    /// The manager owns the client from the call on. Without the interface it is deleted.
    static Handle NewVirtualImageIterator(std::unique_ptr<CQRMVirtualImageIteratorData> client);
    static Handle NewVirtualImageProducer(std::unique_ptr<CQRMVirtualImageProducerData> client);
    static Handle NewVirtualImageTile(HandleArgument h1, Word x2, U32 k3) {
        return CallIfAvailable(I::NewVirtualImageTile, h1, x2, k3);
    }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewGraphixResourcePortInterface.h"

namespace KUB_T_MT {

/// Makes graphix ports that note what artwork uses. The caller adopts a new handle; it is null when the interface is
/// missing.
class CQRMNewGraphixResourcePort {
    using I = QRMNewGraphixResourcePortInterface;

public:
    static Handle NewPort() { return Create(I::NewPort); }
};

} // namespace KUB_T_MT

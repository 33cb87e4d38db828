#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewDictionaryInterface.h"

namespace KUB_T_MT {

/// Makes dictionaries. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewDictionary {
    using I = QRMNewDictionaryInterface;

public:
    static Handle NewDictionary() { return Create(I::NewDictionary); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewFunctionListInterface.h"

namespace KUB_T_MT {

/// Makes lists of functions. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewFunctionList {
    using I = QRMNewFunctionListInterface;

public:
    static Handle NewFunctionList(Word x1) { return Create(I::NewFunctionList, x1); }
};

} // namespace KUB_T_MT

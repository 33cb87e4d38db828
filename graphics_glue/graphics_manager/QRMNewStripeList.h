#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewStripeListInterface.h"

namespace KUB_T_MT {

/// Makes the stripes of compound strokes. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewStripeList {
    using I = QRMNewStripeListInterface;

public:
    static Handle NewEmptyStripeList(bool b1) { return Create(I::NewEmptyStripeList, b1); }
    static Handle NewSingleStripeList(Word x1, bool b2) { return Create(I::NewSingleStripeList, x1, b2); }
};

} // namespace KUB_T_MT

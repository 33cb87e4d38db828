#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMNewStripeListInterface.h"
#include "tables/QRMStripeListInterface.h"

namespace KUB_T_MT {

/// The stripes that lie side by side in a stroke. A new one is empty when its factory is missing.
class CQRMStripeList : public TWrapper<QRMStripeListInterface> {
    using New = QRMNewStripeListInterface;

public:
    using TWrapper::TWrapper;
    /// A new one without stripes.
    explicit CQRMStripeList(bool flag) : TWrapper(Create(New::NewEmptyStripeList, flag), kAdopted) {}
    /// A new one with one stripe.
    CQRMStripeList(Word stripe, bool flag) : TWrapper(Create(New::NewSingleStripeList, stripe, flag), kAdopted) {}
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/QRMStripeList.h"
#include "tables/QRMNewStrokeParameterInterface.h"
#include "tables/QRMStrokeParameterInterface.h"

namespace KUB_T_MT {

/// How a path is stroked. A new one is empty when its factory is missing.
class CQRMStrokeParameter : public TWrapper<QRMStrokeParameterInterface> {
    using New = QRMNewStrokeParameterInterface;

public:
    using TWrapper::TWrapper;
    CQRMStrokeParameter(Word x1, U32 k2) : TWrapper(Create(New::NewStrokeParameters, x1, k2), kAdopted) {}
    CQRMStrokeParameter(const CQRMStripeList& stripes, Word x2, U32 k3)
        : TWrapper(Create(New::NewStrokeStripesAndParameters, stripes, x2, k3), kAdopted) {}
};

} // namespace KUB_T_MT

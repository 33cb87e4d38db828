#pragma once

#include "component_layer/Wrapper.h"
#include "graphics_manager/QRMFunctionList.h"
#include "tables/QRMFunctionInterface.h"

namespace KUB_T_MT {

/// A function of colour values.
class CQRMFunction : public TWrapper<IfNotNull<QRMFunctionInterface>> {
    using I = QRMFunctionInterface;

public:
    using TWrapper::TWrapper;

    /// The functions that this one joins. No error of the manager is raised.
    CQRMFunctionList GetStitchFunctionData(Word x1, Word x2) const {
        Handle list = nullptr;
        IgnoreError(InvokeOwn(I::GetStitchFunctionData, &list, x1, x2));
        return {list, kCounted};
    }
};

} // namespace KUB_T_MT

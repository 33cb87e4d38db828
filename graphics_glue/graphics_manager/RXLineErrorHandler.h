#pragma once

#include "graphics_manager/KUBContainerBase.h"
#include "tables/RXLineErrorHandlerInterface.h"

namespace KUB_T_MT {

/// Is told of the errors in a pipeline of line segments. Its container is always null.
class CRXLineErrorHandler : public TKUBContainerBase<RXLineErrorHandlerInterface> {
public:
    CRXLineErrorHandler() : TKUBContainerBase(Handle{}) {}

    /// The answer is not raised: the caller gets it, with its reference.
    virtual kestrel::Error Error(const CKUBError& error, bool flag) {
        return InvokeOwn(RXLineErrorHandlerInterface::Error, error, flag, 0);
    }
};

} // namespace KUB_T_MT

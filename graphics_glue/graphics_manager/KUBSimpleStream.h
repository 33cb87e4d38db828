#pragma once

#include "component_layer/KUBStreamProcs.h"

namespace KUB_T_MT {

/// Bytes that are read or written once, from the front.
class CKUBSimpleStream : public TWrapper<KUBSimpleStream> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT

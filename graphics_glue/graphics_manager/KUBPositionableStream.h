#pragma once

#include "component_layer/KUBStreamProcs.h"
#include "tables/KUBStreamFactoryInterface.h"

namespace KUB_T_MT {

/// A stream that can go to any position.
class CKUBPositionableStream : public TWrapper<KUBSimpleStream, KUBRewindableStream, KUBPositionableStream> {
public:
    using TWrapper::TWrapper;

    /// One in memory, without bytes yet. Raises "couldn't get signature" when the stream factory is missing.
    static CKUBPositionableStream NewMemoryStream() {
        return CKUBPositionableStream(Create(KUBStreamFactoryInterface::NewPositionableMemoryStream));
    }
};

} // namespace KUB_T_MT

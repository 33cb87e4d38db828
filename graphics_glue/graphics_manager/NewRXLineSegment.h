#pragma once

#include "graphics_manager/RXExternalColorConvSegment.h"
#include "tables/NewRXLineSegmentInterface.h"

#include <memory>

namespace KUB_T_MT {

/// Makes line segments. A missing interface throws its KSTException.
class NewRXLineSegment {
    using I = NewRXLineSegmentInterface;

public:
    static Handle NewBasicRXLineSegment() { return Call(I::NewBasicRXLineSegment); }
    static Handle NewBasicRXColorConvSegment() { return Call(I::NewBasicRXColorConvSegment); }

    /// The new segment owns the client, and has no reference yet. When none is made, the client is deleted.
    static Handle NewExternalRXLineSegmentHandle(std::unique_ptr<CRXExternalLineSegment> client);
    static Handle NewExternalRXColorConvSegmentHandle(std::unique_ptr<CRXExternalColorConvSegment> client);

    /// The same in a wrapper, which has no port table. When no segment is made, they throw a KSTException.
    static CRXLineSegment NewExternalRXLineSegment(std::unique_ptr<CRXExternalLineSegment> client) {
        return CRXLineSegment::WithoutPortTable(NewExternalRXLineSegmentHandle(std::move(client)));
    }
    static CRXLineSegment NewExternalRXColorConvSegment(std::unique_ptr<CRXExternalColorConvSegment> client) {
        return CRXLineSegment::WithoutPortTable(NewExternalRXColorConvSegmentHandle(std::move(client)));
    }
};

} // namespace KUB_T_MT

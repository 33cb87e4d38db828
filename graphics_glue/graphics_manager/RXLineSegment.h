#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMPort.h"
#include "tables/RXLineSegment.h"

namespace KUB_T_MT {

/// A link of a pipeline: a port that hands on what is drawn into it.
class CRXLineSegment : public TWrapper<Later<QRMPort>, Later<RXLineSegment>> {
public:
    CRXLineSegment() = default;
    /// Counted. Null raises "couldn't get signature".
    explicit CRXLineSegment(Handle segment) : TWrapper(segment) {
        CompleteTable<QRMPort>();
        CompleteSegmentPart();
    }
    /// Looks the port table up again, so it raises for an empty wrapper.
    CRXLineSegment(const CRXLineSegment& other) : TWrapper(other) { CompleteTable<QRMPort>(); }
    CRXLineSegment(CRXLineSegment&&) = default;
    CRXLineSegment& operator=(const CRXLineSegment&) = default;
    CRXLineSegment& operator=(CRXLineSegment&&) = default;

    /// Counted, for a segment that the client implements. Null throws a KSTException.
    static CRXLineSegment WithoutPortTable(Handle segment) {
        CRXLineSegment wrapper;
        wrapper.SetReference({segment, kCounted});
        wrapper.CompleteSegmentPart();
        return wrapper;
    }

private:
    void CompleteSegmentPart() {
        if (!*this) throw KSTException("null RXLineSegment passed to CRXLineSegment constructor");
        CompleteTable<RXLineSegment>();
    }
};

} // namespace KUB_T_MT

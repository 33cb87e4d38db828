#pragma once

#include "graphics_manager/RXLineSegment.h"
#include "tables/RXColorConvSegment.h"

namespace KUB_T_MT {

/// A segment that converts colours.
class CRXColorConvSegment : public CRXLineSegment {
public:
    CRXColorConvSegment() = default;
    /// Counted. Raises "invalid container" for a segment of another kind.
    explicit CRXColorConvSegment(Handle segment)
        : CRXLineSegment(segment), mColorConvTable(ObjectTable<RXColorConvSegment>::Of(segment)) {}

    const ProcEntry* GetColorConvTable() const { return mColorConvTable; }

private:
    const ProcEntry* mColorConvTable = nullptr;
};

} // namespace KUB_T_MT

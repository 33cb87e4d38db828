#pragma once

#include "component_layer/Wrapper.h"
#include "graphics_manager/QRMColorSpace.h"
#include "graphics_manager/QRMDisplayListPort.h"
#include "graphics_manager/QRMFunction.h"
#include "graphics_manager/QRMGraphicGroup.h"
#include "tables/QRMPaintInterface.h"

namespace KUB_T_MT {

/// What a path is filled with.
class CQRMPaint : public TWrapper<QRMPaintInterface> {
    using I = QRMPaintInterface;

public:
    using TWrapper::TWrapper;

    /// The cell of a pattern, in one of three forms, and what it is painted with. Any pointer may be null. No error of
    /// the manager is raised; but a port that is asked for and not given raises "couldn't get signature".
    void GetPatternParameters(CQRMDisplayListPort* cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint, Word a7,
                              CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const;
    void GetPatternParameters2(CQRMDisplayList& cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint, Word a7,
                               CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const;
    void GetPatternParameters2(CQRMGraphicGroup& cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint, Word a7,
                               CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const;

private:
    template <class Cell>
    void GetPattern(auto method, Cell* cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint, Word a7,
                    CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const;
};

} // namespace KUB_T_MT

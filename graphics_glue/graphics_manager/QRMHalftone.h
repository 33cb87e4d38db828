#pragma once

#include "graphics_manager/QRMFunction.h"
#include "graphics_manager/QRMHalftoneList.h"
#include "graphics_manager/QRMHalftoneParams.h"
#include "tables/QRMHalftoneInterface.h"

namespace KUB_T_MT {

/// A halftone of one of PostScript's dictionary types. No error of the manager is raised: what it leaves out is zero or
/// empty, and missing thresholds are a stream without bytes.
class CQRMHalftone : public TWrapper<IfNotNull<QRMHalftoneInterface>> {
    using I = QRMHalftoneInterface;

public:
    using TWrapper::TWrapper;

    U32 GetInfo() const;
    void GetParametersType1(Word a, Word b, CQRMFunction& spot, bool* flag, CQRMFunction& transfer, Word x6) const;
    void GetParametersType5(CQRMHalftone& halftone, CQRMHalftoneList& list) const;
    void GetParametersType6(QRMHalftoneType6Params& params, CQRMFunction& transfer, Word x3) const;
    void GetParametersType10(QRMHalftoneType10Params& params, CQRMFunction& transfer, Word x3) const;
    void GetParametersType16(QRMHalftoneType16Params& params, CQRMFunction& transfer, Word x3) const;

private:
    template <size_t valueCount, class Params>
    void GetThresholdParameters(auto method, Params& params, CQRMFunction& transfer, Word x3) const;
};

} // namespace KUB_T_MT

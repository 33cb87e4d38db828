#pragma once

#include "graphics_manager/QRMDisplayList.h"
#include "tables/QRMDisplayListPortInterface.h"
#include "tables/QRMPort.h"

namespace KUB_T_MT {

/// A port that records what is drawn into it.
class CQRMDisplayListPort : public TWrapper<QRMPort, QRMDisplayListPortInterface> {
    using I = QRMDisplayListPortInterface;

public:
    using TWrapper::TWrapper;

    CQRMDisplayList GetDisplayList() const { return CQRMDisplayList(CallOwn(I::GetDisplayList, kOut)); }
};

} // namespace KUB_T_MT

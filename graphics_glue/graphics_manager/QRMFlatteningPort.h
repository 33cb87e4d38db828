#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMColorSpace.h"
#include "graphics_manager/QRMFlatSettings.h"
#include "graphics_manager/QRMPort.h"
#include "tables/QRMFlatteningPortInterface.h"
#include "tables/QRMGStatePort.h"

namespace KUB_T_MT {

/// A port that turns transparent artwork into opaque pieces.
class CQRMFlatteningPort : public TWrapper<QRMPort, QRMGStatePort, QRMFlatteningPortInterface> {
    using I = QRMFlatteningPortInterface;

public:
    using TWrapper::TWrapper;
    /// A new one. Raises "couldn't get signature" when the interface is missing.
    CQRMFlatteningPort(HandleArgument h1, HandleArgument h2, Word x3)
        : TWrapper(CallIfAvailable(I::NewFlatPort, h1, h2, x3, kOut)) {}
    /// Empty when the port says that it is of another kind.
    explicit CQRMFlatteningPort(const CQRMPort& port) : TWrapper(port.GetHandle()) {
        if (!CallOwn(QRMGStatePort::IsGStatePort)) SetReference({});
        if (!GetTable<I>() || !CallOwn(I::IsFlatteningPort)) SetReference({});
    }

    CQRMColorSpace GetCompositeColorSpace() const { return CQRMColorSpace(CallOwn(I::GetCompositeColorSpace)); }

    CQRMFlatSettings GetSettings() const { return CQRMFlatSettings(CallOwn(I::GetSettings, kOut)); }
    /// Raises what goes wrong, and so always gives true.
    bool ShowPageB(HandleArgument h1, HandleArgument h2) {
        CallOwn(I::ShowPageB, h1, h2);
        return true;
    }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/QRMFlatSettings.h"
#include "graphics_manager/QRMFlatteningPort.h"
#include "tables/QRMFlatteningPortManagerInterface.h"

namespace KUB_T_MT {

/// Flattens a page tile by tile. Without the interface, all but the empty wrapper throw its KSTException.
class CQRMFlatteningPortManager : public TWrapper<QRMFlatteningPortManagerInterface> {
    using I = QRMFlatteningPortManagerInterface;

public:
    using TWrapper::TWrapper;
    CQRMFlatteningPortManager(HandleArgument h1, HandleArgument h2, Word x3, U32 k4, float f5, float f6)
        : TWrapper(Call(I::NewManager, h1, h2, x3, k4, f5, f6, kOut)) {}

    Box GetCurrentTile() const { return CallOwn(I::GetCurrentTile, kOut); }
    CQRMFlatteningPort GetFlatteningPortForCurrentTile() const {
        return CQRMFlatteningPort(CallOwn(I::GetFlatteningPortForCurrentTile, kOut));
    }

    CQRMFlatSettings GetSettings() const { return CQRMFlatSettings(CallOwn(I::GetSettings, kOut)); }
    U32 GetNumberOfTiles() const { return CallOwn(I::GetNumberOfTiles, kOut); }
    /// Whether there is one.
    bool NextTile() { return CallOwn(I::NextTile, kOut); }
    /// Shows the current tile and every later one. Each tile's port takes the place of the first two arguments.
    void ShowPageB(HandleArgument, HandleArgument, HandleArgument h3) {
        for (bool more = true; more;) {
            CQRMFlatteningPort port = GetFlatteningPortForCurrentTile();
            port.ShowPageB(port, h3);
            more = NextTile();
        }
    }
};

} // namespace KUB_T_MT

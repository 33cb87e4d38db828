#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewPrintPSResInfoInterface.h"

namespace KUB_T_MT {

/// Makes containers around the callbacks of a `CQRMPrintPSResInfoClient`. A new handle has no reference yet; it is null
/// when the interface is missing.
class CQRMNewPrintPSResInfo {
    using I = QRMNewPrintPSResInfoInterface;

public:
    static Handle NewPrintPSResInfoClient(Client client, ValueProc fontNeeded, ValueProc fontSupplied,
                                          ValueProc procNeeded, ValueProc procSupplied, ValueProc ink, ValueProc nInk,
                                          ValueProc rgbColor, ValueProc cmykCustomColor, ValueProc cmykProcessColor,
                                          ProcessColorsProc processColorsUsed, DeleteProc release) {
        return CallIfAvailable(I::NewPrintPSResInfoClient, client, fontNeeded, fontSupplied, procNeeded, procSupplied,
                               ink, nInk, rgbColor, cmykCustomColor, cmykProcessColor, processColorsUsed, release);
    }
};

} // namespace KUB_T_MT

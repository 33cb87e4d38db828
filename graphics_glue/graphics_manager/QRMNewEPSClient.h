#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewEPSClientInterface.h"

namespace KUB_T_MT {

/// Makes containers around the callbacks of a `CQRMEPSClient`. A new handle has no reference yet; it is null when the
/// interface is missing.
class CQRMNewEPSClient {
    using I = QRMNewEPSClientInterface;

public:
    static Handle NewEPSClient(Client client, GetNumberProc getType, PlayProc playArtwork,
                               GetNumberProc getInjectionType, GetHandleProc getResourceServer, GetHandleProc getOPI,
                               GetFontStreamProc getFontStream, InjectContentProc injectContent, PlayProc playEPS,
                               GetNumberProc examineArtwork, DeleteProc release) {
        return CallIfAvailable(I::NewEPSClient, client, getType, playArtwork, getInjectionType, getResourceServer,
                               getOPI, getFontStream, injectContent, playEPS, examineArtwork, release);
    }
};

} // namespace KUB_T_MT

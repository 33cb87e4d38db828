#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/KUBSimpleStream.h"
#include "graphics_manager/QRMPrintPSResInfoClient.h"
#include "tables/QRMEPSContainer.h"

namespace KUB_T_MT {

/// Encapsulated PostScript, and the artwork that stands for it.
class CQRMEPSClient : public TKUBContainerBase<QRMEPSContainer> {
    using I = QRMEPSContainer;

public:
    using TKUBContainerBase::TKUBContainerBase;

    /// Both raise what goes wrong, and so always give true.
    virtual bool PlayArtwork(HandleArgument port) {
        CallOwn(I::PlayArtwork, port);
        return true;
    }
    virtual bool PlayEPS(HandleArgument port) {
        CallOwn(I::PlayEPS, port);
        return true;
    }

    /// Both are empty when there is none.
    CQRMPrintPSResInfoClient GetEPSResourceServer() const {
        return WrapOrEmpty<CQRMPrintPSResInfoClient>(CallOwn(I::GetEPSResourceServer, kOut));
    }
    CKUBSimpleStream GetFontPSStream(HandleArgument font) const {
        return WrapOrEmpty<CKUBSimpleStream>(CallOwn(I::GetFontPSStream, font, kOut));
    }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/KUBSimpleStream.h"
#include "graphics_manager/QRMOPI.h"
#include "graphics_manager/QRMPrintPSResInfoClient.h"
#include "tables/QRMEPSContainer.h"

namespace KUB_T_MT {

class CQRMEPSClientData;

/// Encapsulated PostScript, and the artwork that stands for it.
class CQRMEPSClient : public TKUBContainerBase<QRMEPSContainer> {
    using I = QRMEPSContainer;

public:
    using TKUBContainerBase::TKUBContainerBase;
    /// A new container, which owns `data`. Without its factory the data are deleted, and "couldn't get signature" is
    /// raised.
    explicit CQRMEPSClient(std::unique_ptr<CQRMEPSClientData> data);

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

    /// Empty when there is none.
    CQRMOPI GetOPI() const { return {CallOwn(I::GetOPI, kOut), kCounted}; }
    U32 GetType() const { return CallOwn(I::GetType, kOut); }
    U32 GetInjectionType() const { return CallOwn(I::GetInjectionType, kOut); }
    void InjectEPSContent(HandleArgument stream, HandleArgument h2) { CallOwn(I::InjectEPSContent, stream, h2); }
    bool ExamineArtwork() const { return CallOwn(I::ExamineArtwork, kOut); }
};

} // namespace KUB_T_MT

#pragma once

#include "graphics_manager/KUBSimpleStream.h"
#include "graphics_manager/QRMGStatePort.h"
#include "graphics_manager/QRMOPI.h"
#include "graphics_manager/QRMPort.h"
#include "graphics_manager/QRMPrintPSResInfoClient.h"

namespace KUB_T_MT {

/// The program's own side of a `CQRMEPSClient`. The manager calls it on any thread, and gets what it throws as an
/// error.
class CQRMEPSClientData {
public:
    explicit CQRMEPSClientData(U32 type) : mType(type) {}
    virtual ~CQRMEPSClientData() = default;

    U32 GetType() const { return mType; }

    /// Not zero for success.
    virtual U32 PlayArtwork(CQRMPort port) = 0;
    virtual bool ExamineArtwork() = 0;
    virtual U32 GetInjectionType() = 0;
    /// The result is handed over to the manager.
    virtual CQRMPrintPSResInfoClient GetEPSResourceServer() = 0;
    /// These two results are only lent: keep a reference for as long as the manager may use them.
    virtual CQRMOPI GetOPI() = 0;
    virtual CKUBSimpleStream GetFontPSStream(Handle font) = 0;
    virtual void InjectEPSContent(CKUBSimpleStream& stream, Handle h2) = 0;
    /// Not zero for success.
    virtual U32 PlayEPS(CQRMGStatePort port) = 0;

private:
    const U32 mType;
};

} // namespace KUB_T_MT

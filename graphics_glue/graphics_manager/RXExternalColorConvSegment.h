#pragma once

#include "graphics_manager/QRMColorSpace.h"
#include "graphics_manager/RXExternalLineSegment.h"

namespace KUB_T_MT {

/// A segment of the program's own that also converts colours. The paints and colour spaces that it returns are handed
/// over.
class CRXExternalColorConvSegment : public CRXExternalLineSegment {
public:
    /// What the manager is given when it makes the segment.
    struct Values {
        Word first = 0, second = 0;
        U32 third = 0, fourth = 0;
    };

    explicit CRXExternalColorConvSegment(const Values& values, CRXLineSegment next = {})
        : CRXExternalLineSegment(std::move(next)), mValues(values) {}

    const Values& GetValues() const { return mValues; }

    virtual CQRMPaint ConvertPaint(const CQRMPaint& paint, bool a, bool b, Word c) = 0;
    /// In both, `flag` is null when the manager does not ask for it.
    virtual CQRMPaint WillConvert(const CQRMPaint& paint, bool a, bool* flag) = 0;
    virtual CQRMColorSpace WillConvertColorSpace(const CQRMColorSpace& colorSpace, bool a, bool* flag) = 0;
    virtual bool UsesQRMColorConversion(const CQRMColorSpace& colorSpace) = 0;
    virtual Word ConvertColors(const CQRMColorSpace& from, const CQRMColorSpace& to, U32 k3, Word x4, U32 k5, Word x6,
                               U32 k7, Word x8) = 0;
    virtual Word ConvertOneColor(CQRMColorSpace from, const CQRMColorSpace& to, Word x3, Word x4, Word x5) = 0;
    virtual bool GetCurrentOverPrint() = 0;
    virtual Byte GetCurrentOverPrintMode() = 0;
    virtual bool CloneToNewCSPossible(const CQRMPaint& paint) = 0;
    virtual bool WillHandleAlphaChannels() = 0;

private:
    const Values mValues;
};

/// The procs through which the manager reaches the operations that this class adds.
RXClientColorConvTable& FillClientColorConvTable(RXClientColorConvTable& table);

} // namespace KUB_T_MT

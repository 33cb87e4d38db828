#pragma once

#include "graphics_manager/KUBContainerBase.h"
#include "tables/QRMPrintPSResInfo.h"

#include <memory>

namespace KUB_T_MT {

class CQRMPrintPSResInfoClientData;

/// Is told which resources a PostScript job needs and supplies. No error is raised: the caller gets it, with its
/// reference.
class CQRMPrintPSResInfoClient : public TKUBContainerBase<QRMPrintPSResInfo> {
    using I = QRMPrintPSResInfo;

public:
    using TKUBContainerBase::TKUBContainerBase;
    /// A new container, which owns `data`. Without its factory the data are deleted, and "couldn't get signature" is
    /// raised.
    explicit CQRMPrintPSResInfoClient(std::unique_ptr<CQRMPrintPSResInfoClientData> data);

    virtual Error FontNeeded(Word a, Word b, Word c) { return InvokeOwn(I::FontNeeded, a, b, c); }
    virtual Error FontSupplied(Word a, Word b, Word c) { return InvokeOwn(I::FontSupplied, a, b, c); }
    virtual Error ProcNeeded(Word a, Word b, Word c) { return InvokeOwn(I::ProcNeeded, a, b, c); }
    virtual Error ProcSupplied(Word a, Word b, Word c) { return InvokeOwn(I::ProcSupplied, a, b, c); }
    virtual Error Ink(Word a, Word b, Word c) { return InvokeOwn(I::Ink, a, b, c); }
    virtual Error NInk(Word a, Word b, Word c) { return InvokeOwn(I::NInk, a, b, c); }
    virtual Error RGBColor(Word a, Word b, Word c) { return InvokeOwn(I::RGBColor, a, b, c); }
    virtual Error CMYKCustomColor(Word a, Word b, Word c) { return InvokeOwn(I::CMYKCustomColor, a, b, c); }
    virtual Error CMYKProcessColor(Word a, Word b, Word c) { return InvokeOwn(I::CMYKProcessColor, a, b, c); }
    virtual Error ProcessColorsUsed(bool* cyan, bool* magenta, bool* yellow, bool* black) {
        Byte c = 0, m = 0, y = 0, k = 0;
        const Error error = InvokeOwn(I::ProcessColorsUsed, &c, &m, &y, &k);
        std::tie(*cyan, *magenta, *yellow, *black) = std::tuple(c != 0, m != 0, y != 0, k != 0);
        return error;
    }
};

} // namespace KUB_T_MT

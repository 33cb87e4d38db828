#pragma once

#include "component_layer/References.h"

namespace KUB_T_MT {

/// The program's own side of a `CQRMPrintPSResInfoClient`. The manager takes over a result's reference. Nothing is
/// caught on the way, so no operation should throw.
class CQRMPrintPSResInfoClientData {
public:
    virtual ~CQRMPrintPSResInfoClientData() = default;

    virtual Error FontNeeded(Word a, Word b, Word c) = 0;
    virtual Error FontSupplied(Word a, Word b, Word c) = 0;
    virtual Error ProcNeeded(Word a, Word b, Word c) = 0;
    virtual Error ProcSupplied(Word a, Word b, Word c) = 0;
    virtual Error Ink(Word a, Word b, Word c) = 0;
    virtual Error NInk(Word a, Word b, Word c) = 0;
    virtual Error RGBColor(Word a, Word b, Word c) = 0;
    virtual Error CMYKCustomColor(Word a, Word b, Word c) = 0;
    virtual Error CMYKProcessColor(Word a, Word b, Word c) = 0;
    virtual Error ProcessColorsUsed(bool* cyan, bool* magenta, bool* yellow, bool* black) = 0;
};

} // namespace KUB_T_MT

#pragma once

#include "tables/FNNewTextWithCTMListInterface.h"

namespace KUB_T_MT {

/// Makes lists in which each text has a matrix of its own.
class FNNewTextWithCTMList {
    using I = FNNewTextWithCTMListInterface;

public:
    FNNewTextWithCTMList() { GetFNNewTextWithCTMListProcs(); }

    static Handle NewTextList(Word x1, Word x2, U32 k3) { return Call(I::NewTextList, x1, x2, k3, kOut); }
    static Handle NewEmptyTextList() { return Call(I::NewEmptyTextList, kOut); }
};

} // namespace KUB_T_MT

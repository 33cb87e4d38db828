#pragma once

#include "font_engine/FNText.h"
#include "tables/FNNewTextListInterface.h"

namespace KUB_T_MT {

/// Makes text lists. A new one has no reference yet.
class FNNewTextList {
    using I = FNNewTextListInterface;

public:
    FNNewTextList() { GetFNNewTextListProcs(); }

    static Handle NewTextList(const FNText& text) { return Call(I::NewTextList, text, kOut); }
    static Handle NewEmptyTextList() { return Call(I::NewEmptyTextList, kOut); }
};

} // namespace KUB_T_MT

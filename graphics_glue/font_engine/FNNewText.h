#pragma once

#include "font_engine/FNFontDict.h"
#include "tables/FNNewTextInterface.h"

namespace KUB_T_MT {

/// Makes texts. A new one has no reference yet.
class FNNewText {
public:
    FNNewText() { GetFNNewTextProcs(); }

    /// `text` holds UTF-8, and `matrix` maps the em to pixels. Null when the engine's second version refuses.
    static Handle NewCPText(const FNFontDict& font, const Matrix* matrix, const SharedBufferRef& text, Word x4,
                            Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                            const FNOptionBlock& extraBlock);
};

} // namespace KUB_T_MT

#pragma once

#include "font_engine/FNFontDict.h"
#include "font_engine/FNPlainWrappers.h"
#include "tables/FNNewTextInterface.h"

namespace KUB_T_MT {

/// Makes texts. A new one has no reference yet, and is null when the engine's second version refuses. `matrix` maps the
/// em to pixels. Only the second version gets `extraBlock`.
class FNNewText {
public:
    FNNewText() { GetFNNewTextProcs(); }

    /// `text` holds UTF-8.
    static Handle NewCPText(const FNFontDict& font, const Matrix* matrix, const SharedBufferRef& text, Word x4,
                            Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                            const FNOptionBlock& extraBlock);
    static Handle NewText(const FNFontDict& font, const Matrix* matrix, const SharedBufferRef& text, Word x4, Handle h5,
                          Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                          const FNOptionBlock& extraBlock);
    static Handle NewFontInstCPText(const FNFontInstance& font, const Matrix* matrix, const SharedBufferRef& text,
                                    Word x4, Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                                    const FNOptionBlock& extraBlock);
    static Handle NewFontInstText(const FNFontInstance& font, const Matrix* matrix, const SharedBufferRef& text,
                                  Word x4, Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                                  const FNOptionBlock& extraBlock);
};

} // namespace KUB_T_MT

/*
 * Creates texts from a font dictionary or a font instance, through one of two versions of the
 * engine's interface. The four public functions differ only in the font's type and in the pair of
 * methods they name. Each passes its nine shared arguments to NewTextWith, which adds the option
 * blocks and leaves the choice of version to SecondVersionFirst. No state is kept here between
 * calls.
 */
#include "font_engine/FNNewText.h"

#include "tables/FNNewTextInterfaceV2.h"

namespace KUB_T_MT {

namespace {

using V1 = FNNewTextInterface;
using V2 = FNNewTextInterfaceV2;

// The method of the second version is passed before that of the first. `shared` is taken by
// reference, so that an FNFontInstance is not copied, which would count one more reference.
Handle NewTextWith(auto second, auto first, const FNOptionBlock& block, const FNOptionBlock& extraBlock,
                   const auto&... shared) {
    const auto call = [&](auto method, auto... extra) {
        // The extra fields must stand between those of `block` and the output. With nine shared
        // arguments the first version gets 9 + 3 = 12 before the output, the second 9 + 3 + 3 =
        // 15.
        return Call(method, shared..., block.first, block.second, block.third, extra..., kOut);
    };
    // Both calls are wrapped in lambdas, so neither method runs before SecondVersionFirst asks for
    // it.
    return SecondVersionFirst<V1>([&] { return call(second, extraBlock.first, extraBlock.second, extraBlock.third); },
                                  [&] { return call(first); });
}

} // namespace

Handle FNNewText::NewCPText(const FNFontDict& font, const Matrix* matrix, const SharedBufferRef& text, Word x4,
                            Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                            const FNOptionBlock& extraBlock) {
    return NewTextWith(V2::NewCPText, V1::NewCPText, block, extraBlock, font, matrix, text, x4, h5, b6, x7, x8, k9);
}

Handle FNNewText::NewText(const FNFontDict& font, const Matrix* matrix, const SharedBufferRef& text, Word x4, Handle h5,
                          Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                          const FNOptionBlock& extraBlock) {
    return NewTextWith(V2::NewText, V1::NewText, block, extraBlock, font, matrix, text, x4, h5, b6, x7, x8, k9);
}

Handle FNNewText::NewFontInstCPText(const FNFontInstance& font, const Matrix* matrix, const SharedBufferRef& text,
                                    Word x4, Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                                    const FNOptionBlock& extraBlock) {
    return NewTextWith(V2::NewFontInstCPText, V1::NewFontInstCPText, block, extraBlock, font, matrix, text, x4, h5, b6,
                       x7, x8, k9);
}

Handle FNNewText::NewFontInstText(const FNFontInstance& font, const Matrix* matrix, const SharedBufferRef& text,
                                  Word x4, Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                                  const FNOptionBlock& extraBlock) {
    return NewTextWith(V2::NewFontInstText, V1::NewFontInstText, block, extraBlock, font, matrix, text, x4, h5, b6, x7,
                       x8, k9);
}

} // namespace KUB_T_MT

#include "font_engine/FNNewText.h"

#include "tables/FNNewTextInterfaceV2.h"

namespace KUB_T_MT {

using V1 = FNNewTextInterface;
using V2 = FNNewTextInterfaceV2;

Handle FNNewText::NewCPText(const FNFontDict& font, const Matrix* matrix, const SharedBufferRef& text, Word x4,
                            Handle h5, Byte b6, Word x7, Word x8, U32 k9, const FNOptionBlock& block,
                            const FNOptionBlock& extraBlock) {
    const auto call = [&](auto method, auto... extra) {
        return Call(method, font, matrix, text, x4, h5, b6, x7, x8, k9, block.first, block.second, block.third,
                    extra..., kOut);
    };
    return SecondVersionFirst<V1>(
        [&] { return call(V2::NewCPText, extraBlock.first, extraBlock.second, extraBlock.third); },
        [&] { return call(V1::NewCPText); });
}

} // namespace KUB_T_MT

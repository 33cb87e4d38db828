#include "font_engine/FNFontDict.h"

#include "tables/FNFontDictInterfaceV2.h"

namespace KUB_T_MT {

using V1 = FNFontDictInterface;
using V2 = FNFontDictInterfaceV2;

Handle FNFontDict::NewFont(Handle source, const FNFontSet& fontSet, Handle parent, Word p, Word x,
                           const FNOptionBlock& block) {
    return SecondVersionFirst<V1>(
        [&] { return Call(V2::NewFont, kOut, source, fontSet, parent, p, x, block.first, block.second, block.third); },
        [&] { return Call(V1::NewFont, kOut, source, fontSet, parent, p, x); });
}

} // namespace KUB_T_MT

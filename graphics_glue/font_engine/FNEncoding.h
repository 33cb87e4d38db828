/*
 * Gives the font engine's encodings as counted values: the static operations return the bare
 * handle of a new encoding, and `GetCharacterBoundaries` asks the one that a wrapper holds.
 */
#pragma once

#include "font_engine/FNCMap.h"
#include "tables/FNEncodingInterface.h"

namespace KUB_T_MT {

/// How the bytes of a text stand for characters.
class FNEncoding : public TFNWrapper<FNEncodingInterface> {
    using I = FNEncodingInterface;

public:
    using TFNWrapper::TFNWrapper;

    static Handle NewFromPreDefEncoding(U32 which) { return Call(I::NewFromPreDefEncoding, kOut, which); }
    // The map is only lent for the call; the caller's wrapper keeps its own reference.
    static Handle NewFromFNCMap(const FNCMap& cmap) { return Call(I::NewFromFNCMap, kOut, cmap); }
    static Handle NewFromGlyphNames(Word x1, Byte b2) { return Call(I::NewFromGlyphNames, kOut, x1, b2); }
    static Handle NewFromCodePage(U32 codePage) { return Call(I::NewFromCodePage, kOut, codePage); }
    static Handle NewFromcmap(U32 k1, U32 k2, U32 k3, U32 k4) { return Call(I::NewFromcmap, kOut, k1, k2, k3, k4); }
    static Handle NewEncodingInstance(Word x1, U32 k2, Word x3, U32 k4, U32 k5, U32 k6, U32 k7, U32 k8, U32 k9) {
        return Call(I::NewEncodingInstance, kOut, x1, k2, x3, k4, k5, k6, k7, k8, k9);
    }

    // The answer comes out through the parameter after the handle, where `kOut` stands. The static
    // operations have no handle to pass, so theirs comes first.
    bool GetCharacterBoundaries(HandleArgument h1, Word x2, Word x3, Word x4, Word x5, U32 k6) const {
        return Call(I::GetCharacterBoundaries, *this, kOut, h1, x2, x3, x4, x5, k6);
    }
};

} // namespace KUB_T_MT

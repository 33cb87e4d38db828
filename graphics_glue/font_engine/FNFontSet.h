#pragma once

#include "font_engine/FNCMap.h"
#include "tables/FNFontSetInterface.h"

namespace KUB_T_MT {

class FNFontDict;

/// The fonts and character maps among which one is looked for. A result is empty when there is none.
class FNFontSet : public TFNWrapper<FNFontSetInterface> {
    using I = FNFontSetInterface;

public:
    using TFNWrapper::TFNWrapper;

    void AddFont(HandleArgument font, Byte b2, Word x3) { Call(I::AddFont, *this, font, b2, x3); }
    void AddCMap(const FNCMap& cmap, Word x2, Word x3) { Call(I::AddCMap, *this, cmap, x2, x3); }
    void RemoveFont(HandleArgument font, Word x2, Word x3) { Call(I::RemoveFont, *this, font, x2, x3); }
    FNFontSet MemberTest(HandleArgument font) const { return {Call(I::MemberTest, *this, font, kOut), kAdopted}; }

    /// In both, `name` becomes the name that matched, or empty. An error leaves it alone.
    FNFontDict FindFontSimple(Word x1, StringAtomRef& name, Word x2, Word x3, U32 k4, U32 k5) const;
    FNFontDict FindFont(Word x1, U32 k2, Word x3, Word x4, Word x5, Word x6, Word x7, StringAtomRef& name, Word x8,
                        Word x9, U32 k10, U32 k11) const;
    FNFontDict FindFontByID(Word id, Word x2) const;
    FNFontDict SWFFontLookup(Word x1, Word x2, U32 k3, U32 k4) const;
    FNFontDict SWFDeviceFontLookup(Word x1, Word x2, U32 k3, U32 k4) const;

    FNCMap FindCMap(Word x1, Word x2) const { return {Call(I::FindCMap, *this, kOut, x1, x2), kAdopted}; }
    FNCMap FindCMapFromFontName(Word x1, Word x2) const {
        return {Call(I::FindCMapFromFontName, *this, kOut, x1, x2), kAdopted};
    }
    U64 GetNumAvailableCMaps(HandleArgument h1) const { return Call(I::GetNumAvailableCMaps, *this, h1, kOut); }
    FNCMap GetNthAvailableCMap(HandleArgument h1, U64 n) const {
        return {Call(I::GetNthAvailableCMap, *this, h1, n, kOut), kAdopted};
    }
};

} // namespace KUB_T_MT

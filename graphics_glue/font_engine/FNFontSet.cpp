/*
 * Looks for fonts in a set and wraps what is found. Unlike the fonts that come from operations of
 * `FNFontDict`, these arrive with a reference for the caller, so the wrappers adopt them. The two
 * searches that also tell the matching name share `AdoptMatch`, which takes over font and atom
 * together.
 */
#include "font_engine/FNFontSet.h"

#include "font_engine/FNFontDict.h"

namespace KUB_T_MT {

namespace {

FNFontDict AdoptMatch(Handle font, Atom atom, StringAtomRef& name) {
    // Held first, so that it is released when the font's wrapper raises.
    StringAtomRef matched(atom, kAdopted);
    FNFontDict found(font, kAdopted);
    // Assigned last, so that `name` keeps its old text when the wrapper above raises.
    name = std::move(matched);
    return found;
}

} // namespace

FNFontDict FNFontSet::FindFontSimple(Word x1, StringAtomRef& name, Word x2, Word x3, U32 k4, U32 k5) const {
    Atom atom = nullptr;
    const Handle font = Call(I::FindFontSimple, *this, x1, kOut, &atom, x2, x3, k4, k5);
    return AdoptMatch(font, atom, name);
}

FNFontDict FNFontSet::FindFont(Word x1, U32 k2, Word x3, Word x4, Word x5, Word x6, Word x7, StringAtomRef& name,
                               Word x8, Word x9, U32 k10, U32 k11) const {
    Atom atom = nullptr;
    // The entry's order is not that of this method: the out parameter comes before the set's
    // handle, and `k2` only after `x9`.
    const Handle font = Call(I::FindFont, kOut, *this, x1, x3, x4, x5, x6, x7, &atom, x8, x9, k2, k10, k11);
    return AdoptMatch(font, atom, name);
}

FNFontDict FNFontSet::FindFontByID(Word id, Word x2) const {
    return {Call(I::FindFontByID, kOut, *this, id, x2), kAdopted};
}

FNFontDict FNFontSet::SWFFontLookup(Word x1, Word x2, U32 k3, U32 k4) const {
    return {Call(I::SWFFontLookup, kOut, *this, x1, x2, k3, k4), kAdopted};
}

FNFontDict FNFontSet::SWFDeviceFontLookup(Word x1, Word x2, U32 k3, U32 k4) const {
    return {Call(I::SWFDeviceFontLookup, kOut, *this, x1, x2, k3, k4), kAdopted};
}

} // namespace KUB_T_MT

/*
 * Carries out the font operations that need more than one plain call. Those that exist in both
 * versions of the interface give `SecondVersionFirst` one call for each, and the two differ only
 * in the arguments that the second adds. The others lend the engine the address of a local and
 * pass on what it wrote there.
 */
#include "font_engine/FNFontDict.h"

namespace KUB_T_MT {

namespace {

bool GetName(const FNFontDict& font, auto second, auto first, Word x1, Word x2, Byte b3, Word x4, U16 w5) {
    return SecondVersionFirst<FNFontDictInterface>([&] { return Call(second, font, kOut, x1, x2, b3, x4, w5); },
                                                   [&] { return Call(first, font, kOut, x1, x2, b3); });
}

/// Only the second version takes the block.
Handle NewFontWith(auto second, auto first, const FNOptionBlock& block, const auto&... shared) {
    // The first version's parameters are the beginning of the second's, so the three fields of the
    // block can simply follow `shared`.
    return SecondVersionFirst<FNFontDictInterface>(
        [&] { return Call(second, kOut, shared..., block.first, block.second, block.third); },
        [&] { return Call(first, kOut, shared...); });
}

} // namespace

Handle FNFontDict::NewFont(Handle source, const FNFontSet& fontSet, Handle parent, Word p, Word x,
                           const FNOptionBlock& block) {
    return NewFontWith(V2::NewFont, I::NewFont, block, source, fontSet, parent, p, x);
}

Handle FNFontDict::NewSizedStreamFont(HandleArgument h1, HandleArgument h2, HandleArgument h3, Word p, Word x,
                                      HandleArgument h6, const FNOptionBlock& block) {
    return NewFontWith(V2::NewSizedStreamFont, I::NewSizedStreamFont, block, h1, h2, h3, p, x, h6);
}

bool FNFontDict::GetFullName(Word x1, Word x2, Byte b3, Word x4, U16 w5) const {
    return GetName(*this, V2::GetFullName, I::GetFullName, x1, x2, b3, x4, w5);
}

bool FNFontDict::GetStyleName(Word x1, Word x2, Byte b3, Word x4, U16 w5) const {
    return GetName(*this, V2::GetStyleName, I::GetStyleName, x1, x2, b3, x4, w5);
}

void FNFontDict::Type3FontInfoGetNthGlyphInfo(U64 n, StringAtomRef& name, Word x1, Word x2,
                                              CQRMDisplayList& description, Word x3) const {
    Atom atom = nullptr;
    description =
        WrapOrEmpty<CQRMDisplayList>(Call(I::Type3FontInfoGetNthGlyphInfo, *this, n, &atom, x1, x2, kOut, x3));
    // The atom comes without a reference of its own, so one is added; adopting it would later drop
    // one that was never added.
    name = StringAtomRef(atom, kCounted);
}

bool FNFontDict::GetFontTable(U32 tag, SharedBufferRef& buffer) const {
    Flag found = 0;
    // The buffer does come with a reference to take over. The caller's old one is replaced even
    // when `found` stays 0.
    buffer = SharedBufferRef(Call(V2::GetFontTable, *this, tag, kOut, &found), kAdopted);
    return found;
}

U32 FNFontDict::GetMetric(Method<V2, Error(Handle, U32*)> method) const {
    // The engine gets the address of this value, so it is still 0x40000000 when the call succeeds
    // without writing there.
    U32 value = kUnknownMetric;
    Call(method, *this, &value);
    return value;
}

} // namespace KUB_T_MT

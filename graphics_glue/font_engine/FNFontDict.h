/*
 * Wraps the one engine interface that serves fonts, fall-back sets and descriptions alike. Which
 * operations make sense therefore depends on the object behind the handle, and the C++ type does
 * not check it. The static `New...` operations return a bare handle, while those on an existing
 * object pass its handle first and wrap a resulting font with a reference added. `kOut` stands
 * where the engine's entry has its out parameter, and `Call` returns what arrives there. `I` names
 * the entries of the first version and `V2` those of the second.
 */
#pragma once

#include "font_engine/FNFontSet.h"
#include "graphics_manager/QRMDisplayList.h"
#include "graphics_manager/QRMPathPoints.h"
#include "tables/FNFontDictInterface.h"
#include "tables/FNFontDictInterfaceV2.h"

namespace KUB_T_MT {

/** A font, or one of the descriptions from which a font is made or by which one is chosen.
 *
 *  What a `New...` operation gives has no reference yet. The engine's error is raised, and the wrappers and references
 * that were to be filled are then as before. But an operation that exists in both versions gives null or false for an
 * error of the second. */
class FNFontDict : public TFNWrapper<FNFontDictInterface> {
    using I = FNFontDictInterface;
    using V2 = FNFontDictInterfaceV2;

public:
    using TFNWrapper::TFNWrapper;

    // In both versions

    /// The font in the data store `source`, or null.
    static Handle NewFont(Handle source, const FNFontSet& fontSet, Handle parent, Word p, Word x,
                          const FNOptionBlock& block);
    // `block` reaches only the second version, here and in `NewFont`, so its options have no
    // effect when the first is used.
    static Handle NewSizedStreamFont(HandleArgument h1, HandleArgument h2, HandleArgument h3, Word p, Word x,
                                     HandleArgument h6, const FNOptionBlock& block);
    // `x4` and `w5` reach only the second version, here and in `GetStyleName`. False can mean an
    // error of that version as well as a missing name.
    bool GetFullName(Word x1, Word x2, Byte b3, Word x4, U16 w5) const;
    bool GetStyleName(Word x1, Word x2, Byte b3, Word x4, U16 w5) const;

    // Fonts made of others

    static Handle NewFauxFont(Word x1, Word x2, HandleArgument h3, HandleArgument h4) {
        // The caller wraps this handle, like that of each `New...` operation here, with
        // `kCounted`. With `kAdopted` the wrapper's destructor would drop a reference that nobody
        // added.
        return Call(I::NewFauxFont, kOut, x1, x2, h3, h4);
    }
    static Handle NewSyntheticFont(const FNFontDict& font, U32 k1, U32 k2, float f3, float f4, HandleArgument h5) {
        return Call(I::NewSyntheticFont, kOut, font, k1, k2, f3, f4, h5);
    }
    // The four handles have one type, so the compiler does not notice two that are swapped; they
    // must keep the order of the engine's entry.
    static Handle NewCompositeFont(HandleArgument h1, HandleArgument h2, HandleArgument h3, HandleArgument h4) {
        return Call(I::NewCompositeFont, kOut, h1, h2, h3, h4);
    }
    static Handle NewType3Font(HandleArgument h1, HandleArgument h2) { return Call(I::NewType3Font, kOut, h1, h2); }
    static Handle NewSVGFont(HandleArgument h1, HandleArgument h2) { return Call(I::NewSVGFont, kOut, h1, h2); }
    static Handle NewCopiedFont(HandleArgument h1, HandleArgument h2) { return Call(I::NewCopiedFont, kOut, h1, h2); }
    static Handle NewSubstituteFont(HandleArgument h1, HandleArgument h2, HandleArgument h3, Word x4) {
        return Call(I::NewSubstituteFont, kOut, h1, h2, h3, x4);
    }
    // Unlike the `New...` operations this returns a wrapper that already holds its own reference,
    // so the caller has nothing to add or to drop.
    FNFontDict ConvertToType3(Word x1, Word x2, Word x3, Word x4) const {
        return {Call(I::ConvertToType3, *this, kOut, x1, x2, x3, x4), kCounted};
    }

    // Sets of fall-back fonts

    static Handle FallbackFontSetNewCSS(HandleArgument h1, HandleArgument h2, HandleArgument h3, HandleArgument h4) {
        return Call(I::FallbackFontSetNewCSS, kOut, h1, h2, h3, h4);
    }
    // A separate entry of the interface, not an overload: it takes three handles where the one
    // without the underscore takes four.
    static Handle FallbackFontSetNewCSS_(HandleArgument h1, HandleArgument h2, HandleArgument h3) {
        return Call(I::FallbackFontSetNewCSS_, kOut, h1, h2, h3);
    }
    FNFontDict FallbackFontSetFindFont(Word x1, Word x2) const {
        return {Call(I::FallbackFontSetFindFont, *this, kOut, x1, x2), kCounted};
    }
    // The font comes out through the last parameter here, but right after the handle in
    // `FallbackFontSetFindFont`. The place of `kOut` has to follow the entry, not the neighbouring
    // method.
    FNFontDict FallbackFontSetGetNextFontPartition(Word x1, Word x2, Word x3, Word x4) const {
        return {Call(I::FallbackFontSetGetNextFontPartition, *this, x1, x2, x3, x4, kOut), kCounted};
    }
    // The entry with one word less; as above, the font comes out last.
    FNFontDict FallbackFontSetGetNextFontPartition_(Word x1, Word x2, Word x3) const {
        return {Call(I::FallbackFontSetGetNextFontPartition_, *this, x1, x2, x3, kOut), kCounted};
    }

    // Descriptions

    void ComponentFontsAdd(const FNFontDict& font, Word x2, HandleArgument h3) {
        // The object of this wrapper is the description that grows, and `font` is what is added to
        // it. The methods that change a description are not const, although the handle itself
        // stays the same.
        Call(I::ComponentFontsAdd, *this, font, x2, h3);
    }
    void CSSFontDescriptionAddFont(const FNFontDict& font, Word x2, Word x3) {
        Call(I::CSSFontDescriptionAddFont, *this, font, x2, x3);
    }
    void CSSPreferencesAddLastDitchFont(const FNFontDict& font, Word x2, Word x3) {
        Call(I::CSSPreferencesAddLastDitchFont, *this, font, x2, x3);
    }
    void FontValuesSetCSSFontProperties(HandleArgument properties, Word x2, Word x3) {
        Call(I::FontValuesSetCSSFontProperties, *this, properties, x2, x3);
    }
    // Gives back the number that the engine writes, where the additions above return nothing. The
    // caller keeps its own reference to `glyph`.
    U32 Type3FontInfoAddGlyph(const StringAtomRef& glyph, float f2, Word x3, HandleArgument h4, Byte b5) {
        return Call(I::Type3FontInfoAddGlyph, *this, kOut, glyph, f2, x3, h4, b5);
    }
    /// `description` becomes empty for a glyph without one.
    void Type3FontInfoGetNthGlyphInfo(U64 n, StringAtomRef& name, Word x1, Word x2, CQRMDisplayList& description,
                                      Word x3) const;
    U32 SVGFontInfoAddGlyph(const StringAtomRef& glyph, const QRMPathPoints& outline, float f1, float f2, float f3,
                            float f4, Word x5, Word x6, U32 k7) {
        // The engine takes the outline as three arguments. All come from one `QRMPathPoints`, so
        // that the element count fits the arrays it describes.
        return Call(I::SVGFontInfoAddGlyph, *this, kOut, glyph, outline.GetElementCount(), outline.points,
                    outline.start, f1, f2, f3, f4, x5, x6, k7);
    }

    // Names: whether the font has that one

    bool GetFamilyName(Word x1, Word x2, Byte b3) const { return Call(I::GetFamilyName, *this, kOut, x1, x2, b3); }
    // Operations that exist only in the first version, such as this one, raise the engine's error.
    // False is then a real answer, which it need not be for `GetFullName` and `GetStyleName`.
    bool GetWinMenuName(Word x1, Word x2) const { return Call(I::GetWinMenuName, *this, kOut, x1, x2); }
    bool GetPlatformMenuName(Word x1, Word x2, U32 k3, U32 k4) const {
        return Call(I::GetPlatformMenuName, *this, kOut, x1, x2, k3, k4);
    }
    bool GetSWFFontDesc(Word x1, Word x2, Word x3, Word x4) const {
        return Call(I::GetSWFFontDesc, *this, kOut, x1, x2, x3, x4);
    }
    bool GetVendorID(Word x1) const { return Call(I::GetVendorID, *this, kOut, x1); }
    bool GetVersionString(Word x1, Word x2) const { return Call(I::GetVersionString, *this, kOut, x1, x2); }
    bool GetNthInstalledMMInstanceName(Word x1, Word x2, Word x3) const {
        return Call(I::GetNthInstalledMMInstanceName, *this, kOut, x1, x2, x3);
    }

    // The versions of a composite font's components

    static bool BuildNTCV(Word x1, Word x2, Word x3, Word x4, Word x5, Word x6, Word x7, Word x8) {
        // Needs no font: there is no handle among the arguments, and the out parameter comes
        // first.
        return Call(I::BuildNTCV, kOut, x1, x2, x3, x4, x5, x6, x7, x8);
    }
    U32 GetNTCVMajor() const { return Call(I::GetNTCVMajor, *this, kOut); }
    U32 GetNTCVMinor() const { return Call(I::GetNTCVMinor, *this, kOut); }
    U64 GetNumNTCVComponents() const { return Call(I::GetNumNTCVComponents, *this, kOut); }
    // `n` is handed on unchecked; an index out of range is left to the engine.
    U32 GetNthNTCVType(U64 n) const { return Call(I::GetNthNTCVType, *this, kOut, n); }
    bool GetNthNTCVName(Word x1, Word x2, Word x3) const { return Call(I::GetNthNTCVName, *this, kOut, x1, x2, x3); }
    bool GetNthNTCVVersionString(Word x1, Word x2, Word x3) const {
        return Call(I::GetNthNTCVVersionString, *this, kOut, x1, x2, x3);
    }

    // Writing the font into a stream

    void StreamForPDF(HandleArgument stream, Word x1, Word x2, Word x3, Word x4, Word x5, Word x6) const {
        // The operations that write into a stream return nothing, so a failure shows only as the
        // raised error.
        Call(I::StreamForPDF, *this, stream, x1, x2, x3, x4, x5, x6);
    }
    void StreamOTForPDF(HandleArgument stream, Word x1, Word x2, Word x3, Word x4, Word x5, Word x6) const {
        Call(I::StreamOTForPDF, *this, stream, x1, x2, x3, x4, x5, x6);
    }
    void StreamOptimizedTTForPDF(HandleArgument stream, Word x1, Word x2, Word x3, Word x4) const {
        Call(I::StreamOptimizedTTForPDF, *this, stream, x1, x2, x3, x4);
    }
    void StreamForSWF(HandleArgument stream, Word x1, Word x2, Word x3, Word x4, Word x5, Word x6) const {
        Call(I::StreamForSWF, *this, stream, x1, x2, x3, x4, x5, x6);
    }
    // Short form with the usual option and zeros for the rest: `StreamForSWF(stream)` is
    // `StreamForSWF(stream, 2, 0, 0, 0, 0, 0)`.
    void StreamForSWF(HandleArgument stream) const { StreamForSWF(stream, kUsualSWFOption, 0, 0, 0, 0, 0); }
    void StreamForLayout(HandleArgument stream, Word x1, Word x2, Word x3) const {
        Call(I::StreamForLayout, *this, stream, x1, x2, x3);
    }
    // A `Word` may carry a number or an address, and the five 16-bit values look alike too, so a
    // wrong order compiles without complaint.
    void WrapPlainCFFinOT(HandleArgument stream, Word x1, Word x2, U16 w1, U16 w2, U16 w3, U16 w4, U16 w5) const {
        Call(I::WrapPlainCFFinOT, *this, stream, x1, x2, w1, w2, w3, w4, w5);
    }
    // The two references are taken by value, so both objects are held until the call is over.
    // Copying one can raise "invalid container" before the engine is called; an empty one adds
    // nothing.
    void StreamForWeb(HandleArgument stream, Word x1, U16 w1, ContainerRef c1, ContainerRef c2) const {
        Call(I::StreamForWeb, *this, stream, x1, w1, c1, c2);
    }

    // Only in the second version: these raise on an engine that lacks it

    bool GetDVFromPSName(HandleArgument h1, Word x2) const { return Call(V2::GetDVFromPSName, *this, kOut, h1, x2); }
    bool GetFamilyPrefix(Word x1, Word x2) const { return Call(V2::GetFamilyPrefix, *this, kOut, x1, x2); }
    // The flag comes out through the last parameter here, after `time`, and not right after the
    // handle as in the two above.
    bool GetFontInstallTime(Word time) const { return Call(V2::GetFontInstallTime, *this, time, kOut); }
    /// `buffer` then holds the table's bytes, or nothing.
    bool GetFontTable(U32 tag, SharedBufferRef& buffer) const;

    /// What the next four give when the engine does not say.
    static constexpr U32 kUnknownMetric = 0x40000000;
    // Compare the result with `kUnknownMetric` before calculating with it, here and in the next
    // three: 0x40000000 is 1073741824 and would otherwise pass for a very large measure.
    U32 GetFontWeight() const { return GetMetric(V2::GetFontWeight); }
    U32 GetFontWidth() const { return GetMetric(V2::GetFontWidth); }
    U32 GetFontXHeight() const { return GetMetric(V2::GetFontXHeight); }
    U32 GetFontContrast() const { return GetMetric(V2::GetFontContrast); }

private:
    // Goes in as `x1` of the long `StreamForSWF` when the short one is called.
    static constexpr Word kUsualSWFOption = 2;

    // The type of `method` admits only entries of the second version that take a handle and the
    // address of one U32, so a further metric of that shape needs no more than a getter like the
    // four above.
    U32 GetMetric(Method<V2, Error(Handle, U32*)> method) const;
};

} // namespace KUB_T_MT

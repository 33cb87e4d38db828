/*
 * Holds the bodies behind the font and text interfaces, and registers them. A client makes a font
 * from a data store, shapes a buffer of UTF-8 with it into a text, asks that text for its box and
 * may wrap it in a list. The bodies throw on a bad handle or pointer, and the guard that
 * registration puts around them turns this into an error. Arguments that stand for unbuilt options
 * are refused when set; the second versions refuse their extra ones and hand the rest to the
 * first.
 */
#include "Kestrel/font_engine/FontEngine.h"

#include "Kestrel/component_layer/ComponentLayer.h"
#include "Kestrel/component_layer/Registry.h"
#include "Kestrel/font_engine/ShapedText.h"
#include "Kestrel/interfaces/FNBaseInterface.h"
#include "Kestrel/interfaces/FNFontDictInterface.h"
#include "Kestrel/interfaces/FNFontDictInterfaceV2.h"
#include "Kestrel/interfaces/FNFontSetInterface.h"
#include "Kestrel/interfaces/FNNewTextInterface.h"
#include "Kestrel/interfaces/FNNewTextInterfaceV2.h"
#include "Kestrel/interfaces/FNNewTextListInterface.h"
#include "Kestrel/interfaces/_t_FNTextInterface.h"
#include "Kestrel/interfaces/_t_FNTextListInterface.h"

namespace kestrel {
namespace {

/// Nothing is ever looked for in a set, so it holds nothing.
struct FontSet : Container {
    static constexpr Text kSignature = "kestrel.FontSet";
    FontSet() : Container(kSignature, FirstReference::kCounted) {}
};

void NewFontSet(Handle* result, U32) { HandOutNew<FontSet>(result); }

// Leaves null in the result, without an error, when the store holds no scalable font. A font set
// is only checked for its class.
void NewFont(Handle* result, Handle store, Handle fontSet, Handle parent, Word p, Word x) {
    if (fontSet) As<FontSet>(fontSet);
    RefuseIfSet(parent, p, x);
    // Checked before the font is opened, so that a new font has a place to go.
    Handle& font = Required(result);
    font = Font::Open(Required(store)).release();
}

void NewFontV2(Handle* result, Handle store, Handle fontSet, Handle parent, Word p, Word x, U64 a, I32 b, U64 c) {
    RefuseIfSet(a, b, c);
    NewFont(result, store, fontSet, parent, p, x);
}

void GetUnitsPerEm(Handle font, Flag* found, U16* units) {
    // A null pointer for the units fails before the flag is set, so the flag is 1 only beside
    // written units.
    Required(units) = As<Font>(font).GetUnitsPerEm();
    Required(found) = 1;
}

void GetHorizontalMetrics(Handle handle, U32, float* descender, float* ascender, float* lineGap,
                          float* maximumAdvance) {
    const Font& font = As<Font>(handle);
    Required(descender) = font.GetDescender();
    Required(ascender) = font.GetAscender();
    Required(lineGap) = font.GetLineGap();
    Required(maximumAdvance) = font.GetMaximumAdvance();
}

// The two dictionary interfaces differ here only in how a font is made.
template <class I, auto newFont>
void ServeFonts() {
    Serve<I>()
        .template With<newFont>(I::NewFont)
        .template With<GetUnitsPerEm>(I::GetUnitsPerEm)
        .template With<GetHorizontalMetrics>(I::GetPlatformHorizontalMetrics);
}

void NewText(Handle font, const Matrix* matrix, Buffer text, Word x4, Handle h5, Byte b6, Word x7, Word x8, U32 k9,
             U64 a, I32 b, U64 c, Handle* result) {
    RefuseIfSet(x4, h5, b6, x7, x8, k9, a, b, c);
    // The buffer is read only during the call: the constructor does the shaping, and the text
    // keeps glyphs, not bytes.
    const BufferObject& utf8 = Required(text);
    HandOutNew<ShapedText>(result, As<Font>(font), Required(matrix),
                           std::string_view(reinterpret_cast<const char*>(utf8.data), utf8.size));
}

void NewTextV2(Handle font, const Matrix* matrix, Buffer text, Word x4, Handle h5, Byte b6, Word x7, Word x8, U32 k9,
               U64 a, I32 b, U64 c, U64 d, I32 e, U64 f, Handle* result) {
    RefuseIfSet(d, e, f);
    NewText(font, matrix, text, x4, h5, b6, x7, x8, k9, a, b, c, result);
}

void GetBoundingBox(Handle text, const Matrix* matrix, Box* box) {
    // The right side is evaluated first, so the box is written only after measuring has succeeded.
    Required(box) = As<ShapedText>(text).GetBoundingBox(Required(matrix));
}

void NewTextList(Handle text, Handle* result) { HandOutNew<TextList>(result, As<ShapedText>(text)); }

} // namespace

void ServeFontEngine() {
    Serve<FNBaseInterface>()
        .With<AddRefContainer>(FNBaseInterface::AddRef)
        .With<ReleaseContainer>(FNBaseInterface::Release);
    Serve<FNFontSetInterface>().With<NewFontSet>(FNFontSetInterface::NewProc);
    ServeFonts<FNFontDictInterface, NewFont>();
    ServeFonts<FNFontDictInterfaceV2, NewFontV2>();
    Serve<FNNewTextInterface>().With<NewText>(FNNewTextInterface::NewCPText);
    Serve<FNNewTextInterfaceV2>().With<NewTextV2>(FNNewTextInterfaceV2::NewCPText);
    Serve<FNNewTextListInterface>().With<NewTextList>(FNNewTextListInterface::NewTextList);
    // Registered under the class signature that a text's container carries, since the lookup of
    // object methods goes by that.
    Serve<_t_FNTextInterface>(ShapedText::kSignature).With<GetBoundingBox>(_t_FNTextInterface::GetBoundingBox);
    // No method of a list has a body, but the client holds only lists whose table it can fill.
    Serve<_t_FNTextListInterface>{TextList::kSignature};
}

} // namespace kestrel

#pragma once

#include "Kestrel/font_engine/StoreBytes.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include <hb.h>

#include <unordered_map>

namespace kestrel {

/// A glyph's contours in font units, unhinted.
struct Outline {
    std::vector<FT_Vector> points;
    std::vector<std::remove_pointer_t<decltype(FT_Outline::tags)>> tags;
    std::vector<std::remove_pointer_t<decltype(FT_Outline::contours)>> contours;
    int flags = 0;
};

/// A glyph with ink, and where its origin lies from the start of its line, in font units.
struct ShapedGlyph {
    const Outline* outline;
    int64_t x, y;
};

struct ShapedLine {
    std::vector<ShapedGlyph> glyphs;
    /// Where the pen ends: blanks and the space beside the ink count.
    int64_t width = 0;
};

/// A scalable font. It and its texts are used by one thread at a time; different fonts share nothing.
class Font : public Container {
public:
    static constexpr Text kSignature = "kestrel.Font";

    /// Null when the store holds no scalable font.
    static std::unique_ptr<Font> Open(Container& store);

    U16 GetUnitsPerEm() const { return mFace->units_per_EM; }
    /// Fractions of the em; the descender is negative.
    float GetAscender() const { return InEms(mFace->ascender); }
    float GetDescender() const { return InEms(mFace->descender); }
    float GetLineGap() const { return InEms(mFace->height - mFace->ascender + mFace->descender); }
    float GetMaximumAdvance() const { return InEms(mFace->max_advance_width); }
    /// The whole pixels from one baseline to the next.
    double GetLineStep(float size) const;

    /// One line of UTF-8, as one run. The outlines live as long as the font.
    ShapedLine Shape(std::string_view line);

    FT_Library GetLibrary() const { return mLibrary.get(); }

private:
    template <auto destroy>
    struct Deleter {
        void operator()(auto* object) const { destroy(object); }
    };
    template <class T, auto destroy>
    using Owned = std::unique_ptr<T, Deleter<destroy>>;

    explicit Font(Container& store) : Container(kSignature, FirstReference::kCounted), mBytes(store) {}
    bool OpenFace();
    void OpenShaper();
    const Outline& GetOutline(uint32_t glyph);
    float InEms(int units) const { return float(units) / float(GetUnitsPerEm()); }

    const StoreBytes mBytes;
    Owned<FT_LibraryRec_, FT_Done_FreeType> mLibrary;
    Owned<FT_FaceRec_, FT_Done_Face> mFace;
    Owned<hb_font_t, hb_font_destroy> mShaper;
    std::unordered_map<uint32_t, Outline> mOutlines;
};

} // namespace kestrel

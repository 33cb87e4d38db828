#include "Kestrel/font_engine/Font.h"

#include <boost/endian/arithmetic.hpp>
#include <hb-ft.h>

#include <climits>
#include <cmath>
#include <cstring>

namespace kestrel {
namespace {

/// FreeType passes over the tables that a cut-off file has lost, and would draw without their kerning or shaping.
bool EndsInsideATable(std::span<const Byte> file) {
    using boost::endian::big_uint16_t, boost::endian::big_uint32_t;
    struct Header {
        big_uint32_t version;
        big_uint16_t tableCount, searchHints[3];
    } header;
    struct Table {
        big_uint32_t tag, checksum, offset, length;
    } table;
    constexpr uint32_t kTrueType = 0x00010000, kOpenType = HB_TAG('O', 'T', 'T', 'O');

    if (file.size() < sizeof header) return true;
    std::memcpy(&header, file.data(), sizeof header);
    if (header.version != kTrueType && header.version != kOpenType) return false;
    if (file.size() < sizeof header + header.tableCount * sizeof table) return true;
    for (size_t i = 0; i < header.tableCount; ++i) {
        std::memcpy(&table, &file[sizeof header + i * sizeof table], sizeof table);
        if (uint64_t(table.offset) + table.length > file.size()) return true;
    }
    return false;
}

} // namespace

std::unique_ptr<Font> Font::Open(Container& store) {
    std::unique_ptr<Font> font(new Font(store));
    if (!font->OpenFace()) return nullptr;
    font->OpenShaper();
    return font;
}

bool Font::OpenFace() {
    const std::span<const Byte> bytes = mBytes.Get();
    if (bytes.size() > INT_MAX || EndsInsideATable(bytes)) return false;
    FT_Library library;
    if (FT_Init_FreeType(&library)) throw std::bad_alloc();
    mLibrary.reset(library);
    FT_Face face;
    if (FT_New_Memory_Face(library, bytes.data(), FT_Long(bytes.size()), 0, &face)) return false;
    mFace.reset(face);
    return FT_IS_SCALABLE(face) && face->units_per_EM > 0;
}

void Font::OpenShaper() {
    // Both ways read the bytes where they lie, and measure in font units.
    const Owned<hb_face_t, hb_face_destroy> face(hb_ft_face_create(mFace.get(), nullptr));
    if (FT_IS_SFNT(mFace.get())) {
        mShaper.reset(hb_font_create(face.get()));
    } else {
        // HarfBuzz cannot read this format itself: it asks FreeType, at a size where its 64ths are font units.
        FT_Set_Char_Size(mFace.get(), GetUnitsPerEm(), GetUnitsPerEm(), 0, 0);
        mShaper.reset(hb_ft_font_create(mFace.get(), nullptr));
    }
}

double Font::GetLineStep(float size) const {
    // The rounding is the client's, who places a block of lines by the same sum.
    const float unitsPerEm = GetUnitsPerEm();
    const float lineHeight = std::trunc(unitsPerEm * GetAscender()) + std::trunc(-GetDescender() * unitsPerEm);
    return std::ceil(lineHeight * size / unitsPerEm) + 1.0;
}

const Outline& Font::GetOutline(uint32_t glyph) {
    if (const auto found = mOutlines.find(glyph); found != mOutlines.end()) return found->second;
    Outline outline;
    // A damaged glyph stays blank, and the rest of the text can still be read.
    if (!FT_Load_Glyph(mFace.get(), glyph, FT_LOAD_NO_SCALE) && mFace->glyph->format == FT_GLYPH_FORMAT_OUTLINE) {
        const FT_Outline& loaded = mFace->glyph->outline;
        outline = {{loaded.points, loaded.points + loaded.n_points},
                   {loaded.tags, loaded.tags + loaded.n_points},
                   {loaded.contours, loaded.contours + loaded.n_contours},
                   loaded.flags};
    }
    return mOutlines.emplace(glyph, std::move(outline)).first->second;
}

ShapedLine Font::Shape(std::string_view line) {
    if (line.empty()) return {};
    if (line.size() > INT_MAX) throw Failure("text too long");
    const Owned<hb_buffer_t, hb_buffer_destroy> buffer(hb_buffer_create());
    hb_buffer_add_utf8(buffer.get(), line.data(), int(line.size()), 0, -1);
    // Left unset, the language would be that of the host's locale.
    hb_buffer_set_language(buffer.get(), hb_language_from_string("und", -1));
    hb_buffer_guess_segment_properties(buffer.get());
    hb_shape(mShaper.get(), buffer.get(), nullptr, 0);
    if (!hb_buffer_allocation_successful(buffer.get())) throw std::bad_alloc();

    unsigned count = 0;
    const hb_glyph_info_t* const glyphs = hb_buffer_get_glyph_infos(buffer.get(), &count);
    const hb_glyph_position_t* const positions = hb_buffer_get_glyph_positions(buffer.get(), nullptr);
    ShapedLine shaped;
    shaped.glyphs.reserve(count);
    for (unsigned i = 0; i < count; ++i) {
        const Outline& outline = GetOutline(glyphs[i].codepoint);
        if (!outline.points.empty())
            shaped.glyphs.push_back({&outline, shaped.width + positions[i].x_offset, positions[i].y_offset});
        shaped.width += positions[i].x_advance;
    }
    return shaped;
}

} // namespace kestrel

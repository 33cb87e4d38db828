/*
 * Draws a line of text with FreeType, glyph by glyph, and adds the glyphs up to one picture of
 * coverage. The pen moves in unscaled font units, by kerning and then by advance, and is scaled
 * only to place a glyph. Each glyph is rendered at its fractional position, turned so that its
 * lowest row comes first, and kept until Sum can work out the bounds of them all.
 */
#include "support/PlainFreeType.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_ADVANCES_H

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace test_support {
namespace {

Coverage Sum(const std::vector<Coverage>& glyphs) {
    int left = INT_MAX, bottom = INT_MAX, right = INT_MIN, top = INT_MIN;
    for (const Coverage& glyph : glyphs) {
        left = std::min(left, glyph.left), right = std::max(right, glyph.left + glyph.width);
        bottom = std::min(bottom, glyph.bottom), top = std::max(top, glyph.bottom + glyph.height);
    }
    Coverage sum{left, bottom, right - left, top - bottom, std::vector<uint8_t>(size_t(right - left) * (top - bottom))};
    for (const Coverage& glyph : glyphs)
        for (int y = 0; y < glyph.height; ++y) {
            // Both pictures count rows from the bottom: a glyph with bottom -2 in a sum with
            // bottom -3 starts at row 1.
            uint8_t* const to = &sum.pixels[size_t(glyph.bottom + y - bottom) * sum.width + glyph.left - left];
            const uint8_t* const from = &glyph.pixels[size_t(y) * glyph.width];
            // Overlapping coverage adds up and stops at 255, as for 200 and 100.
            for (int x = 0, width = glyph.width; x < width; ++x) to[x] = uint8_t(std::min(to[x] + from[x], 255));
        }
    return sum;
}

} // namespace

const std::string& DejaVuSans() {
    static const std::string bytes = [] {
        std::ifstream file(kDejaVuSansPath, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }();
    return bytes;
}

void* MallocCopy(std::string_view bytes) {
    char* const copy = static_cast<char*>(std::malloc(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), copy);
    return copy;
}

struct PlainFreeType::Face {
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    double size = 0;
};

PlainFreeType::PlainFreeType() : mFace(std::make_unique<Face>()) {
    if (FT_Init_FreeType(&mFace->library) || FT_New_Face(mFace->library, kDejaVuSansPath, 0, &mFace->face))
        throw std::runtime_error("FreeType cannot open DejaVu Sans");
}

// Closes the face too, which belongs to the library.
PlainFreeType::~PlainFreeType() { FT_Done_FreeType(mFace->library); }

Coverage PlainFreeType::Render(std::string_view ascii, double size) {
    const FT_Face face = mFace->face;
    // From font units to 64ths of a pixel: at size 16 and 2048 units per em it is 0.5, so an
    // advance of 1024 units is 512, or 8 pixels.
    const double scale = size * 64 / face->units_per_EM;
    if (mFace->size != size) {
        // By its scale: a nominal size would be rounded to whole pixels, as the font asks.
        const FT_Long fixed = std::lround(scale * 65536);
        FT_Size_RequestRec request{FT_SIZE_REQUEST_TYPE_SCALES, fixed, fixed, 0, 0};
        FT_Request_Size(face, &request);
        mFace->size = size;
    }
    std::vector<Coverage> glyphs;
    FT_Pos pen = 0;
    FT_UInt previous = 0;
    for (const char c : ascii) {
        const FT_UInt index = FT_Get_Char_Index(face, c);
        FT_Vector kerning{};
        if (previous) FT_Get_Kerning(face, previous, index, FT_KERNING_UNSCALED, &kerning);
        pen += kerning.x;
        // Rounded from the whole sum, so that errors do not build up along the line. The transform
        // must be set before the glyph is loaded, as loading applies it.
        FT_Vector shift{std::lround(pen * scale), 0};
        FT_Set_Transform(face, nullptr, &shift);
        if (FT_Load_Glyph(face, index, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP | FT_LOAD_RENDER))
            throw std::runtime_error("FreeType cannot draw a glyph");

        const FT_Bitmap& bitmap = face->glyph->bitmap;
        const int width = int(bitmap.width), height = int(bitmap.rows);
        // bitmap_top is the height of the upper edge over the baseline: 10 with 12 rows puts the
        // bottom at -2.
        Coverage glyph{face->glyph->bitmap_left, face->glyph->bitmap_top - height, width, height,
                       std::vector<uint8_t>(size_t(width) * height)};
        for (int y = 0; y < height && width; ++y)
            std::memcpy(&glyph.pixels[size_t(y) * width], bitmap.buffer + (height - 1 - y) * bitmap.pitch, width);
        // A space draws nothing, but still moves the pen below.
        if (c != ' ') glyphs.push_back(std::move(glyph));

        FT_Fixed advance = 0;
        FT_Get_Advance(face, index, FT_LOAD_NO_SCALE, &advance);
        pen += advance;
        previous = index;
    }
    return Sum(glyphs);
}

} // namespace test_support

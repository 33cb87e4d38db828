#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

class CGxFrameBuffer;
struct CGxRect;
class CGxString;
namespace KUB_T_MT {
class FNFontDict;
}
namespace zelcore::allocator {
class RecycledMemory;
}

/** A font of the font engine, with the pictures of the texts that it has drawn.
 *
 *  Sizes are pixels per em. A text is UTF-8 and may have several lines. Each pair of a text and a size (to three
 *  decimals) is rendered once and kept, until the pictures would take more than 128 MB: then all are let go.
 *  Measuring and drawing lock the font, so any thread may call them. An error of the component set, as for a size that
 *  is not positive or a picture that would be huge, arrives as a `KUB_T_MT::CKUBError`. */
class CGxFont {
public:
    /** The picture of one text at one size. */
    struct SGlyph {
        /** The lower left corner of the picture, from the start of the last line's baseline; y grows upward. */
        int32_t nLeft = 0;
        int32_t nBottom = 0;
        uint32_t nWidth = 0;
        uint32_t nHeight = 0;
        /** 4 bytes a pixel, the first of them its coverage; the lowest row first. Null for a text without ink. */
        std::shared_ptr<zelcore::allocator::RecycledMemory> spImage;
    };
    struct SExtent {
        uint32_t nWidth = 0;
        uint32_t nHeight = 0;
    };
    /** What lies at the x of a position. */
    enum EHorizontalAlignment : int32_t { kLeft = 0, kRight = 1, kCenter = 2 };
    /** What lies at the y of a position: the block's middle, its lowest row, the last baseline, the block's top. */
    enum EVerticalAlignment : int32_t { kMiddle = 2, kBottom = 3, kBaseline = 4, kTop = 5 };

    /** Fonts come from `CGxFontura::poFromBuffer`. */
    explicit CGxFont(KUB_T_MT::FNFontDict font);
    ~CGxFont();

    /** The cached or newly rendered picture; null without memory for it. Takes no lock. */
    std::shared_ptr<SGlyph> psGetGlyph(const CGxString& text, float size);

    /** The width, in which blanks count, and the height of one line, however many the text has. */
    SExtent ptTextExtent(const char* text, float size);

    /** Blends the text into a canvas of 3 or 4 bytes a pixel; on any other, and with an unknown alignment, nothing is
     *  drawn. Blanks and the space beside the letters count, so a clock stays in its place.
     *
     *  `position` (x, y), `clip` (left, bottom, right, top; the last two exclusive) and `pBounds` count rows upward
     * from the picture's bottom. The clip must lie inside the canvas. `color` is in the canvas's channel order, with
     * alpha in its highest byte, and not premultiplied. `pBounds`, when given, grows by the rectangle that was written.
     */
    void DrawTextToCanvas(CGxFrameBuffer* canvas, const char* text, const int32_t position[2], const int32_t clip[4],
                          float size, uint32_t color, int32_t hAlign, int32_t vAlign, CGxRect* pBounds);

    /** A break is CR, LF, CR LF or LF CR. A break at the end opens no line; the empty text has none. */
    static int32_t nCountLines(const char* text);

    /** In font units. The descent is positive, and the line height is the sum of it and the ascent. */
    int32_t nLineHeight = 0;
    int32_t nDescent = 0;
    int32_t nAscent = 0;
    /** 0 when the font engine reports none; every metric in pixels is then 0. */
    int32_t nUnitsPerEm = 0;

private:
    /** The font engine's font, the lock and the cache: kept out of this header with all of the glue. */
    struct SState;
    const std::unique_ptr<SState> poState;
};

/** The started component set, from which fonts are made. */
class CGxFontura {
public:
    /** The first call starts the component set, which then ends with the process. Any thread may call it. */
    static CGxFontura& oGetInstance();

    /** A new font, owned by the caller, over the bytes of a font file; null when they are no scalable font or the
     *  component set did not start. Takes over `data`, which comes from `malloc`, also when it fails. */
    CGxFont* poFromBuffer(void* data, size_t size);

private:
    CGxFontura();
};

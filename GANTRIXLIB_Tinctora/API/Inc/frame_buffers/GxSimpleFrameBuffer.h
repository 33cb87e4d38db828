#pragma once

#include "frame_buffers/GxFrameBuffer.h"
#include "services/GxSharedBuffer.h"

#include <vector>

class CGxFont;

/// A place on a canvas: x, y. A pixel lies at its whole coordinates.
using GxRealPoint = std::array<double, 2>;

/// Cuts the segment to a rectangle that includes all four of its edges. False when nothing is left of it.
bool bGxClipLine(GxPoint& p0, GxPoint& p1, int32_t left, int32_t top, int32_t right, int32_t bottom);

/** The 8-bit canvas of text and user-interface pictures: pixels of three bytes, or of four with premultiplied colour.
 *
 *  A colour is 0xAABBGGRR, not premultiplied, whatever the channel order. Opaque drawing replaces pixels (three-byte
 *  ones get the colour whatever its alpha); blending lays the colour over them. Rectangles leave out their right and
 *  bottom edges, and y is the row. Drawing is cut to the canvas, and to `clip` unless that is null: any coordinates
 *  are safe. Drawing never copies first, so every holder of its memory sees what is drawn. */
class CGxSimpleFrameBuffer : public CGxFrameBuffer {
public:
    /// Empty until `bAllocate`.
    explicit CGxSimpleFrameBuffer(bool doubleResolution = false);
    /// A picture in `buffer`, to which it adds a reference, with rows padded to 4 bytes. Empty when it does not fit.
    CGxSimpleFrameBuffer(Tinctora::CGxSharedBuffer* buffer, uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                         bool bottomUp);
    ~CGxSimpleFrameBuffer() override;

    /// A buffer after `bAllocate`, or null.
    static std::unique_ptr<CGxSimpleFrameBuffer> poCreate(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                                          bool bottomUp);

    /// Keeps the memory, and the bytes in it, when it is large enough. The colour space is not kept. After a failure
    /// the buffer is empty.
    bool bAllocate(uint32_t width, uint32_t height, uint32_t bytesPerPixel, bool bottomUp, uint64_t minBufferSize = 0,
                   const VmSDKGuid* colorSpace = nullptr) override;
    void* pvGetWritableData() override;
    const void* pvGetData() const override;
    uint64_t nGetDataOffset() const override { return mPixels.dataOffset; }
    void SetDataOffset(uint64_t offset) override;
    uint8_t* const* ppGetWritableRows() override { return mPixels.rows.data(); }
    const uint8_t* const* ppGetRows() const override { return mPixels.rows.data(); }
    uint32_t nGetWidth() const override { return mPixels.width; }
    uint32_t nGetHeight() const override { return mPixels.height; }
    uint32_t nGetBytesPerPixel() const override { return mPixels.bytesPerPixel; }
    uint32_t nGetLineStride() const override { return mPixels.stride; }
    uint64_t nGetBufferSize() const override;
    /// Copies pixels, channel order, `bDoubleResolution` and properties.
    std::unique_ptr<CGxFrameBuffer> poClone() const override;
    /// False for an empty buffer.
    bool bCrop(const CGxRect& rect) override;
    void FlipVertically() override;
    /// Tiles of 32 pixels: from red to green along a row, with more blue in every row.
    void FillTestPattern() override;
    std::unique_ptr<CGxFrameBuffer> poCreateCompatible(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                                       bool bottomUp) const override;
    /// The bytes as they are stored; alpha is 0 for three-byte pixels. False, and all 0, without pixels.
    bool bGetPixel(uint32_t x, uint32_t y, uint8_t* r, uint8_t* g, uint8_t* b, uint8_t* a) const override;
    void ConvertChannelOrder(uint32_t order) override;
    bool bHasAlpha() const override { return mPixels.bytesPerPixel > 3; }
    /// Moves to memory of its own when others hold the pixels too. Nothing changes when there is none.
    void StripAlpha() override;
    /// Moves the start of the memory up to a sector, for which `minBufferSize` must have left room. The rows do not
    /// follow before `UpdateRowPointers`.
    void AlignForFile(CGxFile* file) override;
    /// Takes the first byte for red, whatever the channel order.
    bool bLimitToLegalGamut() override;

    /// Sets the fourth byte of every pixel that has one.
    void SetAlpha(uint8_t alpha);
    /// Allocates another buffer with four bytes a pixel and copies the bytes; `alpha` is for pixels that had none.
    /// The target's channel order is not set.
    void CopyWithAlpha(CGxFrameBuffer* target, uint8_t alpha) const;
    /// The same with three bytes a pixel.
    void CopyWithoutAlpha(CGxFrameBuffer* target) const;
    /// A quarter turn of four-byte pixels: 0 counter-clockwise, 1 clockwise. Anything else does nothing.
    void Rotate90(uint32_t direction);
    /// Exchanges everything: also object ids, properties and histories.
    void Swap(CGxSimpleFrameBuffer& other);
    /// Makes a colour's bytes lie as those of a pixel do.
    void ConvertColorToChannelOrder(uint32_t& color) const;
    void UpdateRowPointers();
    /// Whoever keeps it adds a reference.
    Tinctora::CGxSharedBuffer* poGetSharedBuffer() const { return mPixels.memory.poGet(); }

    // Drawing

    void Fill(uint32_t color);
    /// The corners may come in any order.
    void FillRect(const CGxRect& rect, uint32_t color, const CGxRect* clip = nullptr);
    void BlendRect(const CGxRect& rect, uint32_t color, const CGxRect* clip = nullptr);
    /// A horizontal or vertical line has both end points, a slanted one leaves out `to`.
    void DrawLine(const GxPoint& from, const GxPoint& to, uint32_t color, const CGxRect* clip = nullptr);
    void BlendLine(const GxPoint& from, const GxPoint& to, uint32_t color, const CGxRect* clip = nullptr);
    /// With round ends, and an edge that fades over one pixel.
    void DrawLineAntialiased(const GxRealPoint& from, const GxRealPoint& to, uint32_t color, double width,
                             const CGxRect* clip = nullptr);
    /// The outermost pixels of the rectangle.
    void DrawRectOutline(const CGxRect& rect, uint32_t color, const CGxRect* clip = nullptr);
    void BlendRectOutline(const CGxRect& rect, uint32_t color, const CGxRect* clip = nullptr);
    void SetPixel(const GxPoint& point, uint32_t color);
    /// Multiplies red, green and blue of every pixel by those of the colour.
    void ScaleByColor(uint32_t color);
    /// UTF-8 text through `CGxFont::DrawTextToCanvas`. Here alone y counts upward from the bottom of the picture.
    void DrawText(const char* text, const GxPoint& position, CGxFont* font, float scale, uint32_t color);
    /// Copies a rectangle of another canvas to `position`, or with `blend` lays it over what is there when the source
    /// has alpha. Channel orders are not looked at. A plain source is doubled on a double-resolution canvas, which
    /// takes four-byte pixels on both sides.
    void DrawFrameBuffer(const CGxSimpleFrameBuffer* source, const CGxRect& sourceRect, const GxPoint& position,
                         const CGxRect* clip, bool blend);

    /// The picture has two pixels, each way, for one of the layout.
    bool bDoubleResolution = false;
    /// The same picture in double resolution, or null. Not owned.
    CGxSimpleFrameBuffer* poHighDensityCompanion = nullptr;

private:
    struct Pixels {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t bytesPerPixel = 0;
        uint32_t stride = 0;
        Tinctora::CGxRef<Tinctora::CGxSharedBuffer> memory;
        uint64_t dataOffset = 0;
        std::vector<uint8_t*> rows;
    };

    /// Takes a layout for memory that is large enough. False, and the buffer is empty, when the rows get no table.
    bool bSetLayout(uint32_t width, uint32_t height, uint32_t bytesPerPixel);
    /// At least so many bytes, with the data start at their beginning.
    bool bProvideMemory(uint64_t bytes);
    void MakeEmpty();
    bool bCopyInto(CGxFrameBuffer* target, uint32_t bytesPerPixel, uint8_t alpha) const;

    Pixels mPixels;
};

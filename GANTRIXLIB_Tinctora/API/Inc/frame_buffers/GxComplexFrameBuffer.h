#pragma once

#include "frame_buffers/GxFrameBuffer.h"
#include "services/GxSharedBuffer.h"
#include "zelmediatypes/ColorSpace.h"

#include <vector>

struct CGxResampleSpecification;
class CGxSimpleFrameBuffer;

namespace Tinctora {

/// Chooses the constructor that lays another format over the same memory.
struct CGxInPlace {};

/** A picture of any format that `SGxFrameBufferFormat` can describe.
 *
 *  Copies share their pixels until one of them writes: every operation that writes first calls `MakeUnique`, and
 *  fails without writing when that does. Buffers that share pixels may live on different threads.
 *  Nothing throws for want of pixel memory: a constructor that gets none leaves the buffer empty (`pvGetData` is null).
 *  Coordinates are not checked. */
class CGxComplexFrameBuffer : public CGxFrameBuffer {
public:
    CGxComplexFrameBuffer();
    /// As `CopyPixelsFrom`.
    CGxComplexFrameBuffer(const CGxComplexFrameBuffer& other);
    /// The other's picture, converted, with its history but not its other metadata. Empty when it cannot be converted.
    CGxComplexFrameBuffer(const CGxComplexFrameBuffer& other, const SGxFrameBufferFormat& format);
    /// The other's memory, size and data offset, read in another format. Memory that is too small for that is left
    /// alone, and this buffer gets a larger copy.
    CGxComplexFrameBuffer(CGxComplexFrameBuffer& other, const SGxFrameBufferFormat& format, CGxInPlace);
    /// A picture in `buffer`, to which it adds a reference. The last row needs only its pixels, so a part of a larger
    /// picture fits. Memory that is still too small is left alone, and this buffer gets a larger copy.
    CGxComplexFrameBuffer(CGxSharedBuffer* buffer, uint32_t width, uint32_t height, const SGxFrameBufferFormat& format,
                          uint64_t dataOffset);
    /// Reads and writes the pixels of `simple`, which must keep its memory and layout as long as this lives.
    explicit CGxComplexFrameBuffer(CGxSimpleFrameBuffer& simple);
    ~CGxComplexFrameBuffer() override;

    /// A buffer after `bAllocate`, or null.
    static std::unique_ptr<CGxComplexFrameBuffer> poCreate(uint32_t width, uint32_t height,
                                                           const SGxFrameBufferFormat& format,
                                                           const VmSDKGuid* colorSpace = nullptr);
    /// What the type test knows this class by.
    static uint32_t nClassId() { return nGetClassIdOf<CGxComplexFrameBuffer>(); }

    /// Four bytes give RGBA, anything else RGB; red comes first.
    bool bAllocate(uint32_t width, uint32_t height, uint32_t bytesPerPixel, bool bottomUp, uint64_t minBufferSize,
                   const VmSDKGuid* colorSpace) override;
    void* pvGetWritableData() override;
    const void* pvGetData() const override;
    uint64_t nGetDataOffset() const override { return mPixels.dataOffset; }
    void SetDataOffset(uint64_t offset) override;
    uint8_t* const* ppGetWritableRows() override;
    const uint8_t* const* ppGetRows() const override { return mPixels.rows.data(); }
    uint32_t nGetWidth() const override { return mPixels.width; }
    uint32_t nGetHeight() const override { return mPixels.height; }
    uint32_t nGetBytesPerPixel() const override { return mPixels.format.nGetBytesPerPixel(); }
    uint32_t nGetLineStride() const override { return mPixels.lineSize; }
    uint64_t nGetBufferSize() const override;
    /// Shares the pixels, as the copy constructor does.
    std::unique_ptr<CGxFrameBuffer> poClone() const override;
    /// False for an empty buffer, and for the 10-bit stream unless the left edge stays.
    bool bCrop(const CGxRect& rect) override;
    void FlipVertically() override;
    /// Does nothing.
    void FillTestPattern() override {}
    std::unique_ptr<CGxFrameBuffer> poCreateCompatible(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                                       bool bottomUp) const override;
    /// `GetPixelFloat`, limited to 0 to 1, times 255, truncated.
    bool bGetPixel(uint32_t x, uint32_t y, uint8_t* r, uint8_t* g, uint8_t* b, uint8_t* a) const override;
    bool bIsBottomUp() const override { return mPixels.format.bTopToBottom; }
    uint32_t nGetChannelOrder() const override { return mPixels.format.nChannelOrder; }
    void SetChannelOrder(uint32_t order) override { mPixels.format.nChannelOrder = order; }
    /// Does nothing: `bConvertInPlace` reorders.
    void ConvertChannelOrder(uint32_t) override {}
    bool bHasAlpha() const override { return mPixels.format.nType == GxFormat::kRGBA; }
    /// RGBA becomes RGB with the stride of `SetLineStrideForWidth`. 10+2-bit pixels stay as they are.
    void StripAlpha() override;
    /// Does nothing.
    bool bLimitToLegalGamut() override { return true; }
    /// The host's name for the colour space; all zero for none.
    virtual VmSDKGuid GetColorSpaceID() const { return mColorSpace; }
    virtual void SetColorSpaceID(const VmSDKGuid& colorSpace) { mColorSpace = colorSpace; }
    virtual bool bReservedQuery() const { return false; }

    // Memory and layout

    /// Gives it pixels of its own, of no particular value; other holders keep the old ones. A null colour space is
    /// none. False, and the buffer is empty, for a picture of no bytes, a line beyond 32 bits, or want of memory.
    bool bAllocate(uint32_t width, uint32_t height, const SGxFrameBufferFormat& format,
                   const VmSDKGuid* colorSpace = nullptr);
    /// Copies the pixels when somebody else holds them too. False, and they stay shared, when memory runs out.
    bool MakeUnique();
    /// Whether the picture can take another format where it lies, once it is unique. In a caller's memory, what lies
    /// between the rows may belong to a larger picture: there the stride must stay, and rows must not grow.
    bool bMayChangeInPlace(const SGxFrameBufferFormat& format) const;
    /// Brings line size and rows in step with format, size, data offset and memory.
    void UpdateRowPointers();
    /// Takes over the other's picture and metadata, but not its colour space. Pixels in the engine's memory are shared,
    /// pixels in a caller's are copied.
    void CopyPixelsFrom(const CGxComplexFrameBuffer& other);
    /// Takes over the other's size, format, memory and data offset, whoever owns the memory, and nothing else.
    void SharePixelsOf(const CGxComplexFrameBuffer& other);
    /// Makes it empty. Format and metadata stay.
    void ReleaseBuffer();
    /// Exchanges everything: also object ids, properties and histories.
    void Swap(CGxComplexFrameBuffer& other);
    /// Moves the start of the memory to a multiple of `alignment`, but not the pixels. Allocate that much more.
    void SetDataAlignment(uint32_t alignment);
    /// When the memory does not start at a multiple of 16, moves the pixels down to the start of its allocation.
    void AlignDataTo16();

    const SGxFrameBufferFormat& GetFormat() const { return mPixels.format; }
    /// Null for an empty buffer. Whoever keeps it adds a reference.
    CGxSharedBuffer* poGetSharedBuffer() const { return mPixels.memory.poGet(); }
    /// Declares which row comes first in memory, without `MakeUnique`; the rows follow.
    void SetTopToBottom(bool topToBottom);
    /// The rows for writing without `MakeUnique`: every holder of the pixels sees what is written.
    uint8_t* const* ppGetSharedRows() { return mPixels.rows.data(); }

    // Pixels as floats: R, G, B, A, whatever the format. Unknown formats are neither read nor written.

    /// One channel gives a grey, and a missing alpha is 1.
    void GetPixelFloat(uint32_t x, uint32_t y, float rgba[4]) const;
    /// Integers take 0 to 1 and are rounded, but 8-bit colour and 2-bit alpha are truncated. One channel gets the luma.
    void SetPixelFloat(uint32_t x, uint32_t y, const float rgba[4]);
    void ReadPixelsFloat(uint32_t row, uint32_t x, uint32_t count, float* rgba) const;
    /// As `SetPixelFloat`, except that one channel of little-endian floats gets R. With `skipMakeUnique` it writes into
    /// shared pixels, and several threads may write different rows.
    void WritePixelsFloat(uint32_t row, uint32_t x, uint32_t count, const float* rgba, bool skipMakeUnique = false);
    /// One float for each pixel, of a one-channel picture of 8 bits or little-endian halves or floats; else nothing.
    void ReadIntensityRowFloat(uint32_t row, uint32_t x, uint32_t count, float* out) const;

    /// `bGxGetGLTextureFormat` for the current OpenGL driver.
    bool bGetGLTextureFormat(uint32_t* internalFormat, uint32_t* format, uint32_t* type) const;

    // The picture as a whole

    /// Converts in its own memory where it can. Else it changes places with a converted copy, object id and all.
    /// False, and nothing changes, when no converter takes the pair.
    bool bConvertInPlace(const SGxFrameBufferFormat& format);
    /// With this buffer's metadata, and sharing its pixels when the formats match. Null when no converter takes the
    /// pair: one channel never becomes three or four, nor the reverse.
    std::unique_ptr<CGxComplexFrameBuffer> poCreateConvertedCopy(const SGxFrameBufferFormat& format) const;
    /// Puts picture and metadata into a complex or simple buffer, in that buffer's format. A target without pixels
    /// takes this size; false for one of another size or class.
    bool bCopyTo(CGxFrameBuffer* target) const;
    /// RGB of 8, 10 or 16 bits or of halves becomes RGBA. True at once for RGBA; false, and unchanged, for the rest.
    bool bAddAlpha(float alpha);
    /// False for the 10-bit stream.
    bool bMirrorHorizontally();
    /// Draws `source` with its top left pixel at `position`, cut to this picture and to `clip` unless that is null:
    /// this + (source - this) x opacity. Any `skip` but 0 draws nothing.
    void BlendFrom(const CGxComplexFrameBuffer& source, const GxPoint& position, const CGxRect* clip, float opacity,
                   uint64_t skip);

    // Camera raw

    /// A Bayer mosaic developed to float RGBA of the same size; null for anything else. The further `target` lies below
    /// that size, the cheaper the method. `whiteBalanceSource` holds gains. Both may be null.
    std::unique_ptr<CGxComplexFrameBuffer> poDeBayer(const CGxResampleSpecification* target,
                                                     const CGxPropertyList* whiteBalanceSource) const;
    /// Changes places with the result of `poDeBayer`. True at once for what is no mosaic.
    bool bDeBayerInPlace(const CGxResampleSpecification* target, const CGxPropertyList* whiteBalanceSource);
    /// Applies the log curve when `oColorInfo.bCameraLog` asks for it, and clears that. `rgba` encodes all four
    /// channels alike; else the colour-temperature matrix comes first, and `preGain` is undone.
    bool bApplyAlexaLogC(bool preGain, bool rgba);

private:
    struct Pixels {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t lineSize = 0;
        SGxFrameBufferFormat format;
        CGxRef<CGxSharedBuffer> memory;
        uint64_t dataOffset = 0;
        std::vector<uint8_t*> rows;
    };
    struct WithoutHistory {};

    explicit CGxComplexFrameBuffer(WithoutHistory);
    /// Lays a picture over memory, or over a larger copy of it; says which. The buffer is empty when that fails.
    bool LayOver(CGxSharedBuffer* memory, uint32_t width, uint32_t height, const SGxFrameBufferFormat& format,
                 uint64_t dataOffset);
    /// Moves the picture into new memory that nobody else holds. False, and nothing changes, when there is none.
    bool bMoveToOwnMemory();
    void RecordSizeAndFormat();

    Pixels mPixels;
    VmSDKGuid mColorSpace;
};

} // namespace Tinctora

#pragma once

#include "foundation/GxRunTimeTypeInfo.h"
#include "foundation/GxUniqueObject.h"
#include "frame_buffers/GxFrameBufferFormat.h"
#include "frame_buffers/GxPipelinePath.h"
#include "services/GxPropertyList.h"
#include "services/GxRect.h"

#include <cstdint>
#include <memory>

class CGxFile;
struct VmSDKGuid;

/** What the numbers in a frame buffer stand for, when that is not plain R, G, B. */
struct SGxColorInfo {
    /// The pixels are Y, Cb, Cr, and `fMatrix` turns them into R, G, B.
    bool bHasMatrix = false;
    /// A row for each of R, G and B: the weights of Y, Cb and Cr, and an offset.
    float fMatrix[3][4] = {};
    /// 1 when the chroma is 4:2:2.
    uint32_t nMatrixVariant = 0;
    /// The pixels are one channel of sensor values in a Bayer mosaic.
    bool bBayer = false;
    /// The camera's log curve must still be applied, after debayering.
    bool bCameraLog = false;
    /// One of `GxBayerPattern`.
    uint32_t nBayerPattern = 0;
};

/** The size at which a frame is composited; with 0, its own. */
struct SGxRenderSize {
    /// Only handed on from buffer to buffer.
    uint32_t nCarried[2] = {};
    uint32_t nWidth = 0;
    uint32_t nHeight = 0;
};

/** By how much a frame must be stretched to look right. */
struct SGxAspectRatioCorrection {
    double dX = 1.0;
    double dY = 1.0;
    bool bActive = false;
};

/** A picture in memory: its size, its rows, and the description that travels with it through the engine.
 *
 *  Row 0 is the top of the picture, wherever it lies in memory. The last row in memory may end with its last pixel,
 *  and what lies between rows may belong to a larger picture: work row by row.
 *  One thread uses a buffer at a time, or several only read it. */
class CGxFrameBuffer : public CGxRunTimeTypeInfo, public CGxUniqueObject {
public:
    CGxFrameBuffer(const CGxFrameBuffer&) = delete;
    CGxFrameBuffer& operator=(const CGxFrameBuffer&) = delete;
    ~CGxFrameBuffer() override;

    /// Gives it 8-bit pixels of 3 or 4 bytes, of no particular value, in at least `minBufferSize` bytes. `bottomUp` is
    /// what `bIsBottomUp` will say. A null colour space is none.
    virtual bool bAllocate(uint32_t width, uint32_t height, uint32_t bytesPerPixel, bool bottomUp,
                           uint64_t minBufferSize, const VmSDKGuid* colorSpace) = 0;

    /// The first pixel byte in memory. A buffer that copies on writing does so now; null when it cannot.
    virtual void* pvGetWritableData() = 0;
    virtual const void* pvGetData() const = 0;
    /// The bytes from the start of the memory to the first pixel byte.
    virtual uint64_t nGetDataOffset() const = 0;
    /// The rows follow. The caller sees to it that they stay inside the memory.
    virtual void SetDataOffset(uint64_t offset) = 0;
    /// The address of every row, valid until the layout or the memory changes. Copies as `pvGetWritableData` does.
    virtual uint8_t* const* ppGetWritableRows() = 0;
    virtual const uint8_t* const* ppGetRows() const = 0;

    virtual uint32_t nGetWidth() const = 0;
    virtual uint32_t nGetHeight() const = 0;
    virtual uint32_t nGetBytesPerPixel() const = 0;
    /// The bytes from one row to the next.
    virtual uint32_t nGetLineStride() const = 0;
    /// Stride times height, kept to 32 bits.
    virtual uint32_t nGetImageSize() const;
    /// The bytes of the memory.
    virtual uint64_t nGetBufferSize() const = 0;
    virtual bool bIsOnGPU() const;

    /// A buffer of the same class with the same picture, or null.
    virtual std::unique_ptr<CGxFrameBuffer> poClone() const = 0;
    /// Keeps a rectangle, whose corners are put in order and moved into the picture; no pixel moves. Its top and bottom
    /// count rows as they lie in memory.
    virtual bool bCrop(const CGxRect& rect) = 0;
    /// Turns the picture upside down by reading its rows the other way round.
    virtual void FlipVertically() = 0;
    virtual void FillTestPattern() = 0;
    /// A buffer of the same class after `bAllocate`, or null.
    virtual std::unique_ptr<CGxFrameBuffer> poCreateCompatible(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                                               bool bottomUp) const = 0;
    /// The pixel must lie in the picture.
    virtual bool bGetPixel(uint32_t x, uint32_t y, uint8_t* r, uint8_t* g, uint8_t* b, uint8_t* a) const = 0;

    /// True when row 0 comes FIRST in memory. The fast frame buffer's flag of this name means the opposite.
    virtual bool bIsBottomUp() const;
    /// One of `GxFormat::kOrder...`.
    virtual uint32_t nGetChannelOrder() const;
    /// Declares the order; the pixels stay.
    virtual void SetChannelOrder(uint32_t order);
    /// Reorders the pixels.
    virtual void ConvertChannelOrder(uint32_t order) = 0;
    virtual void ConvertToRGBOrder();
    virtual bool bHasAlpha() const = 0;
    virtual void StripAlpha() = 0;
    /// Prepares the memory for unbuffered reading from the file.
    virtual void AlignForFile(CGxFile* file);
    /// Takes colour out of pixels that a composite signal cannot carry. True when there were none.
    virtual bool bLimitToLegalGamut() = 0;

    /// Takes over render size, aspect-ratio correction and history, and merges the other's properties into these.
    /// `oColorInfo` follows only when asked; pixels, channel order and orientation never do.
    void CopyMetadataFrom(const CGxFrameBuffer& other, bool withColorInfo);
    /// Reads the correction from the property "Internal.AspectRatioCorrection": "x:y", each from 0.1 to 10 or else 1.
    void UpdateAspectRatioCorrection();
    /// Declares the pixels full-range YCbCr, with chroma centred at 0.5 and the luma weights of the user's settings.
    void SetYUVMatrixFromSettings();
    /// Reads an uncompressed TGA file of 24 or 32 bits, which leaves blue first. A file that is of another kind, has no
    /// pixels or is too short for what its header says, gives false and leaves the buffer as it was.
    bool bLoadTGA(const char* path);

    SGxColorInfo oColorInfo;
    SGxRenderSize oRenderSize;
    CGxPropertyList oProperties;
    CGxPipelinePath oPipelinePath;
    SGxAspectRatioCorrection oAspectRatioCorrection;

protected:
    CGxFrameBuffer();

    /// Exchanges all that this class holds, the object ids too.
    void SwapBase(CGxFrameBuffer& other);
    /// What `bCrop` keeps of a picture that is not empty.
    static CGxRect CropRectangle(const CGxRect& rect, uint32_t width, uint32_t height);

    bool mBottomUp = false;
    uint32_t mChannelOrder = GxFormat::kOrderRGB;
};

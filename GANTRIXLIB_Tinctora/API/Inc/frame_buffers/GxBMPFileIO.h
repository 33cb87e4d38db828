#pragma once

#include "frame_buffers/GxImageFileIO.h"

/** Windows bitmaps with the info header of 40 bytes. Any thread may use it.
 *
 *  It reads 1, 4, 8, 16, 24 and 32 bits for a pixel, and the run lengths of 4 and 8 bits unless they jump, as RGBA. It
 *  writes 32 bits for a picture with alpha, unless the option "StripAlpha" is set, and else 24. */
class CGxBMPFileIO : public CGxImageFileIO {
public:
    CGxString& sGetFormatName(CGxString& out) const override;
    CGxString& sGetExtension(CGxString& out) const override;

    bool bCanRead(const Tinctora::CGxHeapBuffer& data, uint64_t hint, const SGxRenderQuality* quality) const override;
    /// Without a quality the picture has 8 bits. Pixels of 32 bits in a shared buffer stay where they are when their
    /// offset and their rows are multiples of 64 bytes.
    std::unique_ptr<Tinctora::CGxComplexFrameBuffer> poRead(Tinctora::CGxHeapBuffer** data, uint64_t hint,
                                                            const SGxRenderQuality* quality,
                                                            bool keepAlpha) const override;

    using CGxImageFileIO::bCanWrite;
    bool bCanWrite(const CGxString& path, const Tinctora::CGxComplexFrameBuffer* image,
                   const CGxStorage* options) const override;
    CGxString& sGetOptionsMarkup(CGxString& out) const override;
    bool bWrite(CGxByteSink& sink, const Tinctora::CGxComplexFrameBuffer* image,
                const CGxStorage* options) const override;
};

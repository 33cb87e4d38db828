#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <memory>

class CGxByteSink;
class CGxStorage;
struct SGxRenderQuality;

namespace Tinctora {
class CGxComplexFrameBuffer;
class CGxHeapBuffer;
} // namespace Tinctora

/** One type of picture file. Unless a derived class says otherwise, it neither reads nor writes.
 *  `options` are the values of a preset, and like `quality` may be null. */
class CGxImageFileIO {
public:
    virtual ~CGxImageFileIO() = default;

    /// These two fill `out` and return it. The extension has its point.
    virtual CGxString& sGetFormatName(CGxString& out) const = 0;
    virtual CGxString& sGetExtension(CGxString& out) const = 0;
    virtual uint32_t nGetFlags() const;

    /// Whether the bytes begin as a file of this type does.
    virtual bool bCanRead(const Tinctora::CGxHeapBuffer& data, uint64_t hint, const SGxRenderQuality* quality) const;
    /// The picture of the whole file in `*data`; null when it is malformed or unsupported. The buffer's data start may
    /// move on toward the pixels, and the picture may keep a reference to a shared buffer as its memory.
    virtual std::unique_ptr<Tinctora::CGxComplexFrameBuffer>
    poRead(Tinctora::CGxHeapBuffer** data, uint64_t hint, const SGxRenderQuality* quality, bool keepAlpha) const;

    virtual bool bCanWrite(const CGxString& path, const Tinctora::CGxComplexFrameBuffer* image,
                           const CGxStorage* options) const;
    /// The same; no type looks at the hint.
    virtual bool bCanWrite(const CGxString& path, const Tinctora::CGxComplexFrameBuffer* image,
                           const CGxStorage* options, uint64_t hint) const;
    /// The file is whole afterwards, or as it was.
    virtual bool bSave(const CGxString& path, const Tinctora::CGxComplexFrameBuffer* image,
                       const CGxStorage* options) const;
    /// The layout of the preset's dialog, in `out`.
    virtual CGxString& sGetOptionsMarkup(CGxString& out) const;
    /// From start to end, without seeking.
    virtual bool bWrite(CGxByteSink& sink, const Tinctora::CGxComplexFrameBuffer* image,
                        const CGxStorage* options) const;
};

/*
 * Gives image file formats their default behaviour, which is to support nothing: reading yields
 * null, and writing is refused. bSave ties the writing side together by asking bCanWrite first and
 * then letting bWrite fill a sink for the whole file.
 */
#include "frame_buffers/GxImageFileIO.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/GxByteSink.h"
#include "services/GxFileOperations.h"

using Tinctora::CGxComplexFrameBuffer;
using Tinctora::CGxHeapBuffer;

uint32_t CGxImageFileIO::nGetFlags() const { return 0; }

bool CGxImageFileIO::bCanRead(const CGxHeapBuffer&, uint64_t, const SGxRenderQuality*) const { return false; }

std::unique_ptr<CGxComplexFrameBuffer> CGxImageFileIO::poRead(CGxHeapBuffer**, uint64_t, const SGxRenderQuality*,
                                                              bool) const {
    return nullptr;
}

bool CGxImageFileIO::bCanWrite(const CGxString&, const CGxComplexFrameBuffer*, const CGxStorage*) const {
    return false;
}

// The extra number is ignored here, so both overloads give the same answer by default.
bool CGxImageFileIO::bCanWrite(const CGxString& path, const CGxComplexFrameBuffer* image, const CGxStorage* options,
                               uint64_t) const {
    return bCanWrite(path, image, options);
}

// The check comes before the file is touched, so a refused image does not reach bGxWriteWholeFile.
// A format that can save must answer both bCanWrite and bWrite.
bool CGxImageFileIO::bSave(const CGxString& path, const CGxComplexFrameBuffer* image, const CGxStorage* options) const {
    return bCanWrite(path, image, options) &&
           bGxWriteWholeFile(path, [&](CGxByteSink& sink) { return bWrite(sink, image, options); });
}

CGxString& CGxImageFileIO::sGetOptionsMarkup(CGxString& out) const { return out = CGxString(); }

bool CGxImageFileIO::bWrite(CGxByteSink&, const CGxComplexFrameBuffer*, const CGxStorage*) const { return false; }

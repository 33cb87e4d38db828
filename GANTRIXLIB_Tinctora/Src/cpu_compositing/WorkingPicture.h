#pragma once

// The engine works on float RGBA, and takes and delivers any frame buffer. Null and false mean want of memory, or a
// format that cannot be converted.

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/GxMatrix.h"

#include <optional>

namespace Tinctora {

using GxPicturePtr = std::unique_ptr<CGxComplexFrameBuffer>;

inline GxPoint GxGetSize(const CGxFrameBuffer& frame) {
    return {static_cast<int32_t>(frame.nGetWidth()), static_cast<int32_t>(frame.nGetHeight())};
}
/// The size at full resolution, which a proxy's pixels fall short of.
GxPoint GxGetNominalSize(const CGxFrameBuffer& frame);
/// That of one view, where the frame holds two beside or above each other.
GxPoint GxGetViewSize(const CGxFrameBuffer& frame);
/// Empty for a frame that names none.
std::optional<GxVector2> GxGetPixelAspect(const CGxFrameBuffer& frame);

/// Pixels of no particular value, top row first, without metadata.
GxPicturePtr poGxCreatePicture(const GxPoint& size, const VmSDKGuid& colorSpace = {});
/// With the size and metadata of `model`. Its rows lie like those of a float model, which can then take them over.
/// It has the memory of `spare` if that fits and nobody else holds it.
GxPicturePtr poGxCreatePictureLike(const CGxComplexFrameBuffer& model, GxPicturePtr spare = nullptr);
/// The same picture, a mosaic developed. It may share its pixels with `source` until one of them writes.
GxPicturePtr poGxCreateFloatCopy(const CGxComplexFrameBuffer& source);

/// A picture in memory that it does not own and that nobody else holds, so that what it writes goes there.
CGxComplexFrameBuffer GxLayPictureOver(void* memory, uint64_t bytes, const GxPoint& size,
                                       const SGxFrameBufferFormat& format, uint64_t dataOffset = 0);

/// In the format of `frame`, and centred if that has pixels of another size.
bool bGxDeliverPicture(const CGxComplexFrameBuffer& picture, CGxFrameBuffer& frame);
/// The memory that such a delivery will leave over: the frame's if that takes the picture's, else the picture's.
GxPicturePtr poGxGetLeftOver(const CGxComplexFrameBuffer& picture, const CGxFrameBuffer& frame);

/** A complex or a simple frame buffer as a complex one. The frame must outlive it. */
class CGxFrameAsPicture {
public:
    explicit CGxFrameAsPicture(const CGxFrameBuffer& frame);

    /// Null for a frame without pixels.
    const CGxComplexFrameBuffer* poGet() const { return mPicture; }

private:
    GxPicturePtr mWrapper;
    const CGxComplexFrameBuffer* mPicture = nullptr;
};

} // namespace Tinctora

#pragma once

#include "Quorbit/VideoFrame.h"
#include "host/QPix.h"
#include "zelcore/Utility.h"

#include <cstddef>
#include <cstdint>

namespace PX {

using VideoFrameRef = zelcore::classref::InterfaceRef<QB::IVideoFrame>;

/** A frame whose bytes lie in the host's memory. */
class IVideoFrameMemoryAccess {
public:
    static constexpr const char* kInterfaceName = "PX::IVideoFrameMemoryAccess";

    virtual ~IVideoFrameMemoryAccess();

    virtual void* GetData() const = 0;
    /** Bytes from the first pixel to the end of the last row. */
    virtual uint64_t GetImageSize() const = 0;
    /** Bytes that may be written from GetData on. */
    virtual uint64_t GetBufferSize() const = 0;
};

/** A frame whose pixels can be reached by column and row. */
class IVideoFrame2DPixelMemoryAccess {
public:
    static constexpr const char* kInterfaceName = "PX::IVideoFrame2DPixelMemoryAccess";

    virtual ~IVideoFrame2DPixelMemoryAccess();

    virtual void* GetPixels() const = 0;
    /** Of one pixel in the first plane; 0 where pixels share bytes in groups of more than two. */
    virtual int32_t GetBytesPerPixel() const = 0;
    virtual int32_t GetRowBytes() const = 0;
};

/** Makes a frame in memory, its content undefined. DV formats get the bytes of one DV frame. The last two arguments
 *  change nothing. Negative, with `out` empty, for a side outside 1 to 65535 and for formats that are no picture. */
int32_t CreateVideoFrame(VideoFrameRef& out, zelmediatypes::PixelFormat format, int32_t width, int32_t height,
                         zelmediatypes::PixelAspectRatio pixelAspectRatio,
                         const zelmediatypes::color::ColorSpace& colorSpace = {}, bool = false, bool = false);

/** A frame that shares the pixels of `frame` inside `area`. Empty when the area reaches outside, when its left edge
 * cuts through a group of pixels, and for formats with several planes, which are found from the height. */
VideoFrameRef CreateVideoSubFrame(const VideoFrameRef& frame, const zelmediatypes::Rect& area);

/** A QPix that shares the frame's pixels; the caller owns its reference. Null when they are not in the host's memory.
 */
QPixHandle NewQPixFromVideoFrame(const VideoFrameRef& frame);

/** A new frame and its QPix in one step; null where CreateVideoFrame refuses. The arguments without a name change
 *  nothing. */
QPixHandle NewQPixWithVideoFrame(const zelmediatypes::Rect& bounds, zelmediatypes::PixelFormat format,
                                 const zelmediatypes::color::ColorSpace& colorSpace, bool, int,
                                 zelmediatypes::PixelAspectRatio pixelAspectRatio, int, int, int);

/** Gives one reference back, like host::DisposeQPix. */
void DisposeQPixFromVideoFrame(QPixHandle handle);

} // namespace PX

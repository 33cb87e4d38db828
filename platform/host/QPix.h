#pragma once

#include "zelmediatypes/ColorSpace.h"
#include "zelmediatypes/Geometry.h"
#include "zelmediatypes/PixelFormat.h"
#include "zelmediatypes/Time.h"

#include <cstdint>
#include <memory>

/** One picture, or one block of bytes that travels like a picture, shared between host, plug-in and decoders.
 *
 *  It is counted: whoever makes, finds or retains it owns one reference and gives it back with DisposeQPix. All
 *  references to one picture are the same handle value. Any thread may call every function here; who writes pixels
 *  while others read them is the callers' business. */
struct QPix;
using QPixHandle = QPix**;

namespace host {

/** Pixels in memory and what they mean. Copies share the pixels. */
struct Picture {
    std::shared_ptr<uint8_t> pixels; // first byte of the first row
    uint64_t byteSize = 0;
    int32_t rowBytes = 0;
    zelmediatypes::Rect bounds;
    zelmediatypes::PixelFormat pixelFormat = kInvalidPixelFormat;
    zelmediatypes::PixelAspectRatio pixelAspectRatio;
    zelmediatypes::color::ColorSpace colorSpace;
};

/** Sides of a picture lie between 1 and this. */
constexpr int32_t kMaximumPictureSide = 65535;
constexpr uint32_t kPixelAlignment = 64;

/** Memory for a picture or DV frame, its content undefined, with `alignment` (a power of two) for the first row. The
 *  picture is without pixels when the format is neither or a side is out of range. Throws std::bad_alloc. */
Picture AllocatePicture(zelmediatypes::PixelFormat format, int32_t width, int32_t height,
                        uint32_t alignment = kPixelAlignment);

/** `bytes` of any content, of which width, height and format only tell the reader something. Throws std::bad_alloc. */
Picture AllocateBytes(zelmediatypes::PixelFormat format, int32_t width, int32_t height, uint64_t bytes,
                      uint32_t alignment = kPixelAlignment);

/** A new QPix with one reference, which the caller owns. */
QPixHandle NewQPix(Picture picture);

/** Takes one more reference, which the caller owns, and returns the same handle. Null stays null. */
QPixHandle RetainQPix(QPixHandle handle);

/** Gives one reference back; the last one frees the picture. Null does nothing. */
void DisposeQPix(QPixHandle handle);

/** The picture behind a handle, valid while the caller's reference is. */
const Picture& GetPicture(QPixHandle handle);

struct QPixDisposer {
    void operator()(QPixHandle handle) const { DisposeQPix(handle); }
};
/** One reference that gives itself back. */
using QPixReference = std::unique_ptr<QPix*, QPixDisposer>;

} // namespace host

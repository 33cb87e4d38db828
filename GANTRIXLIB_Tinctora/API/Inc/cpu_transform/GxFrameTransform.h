#pragma once

/** Places one picture into another of any size and format, on the calling thread. Every pixel of the destination is
 *  written, after it was made unique; what the source does not reach is transparent black. The two may be one buffer.
 *  False, with nothing written, for want of memory or when the source's format cannot be converted. */

#include "services/GxRect.h"

struct CGx2DTransformation;

namespace Tinctora {

class CGxComplexFrameBuffer;

/// Destination pixel (x, y) becomes source pixel (x, y) + `offset`. Equal sizes without an offset go through `bCopyTo`.
bool GxBlitOffset(const CGxComplexFrameBuffer& source, const GxPoint& offset, CGxComplexFrameBuffer& destination);
/// The offset is half the difference of the sizes, truncated toward zero.
bool GxBlitCentered(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& destination);

/** Resamples through a sharp cubic filter. The source is opaque up to its edges, and only pixels that an edge crosses
 *  are partly transparent. The transformation works about the destination's centre, to which `GxTransformCentered`
 *  brings the source's: to the nearest pixel, if pixels keep their size. Here `offset[1]` counts from the bottom edges,
 *  unless the transformation does nothing: that is `GxBlitOffset`. A source that is not float RGBA is converted first.
 *
 *  All is transparent when the mapping is not finite, or a scale below 1/16 leaves less than a pixel of the source. */
bool GxTransformBlit(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                     const GxPoint& offset, CGxComplexFrameBuffer& destination);
bool GxTransformCentered(const CGx2DTransformation& transformation, const CGxComplexFrameBuffer& source,
                         CGxComplexFrameBuffer& destination);

} // namespace Tinctora

#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <memory>

class CGxFrameBuffer;
class IGxCompDataProvider;
class IGxCompositingEngine;
struct CGxResampleSpecification;

/// The first token that names an input; without one the first solid colour, else nothing.
CGxString sGxFirstOperandName(const CGxString& operators);

namespace Tinctora {

/** Renders into a picture of the size that the first operand, the provider's framing and `resample` (may be null) ask
 *  for. A proxy that has pixels enough for that is rendered at its own size. Without a first frame the size is 1920 x
 *  1080, and the picture all zero unless it starts from a solid colour.
 *
 *  Empty `operators` become the provider's list. The result is RGBA of floats or of 8 bits, with the first frame's
 *  metadata. It is `target` where that is given; a simple frame buffer always gets 8 bits. A framing's scale takes the
 *  nearest pixel with `pointFilter`, else it blends. Null after any failure. */
std::unique_ptr<CGxFrameBuffer> poGxRenderComposition(IGxCompositingEngine* engine, CGxString& operators,
                                                      const IGxCompDataProvider* provider, bool floatOutput,
                                                      uint8_t eye, std::unique_ptr<CGxFrameBuffer> target,
                                                      const CGxResampleSpecification* resample, bool pointFilter,
                                                      bool useReadout);

} // namespace Tinctora

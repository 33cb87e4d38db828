/*
 * Places a picture in the text and draws it blended onto a target. The frame buffer is deleted
 * with the object only if bOwnsFrameBuffer is set; otherwise it must outlive the object's use of
 * it.
 */
#include "text/GxTextObject.h"

#include "foundation/GxSaturate.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"

void CGxTextObject::DrawFrameBufferAt(CGxSimpleFrameBuffer* target, const CGxSimpleFrameBuffer* source,
                                      const GxPoint& position, const CGxRect& clip, bool bBlend) {
    const CGxRect whole{0, 0, nGxSaturateToInt(source->nGetWidth()), nGxSaturateToInt(source->nGetHeight())};
    target->DrawFrameBuffer(source, whole, position, &clip, bBlend);
}

CGxTextObjectSimpleFrameBuffer::~CGxTextObjectSimpleFrameBuffer() {
    if (bOwnsFrameBuffer) delete poFrameBuffer;
}

uint32_t CGxTextObjectSimpleFrameBuffer::nGetWidth() const { return poFrameBuffer->nGetWidth(); }

uint32_t CGxTextObjectSimpleFrameBuffer::nGetHeight() const { return poFrameBuffer->nGetHeight(); }

void CGxTextObjectSimpleFrameBuffer::Draw(CGxSimpleFrameBuffer* target, const GxPoint& position, const CGxRect& clip) {
    GxPoint place = position;
    CGxRect visible = clip;
    // Position and clip come in plain units, so a double-resolution target needs both doubled:
    // (10, 20) becomes (20, 40).
    if (target->bDoubleResolution) {
        for (int32_t& coordinate : place) coordinate = nGxSaturateToInt(2.0 * coordinate);
        visible.ScaleUp(true);
    }
    DrawFrameBufferAt(target, poFrameBuffer, place, visible, true);
}

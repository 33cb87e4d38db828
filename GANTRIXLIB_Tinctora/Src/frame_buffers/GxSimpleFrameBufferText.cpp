// The one operation of a canvas that calls upward, into the text component.
#include "frame_buffers/GxSimpleFrameBuffer.h"

#include "foundation/GxSaturate.h"
#include "text/GxFont.h"

void CGxSimpleFrameBuffer::DrawText(const char* text, const GxPoint& position, CGxFont* font, float scale,
                                    uint32_t color) {
    if (!font) return;
    ConvertColorToChannelOrder(color);
    const int32_t clip[] = {0, 0, nGxSaturateToInt(nGetWidth()), nGxSaturateToInt(nGetHeight())};
    font->DrawTextToCanvas(this, text, position.data(), clip, scale, color, CGxFont::kLeft, CGxFont::kBottom, nullptr);
}

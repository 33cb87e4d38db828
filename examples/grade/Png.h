#pragma once

#include "frame_buffers/GxComplexFrameBuffer.h"

#include <memory>
#include <string>

/// A picture as floats, and what kind of file it came from.
struct Picture {
    std::unique_ptr<Tinctora::CGxComplexFrameBuffer> frame;
    int bits = 8; ///< or 16
    bool hasAlpha = false;
};

/// Of any kind: grey and palettes too. Without a frame when the bytes are no PNG.
Picture DecodePng(const std::string& bytes);
/// As RGB or RGBA. Throws when the encoder fails.
std::string EncodePng(const Picture& picture);

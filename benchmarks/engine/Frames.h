#pragma once

// Frames of 4096 x 2160, and the yardsticks for work on them.

#include "frame_buffers/GxFastFrameBuffer.h"

extern "C" {
#include <libavutil/pixfmt.h>
}

#include <functional>

namespace benchmark {

inline constexpr uint32_t kFrameWidth = 4096, kFrameHeight = 2160;

/// RGBA with a ramp in it.
CGxFastFrameBuffer::Ptr MakeFrame(uint32_t precision, bool planar = false);

/// Milliseconds for `memcpy` of so many bytes, into memory that was written before or into new memory.
double MeasureCopy(size_t bytes, bool intoNewMemory = false);

/// Milliseconds for libswscale to turn the frame into one of another format, and perhaps size.
double MeasureSwscale(const CGxFastFrameBuffer& frame, AVPixelFormat from, AVPixelFormat to, bool intoNewMemory,
                      int flags = 0, uint32_t width = kFrameWidth, uint32_t height = kFrameHeight);

using FrameOperation = std::function<bool(CGxFastFrameBuffer&)>;

/// Milliseconds for an operation on a clone that shares the frame's planes. Throws when it fails.
double MeasureOnFrame(const CGxFastFrameBuffer& frame, const FrameOperation& operation);

/// Prints that beside a copy of the larger of the two frames, which writes into new memory when the operation does.
void CompareWithCopy(const char* what, const CGxFastFrameBuffer& frame, const FrameOperation& operation);

} // namespace benchmark

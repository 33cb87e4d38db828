/*
 * Defines the virtual destructors of the two frame interfaces out of line.
 */
#include "Quorbit/VideoFrame.h"

namespace QB {

IVideoFrame::~IVideoFrame() = default;
IVideoFrameClearable::~IVideoFrameClearable() = default;

} // namespace QB

#pragma once

#include "host/FfmpegObjects.h"

namespace ffmpeg {

/** Lets an open decoder that works on one frame at a time do its slices on the host's threads. Its own ones take them
 *  one by one, each on another processor than its neighbour, and must all have woken up before the frame is done. */
void ShareSlices(AVCodecContext& decoder);

} // namespace ffmpeg

#pragma once

#include "host/FfmpegObjects.h"

#include <cstdint>
#include <span>

namespace Pakrill {

/** Lets HasHoles see what the decoders of H.264 and HEVC don't tell. Call it before a decoder is opened; those of other
 *  codecs stay as they are.
 *
 *  Both give up on a damaged slice and deliver its picture all the same. One never says so, and the flag of the other
 *  gets lost between its threads. So the memory of each picture gets marks, which decoding overwrites. */
void WatchForHoles(AVCodecContext& decoder);

/** What a decoder should get of a frame. Lost sectors read as zeros, which the decoders of H.264 and HEVC take for
 *  picture, although no slice may hold them. A frame with such a slice is cut so that it fails or has holes. */
std::span<const uint8_t> CutAtLostBytes(std::span<const uint8_t> frame, AVCodecID codec);

/// Whether parts of a picture could not be decoded.
bool HasHoles(const AVFrame& picture);

} // namespace Pakrill

/*
 * Opens a FrameDecoder with the frame's beginning as parameter sets and asks it for the matrix.
 */
#include "Pakrill/StreamMatrix.h"

#include "Pakrill/FrameDecoder.h"

#include <algorithm>

namespace Pakrill {

uint32_t ReadHEVCMatrix(std::span<const uint8_t> frame) {
    constexpr size_t kLongestHeader = 64 * 1024;
    // Bounds the copy below to 65,536 bytes; a shorter frame goes in whole.
    const auto header = frame.first(std::min(frame.size(), kLongestHeader));
    FrameDecoder::Settings settings;
    settings.mCodec = AV_CODEC_ID_HEVC;
    settings.mParameterSets.assign(header.begin(), header.end());
    FrameDecoder decoder;
    return decoder.Open(settings) ? decoder.GetMatrix() : AVCOL_SPC_UNSPECIFIED;
}

} // namespace Pakrill

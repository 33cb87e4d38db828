#include "Pakrill/PictureHoles.h"

#include "Pakrill/StartCodes.h"

extern "C" {
#include <libavutil/imgutils.h>
}

#include <algorithm>
#include <array>
#include <cstring>

namespace Pakrill {
namespace {

/// Noise that no picture has by chance.
constexpr std::array<uint8_t, 16> kMark{0x9d, 0x02, 0xf1, 0x00, 0x47, 0x03, 0xb8, 0x01,
                                        0x1c, 0x03, 0xe6, 0x00, 0x73, 0x02, 0x2a, 0x01};

/** Visits the place of each mark until `visit` answers true. A slice that breaks off leaves the end of its row of
 *  macroblocks untouched, in one field at least; the filters of its neighbours don't reach the middle lines. */
template <class Visitor>
bool FindMark(const AVFrame& picture, int width, int height, const Visitor& visit) {
    constexpr int kMacroblockRows = 16;
    const int column = av_image_get_linesize(static_cast<AVPixelFormat>(picture.format), width, 0) - int{kMark.size()};
    for (int row = kMacroblockRows / 2; column >= 0 && row < height; row += kMacroblockRows)
        for (const int rowOfField : {row - 1, row})
            if (visit(picture.data[0] + ptrdiff_t{rowOfField} * picture.linesize[0] + column)) return true;
    return false;
}

int GetMarkedBuffer(AVCodecContext* decoder, AVFrame* picture, int flags) {
    const int result = avcodec_default_get_buffer2(decoder, picture, flags);
    if (result < 0) return result;
    // The picture still has its coded size, and the decoder the one that it will be cut to.
    FindMark(*picture, std::min(picture->width, decoder->width), std::min(picture->height, decoder->height),
             [](uint8_t* place) {
                 std::ranges::copy(kMark, place);
                 return false;
             });
    return result;
}

bool IsWatched(AVCodecID codec) { return codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_HEVC; }

/// Whether the unit with this header is one. Others are not always written by the rules.
bool IsSlice(uint8_t unit, AVCodecID codec) {
    constexpr int kLastH264Slice = 5, kLastHEVCSlice = 31;
    return codec == AV_CODEC_ID_H264 ? (unit & kH264UnitMask) <= kLastH264Slice : unit >> 1 <= kLastHEVCSlice;
}

/// The first long run of zeros in a slice that is no padding up to the next start code or the end.
size_t FindLostBytes(std::span<const uint8_t> frame, AVCodecID codec) {
    constexpr std::array<uint8_t, 32> kZeros{};
    const uint8_t *const begin = frame.data(), *const end = begin + frame.size();
    size_t nextUnit = FindNextUnit(frame, 0); // goes on with the runs: there may be many
    bool isInSlice = false;
    for (const uint8_t* behind = begin; behind < end;) {
        const auto* zeros = static_cast<const uint8_t*>(memmem(behind, end - behind, kZeros.data(), kZeros.size()));
        if (!zeros) break;
        behind = zeros;
        // Frames of a fixed size may be mostly padding.
        while (end - behind >= std::ssize(kZeros) && std::memcmp(behind, kZeros.data(), kZeros.size()) == 0)
            behind += kZeros.size();
        behind = std::find_if(behind, end, [](uint8_t byte) { return byte != 0; });
        if (behind == end || *behind == 1) continue;
        const size_t lost = zeros - begin;
        for (; nextUnit < lost; nextUnit = FindNextUnit(frame, nextUnit)) isInSlice = IsSlice(frame[nextUnit], codec);
        if (isInSlice) return lost;
    }
    return frame.size();
}

} // namespace

void WatchForHoles(AVCodecContext& decoder) {
    if (!IsWatched(decoder.codec_id)) return;
    decoder.get_buffer2 = GetMarkedBuffer;
    decoder.error_concealment = 0; // it would paint over the marks
#if FF_API_THREAD_SAFE_CALLBACKS
    // Without this, the decoder's threads wait for the caller's to get their memory.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
    decoder.thread_safe_callbacks = 1;
#pragma GCC diagnostic pop
#endif
}

std::span<const uint8_t> CutAtLostBytes(std::span<const uint8_t> frame, AVCodecID codec) {
    const size_t lost = IsWatched(codec) ? FindLostBytes(frame, codec) : frame.size();
    // The decoder of H.264 notices a slice that ends early, so it can tell damage from rubbish behind a whole frame.
    return frame.first(lost < frame.size() && codec == AV_CODEC_ID_HEVC ? 0 : lost);
}

bool HasHoles(const AVFrame& picture) {
    // As long as nothing is concealed, the decoder of H.264 reports every picture that has several slices.
    return (picture.decode_error_flags & ~FF_DECODE_ERROR_DECODE_SLICES) != 0 ||
           FindMark(picture, picture.width, picture.height,
                    [](const uint8_t* place) { return std::memcmp(place, kMark.data(), kMark.size()) == 0; });
}

} // namespace Pakrill

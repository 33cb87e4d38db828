/*
 * Turns PNG bytes into a float RGBA frame and back through libavcodec. Both ways pass one picture
 * as one packet and convert it row by row, with 0 to 1 as the range of the file's samples. Picture
 * carries the bit depth and the presence of alpha from decoding to encoding, so the result has the
 * same depth class as the source.
 */
#include "Png.h"

#include "Failure.h"
#include "host/FfmpegObjects.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr int kChannels = 4, kAlpha = 3;
/// Of one bit each. Deflate makes 1,032 bytes of one at most, so a short file that claims more is damaged.
constexpr int64_t kMostPixelsOfByte = 8 * 1032;

// Owns the three objects that a decoder or an encoder needs and frees them on each way out. A
// codec that was not found leaves the context null, which throws here.
struct Codec {
    explicit Codec(const AVCodec* codec) : context(codec ? avcodec_alloc_context3(codec) : nullptr) {
        Require(context && frame && packet, "libavcodec cannot handle PNG");
        // This level holds for the whole process, not just for this codec.
        av_log_set_level(AV_LOG_QUIET);
    }
    // Kept apart from the constructor because callers must first fill in the context: limits for
    // decoding, size and format for encoding.
    bool Open() { return avcodec_open2(context.get(), context->codec, nullptr) >= 0; }

    ffmpeg::Owned<AVCodecContext> context;
    ffmpeg::Owned<AVFrame> frame{av_frame_alloc()};
    ffmpeg::Owned<AVPacket> packet{av_packet_alloc()};
};

void ReadPaletteRow(const AVFrame& frame, int y, float* rgba) {
    // A palette entry is one 32-bit number with alpha on top, then red, green and blue. 0x80FF0000
    // gives 1, 0, 0 and 128 / 255, about 0.5.
    constexpr int kShifts[kChannels] = {16, 8, 0, 24};
    const auto* const palette = reinterpret_cast<const uint32_t*>(frame.data[1]);
    const uint8_t* const row = frame.data[0] + ptrdiff_t{y} * frame.linesize[0];
    for (int x = 0; x < frame.width; ++x)
        for (const int shift : kShifts) *rgba++ = float(palette[row[x]] >> shift & 255) / 255;
}

/// Sample by sample: libswscale would not keep every bit.
void ReadRow(const AVFrame& frame, const AVPixFmtDescriptor& layout, int y, float* rgba) {
    // Palette samples are indices, not brightness, so they must not reach the scaling below.
    if (layout.flags & AV_PIX_FMT_FLAG_PAL) return ReadPaletteRow(frame, y, rgba);
    const bool isGrey = layout.nb_components < 3, hasAlpha = layout.flags & AV_PIX_FMT_FLAG_ALPHA;
    // The largest code: 1 for one bit, 255 for 8 bits, 65,535 for 16.
    const float white = float((1 << layout.comp[0].depth) - 1);
    std::vector<uint16_t> samples(frame.width);
    for (int c = 0; c < kChannels; ++c) {
        // Alpha is the last component, and grey feeds red, green and blue from component 0.
        // Without alpha the last component is still read, but 1 is stored in its place.
        const int component = c == kAlpha ? layout.nb_components - 1 : isGrey ? 0 : c;
        av_read_image_line(samples.data(), const_cast<const uint8_t**>(frame.data), frame.linesize, &layout, 0, y,
                           component, frame.width, 0);
        for (int x = 0; x < frame.width; ++x)
            rgba[kChannels * x + c] = c == kAlpha && !hasAlpha ? 1 : samples[x] / white;
    }
}

void WriteRow(const Picture& picture, const std::vector<float>& rgba, uint8_t* row) {
    const float white = float((1 << picture.bits) - 1);
    for (size_t i = 0; i < rgba.size(); ++i) {
        if (i % kChannels == kAlpha && !picture.hasAlpha) continue;
        // Negative values and NaN fail the comparison and become 0; values above 1 are cut to 1.
        // At 8 bits, 0.5 gives 127.5, which rounds to 128.
        const long code = rgba[i] > 0 ? std::lround(std::min(rgba[i], 1.0f) * white) : 0;
        // High byte first, as the BE formats in EncodePng demand.
        if (picture.bits > 8) *row++ = uint8_t(code >> 8);
        *row++ = uint8_t(code);
    }
}

} // namespace

Picture DecodePng(const std::string& bytes) {
    Codec decoder(avcodec_find_decoder(AV_CODEC_ID_PNG));
    // With these flags a wrong checksum is an error instead of a picture with damaged parts.
    decoder.context->err_recognition = AV_EF_CRCCHECK | AV_EF_EXPLODE;
    // A file of 100 bytes may claim 825,600 pixels at most. The product is taken in 64 bits and
    // then cut to INT_MAX.
    decoder.context->max_pixels = std::min<int64_t>(kMostPixelsOfByte * int64_t(bytes.size()), INT_MAX);
    if (bytes.empty() || bytes.size() > INT_MAX || !decoder.Open() ||
        av_new_packet(decoder.packet.get(), int(bytes.size())) < 0)
        return {};
    // The bytes are copied because the decoder needs padding after the data, which av_new_packet
    // provides and the string does not.
    std::memcpy(decoder.packet->data, bytes.data(), bytes.size());
    if (avcodec_send_packet(decoder.context.get(), decoder.packet.get()) < 0 ||
        avcodec_receive_frame(decoder.context.get(), decoder.frame.get()) < 0)
        return {};

    const AVFrame& frame = *decoder.frame;
    const AVPixFmtDescriptor& layout = *av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    // Depths below 8 bits count as 8, those above as 16.
    Picture picture = {Tinctora::CGxComplexFrameBuffer::poCreate(
                           frame.width, frame.height, {GxFormat::kRGBA, GxFormat::kFloat, GxFormat::kOrderRGB}),
                       layout.comp[0].depth > 8 ? 16 : 8, (layout.flags & AV_PIX_FMT_FLAG_ALPHA) != 0};
    Require(picture.frame != nullptr, "the picture is too large");
    std::vector<float> rgba(size_t{kChannels} * frame.width);
    for (int y = 0; y < frame.height; ++y) {
        ReadRow(frame, layout, y, rgba.data());
        picture.frame->WritePixelsFloat(y, 0, frame.width, rgba.data());
    }
    return picture;
}

std::string EncodePng(const Picture& picture) {
    constexpr char kFailed[] = "the PNG encoder failed";
    // The first index is the depth, the second alpha. These layouts must match the bytes that
    // WriteRow produces.
    constexpr AVPixelFormat kFormats[2][2] = {{AV_PIX_FMT_RGB24, AV_PIX_FMT_RGBA},
                                              {AV_PIX_FMT_RGB48BE, AV_PIX_FMT_RGBA64BE}};
    Codec encoder(avcodec_find_encoder(AV_CODEC_ID_PNG));
    AVFrame& frame = *encoder.frame;
    // The encoder does not open without a time base, even for a single picture.
    encoder.context->time_base = {1, 1};
    frame.width = encoder.context->width = int(picture.frame->nGetWidth());
    frame.height = encoder.context->height = int(picture.frame->nGetHeight());
    frame.format = encoder.context->pix_fmt = kFormats[picture.bits > 8][picture.hasAlpha];
    Require(encoder.Open() && av_frame_get_buffer(&frame, 0) >= 0, kFailed);

    std::vector<float> rgba(size_t{kChannels} * frame.width);
    for (int y = 0; y < frame.height; ++y) {
        picture.frame->ReadPixelsFloat(y, 0, frame.width, rgba.data());
        // Each row starts at a multiple of linesize, which may exceed the bytes that WriteRow
        // fills.
        WriteRow(picture, rgba, frame.data[0] + ptrdiff_t{y} * frame.linesize[0]);
    }
    Require(avcodec_send_frame(encoder.context.get(), &frame) >= 0 &&
                avcodec_receive_packet(encoder.context.get(), encoder.packet.get()) >= 0,
            kFailed);
    // Copies the bytes, since the packet is freed with the encoder on return.
    return {encoder.packet->data, encoder.packet->data + encoder.packet->size};
}

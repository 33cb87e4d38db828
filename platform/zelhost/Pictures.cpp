#include "Pictures.h"

#include "Clip.h"
#include "OutputFile.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "host/FfmpegObjects.h"

#include <stdexcept>

namespace {

void CheckEncoder(bool succeeded) {
    if (!succeeded) throw std::runtime_error("the PNG encoder failed");
}

} // namespace

PlainPicture ToPlainPicture(QPixHandle handle) {
    const host::Picture& picture = host::GetPicture(handle);
    PlainPicture plain{picture.bounds.GetWidth(), picture.bounds.GetHeight(), {}};
    // size_t{4} comes first to make the whole product 64 bits wide: 32768 x 32768 pixels take
    // 4294967296 bytes, one more than 32 bits can count.
    plain.bgra.resize(size_t{4} * plain.width * plain.height);
    const auto bgra = QB::SDKToBEPixelFormat(MakePixelFormatName("bgra"));
    if (SV_Convert(picture.pixels.get(), picture.rowBytes, SV_ZELPixelFormatToSVPixelFormat(picture.pixelFormat),
                   plain.bgra.data(), 4 * plain.width, SV_ZELPixelFormatToSVPixelFormat(bgra), plain.width,
                   plain.height, 4) != 0)
        throw std::runtime_error("frames in the format \"" +
                                 FourCharacters(static_cast<uint32_t>(picture.pixelFormat), false) +
                                 "\" cannot be shown as pictures");
    return plain;
}

PlainPicture MakeBlackPicture(uint32_t width, uint32_t height) {
    PlainPicture black{static_cast<int32_t>(width), static_cast<int32_t>(height), {}};
    black.bgra.resize(size_t{4} * width * height);
    // The bytes are zero already; just every fourth one, at 3, 7, 11 and so on, is set to make the
    // pixels opaque.
    for (size_t alpha = 3; alpha < black.bgra.size(); alpha += 4) black.bgra[alpha] = 255;
    return black;
}

void WritePNG(const PlainPicture& picture, const std::string& path) {
    const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_PNG);
    CheckEncoder(codec);
    const ffmpeg::Owned<AVCodecContext> context(avcodec_alloc_context3(codec));
    const ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    const ffmpeg::Owned<AVPacket> packet(av_packet_alloc());
    CheckEncoder(context && frame && packet);

    // The encoder doesn't open without a time base, though a single picture has no rate.
    context->time_base = {1, 1};
    context->width = frame->width = picture.width;
    context->height = frame->height = picture.height;
    context->pix_fmt = AV_PIX_FMT_RGBA;
    frame->format = AV_PIX_FMT_RGBA;
    CheckEncoder(avcodec_open2(context.get(), codec, nullptr) >= 0 && av_frame_get_buffer(frame.get(), 0) >= 0);
    const uint8_t* source = picture.bgra.data();
    for (int y = 0; y < picture.height; ++y) {
        // FFmpeg may pad its rows, so each start comes from linesize, while source runs on without
        // gaps.
        uint8_t* row = frame->data[0] + y * frame->linesize[0];
        for (int x = 0; x < picture.width; ++x, row += 4, source += 4) {
            // Blue and red change places between BGRA and RGBA.
            row[0] = source[2];
            row[1] = source[1];
            row[2] = source[0];
            row[3] = source[3];
        }
    }
    CheckEncoder(avcodec_send_frame(context.get(), frame.get()) >= 0 &&
                 avcodec_receive_packet(context.get(), packet.get()) >= 0);

    // Opened after the encoding, so a failure there touches no file.
    OutputFile file(path);
    file.Write(packet->data, packet->size);
    file.Finish();
}

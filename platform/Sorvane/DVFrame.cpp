/*
 * Decodes one DV frame with FFmpeg and repacks it as 4:2:2 in UYVY order. DecodeDVFrame looks for
 * missing blocks first, then lets Decode make planes of the frame and Pack bring them into the
 * renderer's layout. A failure at one of these steps gives an empty picture with a format of 0.
 * Each thread keeps a decoder of its own between frames.
 */
#include "Sorvane/DVFrame.h"

#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "host/FfmpegSlices.h"
#include "zelmediatypes/PixelFormat.h"

#include <cstring>

namespace SV {
namespace {

using ffmpeg::Owned;

Owned<AVCodecContext> OpenDecoder() {
    Owned<AVCodecContext> context(avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_DVVIDEO)));
    if (!context || avcodec_open2(context.get(), nullptr, nullptr) < 0) return nullptr;
    ffmpeg::ShareSlices(*context);
    return context;
}

Owned<AVFrame> Decode(const void* bytes, uint32_t size) {
    // A codec context serves one caller at a time, so each thread opens its own and keeps it until
    // the thread ends.
    thread_local const Owned<AVCodecContext> context = OpenDecoder(); // which takes longer than a frame
    const Owned<AVPacket> packet(av_packet_alloc());
    Owned<AVFrame> frame(av_frame_alloc());
    // av_new_packet adds the zeroed padding that FFmpeg's decoders may read beyond the data. The
    // caller promises only the bytes of the frame itself, so they are copied.
    if (!context || !packet || !frame || av_new_packet(packet.get(), static_cast<int>(size)) < 0) return nullptr;
    std::memcpy(packet->data, bytes, size);
    // DV frames stand alone, so one packet in gives one frame out at once.
    const bool isDecoded =
        avcodec_send_packet(context.get(), packet.get()) >= 0 && avcodec_receive_frame(context.get(), frame.get()) >= 0;
    return isDecoded ? std::move(frame) : nullptr;
}

/** Field by field, because the fields of 4:2:0 frames have chroma rows of their own. */
bool Pack(const AVFrame& frame, uint8_t* pixels, int rowBytes) {
    constexpr int kFields = 2;
    const int rows = frame.height / kFields;
    const Owned<SwsContext> context(
        sws_getContext(frame.width, rows, static_cast<AVPixelFormat>(frame.format), frame.width, rows,
                       AV_PIX_FMT_UYVY422, SWS_BICUBIC | SWS_ACCURATE_RND | SWS_BITEXACT, nullptr, nullptr, nullptr));
    if (!context) return false;
    for (int field = 0; field < kFields; ++field) {
        const uint8_t* planes[3];
        int strides[3];
        for (int plane = 0; plane < 3; ++plane) {
            // A field is a picture of half the height that begins at row 0 or 1 and steps over
            // every other row: 576 rows become two pictures of 288.
            planes[plane] = frame.data[plane] + field * frame.linesize[plane];
            strides[plane] = kFields * frame.linesize[plane];
        }
        uint8_t* const target[] = {pixels + field * rowBytes};
        const int targetStride[] = {kFields * rowBytes};
        if (sws_scale(context.get(), planes, strides, 0, rows, target, targetStride) != rows) return false;
    }
    return true;
}

/** Whether blocks of the picture are missing: the decoder makes rubbish of their zeros without a word. A written block
 *  begins with its identifier. Some sizes leave whole sequences without a picture. */
bool HasHoles(const uint8_t* frame, uint32_t size) {
    constexpr uint32_t kBlock = 80, kBlocks = 150, kFirst = 6, kAudioEvery = 16;
    constexpr uint8_t kZeros[kBlock] = {};
    for (const uint8_t* end = frame + size; end - frame >= kBlock * kBlocks; frame += kBlock * kBlocks) {
        // Of the 150 blocks the first 6 are left out, then block 6 and every 16th after it, so 135
        // are looked at. Only a mixture of empty and written blocks is a hole; a sequence that is
        // empty throughout passes.
        uint32_t empty = 0, written = 0;
        for (uint32_t i = kFirst; i < kBlocks; ++i)
            if ((i - kFirst) % kAudioEvery != 0)
                ++(std::memcmp(frame + i * kBlock, kZeros, kBlock) == 0 ? empty : written);
        if (empty && written) return true;
    }
    return false;
}

} // namespace

DVPicture DecodeDVFrame(const void* bytes, const zelmediatypes::DVFormat& format) {
    if (HasHoles(static_cast<const uint8_t*>(bytes), format.bytes)) return {};
    const Owned<AVFrame> frame = Decode(bytes, format.bytes);
    // Pack goes by the size of the frame, while the buffer below is sized by the format, so the
    // two must agree.
    if (!frame || frame->width != format.width || frame->height != format.height) return {};
    const bool isRec601 = zelmediatypes::GetProperties(format) & zelmediatypes::PixelAttribute::kRec601;
    const uint32_t name = MakePixelFormatName(isRec601 ? "uyvy" : "uyv7");
    constexpr size_t kSpareBytes = 64; // libswscale writes whole vectors

    DVPicture picture;
    picture.rowBytes = 2 * format.width;
    picture.pixels.resize(static_cast<size_t>(picture.rowBytes) * format.height + kSpareBytes);
    if (!Pack(*frame, picture.pixels.data(), picture.rowBytes)) return {};
    picture.format = SV_ZELPixelFormatToSVPixelFormat(QB::SDKToBEPixelFormat(name));
    return picture;
}

} // namespace SV

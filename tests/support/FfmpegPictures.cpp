/*
 * Brings pictures of different memory layouts into one form, so that they can be compared code by
 * code: all luma, then all Cb, then all Cr, row by row without padding. One GetCodes unpacks the
 * host's pictures by their four-letter name, the other ffmpeg's planar frames by their descriptor;
 * both hand Collect a function that finds a single code. DecodeWithFfmpeg reads a clip and keeps
 * for each coded unit its bytes, its picture and its place in the order of showing.
 */
#include "support/FfmpegPictures.h"

#include "host/FfmpegObjects.h"
#include "zelmediatypes/PlaneLayout.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
}

#include <cstring>
#include <memory>
#include <stdexcept>
#include <string_view>

namespace test_support {
namespace {

/// `getCode` gives the code of component 0 to 2 at a column and row of its own plane.
template <class GetCode>
PictureCodes Collect(int width, int height, int chromaWidth, int chromaHeight, const GetCode& getCode) {
    PictureCodes picture{width, height, {}};
    // Enough for chroma at full size; subsampled pictures use less.
    picture.codes.reserve(static_cast<size_t>(3) * width * height);
    for (int component = 0; component < 3; ++component) {
        for (int row = 0; row < (component == 0 ? height : chromaHeight); ++row) {
            for (int column = 0; column < (component == 0 ? width : chromaWidth); ++column) {
                picture.codes.push_back(getCode(component, column, row));
            }
        }
    }
    return picture;
}

// The index counts words, not bytes. Copying works for addresses that are not aligned too.
uint16_t GetWord(const uint8_t* bytes, ptrdiff_t index) {
    uint16_t word;
    std::memcpy(&word, bytes + 2 * index, sizeof(word));
    return word;
}

// avformat_close_input wants the address of a pointer, so it gets that of the parameter.
struct CloseInput {
    void operator()(AVFormatContext* context) const { avformat_close_input(&context); }
};

// Changes only the size. Source and target have the same pixel format, so codes are not converted
// to another layout or depth.
ffmpeg::Owned<AVFrame> Scale(const AVFrame& frame, int width, int height) {
    ffmpeg::Owned<AVFrame> scaled(av_frame_alloc());
    scaled->format = frame.format;
    scaled->width = width;
    scaled->height = height;
    av_frame_get_buffer(scaled.get(), 0);
    const auto format = static_cast<AVPixelFormat>(frame.format);
    const ffmpeg::Owned<SwsContext> scaler(sws_getContext(frame.width, frame.height, format, width, height, format,
                                                          SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT, nullptr,
                                                          nullptr, nullptr));
    sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, scaled->data, scaled->linesize);
    return scaled;
}

} // namespace

PictureCodes GetCodes(const host::Picture& picture) {
    // The name is in the lower 32 bits with its first letter lowest. The upper 32 are the
    // attributes, which the plane layout is derived from further down.
    const char name[] = {static_cast<char>(picture.pixelFormat), static_cast<char>(picture.pixelFormat >> 8),
                         static_cast<char>(picture.pixelFormat >> 16), static_cast<char>(picture.pixelFormat >> 24)};
    const std::string_view format(name, sizeof(name));
    // Rounded up, so that the last column of an odd width has chroma: 7 gives 4.
    const int width = picture.bounds.right, height = picture.bounds.bottom, half = (width + 1) / 2;
    const uint8_t* pixels = picture.pixels.get();
    const auto getRow = [&](int row) { return pixels + static_cast<ptrdiff_t>(row) * picture.rowBytes; };

    if (format.starts_with("v21")) { // Cb Y Cr Y, three to a double word
        return Collect(width, height, half, height, [&](int component, int column, int row) {
            // The index counts 10-bit samples along the row. Luma of column 2 is sample 5, in the
            // double word at byte 4, shifted by 20; Cr of column 1 is sample 6, at byte 8 with no
            // shift.
            const int index = component == 0 ? 2 * column + 1 : 4 * column + (component == 2 ? 2 : 0);
            uint32_t word;
            std::memcpy(&word, getRow(row) + index / 3 * 4, sizeof(word));
            return static_cast<uint16_t>(word >> index % 3 * 10 & 1023);
        });
    }
    if (format.starts_with("uy") || format.starts_with("yuy") || format.starts_with("y21")) {
        // Luma first means Y Cb Y Cr, otherwise Cb Y Cr Y. The flag moves luma and chroma by one
        // place in opposite directions.
        const bool lumaFirst = format[0] == 'y', hasWords = format.starts_with("y21");
        return Collect(width, height, half, height, [&](int component, int column, int row) {
            const int index =
                component == 0 ? 2 * column + !lumaFirst : 4 * column + lumaFirst + (component == 2 ? 2 : 0);
            // The 10 bits are at the top of the word, so the shift brings them to 0 to 1023.
            return static_cast<uint16_t>(hasWords ? GetWord(getRow(row), index) >> 6 : getRow(row)[index]);
        });
    }
    const auto layout = zelmediatypes::GetPlaneLayout(static_cast<uint32_t>(picture.pixelFormat >> 32), width, height);
    const bool hasWords = format[0] == 'p' || format[0] == 'Y';
    return Collect(width, height, half, (height + 1) / 2, [&](int component, int column, int row) {
        // With two planes, Cb and Cr alternate in the second one: for column 5, Cb is sample 10
        // and Cr is 11. With three, each has a plane of its own.
        const bool isShared = layout.planes == 2 && component > 0;
        const int plane = isShared ? 1 : component, index = isShared ? 2 * column + component - 1 : column;
        const uint8_t* samples = pixels + layout.offset[plane] + static_cast<ptrdiff_t>(row) * layout.rowBytes[plane];
        return static_cast<uint16_t>(hasWords ? GetWord(samples, index) >> 6 : samples[index]);
    });
}

// Each component is read from the plane of its number, so the frame must be planar, with Cb and Cr
// apart. Words are taken without a shift, as planar formats of more than 8 bits keep their codes
// in the low bits.
PictureCodes GetCodes(const AVFrame& frame) {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
    return Collect(frame.width, frame.height, AV_CEIL_RSHIFT(frame.width, format.log2_chroma_w),
                   AV_CEIL_RSHIFT(frame.height, format.log2_chroma_h), [&](int component, int column, int row) {
                       const uint8_t* samples = frame.data[component] + ptrdiff_t{row} * frame.linesize[component];
                       return format.comp[0].depth > 8 ? GetWord(samples, column) : samples[column];
                   });
}

DecodedClip DecodeWithFfmpeg(const std::string& path, size_t maximum, int width, int height) {
    AVFormatContext* opened = nullptr;
    if (avformat_open_input(&opened, path.c_str(), nullptr, nullptr) < 0) throw std::runtime_error("no media: " + path);
    // Takes ownership before anything else can throw, so that the file is closed then too.
    const std::unique_ptr<AVFormatContext, CloseInput> file(opened);
    avformat_find_stream_info(opened, nullptr);
    const int stream = av_find_best_stream(opened, AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
    if (stream < 0) throw std::runtime_error("no video: " + path);
    const AVCodecParameters& parameters = *opened->streams[stream]->codecpar;
    const ffmpeg::Owned<AVCodecContext> decoder(avcodec_alloc_context3(avcodec_find_decoder(parameters.codec_id)));
    avcodec_parameters_to_context(decoder.get(), &parameters);
    decoder->flags |= AV_CODEC_FLAG_UNALIGNED; // crops exactly
    avcodec_open2(decoder.get(), nullptr, nullptr);

    DecodedClip clip;
    const ffmpeg::Owned<AVPacket> packet(av_packet_alloc());
    const ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    int shown = 0;
    const auto receive = [&] {
        while (avcodec_receive_frame(decoder.get(), frame.get()) >= 0) {
            // The time of a frame is the number of the unit it came from, as set on the packet
            // below. That finds the right unit although the decoder gives pictures in the order of
            // showing.
            const auto unit = static_cast<size_t>(frame->pts);
            if (unit < clip.units.size()) {
                // A width of 0 keeps the decoded size; otherwise the height must be given too.
                clip.units[unit].picture = GetCodes(width > 0 ? *Scale(*frame, width, height) : *frame);
                clip.shown[unit] = shown;
            }
            // Counts pictures of the units beyond the maximum as well, so that the places of the
            // kept ones stay right. Units 0 to 3 that come out as 0, 2, 3, 1 get the places 0, 3,
            // 1, 2.
            ++shown;
        }
    };
    // Some units more, for pictures that are shown late.
    for (size_t unit = 0; unit < maximum + 16 && av_read_frame(opened, packet.get()) >= 0;) {
        if (packet->stream_index == stream) {
            if (unit < maximum) {
                // The bytes are copied, because the packet is emptied after each turn.
                clip.units.push_back({{packet->data, packet->data + packet->size}, {}});
                // Stays -1 when the decoder gives no picture for the unit. Both vectors grow
                // together, so one index serves both.
                clip.shown.push_back(-1);
            }
            // Replaces the file's own time. Only packets of the video stream are numbered.
            packet->pts = static_cast<int64_t>(unit++);
            avcodec_send_packet(decoder.get(), packet.get());
            receive();
        }
        av_packet_unref(packet.get());
    }
    // A null packet tells the decoder that the stream has ended, and it hands out the pictures it
    // still holds. Without this the last ones of a short clip would be missing.
    avcodec_send_packet(decoder.get(), nullptr);
    receive();
    return clip;
}

} // namespace test_support
